// Page script for frames: blocks all mouse input until `velmoOpen` is called, which returns whether any was blocked.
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
