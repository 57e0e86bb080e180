/**
 * Decides which steps of the agent on its phone wait for the person's word. It goes by the words on the screen, and asks about
 * what it can't read.
 */
import { createHash } from "node:crypto";
import { asQuoted, NO_NAME, riskOf } from "../browser/agent/risk.ts";
import { riskOfCommand } from "./commands.ts";
import {
  type Box,
  type Element,
  isSmall,
  middleOf,
  normalizeLabel,
  type Place,
  type Point,
  type Press,
  pointOf,
  pressAt,
  readElements,
  type Size,
  screenOf,
  wordsAround,
} from "./screen.ts";
import {
  ABOUT,
  APP_NAMES,
  CALL_KEYS,
  CANCELS,
  CATEGORIES,
  type Category,
  CONFIRMS,
  FOR_ALL,
  HARMLESS,
  HARMLESS_ACTIONS,
  HARMLESS_KEYS,
  HINDI,
  KEYBOARD,
  KEYBOARD_ENTER,
  PHRASES,
  PLAY_STORE,
  PRICE,
  RANKS,
  RUNNING,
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
  /** All that the app's screen says and holds, for comparison. */
  around?: string[];
};
export type Verdict = { ask: false } | Asks;
type Seen = {
  elements: Element[];
  size: Size;
  /** What was found out about words that lie under many points. */
  known: Map<string, Category | null>;
};

export type Decision = "allow" | "allow_task" | "deny" | "unanswered";
export const normalizeDecision = (value: unknown): Decision =>
  value === "allow" || value === "allow_task" || value === "unanswered" ? value : "deny";
export type ApprovalMode = "ask" | "uninterrupted";
/** Whatever isn't known is the careful mode. */
export const normalizeMode = (value: unknown): ApprovalMode => (value === "uninterrupted" ? value : "ask");

const SLIDE = /^(?:swipe|slide|drag)(?: \p{L}+)? to /u;
const LEAD = /^(?:yes|ok|confirm|continue|tap|click|press)(?: and| to| i want to)? (?=\p{L})/u;
const REFUSAL = /^(?:we )?(?:don t|do not|never) /;
const MOST_WORDS = 4;
const LONGEST_HEADING = 12;
/** On the screen's scale; a finger that moves less has pressed. */
const STILL = 30;

const plainWords = (label: string) => normalizeLabel(label).replace(SLIDE, "");

/** What a press on these words does. Of a message in a list, and of a long text, only the beginning tells. */
function categoryOf(label: string, pkg: string, on: Place): Category | null {
  const words = plainWords(label);
  if (!words || CONFIRMS.test(words) || CANCELS.includes(words) || REFUSAL.test(words)) return null;
  const isLong = words.split(" ").filter((word) => /\p{L}/u.test(word)).length > MOST_WORDS;
  const isMessage = on === "row" || (on === "text" && isLong);
  const line = ` ${isMessage ? words.replace(LEAD, "") : words} `;
  for (const [category, phrases] of PHRASES) {
    const phrase = phrases.find((phrase) => (isMessage ? line.startsWith(` ${phrase} `) : line.includes(` ${phrase} `)));
    // "Buy milk" is a note.
    const isNote = on === "row" && category === "buy" && !phrases.includes(line.trim()) && !PRICE.test(words);
    if (phrase && !isNote) return category;
    if (phrase) return null;
  }
  const isButton = on === "button" && !KEYBOARD.test(pkg);
  const risk = HARMLESS.test(words) ? null : riskOf(label.replace(HINDI, ""), { isRow: isMessage, isButton });
  if (risk?.category === "delete") return "delete";
  if (risk?.category === "spend money") return "buy";
  const sends = SENDS.exec(words);
  if (sends && (!isMessage || sends.index === 0)) return FOR_ALL.test(sends[0]) ? "post" : "send";
  if (pkg === PLAY_STORE && (line.includes(" subscribe ") || PRICE.test(words))) return "buy";
  if (risk?.category === "merge or approve") return "change";
  return risk?.category === "unknown" && /\p{L}/u.test(risk.name) && risk.name !== NO_NAME ? "unknown" : null;
}

const gravest = <Found extends { category: Category }>(found: Found[]): Found | undefined =>
  found.sort((a, b) => RANKS.indexOf(a.category) - RANKS.indexOf(b.category))[0];

/** The one reading of a press, by finger or key. */
function judgePress(press: Press, { elements, size, known }: Seen): Asks | null {
  const { words, box, pkg } = press;
  const tap = { ask: true, kind: "tap", box, pkg } as const;
  const meaning = (words: string, on: Place) => {
    const key = JSON.stringify([words, pkg, on]);
    if (!known.has(key)) known.set(key, categoryOf(words, pkg, on));
    return known.get(key)!;
  };
  const deeds = words.flatMap(({ said, label, on }) =>
    said.flatMap((one) => {
      const category = meaning(one, on);
      return category && !(category === "delete" && KEYBOARD.test(pkg)) ? { category, label } : [];
    }),
  );
  const deed = gravest(deeds);
  if (deed) return { ...tap, ...deed };
  const yes = words.find(({ said }) => said.some((one) => CONFIRMS.test(plainWords(one))));
  if (!yes || KEYBOARD.test(pkg)) return null;
  const { dialog, page } = wordsAround(press, elements, size);
  const headings = page.filter(({ label }) => label.split(/\s+/).length <= LONGEST_HEADING);
  for (const label of [yes.element.idWords, ...[...dialog, ...headings].map(({ label }) => label)]) {
    const category = meaning(label, "sign") ?? ABOUT.find(([, says]) => says.test(plainWords(label)))?.[0];
    if (category) return { ...tap, category, label: yes.label, context: label };
  }
  return null;
}

/** A key presses what has the focus; from a field, or when nobody knows the focus, whatever this screen may do. */
function judgeKey(seen: Seen, isTyped: boolean): Verdict {
  const { elements, size } = seen;
  const focused = elements.filter((element) => element.isFocused && isSmall(element, size)).at(-1);
  const isInField = isTyped || focused?.isField;
  const isKnown = focused && !isInField;
  const buttons = isKnown ? [focused] : elements.filter((element) => element.label || element.idWords || element.clickable);
  const places = new Map(
    buttons.filter((element) => isSmall(element, size)).map((element) => [element.box.join(), middleOf(element, size)]),
  );
  const found = [...places.values()].flatMap((point) => {
    const press = pressAt(point, elements, size);
    const deed = press && judgePress(press, seen);
    if (!deed) return [];
    const submits = SUBMIT_WORDS.includes(normalizeLabel(deed.label));
    const isMeant =
      isKnown || (deed.category === "post" ? submits : !isInField || !["delete", "call", "change"].includes(deed.category));
    return isMeant ? deed : [];
  });
  const deed = gravest(found);
  return deed ? { ...deed, kind: "key", label: "Enter", context: deed.context ?? deed.label! } : { ask: false };
}

function judgeTap(point: Point, seen: Seen): Verdict {
  const press = pressAt(point, seen.elements, seen.size);
  if (!press) return { ask: false };
  const verdict = judgePress(press, seen);
  if (verdict) return verdict;
  const isEnter = press.words.some(({ said }) => said.some((words) => KEYBOARD_ENTER.includes(plainWords(words))));
  return KEYBOARD.test(press.pkg) && isEnter ? judgeKey(seen, true) : { ask: false };
}

/** A swipe presses the slider beside which it begins, or any when nobody knows where. */
function judgeSwipe(start: Point | null, seen: Seen): Verdict {
  const y = start && (start[1] / 1000) * seen.size.height;
  const slider = seen.elements.find(
    ({ said, box }) => said.some((words) => SLIDE.test(normalizeLabel(words))) && (y === null || (y >= box[1] && y <= box[3])),
  );
  return slider ? judgeTap(middleOf(slider, seen.size), seen) : { ask: false };
}

/** Whether the person is asked about a step, and what the question is about. */
export function judgeAction(facts: Facts): Verdict {
  const { action, command, target, points } = facts;
  if (action === "shell") {
    const category = riskOfCommand(String(command ?? ""));
    return category ? { ask: true, category, kind: "command", label: String(command) } : { ask: false };
  }
  const key = action === "press_key" ? String(facts.key).trim().toLowerCase() : "";
  const isTyped = action === "input_text";
  if (isTyped ? !/[\r\n]/.test(String(facts.text)) : key ? HARMLESS_KEYS.test(key) : HARMLESS_ACTIONS.test(String(action)))
    return { ask: false };
  const isKey = isTyped || action === "press_key";
  const isSwipe = action === "swipe" || action === "drag";
  const places = (Array.isArray(points) && points.length ? points : [target]).map(pointOf);
  const start = places[0] ?? null;
  const end = isSwipe && places.length > 1 ? places.at(-1) : null;
  const isStill = start && end && Math.hypot(end[0] - start[0], end[1] - start[1]) < STILL;
  const elements = facts.screen_unreadable === true ? [] : readElements(facts.elements);
  const unreadable: Verdict = {
    ask: true,
    category: "unreadable",
    kind: isKey ? "key" : "tap",
    label: null,
    box: null,
    pkg: elements[0]?.pkg ?? "",
    point: isKey ? null : start,
  };
  const size = screenOf(elements, facts.screen);
  const hasWords = (pkg = "") => elements.some((element) => element.label && (!pkg || element.pkg === pkg));
  if (!size || !hasWords()) return !isSwipe || isStill ? unreadable : { ask: false };
  const seen = { elements, size, known: new Map() };
  if (CALL_KEYS.test(key)) return withPlace({ ask: true, category: "call", kind: "key", label: "Call", box: null }, seen, null);
  if (isKey) return withPlace(judgeKey(seen, isTyped), seen, null);
  if (isSwipe) {
    const slides = judgeSwipe(start, seen);
    if (slides.ask || !start || (end && !isStill)) return withPlace(slides, seen, start);
  }
  for (const point of isSwipe ? [start] : places) {
    if (!point) return unreadable;
    // An app that draws its own screen says nothing, whatever the bars around it say.
    const press = pressAt(point, elements, size);
    if (press && !hasWords(press.pkg)) {
      if (!isSwipe || isStill) return { ...unreadable, point };
      continue;
    }
    const verdict = judgeTap(point, seen);
    if (verdict.ask) return withPlace(verdict, seen, isSwipe || places.length === 1 ? point : null);
  }
  return { ask: false };
}

function withPlace(verdict: Verdict, { elements, size }: Seen, point: Point | null): Verdict {
  if (!verdict.ask) return verdict;
  const own = elements.filter(({ pkg }) => !pkg || !verdict.pkg || pkg === verdict.pkg);
  const around = own.map(({ label, typed }) => label || typed).filter(Boolean);
  return { ...verdict, screen: size, around, ...(point && { point }) };
}

/** What the person agrees to, for comparison with what is there once they have answered: also whom it goes to, and how much. */
export function agreedTo(verdict: Verdict): string | null {
  if (!verdict.ask) return null;
  const { pkg, label, context, around = [] } = verdict;
  const said = [label, context, ...around].map((words) => words?.replace(RUNNING, "").trim());
  return createHash("sha256")
    .update(JSON.stringify([pkg, ...said]))
    .digest("hex");
}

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
  const what = { command: "run a command on the phone", key: `press ${label ?? "Enter"}`, tap }[kind];
  const app = appName(pkg);
  const { says, chip } = CATEGORIES[category];
  return {
    title: `Let the agent ${what}?`,
    detail:
      category === "unreadable"
        ? "Velmo could not read the phone’s screen just now, so it cannot tell what this does. Check the spot marked on the screen."
        : category === "unknown"
          ? `${app && `In ${app}. `}Velmo does not know this language well enough, so it cannot tell what this does.`
          : `${app && `In ${app}. `}It looks like this will ${says}.`,
    chip,
    category,
    context: context ? clip(asQuoted(context), 160) : null,
    command: kind === "command" ? toTheLetter(label!) : null,
    task: typeof task === "string" && task.trim() ? clip(task, 400) : null,
  };
}
export type ApprovalWords = ReturnType<typeof describeApproval>;
