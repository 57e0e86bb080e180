/** Tells by its words whether a button does what can't be taken back, so that the person is asked before it is pressed. */
import { FORMS, THINGS, WORDS } from "./risky-labels.ts";

export type Risk = {
  category: "delete" | "spend money" | "publish or send" | "merge or approve" | "unknown";
  /** The words that say so, as the person reads them. */
  name: string;
  /** What is pressed there in place of the mouse, as in "Enter in". */
  key?: string;
};

const SHOWN = 120;
export const NO_NAME = "(no name)";
/** A category that comes first wins. */
const CATEGORIES = ["delete", "spend money", "publish or send", "merge or approve"] as const;
const LANGUAGES = new Set(Object.keys(WORDS));
const wholeWords = (any: string[]) => new RegExp(`(?<![\\p{L}\\p{N}_])(?:${any.join("|")})(?![\\p{L}\\p{N}_])`, "giu");
const rows = (words: string) => words.trim().split(/\s*\n\s*/);
/** These may put the verb behind what it is about. */
const VERB_LAST = new Set(["de", "nl"]);
/** What stands between a verb and its thing: "your", "de l'", "meinen neuen". */
const BETWEEN = "(?:[ '’](?!(?:and|or|und|oder|et|ou)(?!\\p{L}))\\p{L}{1,20}){0,2}[ '’]";
function doneTo(things: string, verbs: string, language: string): string[] {
  const [verb, thing] = [`(?:${verbs})`, `(?:${things})(?:e?[ns])?`];
  return [`${verb}${BETWEEN}${thing}`, ...(VERB_LAST.has(language) ? [`${thing}${BETWEEN}${verb}`] : [])];
}
function wordsFor(category: (typeof CATEGORIES)[number], language: string): string[] {
  const own = WORDS[language]!;
  const { deals, accounts } = own;
  const about = (verbs: string, things: string) => doneTo(things, verbs, language);
  const more = {
    delete: [...about(own.ends, `${deals}|${accounts}`), ...about(own.closes, accounts)],
    "spend money": about(own.concludes, deals),
    "publish or send": [own.joins],
    "merge or approve": [],
  };
  return [...more[category], own[category]];
}
const patternsOf = (languages: Iterable<string>) =>
  CATEGORIES.map(
    (category) => [category, wholeWords([...languages].flatMap((language) => wordsFor(category, language)))] as const,
  );
const ALL_PATTERNS = patternsOf(LANGUAGES);
/** English is on pages of any language, and any language on pages that call themselves English. */
const PATTERNS = new Map([...LANGUAGES].filter((language) => language !== "en").map((own) => [own, patternsOf(["en", own])]));
/** Words that also name a thing or a way to sort: they say what a press does only where a label begins with them, or says that it is done at once. */
const ALSO_A_NAME =
  /^(?:order|purchase|transfer|reserve|book|upgrade|post|tweet|share|reply|comment|release|archive|compra|ordina)$/i;
const AT_ONCE = /(?<!\p{L})(?:now|all|it|them|this|these|selected|everything|everyone|ora|subito|tutto|tutti)(?!\p{L})/iu;
/** What somebody writes to another one, and nobody on a button. */
const ASKED_FOR = /(?<!\p{L})(?:please|bitte|por favor|per favore)\s+$/iu;
/** "Add comment" sends one, once it is written, and so does "Ask question". */
const COMMENT = "reply|comment|antwort|kommentar|réponse|commentaire|respuesta|comentario";
const A_REMARK = wholeWords([
  COMMENT,
  ...Object.entries(WORDS).flatMap(([language, { remarks, gives }]) => doneTo(remarks, gives, language)),
]);
const A_MESSAGE = wholeWords([COMMENT, "message|chat|nachricht|mensaje|messaggio|mensagem|bericht"]);
/** Whether people write messages in a field of that name, where Enter sends. */
export const isForMessages = (label: string) => label.search(A_MESSAGE) >= 0;
const onlySaying = (any: "leadsOn" | "begins") =>
  new RegExp(
    `^\\P{L}*(?:${Object.values(WORDS)
      .map((own) => own[any])
      .join("|")})\\P{L}*$`,
    "iu",
  );
const LEADS_ON = onlySaying("leadsOn");
const BEGINS = onlySaying("begins");
const A_THING = wholeWords(rows(THINGS));
const A_FORM = wholeWords([...rows(FORMS), ...Object.values(WORDS).map(({ joins }) => joins)]);
/** A letter that none of these languages has. */
const OTHER_WRITING = /(?![a-zàâäáãæçéèêëíìîïñóòôöõœúùûüÿß])\p{L}/iu;

type About = {
  /** The language that the page says it is in. */
  language?: string;
  isButton?: boolean;
  /** Small, and pressed like a button. */
  isIcon?: boolean;
  /** It leads to another page and does nothing else. */
  isLink?: boolean;
  /** More is written on it than on a button, such as a mail in a list. */
  isRow?: boolean;
  /** A letter is written beside it, which the press may send. */
  isByLetter?: boolean;
  /** One of the choices in a drop-down list. */
  isOption?: boolean;
};

/** The risk that a button's words tell of; a button in a language that is not known here is one too. */
export function riskOf(words: string, about: About = {}): Risk | null {
  const { language = "", isButton, isIcon, isLink, isRow, isOption, isByLetter } = about;
  // Soft hyphens and the like are in the text and not on the screen.
  const whole = words
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .trim();
  // Whoever is asked about "Send" and "Place order" isn't asked about the way there.
  const line = whole
    .split(" · ")
    .filter((part) => !LEADS_ON.test(part) && (isByLetter || !BEGINS.test(part)))
    .join(" · ");
  if (whole && !line) return null;
  if (!line) return isButton || isIcon ? { category: "unknown", name: NO_NAME } : null;
  const own = language.toLowerCase().split("-")[0]!;
  const blank = (words: string) => " ".repeat(words.length);
  const verbs = line.replace(A_THING, blank);
  const judged = isLink ? verbs.replace(A_FORM, blank) : verbs;
  /** Whether the word says what a press does, and is not told in passing, as in a headline. */
  function isVerb({ 0: word, index }: RegExpExecArray) {
    const before = judged.slice(0, index).split("·").at(-1)!;
    const after = judged.slice(index + word.length).split("·")[0]!;
    const isFirst = !/[\p{L}\p{N}]/u.test(before);
    if (isRow && ASKED_FOR.test(before)) return false;
    if (/^submit$/i.test(word)) return isButton;
    if (ALSO_A_NAME.test(word)) return isOption ? AT_ONCE.test(line) : isFirst || AT_ONCE.test(after.trim().split(" ")[0]!);
    return isFirst || !(isLink || isRow) || `${before}${after}`.trim().split(/ +/).length < 3;
  }
  for (const [category, pattern] of PATTERNS.get(own) ?? ALL_PATTERNS) {
    const found = [...judged.matchAll(pattern)].find(isVerb);
    if (!found) continue;
    // What was found has to be among the words that the person reads.
    const from = found.index + found[0].length <= SHOWN ? 0 : found.index;
    return { category, name: line.slice(from, from + SHOWN) };
  }
  if (isButton && isByLetter && judged.search(A_REMARK) >= 0) return { category: "publish or send", name: line.slice(0, SHOWN) };
  const known = !language || LANGUAGES.has(own);
  const isForeign = /\p{L}/u.test(line) && (!known || OTHER_WRITING.test(line));
  return isButton && isForeign ? { category: "unknown", name: line.slice(0, SHOWN) } : null;
}

const EFFECTS: Record<Risk["category"], string> = {
  delete: "delete or remove something",
  "spend money": "spend or move money",
  "merge or approve": "merge, approve or release something",
  "publish or send": "publish or send something",
  unknown: "",
};

/** What a page writes can't end the quotation that it stands in, nor go on as if it were Velmo. */
export const asQuoted = (said: string) => said.replace(/\p{Cf}/gu, "").replace(/[“”„‟]/g, "'");

/** The question before it, in the person's words, with what they may read of the field that it sends. */
export function describeRisk(
  { category, name: said, key }: Risk,
  site: string,
  written: string,
): { message: string; detail: string; gone: string } {
  const name = asQuoted(said);
  const why = name === NO_NAME ? "nothing is written on it" : "it doesn’t know the page’s language well enough";
  const isKnown = category !== "unknown";
  const effect = isKnown
    ? `This looks like it will ${EFFECTS[category]}, and that may not be possible to undo.`
    : `Velmo can’t tell what this does, since ${why}.`;
  return {
    gone: isKnown ? `This looks like it will ${EFFECTS[category]}.` : effect,
    message: `Let Velmo Code ${key ? `press ${key}` : "click"} “${name}” on ${site}?`,
    detail: `${effect} Choose Allow only if you asked for it.${written && `\n\nWritten there: “${asQuoted(written)}”`}`,
  };
}
