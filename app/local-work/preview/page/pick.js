// Runs in an isolated world of the previewed page. Returns a promise of the element that the person clicked, or of null.
(() => {
  const MAX_STEPS = 8;
  const NAMING = ["data-testid", "data-test", "data-cy", "name", "aria-label"];
  const escaped = (/** @type {string} */ name) => name.replace(/[^a-zA-Z0-9_-]/g, "\\$&");

  /** Whether a person wrote the class name. Generated names change with the next build. */
  const isStable = (/** @type {string} */ name) =>
    /^[a-z][\w-]{0,40}$/i.test(name) && !/\d{3}|^(css|js|sc|jsx|svelte)-/.test(name) && !/^[a-z]{1,2}[a-zA-Z0-9]{5,}$/.test(name);

  /** Returns a selector that matches only this element, with as few steps as possible. */
  function buildSelector(/** @type {Element} */ picked, /** @type {(selector: string) => number} */ count) {
    const isUnique = (/** @type {string} */ selector) => count(selector) === 1;

    /** @returns {[selector: string, done: boolean]} */
    function stepOf(/** @type {Element} */ element) {
      if (/^[a-z][\w-]*$/i.test(element.id) && isUnique(`#${element.id}`)) return [`#${element.id}`, true];
      const tag = escaped(element.localName);
      for (const name of NAMING) {
        const value = element.getAttribute(name);
        if (!value || value.length >= 60) continue;
        const named = `${tag}[${name}="${value.replace(/["\\]/g, "\\$&")}"]`;
        if (isUnique(named)) return [named, true];
      }
      const classes = [...element.classList].filter(isStable).slice(0, 3);
      const step = [tag, ...classes].join(".");
      const alike = [...(element.parentElement?.children ?? [])].filter(({ localName }) => localName === element.localName);
      return [isUnique(step) || alike.length < 2 ? step : `${step}:nth-of-type(${alike.indexOf(element) + 1})`, false];
    }

    let path = "";
    /** @type {Element | null} */
    let element = picked;
    for (let steps = 0; element?.parentElement && steps < MAX_STEPS; steps++) {
      const [step, done] = stepOf(element);
      path = path ? `${step} > ${path}` : step;
      if (done || isUnique(path)) break;
      element = element.parentElement;
    }
    return path || picked.localName;
  }

  function count(/** @type {string} */ selector) {
    try {
      return document.querySelectorAll(selector).length;
    } catch {
      return 0;
    }
  }

  function describe(/** @type {any} */ element, /** @type {any} */ inner) {
    const { left, top, width, height } = element.getBoundingClientRect();
    const named = [element.getAttribute("aria-label"), element.getAttribute("alt")];
    const text = [element.innerText, element.textContent, ...named, inner?.innerText];
    return {
      selector: buildSelector(element, count),
      tag: element.tagName.toLowerCase(),
      id: element.id || "",
      classes: [...element.classList].slice(0, 6),
      text: (text.find((words) => words?.trim()) ?? "").trim().slice(0, 400),
      rect: { x: Math.round(left), y: Math.round(top), width: Math.round(width), height: Math.round(height) },
      url: location.href,
      title: document.title || "",
    };
  }

  const root = document.documentElement;
  const overlay = document.createElement("div");
  overlay.style.cssText = "all: initial; position: fixed; inset: 0; z-index: 2147483647; pointer-events: none";
  const shadow = overlay.attachShadow({ mode: "closed" });
  const box = document.createElement("div");
  box.style.cssText =
    "position: fixed; box-sizing: border-box; border: 2px solid #3b6fe0; border-radius: 4px; background: rgb(59 111 224 / 14%)";
  const label = document.createElement("div");
  label.style.cssText =
    "position: fixed; padding: 2px 6px; border-radius: 4px; background: #1b1b19; color: #fff; font: 11px/16px ui-monospace, monospace; white-space: pre";
  box.hidden = label.hidden = true;
  shadow.append(box, label);
  root.append(overlay);
  const cursor = root.style.cursor;
  root.style.cursor = "crosshair";

  /** @type {Element | null} */
  let current = null;
  function outline() {
    box.hidden = label.hidden = !current;
    if (!current) return;
    const { left, top, bottom, width, height } = current.getBoundingClientRect();
    Object.assign(box.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
    const name = current.tagName.toLowerCase() + (current.id ? `#${current.id}` : "");
    label.textContent = `${name}  ${Math.round(width)} x ${Math.round(height)}`;
    label.style.left = `${Math.max(0, Math.min(left, innerWidth - 200))}px`;
    label.style.top = `${top > 24 ? top - 24 : bottom + 4}px`;
  }

  return new Promise((resolve) => {
    const block = (/** @type {Event} */ event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    const under = (/** @type {MouseEvent} */ event) =>
      document.elementsFromPoint(event.clientX, event.clientY).find((element) => element !== overlay) ?? null;
    /** Returns the element at this position inside a web component. */
    const inside = (/** @type {Element | null} */ element, /** @type {MouseEvent} */ event) =>
      element?.shadowRoot?.elementFromPoint(event.clientX, event.clientY);
    const point = (/** @type {MouseEvent} */ event) => {
      current = under(event);
      // Frames and disabled controls don't pass on clicks: above them, the overlay takes the click.
      overlay.style.pointerEvents = current?.closest("iframe, frame, object, embed, :disabled") ? "auto" : "none";
      outline();
    };

    /** @type {Record<string, (event: any) => void>} */
    const listeners = {
      mouseover: point,
      mousemove: point,
      scroll: outline,
      // Menus open on `pointerdown`, before the click.
      pointerdown: block,
      pointerup: block,
      mousedown: block,
      mouseup: block,
      click(event) {
        block(event);
        const element = under(event);
        finish(element && describe(element, inside(element, event)));
      },
      keydown(event) {
        if (event.key !== "Escape") return;
        block(event);
        finish(null);
      },
    };
    for (const [name, listener] of Object.entries(listeners)) addEventListener(name, listener, true);
    Object.assign(globalThis, { __velmoPickCancel: () => finish(null) });

    function finish(/** @type {object | null} */ pick) {
      for (const [name, listener] of Object.entries(listeners)) removeEventListener(name, listener, true);
      root.style.cursor = cursor;
      overlay.remove();
      Reflect.deleteProperty(globalThis, "__velmoPickCancel");
      resolve(pick);
    }
  });
})();
