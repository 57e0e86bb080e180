// Runs in the checked page: what somebody would see of it. Its value is the report.
(() => {
  const oneLine = (/** @type {string | null | undefined} */ text) => (text ?? "").replace(/\s+/g, " ").trim();
  const textIn = (/** @type {any} */ root) =>
    [...root.children]
      .filter((part) => !part.matches("style, script, template"))
      .map((part) => part.innerText ?? part.textContent)
      .join("\n")
      .trim();
  const overlayText = (/** @type {any} */ element) => {
    if (element.matches("iframe")) return element.contentDocument?.body?.innerText?.trim() ?? "";
    return element.shadowRoot ? textIn(element.shadowRoot) : textIn({ children: [element] });
  };
  const dialogOf = (/** @type {Element} */ portal) => {
    const dialog = portal.shadowRoot?.querySelector("[data-nextjs-dialog]");
    return dialog?.closest("[data-rendered=false]") ? null : dialog;
  };

  // Next.js keeps its portal on every page, for a badge; only an open dialog in it is an error.
  const OVERLAYS =
    "vite-error-overlay, #webpack-dev-server-client-overlay, nextjs-portal, #react-refresh-overlay, rsbuild-error-overlay, parcel-error-overlay";
  const overlay = [...document.querySelectorAll(OVERLAYS)]
    .map((element) => (element.matches("nextjs-portal") ? dialogOf(element) : element))
    .find((element) => element != null);
  const shown = overlay && overlayText(overlay).slice(0, 1500);

  const { body } = document;
  if (!body) return { overlay: null, text: 0, elements: 0, drawn: 0, below: false, title: document.title };
  const styleOf = (/** @type {Element} */ element) => getComputedStyle(element);
  const boxOf = (/** @type {Element} */ element) => element.getBoundingClientRect();
  const isOnScreen = (/** @type {DOMRect} */ { top, left, right, bottom, width, height }) =>
    width > 0 && height > 0 && right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
  const hasOwnText = (/** @type {Element} */ element) =>
    [...element.childNodes].some((node) => node.nodeType === 3 && (node.textContent ?? "").trim().length > 1);
  /** The farthest ancestor, itself included, that fades an element out; none for what is only laid over the page. */
  const fadedBy = (/** @type {Element} */ element) => {
    let found = null;
    for (let node = /** @type {Element | null} */ (element); node && node !== body.parentElement; node = node.parentElement) {
      const { opacity, position, visibility } = styleOf(node);
      if (/absolute|fixed/.test(position)) return null;
      if (Number(opacity) < 0.05 || (visibility === "hidden" && node === body)) found = node;
    }
    return found;
  };
  const nameOf = (/** @type {any} */ element) => {
    const classes = typeof element.className === "string" ? element.className.trim().split(/\s+/).filter(Boolean) : [];
    return `<${element.tagName.toLowerCase()}${element.id ? ` id="${element.id}"` : ""}${classes.length ? ` class="${classes.slice(0, 3).join(" ")}"` : ""}>`;
  };

  // What is written on the first screen, and how much of it nobody can see.
  const written = [...body.querySelectorAll("*")].filter(
    (element) => !element.matches("script, style, noscript, template, option") && hasOwnText(element),
  );
  let seen = 0;
  let unseen = 0;
  let below = false;
  /** @type {Element | null} */
  let faded = null;
  for (const element of written.slice(0, 3000)) {
    const box = boxOf(element);
    const length = oneLine(element.textContent).length;
    if (!isOnScreen(box)) {
      below ||= box.width > 0 && box.top >= innerHeight && box.left < innerWidth && box.right > 0;
      continue;
    }
    const by = fadedBy(element);
    if (by) {
      unseen += length;
      faded ??= by;
    } else seen += length;
  }

  // A layer over the whole page that holds nothing, or only asks for patience, with the page itself beneath it.
  const WAITING = /^\W*(?:loading|please wait|just a moment|one moment|initiali[sz]ing|starting up)\b.{0,30}$/i;
  const layerAt = (/** @type {number} */ x, /** @type {number} */ y) => {
    for (let node = document.elementFromPoint(x, y); node && node !== body; node = node.parentElement) {
      const { width, height } = boxOf(node);
      if (/fixed|absolute/.test(styleOf(node).position) && width >= innerWidth * 0.95 && height >= innerHeight * 0.95)
        return node;
    }
    return null;
  };
  const points = [0.1, 0.35, 0.65, 0.9].flatMap((x) => [0.1, 0.35, 0.65, 0.9].map((y) => [x, y]));
  const layers = new Set(points.map(([x = 0, y = 0]) => layerAt(innerWidth * x, innerHeight * y)));
  const layer = layers.size === 1 ? [...layers][0] : null;
  const words = layer ? oneLine(/** @type {any} */ (layer).innerText) : "";
  const isCover =
    layer != null &&
    (!words || WAITING.test(words)) &&
    !layer.querySelector("canvas, video, iframe, input, button, a[href], object, embed") &&
    !layer.matches("canvas, video, iframe, img, picture, svg, a") &&
    [layer, ...layer.querySelectorAll("*")].some((node) => {
      const { backgroundColor, backgroundImage } = styleOf(node);
      return backgroundImage !== "none" || !/^(?:transparent|rgba\(.*, 0(?:\.[0-4]\d*)?\))$/.test(backgroundColor);
    }) &&
    written.some((element) => !layer.contains(element) && isOnScreen(boxOf(element)));

  const text = oneLine(body.innerText);
  const controls = body.querySelectorAll(
    "img, svg, canvas, video, audio, input, button, textarea, select, iframe, object, embed",
  );
  const rooted = [...body.querySelectorAll("*")].filter((element) => element.shadowRoot);
  return {
    overlay: !overlay ? null : shown || (overlay.matches("iframe") ? "A build error overlay is showing." : ""),
    text: text.length + rooted.reduce((sum, element) => sum + textIn(element.shadowRoot).length, 0),
    elements: controls.length,
    // What draws itself, whose picture may not be had.
    drawn: [...body.querySelectorAll("canvas, video, iframe, object, embed")].filter((element) => isOnScreen(boxOf(element)))
      .length,
    below,
    title: document.title,
    waiting: WAITING.test(text) && !body.querySelector("button, input, a[href], textarea") ? text : null,
    cover: isCover && layer ? nameOf(layer) : null,
    faded: faded && unseen > 40 && unseen > seen ? nameOf(faded) : null,
  };
})();
