/**
 * Decides whether the person or the agent controls a tab. A key press or a caret placed by the person takes control from the agent, until
 * the person hands the tab back or writes to the agent. The person's keys go to their own last caret position, even if the agent has moved
 * the caret since.
 */
import type { WebContents } from "electron";
import { commandsOf, virtualKeyCode } from "./agent/keys.ts";
import { WORLD } from "./form-input-script.ts";
import { askPageScripts } from "./page-connection.ts";
import { isAgentPressing } from "./user-activation.ts";

type Input = { type: string; key: string; code: string; shift: boolean; control: boolean; alt: boolean; meta: boolean };

/** Whether a key changes text or activates the focused element. */
const isWriting = ({ key, control, meta, alt }: Input) =>
  control || meta ? /^[vxzy]$/i.test(key) : !alt && (key.length === 1 || /^(?:Enter|Backspace|Delete)$/.test(key));
/** Whether a key moves the caret or the selection. While other keys are queued, these must be queued too, to keep their order. */
const isMoving = ({ key, control, meta }: Input) =>
  control || meta ? /^a$/i.test(key) : /^(?:Tab|Home|End|Arrow.+|Page.+)$/.test(key);

export type TabControl = ReturnType<typeof trackTabControl>;

export function trackTabControl(page: WebContents, changed: () => void) {
  let isPersons = false;
  /** Whether the agent wants to act in this tab. Until then, the tab doesn't show who controls it. */
  let isWanted = false;
  /** Number of the person's key presses and clicks. */
  let presses = 0;
  /** Whether the agent may have moved the caret. */
  let isMoved = false;
  /** Queue of key presses while the person's caret is restored; null when no restore is running. */
  let waiting: Input[] | null = null;
  /** True while this module sends a key event. Some hosts emit `before-input-event` for sent keys, synchronously. */
  let isEntering = false;

  function set(persons: boolean, wanted: boolean) {
    if (persons === isPersons && wanted === isWanted) return;
    isPersons = persons;
    isWanted = wanted;
    changed();
  }
  const take = () => set(true, isWanted);

  async function comeBack(keys: Input[]) {
    waiting = keys;
    await askPageScripts(page, WORLD, "globalThis.velmoComeBack?.()", 500).catch(() => {});
    while (waiting === keys && keys.length) await enter(keys.shift()!).catch(() => {});
    if (waiting === keys) stay();
  }
  function stay() {
    isMoved = false;
    waiting = null;
  }
  async function enter({ key, code, shift, control, alt, meta }: Input) {
    if ((control || meta) && /^v$/i.test(key)) return page.paste();
    const modifiers = (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0);
    const text = control || meta ? undefined : key === "Enter" ? "\r" : key.length === 1 ? key : undefined;
    const about = { key, code, modifiers, windowsVirtualKeyCode: virtualKeyCode(key), commands: commandsOf(key, modifiers) };
    isEntering = true;
    try {
      return page.debugger.sendCommand("Input.dispatchKeyEvent", { type: text ? "keyDown" : "rawKeyDown", text, ...about });
    } finally {
      isEntering = false;
    }
  }

  page.on("before-input-event", (event, input) => {
    if (input.type !== "keyDown" || isEntering || isAgentPressing(page)) return;
    if (isWriting(input)) {
      presses++;
      take();
    } else if (!waiting || !isMoving(input)) return;
    if (!isMoved && !waiting) return;
    event.preventDefault();
    if (waiting) waiting.push(input);
    else void comeBack([input]);
  });
  page.on("input-event", (_event, { type }) => {
    if (type !== "mouseDown" || isAgentPressing(page)) return;
    presses++;
    isMoved = false;
  });
  // Drop keys that were queued for the previous document.
  page.on("did-navigate", stay);

  return {
    isPersons: () => isPersons,
    /** Whether the tab shows that the person has taken over. */
    isShown: () => isPersons && isWanted,
    take,
    takeOver: () => set(true, true),
    handBack: () => set(false, false),
    /** Whether the agent may act in this tab. If not, the tab shows from now on that the person has taken over. */
    mayAct() {
      if (isPersons) set(true, true);
      return !isPersons;
    },
    /** Starts an agent action. Returns a function that says whether the person has left the page alone since. */
    begin() {
      const before = presses;
      isMoved = true;
      return () => presses === before && !isPersons;
    },
  };
}
