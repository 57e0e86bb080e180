/**
 * Decides which steps of the agent on its phone need the person's approval, based on the texts on the screen. Unreadable screens need
 * approval too.
 */
import { createHash } from "node:crypto";
import { asQuoted, riskOf } from "../browser/agent/risk.ts";
import { readPicture } from "../local-work/check/screenshot-diff.ts";
import {
  AMOUNT,
  APP_NAMES,
  CALL_KEYS,
  CATEGORIES,
  type Category,
  CONFIRMS,
  FOR_ALL,
  HARMLESS,
  HARMLESS_ACTIONS,
  HARMLESS_KEYS,
  KEYBOARD,
  KEYBOARD_ENTER,
  LEADS,
  NO,
  NO_ID,
  PAID,
  PHRASES,
  PLAY_STORE,
  RANKS,
  RUNNING,
  SENDS,
  SUBMIT_WORDS,
  SYSTEM_BARS,
  UNDOES,
  UNSPACED,
} from "./action-labels.ts";
import { riskOfCommand } from "./commands.ts";
import {
  answersOn,
  type Box,
  type Dialog,
  dialogsOn,
  type Element,
  hitAt,
  isInside,
  isOnTop,
  isSmall,
  middleOf,
  normalizeLabel,
  type Place,
  type Point,
  type Press,
  pointOf,
  readElements,
  type Size,
  screenOf,
  textsOn,
} from "./screen.ts";

/** Unvalidated report of the guard about a step. */
export type Facts = Record<string, unknown>;
type Asks = {
  ask: true;
  category: Category;
  kind: "tap" | "key" | "command";
  /** Label of the pressed element. Null if the screen can't be read. */
  label: string | null;
  /** In the coordinates of the screen's elements. */
  box?: Box | null;
  pkg?: string;
  /** The text that a confirmation button refers to, or the button that Enter activates. */
  context?: string;
  screen?: Size;
  point?: Point | null;
  /** Texts that belong to the prompt besides the label, such as recipient and amount. Compared after the approval to detect changes. */
  around?: string[];
  /** The dialog that contains the pressed element. */
  dialog?: Dialog;
};
export type Verdict = { ask: false } | Asks;
type Seen = {
  elements: Element[];
  size: Size;
  /** Elements of the app itself, without the on-screen keyboard and the system bars. */
  page: Element[];
  answers: Element[];
  dialogs: Dialog[];
  /** Cache for `categoryOf`: the same text may be checked for many points. */
  known: Map<string, Category | null>;
};

export type Decision = "allow" | "allow_task" | "deny" | "unanswered";
export const normalizeDecision = (value: unknown): Decision =>
  value === "allow" || value === "allow_task" || value === "unanswered" ? value : "deny";
export type ApprovalMode = "ask" | "uninterrupted";
/** Unknown values become the safe mode. */
export const normalizeMode = (value: unknown): ApprovalMode => (value === "uninterrupted" ? value : "ask");

const SLIDE = /^(?:swipe|slide|drag)(?: \p{L}+)? to /u;
const LEAD = /^(?:yes|ok|confirm|continue|tap|click|press)(?: and| to| i want to)? (?=\p{L})/u;
const REFUSAL = /^(?:we )?(?:don t|do not|never|keep) /;
const MAX_WORDS = 4;
const LONGEST_HEADING = 12;
/** A capitalised line that may be the recipient's name. */
const NAME = /^(?:[\p{Lu}\p{Lo}][\p{L}\p{M}'’.-]*(?: |$)){1,4}$/u;
/** Maximum number of buttons on a page whose last button confirms something, such as a payment page. */
const MAX_BUTTONS = 8;
/** Maximum vertical distance between related texts, as a share of the screen height. */
const MAX_DISTANCE = 0.05;
/** Size of the screenshot area around a tap that is compared, as a share of the image. */
const COMPARED_AREA = { width: 0.3, height: 0.06 };
/** Maximum movement of a swipe that counts as a tap, on the scale of `Point`. */
const MAX_TAP_MOVEMENT = 30;

const plainWords = (label: string) => normalizeLabel(label).replace(SLIDE, "");

const isRefusal = (words: string) => NO.includes(words) || REFUSAL.test(words);
const isNo = ({ said, idWords }: Element) => idWords === NO_ID || said.some((one) => isRefusal(plainWords(one)));
const isYes = (said: string) => CONFIRMS.test(plainWords(said.replace(AMOUNT, "")));

function hasPhrase(line: string, phrase: string, isMessage: boolean, on: Place): boolean {
  if (!UNSPACED.test(phrase)) return isMessage ? line.startsWith(` ${phrase} `) : line.includes(` ${phrase} `);
  return on === "sign" ? line.includes(phrase) : line.startsWith(` ${phrase}`) || line.endsWith(`${phrase} `);
}

/**
 * Returns the risk category of a press on this label, or null. For list rows and long texts, only the beginning is checked, because they
 * may quote messages.
 */
function categoryOf(label: string, pkg: string, on: Place): Category | null {
  const words = plainWords(label);
  if (!words || isYes(label) || isRefusal(words)) return null;
  const hasPrice = AMOUNT.test(label);
  if (HARMLESS.test(words) && pkg !== PLAY_STORE) return hasPrice ? "buy" : null;
  if (hasPrice && PAID.test(words)) return "buy";
  const isLong = words.split(" ").filter((word) => /\p{L}/u.test(word)).length > MAX_WORDS;
  const isMessage = on === "row" || (on === "text" && isLong);
  const line = ` ${isMessage ? words.replace(LEAD, "") : words} `;
  for (const [category, phrases] of PHRASES) {
    const found = phrases.filter((phrase) => hasPhrase(line, phrase, isMessage, on));
    if (!found.length) continue;
    // "Buy milk" is a note, but "Buy now with one click" is a button.
    const isNote = on === "row" && category === "buy" && !hasPrice;
    return isNote && !found.some((phrase) => phrase.includes(" ") || phrase === line.trim()) ? null : category;
  }
  const risk = riskOf(label, { isRow: isMessage, isButton: on === "button" && !KEYBOARD.test(pkg) });
  if (risk?.category === "delete") return "delete";
  if (risk?.category === "spend money") return "buy";
  const sends = SENDS.exec(words);
  if (sends && (!isMessage || sends.index === 0)) return FOR_ALL.test(sends[0]) ? "post" : "send";
  if (pkg === PLAY_STORE && (line.includes(" subscribe ") || hasPrice)) return "buy";
  return risk?.category === "merge or approve" ? "change" : null;
}

const mostSerious = <Found extends { category: Category }>(found: Found[]): Found | undefined =>
  found.sort((a, b) => RANKS.indexOf(a.category) - RANKS.indexOf(b.category))[0];

/**
 * Checks a press, by tap or by key. It needs approval if the label stands for a risk or, in any language, if it answers a dialog with
 * anything but "no", or confirms a page with an amount of money.
 */
function judgePress(press: Press, { page, answers, dialogs, known }: Seen): Asks | null {
  const { words, box, pkg } = press;
  const isKeyboard = KEYBOARD.test(pkg);
  const meaning = (words: string, on: Place) => {
    const key = JSON.stringify([words, pkg, on]);
    if (!known.has(key)) known.set(key, categoryOf(words, pkg, on));
    return known.get(key)!;
  };
  const dialog = isKeyboard ? undefined : dialogs.find((dialog) => dialog.box !== box && isInside(box, dialog.box));
  const tap = { ask: true, kind: "tap", box, pkg, ...(dialog && { dialog }) } as const;
  const risks = words.flatMap(({ said, label, on }) =>
    said.flatMap((one) => {
      const category = meaning(one, on);
      return category && !(category === "delete" && isKeyboard) ? { category, label } : [];
    }),
  );
  const risk = mostSerious(risks);
  if (risk) return { ...tap, ...risk };
  const says = (is: (said: string) => boolean) => words.find(({ said }) => said.some(is));
  const main = words.find(({ label }) => /\p{L}/u.test(label));
  if (isKeyboard || !main || words.some(({ element }) => isNo(element))) return null;

  const yes = says(isYes);
  const button = answers.find((answer) => answer.box === box);
  const leadsOn = says((one) => LEADS.test(plainWords(one)));
  // Media players and news cards also float above the page, but aren't dialogs.
  const isAnswer = dialog && dialog.answers.length > 1 && (yes || button) && (dialog.hasNo || !leadsOn);
  const about = [...(dialog?.texts ?? []), ...textsOn(page)].map(({ label }) => label);
  if (yes || isAnswer) {
    for (const label of [yes?.element.idWords ?? "", ...about]) {
      const isShort = label.split(/\s+/).length <= LONGEST_HEADING;
      const category = UNDOES.test(plainWords(label)) ? "delete" : isShort || dialog ? meaning(label, "sign") : null;
      if (category) return { ...tap, category, label: main.label, context: label };
    }
  }
  const amount = page.find(({ label, typed, box: other }) => AMOUNT.test(label || typed) && !isInside(other, box));
  const isLast = answers.every((other) => !other.isButton || isNo(other) || other.box[3] <= box[3]);
  const isDecided = button?.isButton && isLast && answers.length <= MAX_BUTTONS && !leadsOn && !says((one) => AMOUNT.test(one));
  if (amount && (yes || isAnswer || isDecided))
    return { ...tap, category: "buy", label: main.label, context: amount.label || amount.typed };
  if (isAnswer || (yes && answers.some(isNo)))
    return { ...tap, category: "answer", label: main.label, context: about.slice(0, dialog?.texts.length ?? 1).join(" ") };
  return null;
}

/** In a search field, Enter only starts the search. A search field is in the top bar or has "search" in its label or id. */
const isSearch = (field: Element, size: Size) =>
  /(?:^| )search(?: |$)/i.test(`${field.idWords} ${field.label}`) || isOnTop(field, size);

/** A key activates the focused element. From an input field, or if the focus is unknown, it may activate any button on the screen. */
function judgeKey(seen: Seen, isTyped: boolean): Verdict {
  const { elements, size } = seen;
  const focused = elements.filter((element) => element.isFocused && isSmall(element, size)).at(-1);
  const isInField = isTyped || focused?.isField;
  const fields = elements.filter(({ isField }) => isField);
  const field = focused?.isField ? focused : fields.length === 1 ? fields[0] : undefined;
  if (isInField && field && isSearch(field, size)) return { ask: false };
  const isKnown = focused && !isInField;
  const buttons = isKnown ? [focused] : elements.filter((element) => element.label || element.idWords || element.clickable);
  const places = new Map(
    buttons.filter((element) => isSmall(element, size)).map((element) => [element.box.join(), middleOf(element, size)]),
  );
  const found = [...places.values()].flatMap((point) => {
    const press = hitAt(point, elements, size);
    const risk = press && judgePress(press, seen);
    if (!risk) return [];
    const submits = SUBMIT_WORDS.includes(normalizeLabel(risk.label));
    // In a dialog, Enter counts as confirmation, whatever the confirmation does.
    const isMeant =
      isKnown ||
      risk.dialog ||
      (risk.category === "post" ? submits : !isInField || !["delete", "call", "change"].includes(risk.category));
    return isMeant ? risk : [];
  });
  const risk = mostSerious(found);
  return risk ? { ...risk, kind: "key", label: "Enter", context: risk.context ?? risk.label! } : { ask: false };
}

function judgePoint(point: Point, seen: Seen): Verdict {
  const press = hitAt(point, seen.elements, seen.size);
  if (!press) return { ask: false };
  const verdict = judgePress(press, seen);
  if (verdict) return verdict;
  const isEnter = press.words.some(({ said }) => said.some((words) => KEYBOARD_ENTER.includes(plainWords(words))));
  return KEYBOARD.test(press.pkg) && isEnter ? judgeKey(seen, true) : { ask: false };
}

/** A swipe counts as a press on the slider at its start. If the start is unknown, any slider counts. */
function judgeSwipe(start: Point | null, seen: Seen): Verdict {
  const y = start && (start[1] / 1000) * seen.size.height;
  const slider = seen.elements.find(
    ({ said, box }) => said.some((words) => SLIDE.test(normalizeLabel(words))) && (y === null || (y >= box[1] && y <= box[3])),
  );
  return slider ? judgePoint(middleOf(slider, seen.size), seen) : { ask: false };
}

/** Returns whether a step needs approval, and the data for the prompt. */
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
  const isStill = start && end && Math.hypot(end[0] - start[0], end[1] - start[1]) < MAX_TAP_MOVEMENT;
  const elements = facts.screen_unreadable === true ? [] : readElements(facts.elements);
  const unreadable = {
    ask: true as const,
    category: "unreadable" as const,
    kind: isKey ? ("key" as const) : ("tap" as const),
    label: null,
    box: null,
    pkg: elements[0]?.pkg ?? "",
    point: isKey ? null : start,
  };
  /** Without readable text, the screenshot is compared to detect changes. */
  const unread = (point: Point | null, pkg = unreadable.pkg): Verdict => ({
    ...unreadable,
    pkg,
    point,
    around: [screenshotHash(facts.screenshot, point)],
  });
  const size = screenOf(elements, facts.screen);
  const hasWords = (pkg = "") => elements.some((element) => element.label && (!pkg || element.pkg === pkg));
  if (!size || !hasWords()) return !isSwipe || isStill ? unread(unreadable.point) : { ask: false };
  const page = elements.filter(({ pkg }) => !KEYBOARD.test(pkg) && pkg !== SYSTEM_BARS);
  const answers = answersOn(page, size);
  const seen = { elements, size, page, answers, dialogs: dialogsOn(page, answers, size, isNo), known: new Map() };
  if (CALL_KEYS.test(key)) return withContext({ ask: true, category: "call", kind: "key", label: "Call", box: null }, seen, null);
  if (isKey) return withContext(judgeKey(seen, isTyped), seen, null);
  if (isSwipe) {
    const slides = judgeSwipe(start, seen);
    if (slides.ask || !start || (end && !isStill)) return withContext(slides, seen, start);
  }
  for (const point of isSwipe ? [start] : places) {
    if (!point) return unread(null);
    // An app that draws its own screen has no texts. Texts of the bars around it don't count.
    const press = hitAt(point, elements, size);
    if (press && !hasWords(press.pkg)) {
      if (!isSwipe || isStill) return unread(point, press.pkg);
      continue;
    }
    const verdict = judgePoint(point, seen);
    if (verdict.ask) return withContext(verdict, seen, isSwipe || places.length === 1 ? point : null);
  }
  return { ask: false };
}

function withContext(verdict: Verdict, { elements, size }: Seen, point: Point | null): Verdict {
  if (!verdict.ask) return verdict;
  const { pkg, box, dialog, context, category } = verdict;
  const own = elements.filter((element) => !element.pkg || !pkg || element.pkg === pkg);
  const amounts = own.filter(({ label, typed }) => AMOUNT.test(label || typed));
  const gap = (one: Box, other: Box) => Math.max(one[1] - other[3], other[1] - one[3]);
  // Texts elsewhere on the screen, such as chat messages and advertisements, may change without effect on the approval.
  const meant = own.filter(
    (element) =>
      element.typed ||
      (category === "buy" && NAME.test(element.label)) ||
      isOnTop(element, size) ||
      (box && gap(element.box, box) < 0) ||
      (dialog && isInside(element.box, dialog.box)) ||
      amounts.some((amount) => gap(element.box, amount.box) < size.height * MAX_DISTANCE),
  );
  const around = [...meant.map(({ label, typed }) => label || typed), context ?? ""].filter(Boolean);
  return { ...verdict, screen: size, around, ...(point && { point }) };
}

/** Hash of the screenshot area around a point, or of the whole screenshot if there is no point. */
function screenshotHash(screenshot: unknown, point: Point | null): string {
  const bytes = Buffer.from(typeof screenshot === "string" ? screenshot : "", "base64");
  const hash = createHash("sha256");
  try {
    const picture = point && readPicture(bytes);
    if (!picture) return hash.update(bytes).digest("hex");
    const { width, height, size, pixels } = picture;
    const from = (at: number, reach: number, end: number) => Math.max(0, Math.floor((at / 1000 - reach) * end));
    const to = (at: number, reach: number, end: number) => Math.min(end, Math.ceil((at / 1000 + reach) * end));
    for (let row = from(point[1], COMPARED_AREA.height, height); row < to(point[1], COMPARED_AREA.height, height); row++) {
      const line = row * width;
      const [left, right] = [from(point[0], COMPARED_AREA.width, width), to(point[0], COMPARED_AREA.width, width)];
      hash.update(pixels.subarray((line + left) * size, (line + right) * size));
    }
    return hash.digest("hex");
  } catch {
    // Unknown image format: compare the whole file.
    return createHash("sha256").update(bytes).digest("hex");
  }
}

/** What the person approved. `around` is null if the surrounding content may change. */
type Agreed = { to: string; around: string[] | null };
/**
 * Serializes what the person approves, to compare it with the screen after the answer. `before` is an earlier approval of the same step.
 */
export function agreedTo(verdict: Verdict, before?: unknown): string | null {
  if (!verdict.ask) return null;
  const { pkg = "", label, kind, around = [] } = verdict;
  const still = (words: string | null) => (words ?? "").replace(RUNNING, "").trim();
  const to = JSON.stringify([kind, pkg, still(label)]);
  // The image had already changed by the first approval, so it's animated and would change each time.
  const isMoving = verdict.category === "unreadable" && typeof before === "string" && (JSON.parse(before) as Agreed).to === to;
  const agreed: Agreed = { to, around: isMoving ? null : around.map(still) };
  return JSON.stringify(agreed);
}

/** Whether the approval still matches the screen. */
export function isAgreed(agreed: unknown, verdict: Verdict): boolean {
  const now = agreedTo(verdict);
  if (typeof agreed !== "string" || !now) return false;
  const [then, is] = [agreed, now].map((said) => JSON.parse(said) as Agreed) as [Agreed, Agreed];
  return then.to === is.to && (!then.around || is.around!.every((words) => then.around!.includes(words)));
}

export const appName = (pkg: string): string => APP_NAMES[pkg.trim()] ?? pkg.trim();

function clip(value: string, limit: number): string {
  const line = value.replace(/\s+/g, " ").trim();
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}
/** Shows invisible characters as code points, so that the person sees the whole command. */
const showInvisibleCharacters = (command: string) =>
  command.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (character) => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");
    return character === "\n" || character === "\t" ? character : `[U+${code}]`;
  });

/** Texts for the approval prompt. */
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
        : `${app && `In ${app}. `}It looks like this will ${says}.`,
    chip,
    category,
    context: context ? clip(asQuoted(context), 160) : null,
    command: kind === "command" ? showInvisibleCharacters(label!) : null,
    task: typeof task === "string" && task.trim() ? clip(task, 400) : null,
  };
}
export type ApprovalWords = ReturnType<typeof describeApproval>;
