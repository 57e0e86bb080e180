/**
 * Decides which steps of the agent on its phone wait for the person's word. It goes by the words on the screen, and asks about
 * what it can't read.
 */
import { asQuoted, riskOf } from "../browser/agent/risk.ts";
import { riskOfCommand } from "./commands.ts";
import {
  type Box,
  type Element,
  type Hit,
  hitAt,
  isSmall,
  normalizeLabel,
  type Point,
  pointOf,
  readElements,
  type Size,
  screenOf,
  wordsAround,
} from "./screen.ts";
import {
  APP_NAMES,
  CATEGORIES,
  type Category,
  CONFIRMATIONS,
  ENTER_KEYS,
  FOR_ALL,
  HARMLESS,
  KEYBOARD,
  KEYBOARD_ENTER,
  PHRASES,
  PLAY_STORE,
  PRICE,
  SENDS,
  SUBMIT_WORDS,
} from "./words.ts";

/** What the guard reports of a step, as it came over the wire. */
export type Facts = Record<string, unknown>;
type Asks = {
  ask: true;
  category: Category;
  kind: "tap" | "key" | "command";
  /** The words on what is pressed; null when the screen can't be read. */
  label: string | null;
  /** In the screen's own measure. */
  box?: Box | null;
  pkg?: string;
  /** What a confirming button confirms, or the button that Enter presses. */
  context?: string;
  screen?: Size;
  point?: Point | null;
};
export type Verdict = { ask: false } | Asks;
type Seen = { elements: Element[]; size: Size };

export type Decision = "allow" | "allow_task" | "deny" | "unanswered";
export const normalizeDecision = (value: unknown): Decision =>
  value === "allow" || value === "allow_task" || value === "unanswered" ? value : "deny";
export type ApprovalMode = "ask" | "uninterrupted";
/** Whatever isn't known is the careful mode. */
export const normalizeMode = (value: unknown): ApprovalMode => (value === "uninterrupted" ? value : "ask");

const SLIDE = /^(?:swipe|slide|drag)(?: \p{L}+)? to /u;
/** A message in a list may tell of anything; a button says first what it does. */
const MOST_WORDS = 4;

/** What a press on these words does. In a long text only its beginning tells. */
export function categoryOf(label: string, pkg = "", isLongButton = false): Category | null {
  const words = normalizeLabel(label).replace(SLIDE, "");
  if (!words) return null;
  const isLong = !isLongButton && words.split(" ").filter((word) => /\p{L}/u.test(word)).length > MOST_WORDS;
  const line = ` ${words} `;
  const says = (phrase: string) => (isLong ? line.startsWith(` ${phrase} `) : line.includes(` ${phrase} `));
  for (const [category, phrases] of PHRASES) if (phrases.some(says)) return category;
  const risk = HARMLESS.test(words) ? undefined : riskOf(label, { isRow: isLong })?.category;
  if (risk === "delete") return risk;
  if (risk === "spend money") return "buy";
  const sends = SENDS.exec(words);
  if (sends && (!isLong || sends.index === 0)) return FOR_ALL.test(sends[0]) ? "post" : "send";
  return pkg === PLAY_STORE && (says("subscribe") || PRICE.test(words)) ? "buy" : null;
}

const RANKS = PHRASES.map(([category]) => category);
const gravest = <Found extends { category: Category }>(found: Found[]) =>
  found.sort((a, b) => RANKS.indexOf(a.category) - RANKS.indexOf(b.category))[0];

const found = (elements: Element[], pkg?: string) =>
  elements.flatMap((element) =>
    element.said.flatMap((said) => {
      const category = categoryOf(said, pkg ?? element.pkg, element.isButton);
      return category ? { category, element } : [];
    }),
  );

function judgeHit(hit: Hit, { elements, size }: Seen): Verdict {
  const { labels, box, pkg } = hit;
  const isKeyboard = KEYBOARD.test(pkg);
  const tap = { ask: true, kind: "tap", box, pkg } as const;
  const deed = gravest(found(hit.elements, pkg).filter(({ category }) => !(isKeyboard && category === "delete")));
  if (deed) return { ...tap, category: deed.category, label: deed.element.label };
  const said = hit.elements.flatMap((element) => element.said.map((words) => normalizeLabel(words).replace(SLIDE, "")));
  if (isKeyboard && said.some((words) => KEYBOARD_ENTER.includes(words))) return judgeEnter({ elements, size });
  if (!said.some((words) => CONFIRMATIONS.includes(words))) return { ask: false };
  // A dialog's question is a whole sentence, and any word of it may tell.
  for (const { label } of wordsAround(hit, elements, size)) {
    const category = categoryOf(label, pkg, true);
    if (category) return { ...tap, category, label: labels[0]!, context: label };
  }
  return { ask: false };
}

/** Enter presses whatever sends or pays on this screen. */
function judgeEnter({ elements, size }: Seen): Verdict {
  for (const { category, element } of found(elements.filter((element) => isSmall(element, size)))) {
    const submits = element.said.some((words) => SUBMIT_WORDS.includes(normalizeLabel(words)));
    if (category !== "send" && category !== "buy" && !(category === "post" && submits)) continue;
    return { ask: true, category, kind: "key", label: "Enter", box: element.box, pkg: element.pkg, context: element.label };
  }
  return { ask: false };
}

/** Only a slider is pressed by a swipe: one beside which it begins, or any when nobody knows where. */
function judgeSwipe(start: Point | null, seen: Seen): Verdict {
  const y = start && (start[1] / 1000) * seen.size.height;
  const slider = seen.elements.find(
    ({ said, box }) => said.some((words) => SLIDE.test(normalizeLabel(words))) && (y === null || (y >= box[1] && y <= box[3])),
  );
  if (!slider) return { ask: false };
  const { box, pkg, label } = slider;
  return judgeHit({ elements: [slider], labels: [label], box, pkg, button: null, hits: [slider] }, seen);
}

const isSwipe = (action: unknown) => action === "swipe" || action === "drag";

/** Whether the step may press something, whatever is on the screen. */
function canPress({ action, key, text }: Facts): boolean {
  if (action === "press_key") return ENTER_KEYS.test(String(key).trim().toLowerCase());
  if (action === "input_text") return /[\r\n]/.test(String(text));
  return action === "click" || action === "long_press" || action === "click_sequence";
}

/** Whether the person is asked about a step, and what the question is about. */
export function judgeAction(facts: Facts): Verdict {
  const { action, command, target, points } = facts;
  if (action === "shell") {
    const category = riskOfCommand(String(command ?? ""));
    return category ? { ask: true, category, kind: "command", label: String(command) } : { ask: false };
  }
  const presses = canPress(facts);
  if (!presses && !isSwipe(action)) return { ask: false };
  const isKey = action === "press_key" || action === "input_text";
  const places = (action === "click_sequence" && Array.isArray(points) ? points : [target]).map(pointOf);
  const elements = facts.screen_unreadable === true ? [] : readElements(facts.elements);
  const unreadable: Verdict = {
    ask: true,
    category: "unreadable",
    kind: isKey ? "key" : "tap",
    label: null,
    box: null,
    pkg: elements[0]?.pkg ?? "",
    point: isKey ? null : (places[0] ?? null),
  };
  const size = screenOf(elements, facts.screen);
  const hasWords = (pkg = "") => elements.some((element) => element.label && (!pkg || element.pkg === pkg));
  if (!size || !hasWords()) return presses ? unreadable : { ask: false };
  const seen = { elements, size };
  if (isKey) return withPlace(judgeEnter(seen), size, null);
  if (!presses) return withPlace(judgeSwipe(places[0] ?? null, seen), size, places[0]);
  for (const point of places) {
    if (!point) return unreadable;
    const hit = hitAt(point, elements, size);
    if (!hit) continue;
    // An app that draws its own screen says nothing, whatever the bars around it say.
    const verdict = hasWords(hit.pkg) ? judgeHit(hit, seen) : { ...unreadable, point };
    if (verdict.ask) return withPlace(verdict, size, places.length === 1 ? point : null);
  }
  return places.length ? { ask: false } : unreadable;
}

const withPlace = (verdict: Verdict, screen: Size, point: Point | null | undefined): Verdict =>
  verdict.ask && verdict.category !== "unreadable" ? { ...verdict, screen, ...(point && { point }) } : verdict;

/** What the person agrees to, for comparison with what is there once they have answered. */
export const agreedTo = (verdict: Verdict): string | null =>
  verdict.ask ? JSON.stringify([verdict.pkg, verdict.label, verdict.context]) : null;

export const appName = (pkg: string): string => APP_NAMES[pkg.trim()] ?? pkg.trim();

function clip(value: string, limit: number): string {
  const line = value.replace(/\s+/g, " ").trim();
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}
/** Characters that leave no mark are written out: whoever agrees to a command sees all of it. */
const toTheLetter = (command: string) =>
  command.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (character) => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");
    return character === "\n" || character === "\t" ? character : `[U+${code}]`;
  });

/** The question in the person's words. */
export function describeApproval(verdict: Asks, { task }: Facts) {
  const { category, kind, label, pkg = "", context } = verdict;
  const tap = label ? `tap “${clip(asQuoted(label), 60)}”` : "tap here";
  const what = { command: "run a command on the phone", key: "press Enter", tap }[kind];
  const app = appName(pkg);
  const { says, chip } = CATEGORIES[category];
  return {
    title: `Let the agent ${what}?`,
    detail:
      category === "unreadable"
        ? "Velmo could not read the phone’s screen just now, so it cannot tell what this does. Check the spot marked on the screen."
        : `${app && `In ${app}. `}It looks like this will ${says}.`,
    chip,
    category,
    context: context ? clip(asQuoted(context), 160) : null,
    command: kind === "command" ? toTheLetter(label!) : null,
    task: typeof task === "string" && task.trim() ? clip(task, 400) : null,
  };
}
export type ApprovalWords = ReturnType<typeof describeApproval>;
