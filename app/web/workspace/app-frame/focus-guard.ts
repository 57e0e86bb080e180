/** The click in the app is reported by a separate message, up to this many ms after the focus event. */
const PRESS_DELAY = 100;
/** After the app has taken the focus this many times, it is reported. */
const MAX = 4;
/** Elements in which people type. */
const FIELDS = "input,textarea,[contenteditable]";

export type FocusGuard = { pressed: () => void; stop: () => void };

/**
 * Prevents an app from stealing the focus. The person gives it the focus by a click, reported with `pressed`, or by Tab. If the app takes
 * the focus while the person types elsewhere, the focus is restored. `onTaken` is called if the app keeps taking it.
 */
export function guardFocus(frame: HTMLIFrameElement, onTaken: () => void): FocusGuard {
  const over = new AbortController();
  const on = { signal: over.signal, capture: true };
  let writing: EventTarget | null = document.activeElement;
  let isAsked = false;
  let taken = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const ask = () => {
    isAsked = true;
    taken = 0;
  };
  const isTaken = () => document.activeElement === frame && !isAsked;

  function restoreFocus() {
    if (!isTaken() || !(writing instanceof HTMLElement && writing.matches(FIELDS) && writing.isConnected)) return;
    writing.focus({ preventScroll: true });
    if (++taken === MAX) onTaken();
  }
  window.addEventListener(
    "focusin",
    ({ target }) => {
      if (target === frame) return;
      writing = target;
      isAsked = false;
    },
    on,
  );
  window.addEventListener(
    "keydown",
    ({ key }) => {
      if (key === "Tab") ask();
    },
    on,
  );
  window.addEventListener(
    "keyup",
    () => {
      // The Tab key moved the focus elsewhere or typed a tab.
      isAsked = false;
    },
    on,
  );
  window.addEventListener(
    "blur",
    ({ target }) => {
      if (target !== window || !isTaken()) return;
      clearTimeout(timer);
      timer = setTimeout(restoreFocus, PRESS_DELAY);
    },
    on,
  );

  return {
    pressed: ask,
    stop() {
      clearTimeout(timer);
      over.abort();
    },
  };
}
