// Runs beside the scripts of a web page: tells Velmo what is typed into a field, which decides whether it is a secret.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.isVelmoListening) return;
  world.isVelmoListening = true;
  /** Some pages show in clear what was typed, in the same field. */
  const passwords = new WeakSet();
  const isDotted = (/** @type {any} */ field) =>
    field.type === "password" || !/^(?:none)?$/.test(getComputedStyle(field).getPropertyValue("-webkit-text-security"));

  const listen = (/** @type {string} */ name, /** @type {(field: any) => void} */ act) =>
    addEventListener(
      name,
      (event) => {
        const field = /** @type {any} */ (event.composedPath()[0]);
        if (event.isTrusted && /^(?:input|textarea)$/.test(field.localName)) act(field);
      },
      true,
    );
  const note = (/** @type {any} */ field) => {
    if (isDotted(field)) passwords.add(field);
  };
  listen("focusin", note);
  listen("input", (field) => {
    note(field);
    const root = field.getRootNode();
    // A code may have a box for each of its signs.
    const boxes = field.maxLength === 1 ? [...root.querySelectorAll("input[maxlength='1']")] : [];
    const value = boxes.length ? boxes.map((box) => box.value).join("") : field.value;
    if (value.length < 3 || value.length > 200) return;
    const attribute = (/** @type {string} */ name) => (field.getAttribute(name) ?? "").slice(0, 300);
    const called = attribute("aria-labelledby")
      .split(/\s+/)
      .map((id) => root.getElementById?.(id));
    const labels = [...(field.labels ?? []), ...called].map((label) => (label?.textContent ?? "").slice(0, 300));
    const about = {
      type: passwords.has(field) ? "password" : field.type,
      inCodeRow: boxes.length > 3 && boxes.length < 9,
      autocomplete: attribute("autocomplete"),
      name: attribute("name"),
      id: attribute("id"),
      inputmode: attribute("inputmode"),
      maxlength: attribute("maxlength"),
      label: [...labels, ...["aria-label", "placeholder", "title"].map(attribute)].join(" "),
    };
    world.velmoTyped?.(JSON.stringify({ value, about }));
  });
})();
