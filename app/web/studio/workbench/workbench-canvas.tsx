/*
 * Lets the person draw strokes with the pointer, and saves them for the tab. Strokes live in an
 * array that is changed in place, outside React's view. Pointer down starts a stroke in a ref,
 * moves extend it, and release appends it and calls `keep`, which saves, updates the count for the
 * toolbar and repaints. Undo and Clear change the same array and end in `keep` too.
 */
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Button, Download, Eraser, Highlighter, type Icon, IconButton, Pencil, Trash2, Undo2 } from "../../ui/index.ts";
import {
  CANVAS_COLOURS,
  CANVAS_SIZES,
  type CanvasStroke,
  drawStroke,
  readCanvasStrokes,
  saveCanvasStrokes,
} from "./canvas-strokes.ts";

const TOOLS: readonly [CanvasStroke["tool"], string, Icon][] = [
  ["pen", "Pen", Pencil],
  ["highlighter", "Highlighter", Highlighter],
  ["eraser", "Eraser", Eraser],
];

/** Canvas for sketches. Always white, like the image that is saved from it. */
export function CanvasTab({ tabId }: { tabId: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Read once, at mount, while `keep` saves under the current `tabId`. Each tab therefore needs
  // its own mounted instance. There is no setter: always change this array, never replace it.
  const [strokes] = useState(() => readCanvasStrokes(tabId));
  // The stroke being drawn, or null. As a ref, it grows with each pointer move without a render.
  const current = useRef<CanvasStroke | null>(null);
  // Copy of `strokes.length`; React would not notice a change to the array itself.
  const [count, setCount] = useState(strokes.length);
  /** Strokes that the last Clear removed. Undo restores them. */
  const cleared = useRef<CanvasStroke[]>([]);
  // Hides the hint from the first pointer down, when the count is still 0.
  const [started, setStarted] = useState(false);
  const [tool, setTool] = useState<CanvasStroke["tool"]>("pen");
  const [color, setColor] = useState<string>(CANVAS_COLOURS[0]);
  const [size, setSize] = useState<number>(4);

  // Reads only refs and the one array, so the copy that the resize effect captured at mount never
  // goes stale.
  function redraw() {
    const context = canvas.current?.getContext("2d");
    if (!context) return;
    const scale = devicePixelRatio || 1;
    // Strokes are in CSS pixels. At a scale of 2, the point (10, 5) lands on device pixel (20,
    // 10).
    context.setTransform(scale, 0, 0, scale, 0, 0);
    context.clearRect(0, 0, context.canvas.width, context.canvas.height);
    // Order matters: an eraser stroke removes only what was drawn before it.
    for (const stroke of strokes) drawStroke(context, stroke);
    if (current.current) drawStroke(context, current.current);
  }
  useEffect(() => {
    const sheet = canvas.current!;
    const area = sheet.parentElement!;
    const fit = () => {
      // At 1.5 device pixels per CSS pixel, 333 becomes 499.5 and then 500. The minimum of 1
      // matters for an area without size, since `drawImage` throws for a canvas that is 0 wide or
      // high.
      const pixels = (length: number) => Math.max(1, Math.round(length * (devicePixelRatio || 1)));
      // Setting the size empties a canvas and resets its context, so every fit must end with a
      // repaint.
      sheet.width = pixels(area.clientWidth);
      sheet.height = pixels(area.clientHeight);
      redraw();
    };
    const sizes = new ResizeObserver(fit);
    // Observing also reports the initial size, which brings the first painting of the stored
    // strokes.
    sizes.observe(area);
    return () => sizes.disconnect();
  }, []);

  const place = (event: PointerEvent): [number, number] => {
    const { left, top } = canvas.current!.getBoundingClientRect();
    // One decimal keeps the stored JSON short: 20.34 becomes 20.3.
    const round = (length: number) => Math.round(length * 10) / 10;
    return [round(event.clientX - left), round(event.clientY - top)];
  };
  function begin(event: PointerEvent<HTMLCanvasElement>) {
    // Only the main button draws, and a second pointer cannot replace a stroke in progress.
    if (event.button !== 0 || current.current) return;
    // With the capture, moves and the release still arrive when the pointer leaves the canvas.
    event.currentTarget.setPointerCapture(event.pointerId);
    // Tool, colour and size are fixed at the start. The first point alone already makes a dot, so
    // a plain click leaves a mark.
    current.current = { tool, color, size, points: [place(event)] };
    setStarted(true);
    redraw();
  }
  function go(event: PointerEvent) {
    if (!current.current) return;
    current.current.points.push(place(event));
    redraw();
  }
  // Also runs when the pointer is cancelled, so what was drawn until then is kept.
  function end() {
    if (!current.current) return;
    strokes.push(current.current);
    current.current = null;
    keep();
  }
  // Saving comes first, because it may drop the oldest strokes from the array. With 61,000 points
  // of which the oldest stroke has 2,000, that stroke goes, and the count and the repaint must
  // reflect it.
  function keep() {
    saveCanvasStrokes(tabId, strokes);
    setCount(strokes.length);
    setStarted(false);
    redraw();
  }
  function saveAsPng() {
    const drawn = canvas.current!;
    const picture = document.createElement("canvas");
    picture.width = drawn.width;
    picture.height = drawn.height;
    const context = picture.getContext("2d")!;
    // The canvas is transparent where nothing is drawn or the eraser went. The white must be laid
    // down before the drawing is copied over it.
    context.fillStyle = "#fff";
    context.fillRect(0, 0, picture.width, picture.height);
    context.drawImage(drawn, 0, 0);
    const link = document.createElement("a");
    link.download = "canvas.png";
    link.href = picture.toDataURL("image/png");
    link.click();
  }

  return (
    <div className="flex h-full flex-col">
      <div
        role="toolbar"
        aria-label="Drawing tools"
        className="flex h-11 flex-none items-center gap-1 overflow-x-auto border-b border-line px-2 [scrollbar-width:none] *:flex-none"
      >
        {TOOLS.map(([id, name, Sign]) => (
          <ToolButton key={id} name={name} pressed={tool === id} onClick={() => setTool(id)}>
            <Sign />
          </ToolButton>
        ))}
        <Rule />
        {CANVAS_COLOURS.map((value) => {
          const chosen = color === value && tool !== "eraser";
          return (
            <button
              key={value}
              type="button"
              aria-label={`Colour ${value}`}
              title="Colour"
              aria-pressed={chosen}
              className={`m-1 size-4.5 rounded-full outline-offset-2 ${chosen ? "outline-2 outline-ink" : ""}`}
              style={{ background: value, boxShadow: "inset 0 0 0 1px #ffffff40" }}
              onClick={() => {
                setColor(value);
                // The eraser ignores colour, so picking one returns to the pen; the highlighter
                // stays selected.
                if (tool === "eraser") setTool("pen");
              }}
            />
          );
        })}
        <Rule />
        {CANVAS_SIZES.map((value) => (
          <ToolButton key={value} name={`Size ${value}`} pressed={size === value} onClick={() => setSize(value)}>
            <span className="rounded-full bg-current" style={{ width: value + 3, height: value + 3 }} />
          </ToolButton>
        ))}
        <span className="min-w-2 flex-1!" />
        <IconButton
          label="Undo"
          size="small"
          disabled={!count && !cleared.current.length}
          onClick={() => {
            // Once no stroke is left to remove, this brings back the cleared ones. After clearing
            // five and drawing one, the first undo removes the new stroke and the second restores
            // the five. `splice(0)` empties the store, so they return only once.
            if (!strokes.pop()) strokes.push(...cleared.current.splice(0));
            keep();
          }}
        >
          <Undo2 />
        </IconButton>
        <IconButton
          label="Clear"
          size="small"
          disabled={!count}
          onClick={() => {
            // Empties the array in place and replaces what an earlier Clear had set aside. The
            // button is disabled at a count of 0, so an empty Clear cannot wipe that.
            cleared.current = strokes.splice(0);
            keep();
          }}
        >
          <Trash2 />
        </IconButton>
        <IconButton label="Save as PNG" size="small" disabled={!count} onClick={saveAsPng}>
          <Download />
        </IconButton>
      </div>
      <div className="relative min-h-0 flex-1 overflow-hidden" style={{ background: "#fff" }}>
        <canvas
          ref={canvas}
          aria-label="Canvas"
          className="absolute inset-0 size-full touch-none"
          style={{ cursor: tool === "eraser" ? "cell" : "crosshair" }}
          onPointerDown={begin}
          onPointerMove={go}
          onPointerUp={end}
          onPointerCancel={end}
        />
        {!count && !started && (
          <p className="pointer-events-none absolute inset-0 grid place-content-center" style={{ color: "#767676" }}>
            Draw anything here
          </p>
        )}
      </div>
    </div>
  );
}

/**
 * The content has no text, so `name` serves as both the accessible name and the tooltip.
 */
function ToolButton(props: { name: string; pressed: boolean; onClick: () => void; children: ReactNode }) {
  return (
    <Button
      variant="quiet"
      size="small"
      data-square=""
      aria-label={props.name}
      title={props.name}
      aria-pressed={props.pressed}
      className={props.pressed ? "bg-tint text-ink" : ""}
      onClick={props.onClick}
    >
      {props.children}
    </Button>
  );
}
/**
 * The toolbar's `*:flex-none` keeps this one-pixel line from shrinking away when the tools
 * overflow.
 */
const Rule = () => <span className="mx-1 h-5 w-px bg-line-strong" />;
