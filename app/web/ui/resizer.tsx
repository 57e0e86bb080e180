/*
 * Turns pointer drags and key presses on a separator into new sizes for a panel. Both paths go
 * through `set`, which limits and rounds the size before `onChange`. A drag runs from pointer
 * down, which captures the pointer and fills `start`, to the loss of the capture, which clears it.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";

/**
 * The line between two panels, moved by pointer or arrow keys. It sizes the panel on its `side`; a double click gives
 * `onReset`. The caller keeps the size, in pixels.
 */
export function Resizer({
  label,
  side = "left",
  value,
  min,
  max,
  onChange,
  onReset,
}: {
  label: string;
  side?: "left" | "right" | "top" | "bottom";
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
  onReset?: () => void;
}) {
  const start = useRef<{ at: number; value: number } | null>(null);
  const [dragging, setDragging] = useState(false);
  const sideways = side === "left" || side === "right";
  // Moving right or down enlarges a left or top panel but shrinks a right or bottom one. For a
  // right panel of 300, a move from x 500 to 460 gives 300 + (-40 * -1) = 340.
  const direction = side === "left" || side === "top" ? 1 : -1;
  const set = (next: number) => onChange(Math.round(Math.min(max, Math.max(min, next))));
  const at = (event: PointerEvent) => (sideways ? event.clientX : event.clientY);

  function onKeyDown(event: KeyboardEvent) {
    const step = event.shiftKey ? 64 : 16;
    const moves: Record<string, number> = sideways ? { ArrowLeft: -step, ArrowRight: step } : { ArrowUp: -step, ArrowDown: step };
    const move = moves[event.key];
    if (move) set(value + move * direction);
    else if (event.key === "Home") set(min);
    else if (event.key === "End") set(max);
    else return;
    event.preventDefault();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a separator that is moved is no <hr>
    <div
      role="separator"
      tabIndex={0}
      className="ui-resizer"
      aria-label={label}
      aria-orientation={sideways ? "vertical" : "horizontal"}
      aria-valuenow={value}
      aria-valuemin={min}
      aria-valuemax={max}
      data-dragging={dragging ? "" : undefined}
      onKeyDown={onKeyDown}
      onDoubleClick={onReset}
      onPointerDown={(event) => {
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { at: at(event), value };
        setDragging(true);
      }}
      onPointerMove={(event) => {
        // Counts from the start of the drag, not from the last size, so after overshooting a limit
        // the edge meets the pointer again on the way back.
        if (start.current) set(start.current.value + (at(event) - start.current.at) * direction);
      }}
      onLostPointerCapture={() => {
        start.current = null;
        setDragging(false);
      }}
    />
  );
}
