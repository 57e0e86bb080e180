// Runs beside the scripts of a page within a page: keeps presses out until it is opened again, which tells whether one came.
() => {
  const world = /** @type {any} */ (globalThis);
  world.velmoOpen?.();
  let isPressed = false;
  const keepOut = (/** @type {Event} */ event) => {
    if (!event.isTrusted) return;
    isPressed = true;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const presses = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];
  for (const press of presses) addEventListener(press, keepOut, true);
  world.velmoOpen = () => {
    for (const press of presses) removeEventListener(press, keepOut, true);
    return isPressed;
  };
};
