/**
 * Draws the pages that are laid over a window on canvases in the window's own page, and sends what a person does there
 * to the shell. It runs in a world of its own: the page's scripts can neither call it nor forge a click.
 */
import type { ViewInput, ViewPlace } from "./views-wire.ts";

declare const __velmoHostViews: (text: string) => void;

const drawn = new Map<number, HTMLCanvasElement>();

function tell(input: ViewInput) {
  __velmoHostViews(JSON.stringify(input));
}

const modifiersOf = (event: MouseEvent | KeyboardEvent) =>
  (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);

function make(id: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.tabIndex = -1;
  canvas.dataset.velmoView = String(id);
  const mouse = (type: Extract<ViewInput, { kind: "mouse" }>["type"]) => (event: MouseEvent) => {
    if (!event.isTrusted) return;
    // The window's own page sees none of it, as if another window were on top.
    event.stopImmediatePropagation();
    event.preventDefault();
    if (type === "mousePressed") canvas.focus({ preventScroll: true });
    const { offsetX, offsetY, button, buttons, detail } = event;
    const [deltaX, deltaY] = event instanceof WheelEvent ? [event.deltaX, event.deltaY] : [0, 0];
    tell({
      id,
      kind: "mouse",
      type,
      x: offsetX / canvas.clientWidth,
      y: offsetY / canvas.clientHeight,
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
    event.preventDefault();
    const { key, code, keyCode, repeat, location } = event;
    tell({ id, kind: "key", type, key, code, keyCode, repeat, location, modifiers: modifiersOf(event) });
  };
  canvas.addEventListener("keydown", key("keyDown"));
  canvas.addEventListener("keyup", key("keyUp"));
  canvas.addEventListener("focus", () => tell({ id, kind: "focus", on: true }));
  canvas.addEventListener("blur", () => tell({ id, kind: "focus", on: false }));
  return canvas;
}

Object.assign(globalThis, {
  __velmoViewPlace(places: ViewPlace[]) {
    for (const [id, canvas] of drawn) {
      if (places.some((place) => place.id === id)) continue;
      canvas.remove();
      drawn.delete(id);
    }
    places.forEach(({ id, x, y, width, height, radius }, at) => {
      const canvas = drawn.get(id) ?? make(id);
      drawn.set(id, canvas);
      canvas.style.cssText = `all:initial;position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px;border-radius:${radius}px;z-index:${2147480000 + at};cursor:default;outline:0;overflow:clip`;
      if (!canvas.isConnected) document.documentElement.append(canvas);
    });
  },
  async __velmoViewDraw(id: number, picture: string) {
    const canvas = drawn.get(id);
    if (!canvas) return;
    const bytes = Uint8Array.from(atob(picture), (char) => char.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    if (canvas.width !== image.width) canvas.width = image.width;
    if (canvas.height !== image.height) canvas.height = image.height;
    canvas.getContext("2d")?.drawImage(image, 0, 0);
    image.close();
  },
  __velmoViewFocus(id: number) {
    drawn.get(id)?.focus({ preventScroll: true });
  },
});
tell({ kind: "ready" });
