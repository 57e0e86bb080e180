/** Reports the cursor and the tooltip for a page that is drawn in another window. */
declare const __velmoHostPointer: (text: string) => void;

let told = "";

/** Whether there is selectable text at the mouse position. */
function isOnText({ clientX: x, clientY: y }: MouseEvent, element: Element): boolean {
  if (getComputedStyle(element).userSelect === "none") return false;
  const { offsetNode: node, offset = 0 } = document.caretPositionFromPoint(x, y) ?? {};
  if (!(node instanceof Text)) return false;
  const range = document.createRange();
  range.setStart(node, Math.max(0, offset - 1));
  range.setEnd(node, Math.min(node.length, offset + 1));
  return [...range.getClientRects()].some(({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom);
}

addEventListener(
  "mousemove",
  (event) => {
    const element = event.composedPath()[0];
    if (!event.isTrusted || !(element instanceof Element)) return;
    // Ignore custom cursor images, which the window would have to load. Use the fallback after the last comma.
    const own = getComputedStyle(element).cursor.split(",").at(-1)!.trim();
    const cursor = own !== "auto" ? own : isOnText(event, element) ? "text" : "default";
    const now = JSON.stringify([cursor, element.closest<HTMLElement>("[title]")?.title ?? ""]);
    if (now === told) return;
    told = now;
    __velmoHostPointer(now);
  },
  { capture: true, passive: true },
);
