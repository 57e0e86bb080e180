/** The tools `type` and `key`. Text is added to what the person wrote, not typed over it. */
import { setTimeout as pause } from "node:timers/promises";
import { containsHidden } from "../../common/secret-masks.ts";
import type { ToolArguments, ToolResult } from "../../tools/tool-server.ts";
import { type ChosenTab, failure } from "./chosen-tab.ts";
import {
  type ActionContext,
  askIfRisky,
  assertTabUnchanged,
  elementOf,
  fail,
  isGiven,
  ownerOf,
  pressKey,
  report,
} from "./dispatch-input.ts";
import { changesText, choosesIn, isEnter, type Key, onlyEdits, onlyMoves, parseKey, usesClipboard } from "./keys.ts";
import { insertText, onElement, type PageElement } from "./on-element.ts";
import { clean } from "./page-content.ts";
import {
  CHANGED,
  type ElementInfo,
  EMPTY_ELEMENT_TEXT,
  type Focus,
  focusedElement,
  infoOf,
  readElementText,
} from "./page-element.ts";
import { protectedFieldReason } from "./protected-fields.ts";
import { approvalOf, isForMessages, isForSearch, NO_NAME, namesHarmlessAction, type Risk, riskOf } from "./risk.ts";
import { editorShowsText, fieldContainsText } from "./verify-typed-text.ts";

const MAX_TYPED = 5000;
/** Input types that have a picker instead of a caret. */
const SET_BY_VALUE = /^(?:date|time|datetime-local|month|week|color|range)$/;

/** The agent's last input on each page, with the document's id. */
export const lastInputs = new WeakMap<ChosenTab["page"], { name: string; visit: number }>();

/** Returns the risk of Enter, or of a key that acts like Enter, named `said`. */
function riskOfEnter(tab: ActionContext, { element, info, words }: NonNullable<Focus>, said: string): Risk | null {
  const owner = ownerOf(tab, element.frame);
  const { label, language, submits } = info;
  const pressed = { key: `${said} ${info.editable ? "in" : "on"}`, name: clean(label) || NO_NAME };
  const isTrusted = info.isSearch || isForSearch(label) || owner.isOwnProject;
  const ofPage = (): Risk | null => {
    const picked = riskOf(info.option, { language, isOption: true });
    if (picked) return picked;
    if (!info.editable) return riskOf(words.words, { ...words, ...owner });
    // A message may be sent whatever the buttons in its form are for.
    if (!(submits && isTrusted) && (info.manyLines || isForMessages(label))) return { category: "publish or send", ...pressed };
    // Without a form, only the page's script knows what Enter does. Buttons beside the field don't tell.
    if (!submits)
      return isTrusted || info.hasSuggestions || namesHarmlessAction(label) ? null : { category: "unknown", ...pressed };
    // In a search field and in the task's own project, only labels that are known to be risky count.
    const buttons = isTrusted ? info.buttons.filter(Boolean) : info.buttons;
    const risks = buttons.map((button) => riskOf(button, { ...info, isButton: true, ...owner, isOwnProject: isTrusted }));
    return risks.find(Boolean) ?? null;
  };
  return ofPage() ?? (owner.isLocalTool ? { category: "run code", ...pressed } : null);
}

/** Returns the risk of a key that may be a shortcut: on pages other than the task's own project, most keys are. */
function riskOfShortcut(tab: ActionContext, focus: Focus, key: Key, said: string): Risk | null {
  const frames = focus ? [focus.element.frame] : tab.frames;
  if (frames.every((frame) => ownerOf(tab, frame).isOwnProject) || onlyMoves(key)) return null;
  if (focus && isEnter(key)) return riskOfEnter(tab, focus, said);
  if (focus?.info.editable && !focus.info.isHidden && onlyEdits(key)) return null;
  // The space bar activates these elements, which is checked like a click.
  if (key.key === " " && !key.modifiers && (focus?.words.isButton || focus?.info.tag === "input")) return null;
  const name = clean(focus?.info.label || focus?.words.words || "").slice(0, 80) || "the page";
  return { category: "unknown", key: `${said} ${focus?.info.editable ? "in" : "on"}`, name };
}

/** Enters text into a field. Returns a note for the result, or an empty string. */
async function enterInto(
  tab: ActionContext,
  element: PageElement,
  { type }: ElementInfo,
  text: string,
  clear: boolean,
  isPlaced: boolean,
): Promise<string> {
  const { connection } = tab;
  if (SET_BY_VALUE.test(type)) {
    if (await onElement<boolean>(connection, element, "set", text)) return "";
    const form = {
      date: "2026-12-31",
      time: "13:45",
      "datetime-local": "2026-12-31T13:45",
      month: "2026-12",
      week: "2026-W53",
      color: "#1e90ff",
    }[type];
    fail(`The field did not take that value.${form ? ` Write it as ${form}.` : ""}`);
  }
  const before = await onElement<string>(connection, element, "value");
  const isCode = await onElement<boolean>(connection, element, "isCodeEditor");
  if (!isPlaced && !(await onElement<boolean>(connection, element, "mark", clear))) {
    await pressKey(tab, [element.frame], parseKey("End") as Key);
  }
  // A code editor's text can be selected only with its own shortcuts.
  if (isCode && clear) await pressKey(tab, [element.frame], parseKey("Control+a") as Key);
  assertTabUnchanged(tab);
  // The page may change the field's type when it gets the focus.
  const reason = protectedFieldReason(await infoOf(connection, element));
  if (reason) fail(reason);
  await onElement(connection, element, "awaitInput");
  if (!(await insertText(connection, element, text, isCode))) {
    assertTabUnchanged(tab);
    fail("That field does not keep the focus. Nothing was typed.");
  }
  let after = before;
  for (let waited = 0; waited < 400; waited += 50) {
    await pause(50);
    after = (await onElement<string | null>(connection, element, "value")) ?? "";
    const isThere = isCode
      ? editorShowsText(after, text, clear ? before : "")
      : fieldContainsText(after, text, clear ? "" : before);
    if ((after !== before || clear) && isThere) return "";
  }
  const taken = await onElement<string | null>(connection, element, "inputTaken");
  if (!isCode && taken !== null && !after.trim() && fieldContainsText(taken, text, clear ? "" : before)) {
    return " The field took them and is empty again: read the page to see what it made of them.";
  }
  if (after === before) fail("The field did not take the text: it may be read-only, or want another kind of value.");
  return fail(
    "The field took only part of the text, or changed it. Read the page to see what it holds now, and clear it before you type again.",
  );
}

/** Whether the agent has placed the caret in this field. Typing then continues there. */
async function hasPlacedCaret(tab: ActionContext, element: PageElement): Promise<boolean> {
  const last = lastInputs.get(tab.page);
  return last?.visit === tab.visit && onElement<boolean>(tab.connection, element, "isPlaced", last.name);
}

export async function type(tab: ActionContext, { ref, text, clear, submit }: ToolArguments): Promise<ToolResult> {
  if (typeof text !== "string" || !text) return failure("Nothing to type.");
  if (text.length > MAX_TYPED) return failure(`That is more than ${MAX_TYPED} characters. Type it in parts.`);
  if (containsHidden(text)) {
    return failure(
      "That text holds a [value hidden by Velmo] marker, not a real value. Velmo hides secrets from you; ask the user for what to type, or have them type it.",
    );
  }
  let element: PageElement;
  let info: ElementInfo;
  if (isGiven(ref)) {
    element = await elementOf(tab, ref);
    info = await infoOf(tab.connection, element);
  } else {
    const focus = await focusedElement(tab.connection, tab.frames);
    if (!focus) {
      return failure("No field has focus. Give the ref of the field to type into (click it first, or use read_page).");
    }
    ({ element, info } = focus);
  }
  const reason = protectedFieldReason(info);
  if (reason) return failure(reason);
  if (!info.editable) {
    if (!isGiven(ref)) return failure("The element with focus is not a text field.");
    return failure(`${ref} is not a text field (it is ${info.tag || "something else"}). Use click for buttons and links.`);
  }
  if (info.isHidden && !ownerOf(tab, element.frame).isOwnProject)
    await askIfRisky(tab, { category: "unknown", name: clean(info.label) || NO_NAME, text }, element);
  const isPlaced = info.manyLines && clear !== true && (await hasPlacedCaret(tab, element));
  if (!isPlaced && !(await onElement<boolean>(tab.connection, element, "focus")))
    return failure("That field does not take the focus now.");
  const note = await enterInto(tab, element, info, text, clear === true, isPlaced);
  if (submit !== true) return report(tab, `Typed ${text.length} characters.${note}`);
  try {
    // The text may have enabled a button or opened a list.
    const look = async () => {
      const filled = await infoOf(tab.connection, element);
      const risk = riskOfEnter(tab, { element, info: filled, words: EMPTY_ELEMENT_TEXT }, "Enter");
      return { risk, approval: approvalOf(risk, filled) };
    };
    const { risk, approval } = await look();
    await askIfRisky(tab, risk, element);
    if (risk && (await look()).approval !== approval) fail(CHANGED);
    // The focus may have moved while the prompt was open.
    if (!(await onElement<boolean>(tab.connection, element, "focus"))) fail(CHANGED);
    await pressKey(tab, [element.frame], parseKey("Enter") as Key);
  } catch (error) {
    return failure(`Typed the text, but did not press Enter: ${(error as Error).message}`);
  }
  return report(tab, `Typed ${text.length} characters and pressed Enter.`);
}

export async function key(tab: ActionContext, { ref, key: name }: ToolArguments): Promise<ToolResult> {
  const wanted = parseKey(name);
  if ("error" in wanted) return failure(wanted.error);
  // The clipboard may hold a password, which would be readable after a paste.
  if (usesClipboard(wanted)) return failure("The clipboard is the user's own. Use type to put text into a field.");
  const look = async (): Promise<Focus> => {
    if (!isGiven(ref)) return focusedElement(tab.connection, tab.frames);
    const element = await elementOf(tab, ref);
    if ((await infoOf(tab.connection, element)).isFrame)
      fail("Keys go to what is inside a frame. Read the page and use a ref from there.");
    if (!(await onElement<boolean>(tab.connection, element, "focus"))) return focusedElement(tab.connection, tab.frames);
    return { element, info: await infoOf(tab.connection, element), words: await readElementText(tab.connection, element) };
  };
  let focus = await look();
  const reason = focus && changesText(wanted) ? protectedFieldReason(focus.info) : null;
  if (reason) return failure(reason);
  if (focus && choosesIn(focus.info, wanted)) {
    return failure("That key would choose something else there. Use select_option for a drop-down list, or click the choice.");
  }
  const riskNow = (): Risk | null => {
    if (/^(?:Delete|Backspace)$/.test(wanted.key) && !focus?.info.editable) {
      // Outside of text fields, these keys delete selected list items.
      return { category: "delete", key: `${wanted.key} on`, name: clean(focus?.words.words ?? "").slice(0, 80) || "the page" };
    }
    if (focus && (wanted.key === "Enter" || (wanted.key === " " && !focus.info.editable))) {
      const risk = riskOfEnter(tab, focus, String(name));
      if (risk || isEnter(wanted)) return risk;
    }
    return riskOfShortcut(tab, focus, wanted, String(name));
  };
  const approvalNow = () => approvalOf(riskNow(), (focus?.info.editable ? focus.info : focus?.words) ?? {});
  const [risk, approval] = [riskNow(), approvalNow()];
  await askIfRisky(tab, risk, focus?.element);
  if (risk) {
    focus = await look();
    if (approvalNow() !== approval) return failure(CHANGED);
  }
  await pressKey(tab, focus ? [focus.element.frame] : tab.frames, wanted);
  return report(tab, `Pressed ${name}.`);
}
