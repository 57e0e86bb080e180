/**
 * The application has one studio. A link into it that is clicked with a key held, or with the middle button, goes there in this
 * window, in place of a second studio without the window's powers.
 */
export function keepStudioInOneWindow() {
  const follow = (event: MouseEvent) => {
    if (!event.isTrusted || !(event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1)) return;
    const link = event.composedPath().find((item) => item instanceof HTMLAnchorElement);
    if (!link || link.target || link.origin !== window.location.origin || link.origin === "null") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    link.click();
  };
  window.addEventListener("click", follow, { capture: true });
  window.addEventListener("auxclick", follow, { capture: true });
}
