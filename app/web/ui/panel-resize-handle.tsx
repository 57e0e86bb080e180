import { type PointerEvent, useEffect, useRef, useState } from "react";

/** Returns the change in px for an arrow key; 0 for other keys. */
export function keyboardResizeStep(key: string, shift: boolean): number {
  const step = shift ? 64 : 16;
  if (key === "ArrowLeft") return -step;
  return key === "ArrowRight" ? step : 0;
}

type Props = {
  label: string;
  /** Current width of the panel, for screen readers. */
  value: number;
  min: number;
  max: number;
  /** Receives the pointer's horizontal position in the window, at most once per animation frame. */
  onDrag: (pointerX: number) => void;
  onDragStart?: () => void;
  onDragEnd?: () => void;
  /** Receives the change in px after an arrow key was pressed. */
  onStep?: (step: number) => void;
  onReset?: () => void;
  className?: string;
};

/**
 * Handle between two panels. It only reports drags and key presses; the caller stores the size. During a drag, the body has
 * `data-panel-resizing`, so that native views above the page are hidden and don't take the pointer events.
 */
export function PanelResizeHandle({ label, value, min, max, className = "", ...events }: Props) {
  const [dragging, setDragging] = useState(false);
  const latest = useRef(events);
  latest.current = events;
  const end = useRef<(() => void) | null>(null);
  useEffect(() => () => end.current?.(), []);

  function start(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0 || end.current) return;
    const { currentTarget: handle, pointerId } = event;
    let pending: number | null = null;
    let frame = 0;
    const deliver = () => {
      frame = 0;
      if (pending === null) return;
      const x = pending;
      pending = null;
      latest.current.onDrag(x);
    };
    const move = (moved: globalThis.PointerEvent) => {
      if (moved.pointerId !== pointerId) return;
      pending = moved.clientX;
      frame ||= requestAnimationFrame(deliver);
    };
    const stop = (ended: globalThis.PointerEvent) => {
      if (ended.pointerId === pointerId) end.current?.();
    };
    end.current = () => {
      end.current = null;
      cancelAnimationFrame(frame);
      window.removeEventListener("pointermove", move);
      for (const name of ENDINGS) window.removeEventListener(name, stop);
      if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
      delete document.body.dataset.panelResizing;
      setDragging(false);
      deliver();
      latest.current.onDragEnd?.();
    };
    handle.setPointerCapture(pointerId);
    window.addEventListener("pointermove", move);
    for (const name of ENDINGS) window.addEventListener(name, stop);
    document.body.dataset.panelResizing = "";
    setDragging(true);
    latest.current.onDragStart?.();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a separator that is moved is no <hr>
    <div
      role="separator"
      tabIndex={0}
      className={`ui-resizer ${className}`}
      title={events.onReset ? `${label} (double-click to reset)` : label}
      aria-label={label}
      aria-orientation="vertical"
      aria-valuenow={Math.round(value)}
      aria-valuemin={Math.round(min)}
      aria-valuemax={Math.round(max)}
      data-panel-resize-handle=""
      data-dragging={dragging ? "" : undefined}
      onPointerDown={start}
      onDoubleClick={events.onReset}
      onKeyDown={(event) => {
        const step = keyboardResizeStep(event.key, event.shiftKey);
        if (step) events.onStep?.(step);
        else if (event.key === "Enter") events.onReset?.();
        else return;
        event.preventDefault();
      }}
    />
  );
}
const ENDINGS = ["pointerup", "pointercancel", "lostpointercapture"] as const;
