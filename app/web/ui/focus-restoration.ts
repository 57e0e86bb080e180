/**
 * Where the focus has been, the latest last. What takes it for a while, such as a dialog, gives it back to the last of these
 * that is still there: whatever opened the dialog may be gone, as an item of a menu is.
 */
let trail: HTMLElement[] = [];

/** Follows the focus, and keeps it when its control goes away under a key, for as long as there is a page. */
export function followFocus(): () => void {
  const follow = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement) noteFocus(target);
  };
  document.addEventListener("focusin", follow);
  const stops = [keepKeyboard(), keepWhileDisabled()];
  return () => {
    document.removeEventListener("focusin", follow);
    for (const stop of stops) stop();
  };
}

/** A control that is disabled while it works has the focus again afterwards, unless the person went on meanwhile. */
function keepWhileDisabled(): () => void {
  let waiting: Element | null = null;
  const forget = () => {
    waiting = null;
  };
  const changes = new MutationObserver(() => {
    const active = document.activeElement;
    // The browser takes the focus from it a moment later.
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
/** They give the focus back by themselves. */
const OVERLAYS = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";
/** So much of the place has to be the same. */
const SAME_PLACE = -0.15;
/** What comes there may have to be fetched first; after that, the nearest control has to do. */
const LATEST_MS = 400;

const canHaveFocus = (element: HTMLElement) =>
  element.tabIndex >= 0 && !element.matches(":disabled, [inert] *") && element.checkVisibility({ visibilityProperty: true });
/** Between the two, in pixels; where they cover each other the share of that, from 0 down to -1. */
function distance(a: DOMRect, b: DOMRect): number {
  const across = Math.max(a.left, b.left) - Math.min(a.right, b.right);
  const down = Math.max(a.top, b.top) - Math.min(a.bottom, b.bottom);
  if (across >= 0 || down >= 0) return Math.hypot(Math.max(0, across), Math.max(0, down));
  const shared = across * down;
  return -shared / (a.width * a.height + b.width * b.height - shared);
}

/** The control that says it opens this: the focus goes there wherever it lies. */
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
/** What the latest key was for, until the mouse is used. */
let pressed: Pressed | null = null;
/** The person goes from one control to the next by key. */
let walks = false;
function placeOf(element: HTMLElement): Pressed {
  const around: HTMLElement[] = [];
  const overlay = element.closest(OVERLAYS);
  for (let item = element.parentElement; item; item = item === overlay ? null : item.parentElement) around.push(item);
  return { element, place: element.getBoundingClientRect(), around, page: location.pathname };
}
/**
 * In what it opened or what is left around it, or what opens again what closed with it. Elsewhere, the same place may hold
 * anything.
 */
function nextAfter({ element, place, around }: Pressed) {
  const opened = document.getElementById(element.getAttribute("aria-controls") ?? "");
  for (const area of opened ? [opened, ...around] : around) {
    const next = area.isConnected && area.checkVisibility() ? nearestIn(area, place) : openerOf(area);
    if (next) return next;
  }
  return undefined;
}

/** When a key makes its own control go, what takes that control's place among its neighbours gets the keyboard. */
function keepKeyboard(): () => void {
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
    // A key that is still held down was meant for the control before.
    if (event.repeat && event.target === given) event.preventDefault();
    if (event.repeat) return;
    given = null;
    pressed = null;
    const element = document.activeElement;
    if (!(element instanceof HTMLElement) || element === document.body || element.matches("a[href]")) return;
    const types = event.key.length === 1 && !event.ctrlKey && !event.metaKey;
    if (types && element.matches("input, textarea, [contenteditable]")) return;
    pressed = placeOf(element);
  }

  function look() {
    asked = 0;
    if (!pressed) return;
    const { element, page } = pressed;
    const active = document.activeElement;
    // Another page says itself where one begins there.
    if (location.pathname !== page) return forget();
    // One that is only disabled, as while it works, gets the focus back when it isn't any more.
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
    // Whoever knows better where it belongs comes first.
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

/** Counts as if the element had the focus, which a press of the mouse doesn't give to every control. */
export function noteFocus(element: HTMLElement): void {
  trail = [...trail.filter((other) => other.isConnected && other !== element), element];
}

/** What has the focus now, such as a dialog, gives it to this element when it closes; where nothing has it, it comes at once. */
export function focusNext(element: HTMLElement): void {
  noteFocus(element);
  focusIfLost(() => element);
}

/** For where people write on a page, once that is there. Whoever went on to something else by then keeps the keyboard. */
export function focusOnArrival(element: HTMLElement | null | undefined): void {
  if (!element) return;
  const active = document.activeElement;
  const isElsewhere = walks || active?.matches("input, textarea, [contenteditable], iframe") || active?.closest(OVERLAYS);
  if (isElsewhere) focusNext(element);
  else element.focus();
}

/** For `onCloseAutoFocus` of what has no control of its own to go back to. */
export function returnFocus(event: Event): void {
  event.preventDefault();
  // Whatever opened meanwhile, such as another page, has taken it already.
  if (document.activeElement !== document.body) return;
  for (const element of trail.toReversed()) {
    // A menu that led here is closing, though it can still be seen.
    if (!element.isConnected || element.closest("[role=menu]")) continue;
    element.focus({ preventScroll: true });
    // A row that is being deleted is still there, and can't have the focus any more.
    if (document.activeElement !== element && !element.closest("[inert]")) continue;
    // What was agreed to by key may yet take it away.
    if (pressed) pressed = placeOf(element);
    return;
  }
}

/** For what takes the place of a control that had the focus: gives it on, unless somebody has it again. */
export function focusIfLost(find: () => HTMLElement | null | undefined): void {
  // A dialog first takes the focus of what has gone from it for itself.
  setTimeout(() => {
    if (document.activeElement?.matches("body, [role=dialog]")) find()?.focus({ preventScroll: true });
  });
}
