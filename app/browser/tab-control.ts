/**
 * Who types has the tab. The person's first key in a page, or a caret that they put into a field, takes it from the agent, until
 * they hand it back or write to it. Their words land where their own caret was, wherever the agent has been meanwhile.
 */
import type { WebContents } from "electron";
import { commandsOf, numberOf } from "./agent/keys.ts";
import { WORLD } from "./form-input-script.ts";
import { askPageScripts } from "./page-connection.ts";
import { isAgentPressing } from "./user-activation.ts";

type Input = { type: string; key: string; code: string; shift: boolean; control: boolean; alt: boolean; meta: boolean };

/** Whether a key enters or changes words, or presses what has the focus. */
const isWriting = ({ key, control, meta, alt }: Input) =>
  control || meta ? /^[vxzy]$/i.test(key) : !alt && (key.length === 1 || /^(?:Enter|Backspace|Delete)$/.test(key));
/** Whether it moves the caret, or marks something: such a key means another place once it has overtaken others. */
const isMoving = ({ key, control, meta }: Input) =>
  control || meta ? /^a$/i.test(key) : /^(?:Tab|Home|End|Arrow.+|Page.+)$/.test(key);

export type TabControl = ReturnType<typeof trackTabControl>;

export function trackTabControl(page: WebContents, changed: () => void) {
  let isPersons = false;
  /** An agent would like to act here: whoever only browses needs no sign of whose tab it is. */
  let isWanted = false;
  /** How often the person has pressed something. */
  let presses = 0;
  /** The agent may have left the caret elsewhere. */
  let isMoved = false;
  /** While the caret comes back: the keys that wait for it, and then for those before them. */
  let waiting: Input[] | null = null;
  /** Where a page's keys are told of although they were entered here, it happens before the call returns. */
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
    const about = { key, code, modifiers, windowsVirtualKeyCode: numberOf(key), commands: commandsOf(key, modifiers) };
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
  // Whatever was meant for the page before goes with it.
  page.on("did-navigate", stay);

  return {
    isPersons: () => isPersons,
    /** What the tab says of it. */
    isShown: () => isPersons && isWanted,
    take,
    takeOver: () => set(true, true),
    handBack: () => set(false, false),
    /** Whether the agent may act here; where it may not, the tab says so from now on. */
    mayAct() {
      if (isPersons) set(true, true);
      return !isPersons;
    },
    /** The agent begins to act. Tells, at any moment after that, whether the person has left the page alone. */
    begin() {
      const before = presses;
      isMoved = true;
      return () => presses === before && !isPersons;
    },
  };
}
