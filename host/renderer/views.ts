/**
 * Draws overlay pages on canvases in the window's own page, and sends mouse and keyboard input to the main process. It runs in an isolated
 * world, so the page's scripts can neither call it nor forge a click.
 */
import type { ViewInput, ViewPlace } from "./views-wire.ts";

declare const __velmoHostViews: (text: string) => void;

/** The canvas of an overlay page, with a hidden text field that has the focus, because input methods need one. */
type Drawn = { canvas: HTMLCanvasElement; field: HTMLTextAreaElement };
const drawn = new Map<number, Drawn>();
/** Id of the page that had the focus when it was removed. */
let left = 0;

function tell(input: ViewInput) {
  __velmoHostViews(JSON.stringify(input));
}

const modifiersOf = (event: MouseEvent | KeyboardEvent) =>
  (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);

function make(id: number): Drawn {
  const canvas = document.createElement("canvas");
  const field = document.createElement("textarea");
  field.tabIndex = -1;
  field.ariaHidden = "true";
  for (const element of [canvas, field]) element.dataset.velmoView = String(id);
  const mouse = (type: Extract<ViewInput, { kind: "mouse" }>["type"]) => (event: MouseEvent) => {
    if (!event.isTrusted) return;
    // Hide the event from the window's own page, as if another window were above it.
    event.stopImmediatePropagation();
    event.preventDefault();
    if (type === "mousePressed") {
      // Move the field, because the input method opens its window next to it.
      Object.assign(field.style, { left: `${event.clientX}px`, top: `${event.clientY}px` });
      field.focus({ preventScroll: true });
    }
    const { offsetX, offsetY, screenX, screenY, button, buttons, detail } = event;
    const [deltaX, deltaY] = event instanceof WheelEvent ? [event.deltaX, event.deltaY] : [0, 0];
    tell({
      id,
      kind: "mouse",
      type,
      x: offsetX / canvas.clientWidth,
      y: offsetY / canvas.clientHeight,
      screenX,
      screenY,
      button,
      buttons,
      clickCount: type === "mouseMoved" ? 0 : detail || 1,
      deltaX,
      deltaY,
      modifiers: modifiersOf(event),
    });
  };
  canvas.addEventListener("pointerdown", (event) => canvas.setPointerCapture(event.pointerId));
  canvas.addEventListener("mousedown", mouse("mousePressed"));
  canvas.addEventListener("mouseup", mouse("mouseReleased"));
  canvas.addEventListener("mousemove", mouse("mouseMoved"));
  canvas.addEventListener("wheel", mouse("mouseWheel"), { passive: false });
  for (const type of ["click", "dblclick", "auxclick", "contextmenu", "pointerup", "pointermove"] as const) {
    canvas.addEventListener(type, (event) => {
      event.stopImmediatePropagation();
      event.preventDefault();
    });
  }
  const key = (type: "keyDown" | "keyUp") => (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    event.stopImmediatePropagation();
    // Keys of the input method. The composition events contain the result.
    if (event.isComposing || event.key === "Dead" || event.key === "Process" || event.key === "Unidentified") return;
    event.preventDefault();
    const { key, code, keyCode, repeat, location } = event;
    tell({ id, kind: "key", type, key, code, keyCode, repeat, location, modifiers: modifiersOf(event) });
  };
  field.addEventListener("keydown", key("keyDown"));
  field.addEventListener("keyup", key("keyUp"));
  field.addEventListener("compositionupdate", ({ data }) => tell({ id, kind: "text", text: data, unfinished: true }));
  field.addEventListener("compositionend", ({ data }) => {
    tell({ id, kind: "text", text: data, unfinished: false });
    field.value = "";
  });
  field.addEventListener("input", (event) => {
    const { data, isComposing, inputType } = event as InputEvent;
    if (isComposing || inputType === "insertCompositionText") return;
    if (data) tell({ id, kind: "text", text: data, unfinished: false });
    field.value = "";
  });
  field.addEventListener("focus", () => tell({ id, kind: "focus", on: true }));
  field.addEventListener("blur", () => tell({ id, kind: "focus", on: false }));
  return { canvas, field };
}

Object.assign(globalThis, {
  __velmoViewPlace(places: ViewPlace[]) {
    for (const [id, { canvas, field }] of drawn) {
      if (places.some((place) => place.id === id)) continue;
      if (document.activeElement === field) left = id;
      canvas.remove();
      field.remove();
      drawn.delete(id);
    }
    places.forEach(({ id, x, y, width, height, radius }, at) => {
      const { canvas, field } = drawn.get(id) ?? make(id);
      drawn.set(id, { canvas, field });
      const { cursor } = canvas.style;
      canvas.style.cssText = `all:initial;position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px;border-radius:${radius}px;z-index:${2147480000 + at};cursor:${cursor || "default"};outline:0;overflow:clip`;
      if (canvas.isConnected) return;
      field.style.cssText = `all:initial;position:fixed;left:${x}px;top:${y}px;width:1px;height:1px;opacity:0;pointer-events:none;z-index:${2147480000 + at}`;
      document.documentElement.append(canvas, field);
      // A page that was only hidden for a moment gets the focus back.
      if (left === id && document.activeElement === document.body) field.focus({ preventScroll: true });
      if (left === id) left = 0;
    });
  },
  async __velmoViewDraw(id: number, picture: string) {
    const canvas = drawn.get(id)?.canvas;
    if (!canvas) return;
    const bytes = Uint8Array.from(atob(picture), (char) => char.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    if (canvas.width !== image.width) canvas.width = image.width;
    if (canvas.height !== image.height) canvas.height = image.height;
    canvas.getContext("2d")?.drawImage(image, 0, 0);
    image.close();
  },
  __velmoViewFocus(id: number) {
    drawn.get(id)?.field.focus({ preventScroll: true });
  },
  /** Returns the id of the overlay page with the focus, or 0 for the window's own page. */
  __velmoViewInUse: () => Number((document.activeElement as HTMLElement | null)?.dataset.velmoView ?? 0),
  /** Sets the cursor and the tooltip of an overlay page. */
  __velmoViewPoint(id: number, cursor: string, tip: string) {
    const canvas = drawn.get(id)?.canvas;
    if (!canvas) return;
    canvas.style.cursor = cursor;
    canvas.title = tip;
  },
});

// This script runs before the document has a root element.
const ready = () => tell({ kind: "ready", density: devicePixelRatio });
if (document.documentElement) ready();
else {
  new MutationObserver((_records, observer) => {
    observer.disconnect();
    ready();
  }).observe(document, { childList: true });
}
