/**
 * Runs in every visible page before its own scripts, to make Chromium look like an application. Shortcuts and clicks that would open
 * Chromium's own windows, tabs or menus are disabled, and new windows open without an address bar.
 */
const [WIDTH, HEIGHT] = [900, 700];
/** Window features for a popup in the centre of this window. */
const popup = () =>
  `popup,width=${WIDTH},height=${HEIGHT},left=${screenX + (outerWidth - WIDTH) / 2},top=${screenY + (outerHeight - HEIGHT) / 2}`;
const openWindow = window.open.bind(window);
window.open = (url, target, features) => openWindow(url, target, features || popup());

function follow(event: MouseEvent) {
  const link = event
    .composedPath()
    .find((item): item is HTMLAnchorElement => item instanceof HTMLAnchorElement && item.href !== "");
  if (!link || event.defaultPrevented || !/^https?:/.test(link.href) || link.hasAttribute("download")) return;
  const asked = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
  if (!asked && (!link.target || /^_(self|top|parent)$/i.test(link.target))) return;
  event.preventDefault();
  openWindow(link.href, asked ? "_blank" : link.target, `${popup()},noopener`);
}

/**
 * Keys with Ctrl for editing and moving the cursor. All other keys with Ctrl or Alt are shortcuts of Chromium, and are disabled unless the
 * page handled them.
 */
const EDITING = /^([acvxzybi]|arrow\w+|home|end|backspace|delete|insert|enter| )$/i;
const EDITING_WITH_SHIFT = /^([vz]|arrow\w+|home|end|enter)$/i;
function isChromiums({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (/^F\d+$/.test(key) || (key === "Escape" && shiftKey)) return true;
  if (ctrlKey || metaKey) return !(shiftKey ? EDITING_WITH_SHIFT : EDITING).test(key);
  return altKey && /^([a-z]|home|enter)$/i.test(key);
}

/** Adds a listener that runs after all listeners of the page: it is registered only when the event arrives. */
function last<Name extends "click" | "auxclick" | "keydown" | "contextmenu">(
  type: Name,
  act: (event: WindowEventMap[Name]) => void,
) {
  const listen = window.addEventListener.bind(window);
  listen(type, () => listen(type, act as EventListener, { once: true }), { capture: true });
}
last("click", follow);
last("auxclick", (event) => event.button === 1 && follow(event));
last("keydown", (event) => isChromiums(event) && event.preventDefault());
last("contextmenu", (event) => event.preventDefault());
