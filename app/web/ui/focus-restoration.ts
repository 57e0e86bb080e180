/**
 * Elements that had the focus, latest last. When a dialog closes, the focus returns to the latest one that still exists: the opener may be
 * gone, for example a menu item.
 */
let focusHistory: HTMLElement[] = [];

/** Records the focus, and restores it when a focused control is disabled or removed. Returns a function that stops this. */
export function followFocus(): () => void {
  const follow = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement) noteFocus(target);
  };
  document.addEventListener("focusin", follow);
  const stops = [restoreAfterRemoval(), restoreAfterDisabled()];
  return () => {
    document.removeEventListener("focusin", follow);
    for (const stop of stops) stop();
  };
}

/** Restores the focus to a control that was disabled while its action ran, unless the person has moved the focus. */
function restoreAfterDisabled(): () => void {
  let waiting: Element | null = null;
  const forget = () => {
    waiting = null;
  };
  const changes = new MutationObserver(() => {
    const active = document.activeElement;
    // The browser removes the focus from a disabled control slightly later.
    if (active?.matches(":disabled")) waiting = active;
    else if (waiting instanceof HTMLElement && !waiting.matches(":disabled")) {
      if (active === document.body) waiting.focus({ preventScroll: true });
      forget();
    }
  });
  changes.observe(document.body, { subtree: true, attributeFilter: ["disabled"] });
  document.addEventListener("pointerdown", forget, true);
  return () => {
    changes.disconnect();
    document.removeEventListener("pointerdown", forget, true);
  };
}

const CONTROLS = "button, a[href], input, select, textarea, [tabindex]";
/** These manage the focus themselves. */
const OVERLAYS = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";
/** Maximum `distance` to count as the same position: the two controls overlap by at least 15%. */
const SAME_PLACE = -0.15;
/** Time in ms to wait for a control at the same position, which may have to load first. After that, the nearest control gets the focus. */
const LATEST_MS = 400;

const canHaveFocus = (element: HTMLElement) =>
  element.tabIndex >= 0 && !element.matches(":disabled, [inert] *") && element.checkVisibility({ visibilityProperty: true });
/** Returns the distance between two rectangles in px. If they overlap, returns the overlapping share as a negative number, down to -1. */
function distance(a: DOMRect, b: DOMRect): number {
  const across = Math.max(a.left, b.left) - Math.min(a.right, b.right);
  const down = Math.max(a.top, b.top) - Math.min(a.bottom, b.bottom);
  if (across >= 0 || down >= 0) return Math.hypot(Math.max(0, across), Math.max(0, down));
  const shared = across * down;
  return -shared / (a.width * a.height + b.width * b.height - shared);
}

/** Returns the control whose `aria-controls` refers to this element, wherever that control is. */
function openerOf({ id }: HTMLElement) {
  const openers = id ? document.querySelectorAll<HTMLElement>(`[aria-controls="${CSS.escape(id)}"]`) : [];
  const control = [...openers].find(canHaveFocus);
  return control && { control, away: -1 };
}
function nearestIn(area: HTMLElement, place: DOMRect) {
  return [...area.querySelectorAll<HTMLElement>(CONTROLS)]
    .filter(canHaveFocus)
    .map((control) => ({ control, away: distance(place, control.getBoundingClientRect()) }))
    .toSorted((a, b) => a.away - b.away)[0];
}

type Pressed = { element: HTMLElement; place: DOMRect; around: HTMLElement[]; page: string; lostAt?: number };
/** The control that received the last key press. Null after a click. */
let pressed: Pressed | null = null;
/** The person is navigating with Tab or the arrow keys. */
let walks = false;
function controlPosition(element: HTMLElement): Pressed {
  const around: HTMLElement[] = [];
  const overlay = element.closest(OVERLAYS);
  for (let item = element.parentElement; item; item = item === overlay ? null : item.parentElement) around.push(item);
  return { element, place: element.getBoundingClientRect(), around, page: location.pathname };
}
/**
 * Returns the control to focus after `element` was removed: in the area that it opened, in its remaining ancestors, or the control that
 * reopens a closed ancestor. Other areas aren't searched, because an unrelated control may be at the same position there.
 */
function nextAfter({ element, place, around }: Pressed) {
  const opened = document.getElementById(element.getAttribute("aria-controls") ?? "");
  for (const area of opened ? [opened, ...around] : around) {
    const next = area.isConnected && area.checkVisibility() ? nearestIn(area, place) : openerOf(area);
    if (next) return next;
  }
  return undefined;
}

/** When a key press removes its own control, moves the focus to the control that takes its position. */
function restoreAfterRemoval(): () => void {
  let given: Element | null = null;
  let asked = 0;

  const forget = () => {
    pressed = null;
  };
  const point = () => {
    walks = false;
    forget();
  };
  function note(event: KeyboardEvent) {
    walks = /^(Tab|Arrow)/.test(event.key);
    // Ignore key repeat: the held key was meant for the removed control.
    if (event.repeat && event.target === given) event.preventDefault();
    if (event.repeat) return;
    given = null;
    pressed = null;
    const element = document.activeElement;
    if (!(element instanceof HTMLElement) || element === document.body || element.matches("a[href]")) return;
    const types = event.key.length === 1 && !event.ctrlKey && !event.metaKey;
    if (types && element.matches("input, textarea, [contenteditable]")) return;
    pressed = controlPosition(element);
  }

  function look() {
    asked = 0;
    if (!pressed) return;
    const { element, page } = pressed;
    const active = document.activeElement;
    // After a navigation, the new page sets the focus itself.
    if (location.pathname !== page) return forget();
    // The control still exists. If it is only disabled, `restoreAfterDisabled` restores the focus.
    if (element.checkVisibility()) return;
    if (active !== element && active !== document.body) return forget();
    pressed.lostAt ??= performance.now();
    const next = nextAfter(pressed);
    if ((!next || next.away > SAME_PLACE) && performance.now() - pressed.lostAt < LATEST_MS) {
      asked = window.setTimeout(look, 50);
      return;
    }
    forget();
    given = next?.control ?? null;
    next?.control.focus({ preventScroll: true });
  }
  const ask = () => {
    // Wait 20 ms, so that components that set the focus themselves come first.
    if (pressed) asked ||= window.setTimeout(look, 20);
  };
  const changes = new MutationObserver(ask);
  changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["class", "hidden", "data-state"] });
  document.addEventListener("keydown", note, true);
  document.addEventListener("pointerdown", point, true);
  return () => {
    clearTimeout(asked);
    changes.disconnect();
    document.removeEventListener("keydown", note, true);
    document.removeEventListener("pointerdown", point, true);
  };
}

/** Records the element as if it had the focus. Some browsers don't focus a button on click. */
export function noteFocus(element: HTMLElement): void {
  focusHistory = [...focusHistory.filter((other) => other.isConnected && other !== element), element];
}

/** Moves the focus to this element when the current dialog or menu closes. If nothing has the focus, moves it immediately. */
export function focusNext(element: HTMLElement): void {
  noteFocus(element);
  focusIfLost(() => element);
}

/**
 * Focuses a page's main text field when the page opens. If the person is typing elsewhere or a dialog is open, the field gets the focus
 * later.
 */
export function focusOnArrival(element: HTMLElement | null | undefined): void {
  if (!element) return;
  const active = document.activeElement;
  const isElsewhere = walks || active?.matches("input, textarea, [contenteditable], iframe") || active?.closest(OVERLAYS);
  if (isElsewhere) focusNext(element);
  else element.focus();
}

/** Handler for Radix's `onCloseAutoFocus`, for dialogs that have no trigger of their own. */
export function returnFocus(event: Event): void {
  event.preventDefault();
  // Something else that opened in the meantime, such as a page, already has the focus.
  if (document.activeElement !== document.body) return;
  for (const element of focusHistory.toReversed()) {
    // Skip items of menus that are closing, although they are still visible.
    if (!element.isConnected || element.closest("[role=menu]")) continue;
    element.focus({ preventScroll: true });
    // Skip elements that can't be focused, such as a row that is being deleted. Inert elements aren't skipped.
    if (document.activeElement !== element && !element.closest("[inert]")) continue;
    // The confirmed action may remove this element, so watch it like the control of a key press.
    if (pressed) pressed = controlPosition(element);
    return;
  }
}

/** Focuses the found element if nothing has the focus, or only the dialog around it. For components that replace a focused control. */
export function focusIfLost(find: () => HTMLElement | null | undefined): void {
  // Wait until an open dialog has taken the focus of its removed child.
  setTimeout(() => {
    const element = find();
    const active = document.activeElement;
    const isLost = active === document.body || (active?.matches("[role=dialog]") && active.contains(element ?? null));
    if (isLost) element?.focus({ preventScroll: true });
  });
}
