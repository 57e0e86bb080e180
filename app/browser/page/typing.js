// Runs beside the scripts of a web page: notes in which fields the person writes, until they send what is in them.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.velmoWritten) return;
  /** When each field got its last letter. @type {Map<any, number>} */
  const fields = new Map();
  const followed = new WeakSet();
  let typed = 0;
  let pressed = 0;
  let isAgentsKey = false;
  const NO_TEXT = /^(button|submit|checkbox|radio|file|image|reset|hidden|range|color)$/;

  function note(/** @type {any} */ field) {
    for (const known of fields.keys()) if (!known.isConnected) fields.delete(known);
    fields.set(field, Date.now());
  }

  function follow(/** @type {any} */ view) {
    if (followed.has(view.document)) return;
    followed.add(view.document);
    const on = (/** @type {string} */ name, /** @type {(event: any, at: any) => void} */ act) =>
      view.addEventListener(name, (/** @type {any} */ event) => event.isTrusted && act(event, event.composedPath()[0]), true);

    on("keydown", ({ key, ctrlKey, metaKey, altKey, isComposing }, at) => {
      const isLetter = key.length === 1 ? altKey || !(ctrlKey || metaKey) : /^(Process|Dead|Unidentified)$/.test(key);
      if (isLetter && !isAgentsKey) typed = Date.now();
      isAgentsKey = false;
      if (key !== "Enter" || isComposing) return;
      pressed = Date.now();
      if (at.localName === "input") fields.delete(at);
    });
    on("click", () => {
      pressed = Date.now();
    });
    on("submit", (_event, form) => {
      for (const field of fields.keys()) if (field.form === form) fields.delete(field);
    });
    on("input", ({ inputType }, at) => {
      // What the agent types comes without keys.
      const isTheirs = Date.now() - typed < 1_000 || /^insertFrom/.test(inputType);
      typed = 0;
      if (isTheirs && !(at.localName === "input" && NO_TEXT.test(at.type))) note(at);
    });
    // A page within the page says nothing of itself out here; its window is reachable when it is of the same site.
    const enter = () => {
      const inner = view.document.activeElement?.contentDocument?.defaultView;
      if (inner) follow(inner);
    };
    view.addEventListener("blur", enter);
    enter();
  }
  follow(window);

  // Whoever comes back to a page finds there what they had written.
  function comeBack() {
    const [arrival] = /** @type {any[]} */ (performance.getEntriesByType("navigation"));
    if (arrival?.type !== "back_forward") return;
    for (const field of document.querySelectorAll("textarea")) if (field.value !== field.defaultValue) note(field);
  }
  if (document.readyState === "complete") comeBack();
  else addEventListener("pageshow", comeBack, { once: true });

  /** Of a web component that lets nobody look inside, only the outside is known. */
  const isFilled = (/** @type {any} */ field) =>
    String(field.value ?? (field.isContentEditable ? field.textContent : "closed")).trim() !== "";

  world.velmoAgentKey = () => {
    isAgentsKey = true;
  };

  /** What stands in the frame at that place and in those within it; null when there is nothing. */
  world.velmoWritten = (/** @type {number[]} */ place) => {
    /** @type {any} */
    let frame = window;
    for (const at of place) frame = frame?.[at];
    const isInside = (/** @type {any} */ view) => view === frame || (view !== window && isInside(view.parent));
    const held = [...fields].filter(([field]) => {
      const view = field.isConnected && field.ownerDocument.defaultView;
      return view && isInside(view) && isFilled(field);
    });
    return held.length ? { typed: Math.max(...held.map(([, at]) => at)), pressed } : null;
  };
})();
