/**
 * Keeps the studio in one window of the desktop application. Clicks with a modifier key or the middle button would open a second studio
 * without the bridge, so they navigate in this window instead.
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
