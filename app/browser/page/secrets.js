// Page script in an isolated world: reports text as it is typed. Velmo decides whether the text is a secret.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.isVelmoListening) return;
  world.isVelmoListening = true;
  addEventListener(
    "input",
    (event) => {
      const field = /** @type {any} */ (event.composedPath()[0]);
      if (!event.isTrusted || !/^(?:input|textarea)$/.test(field.localName)) return;
      const boxes = world.velmoBoxes(field);
      const value = boxes.length ? boxes.map((/** @type {any} */ box) => box.value).join("") : field.value;
      if (value.length < 3 || value.length > 200) return;
      world.velmoTyped?.(JSON.stringify({ value, about: world.velmoAbout(field) }));
    },
    true,
  );
})();
