/** The word of a press and the focus come over lines of their own: so much later may the word be. */
const PRESS_DELAY = 100;
/** Whoever was busy outside of the app so shortly before hasn't turned to it, as a screen reader does for people. */
const BUSY_MS = 2_000;
/** An app that has taken the keyboard so often since the person last turned to it goes on doing so. */
const MOST = 4;
/** Where people write. */
const FIELDS = "input,textarea,[contenteditable]";

export type Keyboard = { pressed: () => void; stop: () => void };

/**
 * The keyboard is the person's: an app has it by a press in it, which whoever watches there tells with `pressed`, or by Tab. What it
 * takes from somebody who is writing elsewhere goes back; `onTaken` hears of an app that goes on taking it.
 */
export function keepKeyboard(frame: HTMLIFrameElement, onTaken: () => void): Keyboard {
  const over = new AbortController();
  const on = { signal: over.signal, capture: true };
  let writing: EventTarget | null = document.activeElement;
  let busyAt = Number.NEGATIVE_INFINITY;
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
    if (++taken === MOST) onTaken();
  }
  window.addEventListener(
    "focusin",
    ({ target }) => {
      if (target === frame) return;
      writing = target;
      isAsked = false;
      busyAt = performance.now();
    },
    on,
  );
  window.addEventListener(
    "keydown",
    ({ key }) => {
      busyAt = performance.now();
      if (key === "Tab") ask();
    },
    on,
  );
  window.addEventListener(
    "blur",
    ({ target }) => {
      if (target !== window || !isTaken() || performance.now() - busyAt > BUSY_MS) return;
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
