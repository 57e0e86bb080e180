// Page script for frames: blocks these events until `velmoOpen` is called, which returns whether any was blocked.
(/** @type {string[]} */ events) => {
  const world = /** @type {any} */ (globalThis);
  world.velmoOpen?.();
  let isPressed = false;
  const keepOut = (/** @type {Event} */ event) => {
    if (!event.isTrusted) return;
    // Tab moves the focus before the key is released.
    isPressed ||= event.type !== "keyup";
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const event of events) addEventListener(event, keepOut, true);
  function open() {
    for (const event of events) removeEventListener(event, keepOut, true);
    const wasPressed = isPressed;
    isPressed = false;
    return wasPressed;
  }
  world.velmoOpen = open;
  // Velmo can't call it while the page shows a dialog, which may stay open for long.
  setTimeout(open, 10_000);
};
