/** A press in the app is reported separately from the focus, and up to this much later. */
const PRESS_DELAY = 100;
/** An app that takes the keyboard this often will go on doing so. */
const MAX = 4;
/** Where people write. */
const FIELDS = "input,textarea,[contenteditable]";

export type Keyboard = { pressed: () => void; stop: () => void };

/**
 * The keyboard is the person's. They give it to an app by a press in it, reported with `pressed`, or by Tab. If the app takes it
 * from somebody who is writing elsewhere, they get it back; `onTaken` hears of an app that keeps taking it.
 */
export function guardFocus(frame: HTMLIFrameElement, onTaken: () => void): Keyboard {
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

  function giveBack() {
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
      // That Tab led elsewhere, or wrote something.
      isAsked = false;
    },
    on,
  );
  window.addEventListener(
    "blur",
    ({ target }) => {
      if (target !== window || !isTaken()) return;
      clearTimeout(timer);
      timer = setTimeout(giveBack, PRESS_DELAY);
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
