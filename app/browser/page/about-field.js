// Page script in an isolated world: describes form fields, so that Velmo can recognise those for secrets.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.velmoAbout) return;
  /** Fields that were masked at any time: "Show password" buttons change the type of the same field. */
  const passwords = new WeakSet();
  const isDotted = (/** @type {any} */ field) =>
    field.type === "password" || !/^(?:none)?$/.test(getComputedStyle(field).getPropertyValue("-webkit-text-security"));
  const isLine = (/** @type {any} */ field) => /^(?:input|textarea)$/.test(field.localName);
  const note = (/** @type {any} */ field) => {
    if (isLine(field) && isDotted(field)) passwords.add(field);
  };
  for (const name of ["focusin", "input"])
    addEventListener(name, (event) => event.isTrusted && note(event.composedPath()[0]), true);

  /** The single-character inputs of a code, such as a one-time password. */
  world.velmoBoxes = (/** @type {any} */ field) =>
    field.maxLength === 1 ? [...field.getRootNode().querySelectorAll("input[maxlength='1']")] : [];
  world.velmoAbout = (/** @type {any} */ field) => {
    const { length } = world.velmoBoxes(field);
    const attribute = (/** @type {string} */ name) => (field.getAttribute(name) ?? "").slice(0, 300);
    const called = attribute("aria-labelledby")
      .split(/\s+/)
      .map((id) => field.getRootNode().getElementById?.(id));
    const labels = [...(field.labels ?? []), ...called].map((label) => (label?.textContent ?? "").trim().slice(0, 300));
    note(field);
    return {
      type: passwords.has(field) ? "password" : (field.type ?? ""),
      inCodeRow: length > 2 && length < 9,
      autocomplete: attribute("autocomplete"),
      name: attribute("name"),
      id: attribute("id"),
      inputmode: attribute("inputmode"),
      maxlength: attribute("maxlength"),
      label: [...labels, ...["aria-label", "placeholder", "title"].map(attribute)].filter(Boolean).join(" "),
    };
  };
})();
