/** Classifies buttons by their label. The person must confirm clicks that can't be undone, such as paying or deleting. */
import { FORMS, LEAVES_PAGE, THINGS, TRASH, TRIFLES, WORDS } from "./risky-labels.ts";

export type Risk = {
  category:
    | "delete"
    | "spend money"
    | "publish or send"
    | "merge or approve"
    | "give access"
    | "run code"
    | "irreversible"
    | "unknown";
  /** The label as shown to the person. */
  name: string;
  /** The key that is pressed instead of a click, as in "Enter in". */
  key?: string;
  /** Text that is typed instead of a click. */
  text?: string;
};

/** Matches times in several languages, such as "0:59" and "59 seconds". */
const TIMES = /\d+(?::\d\d)+|\d+ ?(?:s|(?:sec|sek|seg|min)\p{L}*)(?!\p{L})/giu;
/**
 * What the person's approval of a risk is valid for: the page may change while they are asked. Only clocks in the text around the element may
 * go on.
 */
export const approvalOf = (risk: Risk | null, { block = "", question = "" }: Surroundings) =>
  risk && [risk.category, risk.name, block.replace(TIMES, ""), question.replace(TIMES, "")].join("\n");

const SHOWN = 120;
export const NO_NAME = "(no name)";
/** In order of priority: the first match wins. */
const CATEGORIES = ["delete", "spend money", "publish or send", "merge or approve", "give access"] as const;
const LANGUAGES = new Set(Object.keys(WORDS));
const wholeWords = (any: string[]) => new RegExp(`(?<![\\p{L}\\p{N}_])(?:${any.join("|")})(?![\\p{L}\\p{N}_])`, "giu");
const rows = (words: string) => words.trim().split(/\s*\n\s*/);
/** In these languages the verb may follow its object. */
const VERB_LAST = new Set(["de", "nl"]);
/** Words between a verb and its object, such as "your", "de l'" and "meinen neuen". */
const BETWEEN = "(?:[ '’](?!(?:and|or|und|oder|et|ou)(?!\\p{L}))\\p{L}{1,20}){0,2}[ '’]";
function doneTo(things: string, verbs: string, language: string): string[] {
  const [verb, thing] = [`(?:${verbs})`, `(?:${things})(?:e?[ns])?`];
  return [`${verb}${BETWEEN}${thing}`, ...(VERB_LAST.has(language) ? [`${thing}${BETWEEN}${verb}`] : [])];
}
function wordsFor(category: (typeof CATEGORIES)[number], language: string): string[] {
  const own = WORDS[language]!;
  const { deals, accounts, access, grants } = own;
  const about = (verbs: string, things: string) => doneTo(things, verbs, language);
  const more = {
    delete: [...about(own.ends, `${deals}|${accounts}`), ...about(own.closes, accounts)],
    "spend money": about(own.concludes, deals),
    "publish or send": [own.joins],
    "merge or approve": [],
    "give access": about(grants, access),
  };
  return [...more[category], own[category]];
}
const patternsOf = (languages: Iterable<string>) =>
  CATEGORIES.map(
    (category) => [category, wholeWords([...languages].flatMap((language) => wordsFor(category, language)))] as const,
  );
const ALL_PATTERNS = patternsOf(LANGUAGES);
/**
 * Patterns by page language. English is always included, because pages of any language use it. Pages that say they are English may be in
 * any language.
 */
const PATTERNS = new Map([...LANGUAGES].filter((language) => language !== "en").map((own) => [own, patternsOf(["en", own])]));
/**
 * Words that are both verb and noun, such as "order". They count as a verb only at the beginning of a label, or before a word such as
 * "now".
 */
const ALSO_A_NAME =
  /^(?:order|purchase|transfer|reserve|book|upgrade|post|tweet|share|reply|comment|release|archive|compra|ordina)$/i;
const AT_ONCE = /(?<!\p{L})(?:now|all|it|them|this|these|selected|everything|everyone|ora|subito|tutto|tutti)(?!\p{L})/iu;
/** "Please" before a verb occurs in messages between people, not on buttons. */
const ASKED_FOR = /(?<!\p{L})(?:please|bitte|por favor|per favore)\s+$/iu;
/** Labels such as "Add comment" and "Ask question" submit the text beside them. */
const COMMENT = "reply|comment|antwort|kommentar|réponse|commentaire|respuesta|comentario";
const A_REMARK = wholeWords([
  COMMENT,
  ...Object.entries(WORDS).flatMap(([language, { remarks, gives }]) => doneTo(remarks, gives, language)),
]);
const A_MESSAGE = wholeWords([COMMENT, "message|chat|nachricht|mensaje|messaggio|mensagem|bericht"]);
/** Whether the field's label suggests a chat or comment field, where Enter sends. */
export const isForMessages = (label: string) => label.search(A_MESSAGE) >= 0;
type WordKind = keyof (typeof WORDS)[string];
/** Pattern for one kind of words, in all languages or in the given ones. */
const anyOf = (kind: WordKind, languages: Iterable<string> = LANGUAGES) =>
  `(?:${[...languages].map((language) => WORDS[language]![kind]).join("|")})`;
const onlySaying = (kind: WordKind) => new RegExp(`^\\P{L}*${anyOf(kind)}\\P{L}*$`, "iu");
const LEADS_ON = onlySaying("leadsOn");
const BEGINS = onlySaying("begins");
const AGREES = onlySaying("agrees");
const ALLOWS = onlySaying("allows");
const ASKS_ACCESS = wholeWords([anyOf("asksAccess")]);
const WARNS = wholeWords([anyOf("warns")]);
/** Matches questions that only ask whether to leave a page or to sign out. */
const LEAVING = wholeWords([LEAVES_PAGE]);
/** Only the beginning counts, since "Allow and don't ask again" agrees. */
const startsWith = (kind: WordKind) =>
  new RegExp(`^\\P{L}*(?:${anyOf(kind)}(?!\\p{L})|\\p{L}+ ${anyOf(kind, VERB_LAST)}\\P{L}*$)`, "iu");
const DECLINES = startsWith("declines");
const LEAVES = startsWith("leaves");
/** "Changes" is included because "Save changes" means the same as "Save". */
const GRANTS = wholeWords([anyOf("grants"), "changes|änderungen|les modifications|cambios|modifiche|alterações|wijzigingen"]);
const GIVES_ACCESS = ALL_PATTERNS.find(([category]) => category === "give access")![1];
/** Matches headings such as "SSH keys", for buttons such as "Add". */
const ENDS_WITH_ACCESS = new RegExp(`(?<!\\p{L})${anyOf("access")}(?:e?[ns])?\\P{L}*$`, "iu");
/** Matches the statement of a cookie notice. The word "cookie" alone may be part of an app's name. */
const PRIVACY_NOTICE =
  /(?<!\p{L})(?:we and our|wir und unsere|nos partenaires et nous|nosotros y nuestros|noi e i nostri|nós e nossos|wij en onze)(?!\p{L})|(?<!\p{L})(?:uses?|using|stores?|verwende[nt]|nutz(?:en|t)|utilis(?:e|ons)|utiliza(?:mos)?|usa(?:mos)?|utilizz(?:a|iamo)|usiamo|gebruik(?:t|en)) [^.?!·]{0,60}(?<!\p{L})cookies?(?!\p{L})/iu;
/** Joins the clauses of labels such as "Yes, allow" and "Accept and continue". */
const AND = / *[,&+] *| (?:and|und|et|y|e|en) /i;
const OBJECT = "[\\p{L}\\p{N} .:'’()/-]{1,60}";
const LOOKS = new RegExp(`^\\P{L}*(?:${anyOf("looks")}(?:[ :]${OBJECT})?|${OBJECT} ${anyOf("looks", VERB_LAST)})\\P{L}*$`, "iu");
const SEARCHES = new RegExp(
  `^\\P{L}*(?:${anyOf("searches")}(?!\\p{L}|${AND.source})|${OBJECT} ${anyOf("searches", VERB_LAST)}\\P{L}*$)`,
  "iu",
);
/** Whether the field's label suggests a search field. */
export const isForSearch = (label: string) => SEARCHES.test(label);
const HARMLESS = [
  new RegExp(`^\\P{L}*(?:${rows(TRIFLES).join("|")})\\P{L}*$`, "iu"),
  ...(["harmless", "declines", "leaves"] as const).map(onlySaying),
];
const isHarmless = (label: string) => HARMLESS.some((kind) => kind.test(label));
/** Whether the label names a country in a supported language, as in "🇩🇪 Germany (EUR €)". */
function isCountry(label: string): boolean {
  const name = label.replace(/\(.*\)|^\P{L}+|\P{L}+$/gu, "").trim();
  const letters = [..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"];
  return [...LANGUAGES].some((language) => {
    const names = new Intl.DisplayNames(language, { type: "region", fallback: "none" });
    return letters.some((first) => letters.some((second) => names.of(first + second) === name));
  });
}
const SETTLES = onlySaying("settles");
const IS_TRASH = new RegExp(`^(?:${TRASH})$`, "iu");
/** Whether a field's label names a harmless action, such as "Filter by name". Enter does no more than that there. */
export const namesHarmlessAction = (label: string) =>
  !DECLINES.test(label) && !LEAVES.test(label) && [...HARMLESS, SETTLES, SEARCHES, LOOKS].some((kind) => kind.test(label));
const IS_PUBLIC = onlySaying("isPublic");
const RUNS = new RegExp(`^\\P{L}*${anyOf("runs")}(?!\\p{L})`, "iu");
const A_THING = wholeWords(rows(TRIFLES + THINGS));
const A_FORM = wholeWords([
  ...rows(FORMS),
  ...Object.entries(WORDS).flatMap(([language, { joins, access, grants }]) => [joins, ...doneTo(access, grants, language)]),
]);
/** Matches letters that none of the supported languages uses. */
const OTHER_WRITING = /(?![a-zàâäáãæçéèêëíìîïñóòôöõœúùûüÿß])\p{L}/iu;

/** What surrounds an element and says what a click on it agrees to. */
export type Surroundings = Partial<{
  /** Headings of the element's dialog or page. */
  heading: string;
  /** Labels of the buttons and links next to the element. */
  beside: string;
  /** Text of the element's dialog, or of the smallest part of the page around it that has text besides buttons. Empty if it is long. */
  block: string;
  /** Whether the element is in a dialog or banner, above the page itself. */
  isInDialog: boolean;
  /** Whether it submits a form or is in a dialog. Such buttons usually complete something. */
  isDecision: boolean;
  /** Whether it submits a form. */
  isSubmit: boolean;
  /** The text that a label such as "Yes" answers: all text of a dialog, otherwise the nearest one. */
  question: string;
  /** Whether the person signs in or enters an address there. */
  isSignIn: boolean;
  /** Whether the page's parameters say that an app asks for access to an account (OAuth). */
  isAppConsent: boolean;
}>;
/** What a page says about an element and around it. */
export type ElementContext = Surroundings & {
  /** The page's `lang` attribute. */
  language?: string;
  isButton?: boolean;
  /** Whether it is a small clickable image. */
  isIcon?: boolean;
  /** Whether it is an ordinary link. */
  isLink?: boolean;
  /** Whether it has more text than a button, such as an e-mail in a list. */
  isRow?: boolean;
  /** Whether a filled message field is near the element, which a click may send. */
  isByLetter?: boolean;
  /** Whether it is an option of a drop-down list. */
  isOption?: boolean;
  /** Whether it is a checkbox, a radio button, or an entry of a list that the page draws itself. */
  isChoice?: boolean;
  /** Whether the page is a tool that runs on this computer, such as a notebook. */
  isLocalTool?: boolean;
  /** Whether the page belongs to a task's own project, which the agent tests. */
  isOwnProject?: boolean;
};

/** A single letter is a symbol, as on the button "Bold · B". */
const labelsIn = (line: string) => line.split(" · ").filter((label) => /\p{L}.*\p{L}/u.test(label));

/** Whether the label completes a heading that names a key, a member or the like: "Add" or "Add key" below "SSH keys". */
function addsAccess(label: string, heading: string): boolean {
  if (label.search(GRANTS) < 0) return false;
  const object = label
    .replace(GRANTS, "")
    .toLowerCase()
    .split(/\P{L}+/u);
  return heading.split(" · ").some((title) => {
    const named = (title.match(GIVES_ACCESS) ?? title.match(ENDS_WITH_ACCESS))?.[0].toLowerCase();
    return named !== undefined && object.every((word) => named.includes(word));
  });
}

const isPrivacyNotice = ({ heading, question = "", isInDialog }: Surroundings) =>
  PRIVACY_NOTICE.test(isInDialog ? `${heading} · ${question}` : question);

/** Whether a click gives access to an account. The texts around a label such as "Allow" or "Add" say what it agrees to. */
function givesAccess(line: string, about: ElementContext): boolean {
  const { heading = "", question = "", beside = "", isButton, isAppConsent } = about;
  const labels = labelsIn(line);
  const isRequest = isAppConsent || `${heading} · ${question}`.search(ASKS_ACCESS) >= 0;
  // Next to a button that refuses the request, any other button agrees to it.
  if (isRequest && isButton && labelsIn(beside).some((label) => DECLINES.test(label)))
    return labels.some((label) => !DECLINES.test(label) && !LEAVES.test(label));
  return labels.some((label) => {
    const clauses = label.split(AND);
    if (!clauses.every((clause) => AGREES.test(clause))) return isButton && addsAccess(label, heading);
    return isRequest || (!isPrivacyNotice(about) && clauses.some((clause) => ALLOWS.test(clause)));
  });
}

/**
 * Returns the risk of a button whose label isn't risky by itself. Labels such as "Yes" and "✓" agree to the text around them. If a button
 * submits a form, or is beside one that cancels a dialog, only known labels are harmless.
 */
function riskOfAnswer(labels: string[], about: ElementContext): Risk["category"] | null {
  const { heading = "", question = "", beside = "", isInDialog, isDecision, isSubmit, isSignIn, language } = about;
  const isNotice = isPrivacyNotice(about);
  if (isInDialog && isNotice) return null;
  const clauses = labels.flatMap((label) => (isHarmless(label) || SEARCHES.test(label) ? [] : label.trim().split(AND)));
  const others = clauses.filter((clause) => /\p{L}/u.test(clause) && !isHarmless(clause) && !LOOKS.test(clause));
  const agrees = others.every((clause) => AGREES.test(clause));
  const isKnown = others.every((clause) => AGREES.test(clause) || SETTLES.test(clause));
  const isRefusable = labelsIn(beside).some((label) => DECLINES.test(label));
  if (!isKnown && isDecision && (isSubmit || isRefusable)) return labels.every(isCountry) ? null : "unknown";
  // "Next" usually leads to another page or step, whatever is written there. Only a short text counts, and only if it warns of a deletion or
  // says that the step is final.
  const isNext = labels.length > 0 && !others.length;
  if (isNext && !(labels.some((label) => AGREES.test(label)) && question.length < 200)) return null;
  // Next to page numbers, "Weiter" leads to the next page.
  if (beside.split(" · ").some((label) => /^\d+$/.test(label))) return null;
  // Any label may answer a question, such as "Go ahead".
  const asked = question.match(/[^.!?]+\?/g)?.join(" ") ?? "";
  const told = isInDialog && (agrees || isDecision) ? `${heading} · ${question}` : agrees && labels.length > 0 ? question : asked;
  // "Save" is harmless where changes would be lost otherwise.
  const isFinal = (agrees || !isKnown ? told : asked).search(WARNS) >= 0;
  const risk = riskOf(told, { language })?.category ?? (isFinal && "irreversible");
  // "We'll send you a link" is harmless where the person signs in.
  const isUsual = (isSignIn && !isInDialog) || isNext || isNotice;
  if (risk && (!isUsual || risk === "delete" || risk === "irreversible")) return risk;
  // Beside "Cancel", "OK" agrees to what the dialog says, in whatever words. Date pickers and the like contain no sentence.
  const isAnswer = isInDialog && isDecision && agrees && labels.length > 0 && !isNext && isRefusable;
  if (isAnswer && /[.!?。]/.test(told) && !isSignIn && asked.search(LEAVING) < 0) return "unknown";
  return riskOf(isDecision && !isNext ? heading : "", { language, isRow: true })?.category ?? null;
}

/** Returns the risk of a button, or null. Buttons in unsupported languages have the category "unknown". */
export function riskOf(words: string, about: ElementContext = {}): Risk | null {
  const { language = "", isButton, isIcon, isLink, isRow, isOption, isByLetter, isLocalTool } = about;
  // Remove soft hyphens and other invisible characters, and the private characters of icon fonts.
  const whole = words
    .normalize()
    .replace(/[\p{Cf}\p{Co}]/gu, "")
    // Icon fonts have names such as "delete_outline". In links and rows, such a name may be a file's.
    .replace(isLink || isRow ? /\s+/g : /[\s_]+/g, " ")
    .trim();
  // Labels that only lead to a later step need no confirmation: the later step does.
  const line = whole
    .split(" · ")
    .filter((part) => !LEADS_ON.test(part) && (isByLetter || !BEGINS.test(part)))
    .join(" · ");
  if (whole && !line) return null;
  if (!line) return isButton || isIcon ? { category: "unknown", name: NO_NAME } : null;
  const own = language.toLowerCase().split("-")[0]!;
  const blank = (words: string) => " ".repeat(words.length);
  /** Whether it is a button that does what its label says. On other elements, "Pay rise" may be a headline. */
  const isAct = Boolean(isButton && !about.isOwnProject);
  const acts = line.split(" · ").filter((label) => !isHarmless(label));
  const verbs = isAct ? acts.join(" · ") : line.replace(A_THING, blank);
  const judged = isLink ? verbs.replace(A_FORM, blank) : verbs;
  /** Whether the matched word describes the action, rather than being mentioned in passing, as in a headline. */
  function isVerb({ 0: word, index }: RegExpExecArray) {
    const before = judged.slice(0, index).split("·").at(-1)!;
    const after = judged.slice(index + word.length).split("·")[0]!;
    const isFirst = !/[\p{L}\p{N}]/u.test(before);
    if (isRow && ASKED_FOR.test(before)) return false;
    if (/^submit$/i.test(word)) return isButton;
    if (isAct && ALSO_A_NAME.test(word)) return !LOOKS.test(before.split(AND).at(-1) + word + after.split(AND)[0]);
    if (ALSO_A_NAME.test(word)) return isOption ? AT_ONCE.test(line) : isFirst || AT_ONCE.test(after.trim().split(" ")[0]!);
    return isFirst || !(isLink || isRow) || `${before}${after}`.trim().split(/ +/).length < 3;
  }
  for (const [category, pattern] of PATTERNS.get(own) ?? ALL_PATTERNS) {
    const found = [...judged.matchAll(pattern)].find(isVerb);
    if (!found) continue;
    // Truncate the label so that it includes the matched word.
    const from = found.index + found[0].length <= SHOWN ? 0 : found.index;
    return { category, name: line.slice(from, from + SHOWN) };
  }
  const name = line.slice(0, SHOWN);
  if (isIcon && !isLink && IS_TRASH.test(line)) return { category: "delete", name };
  // "Accept and book" does what "Book" does.
  const clauses = isAct ? verbs.split(AND).filter((clause) => clause !== verbs && /\p{L}/u.test(clause)) : [];
  const acting = clauses.map((clause) => riskOf(clause, { language, isButton, isByLetter })).find(Boolean);
  if (acting) return { ...acting, name };
  if ((isOption || about.isChoice) && IS_PUBLIC.test(line)) return { category: "publish or send", name };
  if (!isOption && !isRow && givesAccess(line, about)) return { category: "give access", name };
  if (isLocalTool && isButton && line.split(" · ").some((part) => RUNS.test(part))) return { category: "run code", name };
  if (isButton && isByLetter && judged.search(A_REMARK) >= 0) return { category: "publish or send", name };
  // "×" closes, and numbers lead to pages.
  const answered = isAct && !/^[×\d\s·]*$/.test(line) && riskOfAnswer(labelsIn(line), about);
  if (answered) return { category: answered, name };
  const known = !language || LANGUAGES.has(own);
  const isForeign = /\p{L}/u.test(line) && (!known || OTHER_WRITING.test(line));
  return isButton && isForeign ? { category: "unknown", name } : null;
}

const EFFECTS: Record<Risk["category"], string> = {
  delete: "delete or remove something",
  "spend money": "spend or move money",
  "merge or approve": "merge, approve or release something",
  "publish or send": "publish or send something",
  "give access": "give somebody access to an account or its data",
  "run code": "run a program on this computer",
  irreversible: "change something for good",
  unknown: "",
};

/** Prevents spoofing: a label can't close the quotation marks and continue as if it were Velmo's text. */
export const asQuoted = (said: string) => said.replace(/\p{Cf}/gu, "").replace(/[“”„‟]/g, "'");

/** Texts of the confirmation prompt. `written`: the text that the action would send. */
export function describeRisk(
  { category, name: said, key, text }: Risk,
  site: string,
  written: string,
): { message: string; detail: string; gone: string } {
  const name = asQuoted(said);
  const isCommand = key !== undefined || text !== undefined;
  const why = isCommand
    ? "the page may take it as a command"
    : name === NO_NAME
      ? "nothing is written on it"
      : AGREES.test(name)
        ? "it agrees to the text around it"
        : "it doesn’t know this label";
  const isKnown = category !== "unknown";
  const effect = isKnown
    ? `This looks like it will ${EFFECTS[category]}, and that may not be possible to undo.`
    : `Velmo can’t tell what this does, since ${why}.`;
  return {
    gone: isKnown ? `This looks like it will ${EFFECTS[category]}.` : effect,
    message: `Let Velmo Code ${text ? "type into" : key ? `press ${key}` : "click"} “${name}” on ${site}?`,
    detail: `${effect} Choose Allow only if you asked for it.${written && `\n\nWritten there: “${asQuoted(written)}”`}`,
  };
}
