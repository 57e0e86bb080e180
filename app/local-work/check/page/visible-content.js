// Runs in the checked page: returns a report of what the person would see.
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

  // Next.js has its portal on every page, for a badge. Only an open dialog in it is an error.
  const OVERLAYS =
    "vite-error-overlay, #webpack-dev-server-client-overlay, nextjs-portal, #react-refresh-overlay, rsbuild-error-overlay, parcel-error-overlay";
  const overlay = [...document.querySelectorAll(OVERLAYS)]
    .map((element) => (element.matches("nextjs-portal") ? dialogOf(element) : element))
    .find((element) => element != null);
  const shown = overlay && overlayText(overlay).slice(0, 1500);

  // Hide the developer tools that frameworks show on a page: they aren't its content.
  const TOOLS = "nextjs-portal, astro-dev-toolbar, #nuxt-devtools-container, #__vue-devtools-container__";
  for (const tool of /** @type {NodeListOf<HTMLElement>} */ (document.querySelectorAll(TOOLS)))
    tool.style.display = dialogOf(tool) ? "" : "none";

  const { body } = document;
  if (!body) return { overlay: null, text: 0, elements: 0, drawn: 0, below: false, isRootEmpty: false, title: document.title };
  const styleOf = (/** @type {Element} */ element) => getComputedStyle(element);
  const boxOf = (/** @type {Element} */ element) => element.getBoundingClientRect();
  const isOnScreen = (/** @type {DOMRect} */ { top, left, right, bottom, width, height }) =>
    width > 0 && height > 0 && right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
  const hasOwnText = (/** @type {Element} */ element) =>
    [...element.childNodes].some((node) => node.nodeType === 3 && (node.textContent ?? "").trim().length > 1);
  /** Returns the outermost transparent element that contains this element, or is it. Null for elements that only lie over the page. */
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

  // Count the visible and the invisible text on the first screen.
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

  // Find a layer that covers the whole page and is empty, or contains only a loading message.
  const ASKS =
    /^\W*(?:(?:please wait|just a moment|one moment)\b.{0,40}|loading(?: (?:data|page|app|content|your|the)\b.{0,20})?\W*)$/i;
  const GOES_ON = /^\W*(?:loading|fetching|initiali[sz]ing|starting up)(?: [\w'’]+){0,4} ?(?:…|\.{2,3})\W*$/i;
  const isWaiting = (/** @type {string} */ text) => ASKS.test(text) || GOES_ON.test(text);
  const layerAt = (/** @type {number} */ x, /** @type {number} */ y) => {
    for (let node = document.elementFromPoint(x, y); node && node !== body; node = node.parentElement) {
      const { width, height } = boxOf(node);
      if (/fixed|absolute/.test(styleOf(node).position) && width >= innerWidth * 0.95 && height >= innerHeight * 0.95)
        return node;
    }
    return null;
  };
  const DRAWN = "canvas, video, iframe, img, picture, svg, object, embed, input, button";
  const points = [0.1, 0.35, 0.65, 0.9].flatMap((x) => [0.1, 0.35, 0.65, 0.9].map((y) => [x, y]));
  const layers = new Set(points.map(([x = 0, y = 0]) => layerAt(innerWidth * x, innerHeight * y)));
  const layer = layers.size === 1 ? [...layers][0] : null;
  const words = layer ? oneLine(/** @type {any} */ (layer).innerText) : "";
  const isCover =
    layer != null &&
    (!words || isWaiting(words)) &&
    !layer.querySelector("canvas, video, iframe, input, button, a[href], object, embed") &&
    !layer.matches("canvas, video, iframe, img, picture, svg, a") &&
    [layer, ...layer.querySelectorAll("*")].some((node) => {
      const { backgroundColor, backgroundImage } = styleOf(node);
      return backgroundImage !== "none" || !/^(?:transparent|rgba\(.*, 0(?:\.[0-4]\d*)?\))$/.test(backgroundColor);
    }) &&
    written.some((element) => !layer.contains(element) && isOnScreen(boxOf(element)));

  // Find parts of the first screen that look broken.
  const ownText = (/** @type {Element} */ element) =>
    oneLine([...element.childNodes].map((node) => (node.nodeType === 3 ? node.textContent : " ")).join(""));
  const isShown = (/** @type {Element} */ element) =>
    isOnScreen(boxOf(element)) && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  const QUOTED = "code, pre, samp, kbd, [contenteditable]";
  const onScreen = written.slice(0, 3000).filter((element) => !element.closest(QUOTED) && isShown(element));
  const stuck = onScreen.map(ownText).find((text) => GOES_ON.test(text) || /^\W*loading\W*$/i.test(text));

  // Find texts anywhere on the page that may contain a missing value.
  const text = oneLine(body.innerText);
  const NO_VALUE = /\{\{[^{}]{1,60}\}\}|\[object \w+\]|\b(?:undefined|NaN)\b|\bInvalid Date\b/;
  const isThere = (/** @type {Element} */ element) =>
    boxOf(element).width > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  const around = (/** @type {any} */ element) => {
    const whole = styleOf(element).display === "inline" ? oneLine(element.parentElement?.innerText) : "";
    return whole && whole.length < 100 ? whole : ownText(element);
  };
  const noValue = [
    ...written.filter((element) => NO_VALUE.test(ownText(element)) && !element.closest(QUOTED) && isThere(element)),
    ...[...body.querySelectorAll("input, textarea")].filter(
      (/** @type {any} */ field) => NO_VALUE.test(field.value) && isThere(field),
    ),
  ]
    .slice(0, 50)
    .map((/** @type {any} */ element) =>
      element.matches("input, textarea")
        ? { own: element.value, said: element.value }
        : { own: ownText(element), said: around(element) },
    );

  const isClearCanvas = (/** @type {HTMLCanvasElement} */ canvas) => {
    const small = document.createElement("canvas");
    [small.width, small.height] = [64, 64];
    const drawing = small.getContext("2d");
    if (!drawing || !canvas.width || !canvas.height) return true;
    try {
      drawing.drawImage(canvas, 0, 0, 64, 64);
      const { data } = drawing.getImageData(0, 0, 64, 64);
      // Decorative animations leave most of the canvas transparent.
      return data.filter((value, at) => at % 4 === 3 && value > 20).length < 64 * 16;
    } catch {
      // The canvas contains an image from another site and can't be read.
      return false;
    }
  };
  /** Returns an invisible element that covers a control and gets its clicks. */
  const unseenOver = (/** @type {Element} */ control) => {
    const { left, top, width, height } = boxOf(control);
    const hit = document.elementFromPoint(left + width / 2, top + height / 2);
    if (!hit || hit.contains(control) || control.contains(hit) || control.closest("label")?.contains(hit)) return null;
    if (hit.closest("a, button, input, select, textarea, label, summary, [onclick], [role], [tabindex]")) return null;
    let layer = hit;
    while (layer.parentElement && !layer.parentElement.contains(control)) layer = layer.parentElement;
    if (!layer.checkVisibility({ opacityProperty: true })) return layer;
    const parts = [layer, ...layer.querySelectorAll("*")];
    const isDrawn = (/** @type {Element} */ part) =>
      part instanceof HTMLCanvasElement ? !isClearCanvas(part) : part.matches(DRAWN) || part.shadowRoot !== null;
    const isEmpty = !oneLine(/** @type {any} */ (layer).innerText) && !parts.some(isDrawn);
    const isClear = parts.every((part) =>
      [styleOf(part), getComputedStyle(part, "::before"), getComputedStyle(part, "::after")].every(
        ({ backgroundColor, backgroundImage, backdropFilter, borderTopWidth, content }) =>
          backgroundImage === "none" &&
          /^(?:transparent|rgba\(.*, 0(?:\.0\d*)?\))$/.test(backgroundColor) &&
          (backdropFilter ?? "none") === "none" &&
          borderTopWidth === "0px" &&
          /^(?:none|normal|"")$/.test(content),
      ),
    );
    return isEmpty && isClear ? layer : null;
  };
  const pressed = [...body.querySelectorAll("button, a[href], input, select, textarea, [role=button]")].filter(
    (control) =>
      !control.matches(":disabled, [aria-hidden=true] *") && isShown(control) && styleOf(control).pointerEvents !== "none",
  );
  let covered = null;
  for (const control of pressed.slice(0, 200)) {
    const layer = unseenOver(control);
    if (!layer) continue;
    const { innerText, value, placeholder } = /** @type {any} */ (control);
    const { width, height } = boxOf(layer);
    // A smaller element may be clickable on purpose, such as a whole card.
    const whole = width > innerWidth * 0.9 && height > innerHeight * 0.9;
    covered ??= { control: "", layer: "", whole: false };
    if (covered.control && !whole) continue;
    const name = oneLine(innerText || value || placeholder).slice(0, 60) || nameOf(control);
    covered = { control: name, layer: nameOf(layer), whole };
    if (whole) break;
  }

  const controls = body.querySelectorAll(
    "img, svg, canvas, video, audio, input, button, textarea, select, iframe, object, embed",
  );
  const rooted = [...body.querySelectorAll("*")].filter((element) => element.shadowRoot && !element.matches(TOOLS));
  return {
    overlay: !overlay ? null : shown || (overlay.matches("iframe") ? "A build error overlay is showing." : ""),
    text: text.length + rooted.reduce((sum, element) => sum + textIn(element.shadowRoot).length, 0),
    elements: controls.length,
    // A screenshot may not contain these elements.
    drawn: [...body.querySelectorAll("canvas, video, iframe, object, embed")].filter((element) => isOnScreen(boxOf(element)))
      .length,
    below,
    isRootEmpty: [...body.querySelectorAll("#root, #app, #__next, #__nuxt")].some(({ children }) => !children.length),
    title: document.title,
    waiting: isWaiting(text) && !body.querySelector("button, input, a[href], textarea") ? text : null,
    cover: isCover && layer ? nameOf(layer) : null,
    stuck: stuck ?? null,
    noValue,
    covered,
    faded: faded && unseen > 40 && unseen > seen ? nameOf(faded) : null,
  };
})();
