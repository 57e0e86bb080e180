/** Extracts the requested features from a prompt, so that the agent receives them as a checklist. */
import { CHECKLIST_HEAD } from "../../../common/kind-instructions.ts";

const MAKE = "(?:create|make|build|design|develop|code|write|generate)";
const GREETING = /^(?:hi|hello|hey|hiya|greetings|good (?:morning|afternoon|evening))(?:\s+there)?\b[\s,!.]*/i;
/**
 * Every part is optional, so this also matches an empty string and then removes nothing.
 */
const LEAD_IN = new RegExp(
  `^(?:(?:can|could|would|will) you\\s+|i(?:'d| would)?\\s+(?:like|want|need)\\s+(?:you )?(?:to )?)?(?:please\\s+)?(?:${MAKE}\\s+(?:(?:me|us) )?)?(?:(?:an?|the)\\s+)?`,
  "i",
);
const BEGINS_WITH_MAKE = new RegExp(`^(?:please\\s+)?${MAKE}\\b`, "i");
const NAMES_A_GAME = /\bgames?\b/i;
const FEATURE_LEAD = /\b(?:with|including|includes?|featuring|that has|which has|should have|must have)\b:?\s*/i;
const LIST_MARKER = /^\s*(?:[-*•]|\d+[.)])\s+/;
/**
 * The `g` flag makes `replace` handle all abbreviations. Don't use this expression with `test` or
 * `exec`, which would carry `lastIndex` over to the next call.
 */
const ABBREVIATION = /\b(?:mr|mrs|ms|dr|st|jr|sr|vs|e\.g|i\.e)\./gi;
const FILLER = /^(?:etc|and so on|and more|and others|and the like)$/i;
const BEGINS_A_CLAUSE = /^(?:when|whenever|if|where|while|so|because|but|then|which|who|until|unless|it|they|he|she|you|we|i)\b/i;
const CONDITION = /\b(?:where|when|whenever|while|if|which|who|so that|because)\b/i;
const MAX_WORDS = 8;

/**
 * Replaces the full stops of abbreviations, so that "cats vs. dogs" isn't split into two
 * sentences. Subject and features get them back at the end.
 */
const HIDDEN_STOP = "\0";
const hideStops = (text: string) => text.replace(ABBREVIATION, (word) => word.replaceAll(".", HIDDEN_STOP));
const showStops = (text: string) => text.replaceAll(HIDDEN_STOP, ".");

const countWords = (text: string) => text.split(/\s+/).filter(Boolean).length;
/**
 * One more than the number of occurrences, which doesn't matter for comparing two counts.
 */
const count = (text: string, letter: string) => text.split(letter).length;

/** Removes matching characters from the end. A regular expression would need quadratic time for long runs. */
function trimEndOf(text: string, letters: RegExp): string {
  let end = text.length;
  while (end > 0 && letters.test(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
const cleanItem = (item: string) => trimEndOf(item.replace(/^\s*(?:(?:also|and)\b|&)\s+/i, ""), /[\s.,;:!?]/).trim();

/** Splits a sentence with a plain list into its items. Returns null if the text is more than a list. */
export function splitFeatureList(text: string): string[] | null {
  const pieces = text
    .split(/[,;]/)
    .map((piece) => piece.trim())
    .filter(Boolean);
  const last = pieces.at(-1) ?? "";
  const joined = / (?:and|&) /i;
  // Splits "maps, coins and lives" into three items. If an earlier piece contains "and" too, as in
  // "red and blue cars, day and night", the word joins parts of one item, so the last piece stays
  // whole.
  if (pieces.length > 1 && !/^(?:and|&) /i.test(last) && !pieces.slice(0, -1).some((piece) => joined.test(piece))) {
    const parts = last.split(/\s(?:and|&)\s/i);
    if (parts.length === 2) pieces.splice(-1, 1, ...parts);
  }
  const items = pieces.map(cleanItem).filter((item) => item && !FILLER.test(item));
  // Brackets must balance within an item: "weapons (sword, bow)" is cut at its comma, so the text
  // is rejected. An empty list passes and is returned as such, not as null.
  const plain = items.every(
    (item) => countWords(item) <= MAX_WORDS && !BEGINS_A_CLAUSE.test(item) && count(item, "(") === count(item, ")"),
  );
  return plain ? items : null;
}

/**
 * Splits only before a space or the end, which keeps "3.5" whole.
 */
const sentencesOf = (line: string) =>
  line
    .split(/[.!?](?=\s|$)/)
    .map((sentence) => trimEndOf(sentence, /[.!?\s]/).trim())
    .filter(Boolean);

type Checklist = { subject: string | null; features: string[] };
const NOTHING: Checklist = { subject: null, features: [] };

/** Returns what to make and its features. Returns nothing for requests that are too complex for a list. */
export function extractRequestChecklist(text: string): Checklist {
  let subject: string | null = null;
  const found: string[] = [];
  for (const line of hideStops(text).split(/\r\n|\r|\n/)) {
    const marker = LIST_MARKER.exec(line);
    if (marker) {
      // A marked line is one feature, whatever its length or commas.
      found.push(cleanItem(line.slice(marker[0].length)));
      continue;
    }
    for (const sentence of sentencesOf(line)) {
      const lead = FEATURE_LEAD.exec(sentence);
      const before = lead ? sentence.slice(0, lead.index) : sentence;
      // The first suitable sentence sets the subject; later ones don't change it.
      if (lead || BEGINS_WITH_MAKE.test(sentence.replace(GREETING, "")) || NAMES_A_GAME.test(sentence)) subject ??= before;
      if (!lead) continue;
      // In "a game where you fight with swords", "with" belongs to the condition and doesn't start
      // a feature list.
      const items = CONDITION.test(before) ? null : splitFeatureList(sentence.slice(lead.index + lead[0].length));
      // One complex sentence discards everything found so far, so that the agent doesn't get a
      // partial checklist.
      if (!items) return NOTHING;
      found.push(...items);
    }
  }
  const features: string[] = [];
  const seen = new Set<string>();
  for (const feature of found.map(showStops)) {
    // Duplicates are found regardless of case, and the first spelling is kept.
    const key = feature.toLowerCase();
    if (!feature || FILLER.test(feature) || seen.has(key)) continue;
    seen.add(key);
    features.push(feature);
  }
  // The greeting must go first, because `LEAD_IN` matches only at the start: "Hey, can you make me
  // a puzzle game" becomes "puzzle game".
  const named = showStops(trimEndOf((subject ?? "").replace(GREETING, "").replace(LEAD_IN, ""), /[\s,:;-]/).trim());
  // A subject of more than eight words is dropped, but the features stay.
  return { subject: named && countWords(named) <= MAX_WORDS ? named : null, features };
}

/** Returns the checklist to append to the prompt, or an empty string. */
export function requestChecklistText(text: string): string {
  const { subject, features } = extractRequestChecklist(text);
  if (!subject && !features.length) return "";
  const lines = [
    CHECKLIST_HEAD,
    ...(subject ? [`- What to make: ${subject} (keep it this, not a different or generic one)`] : []),
    ...features.map((feature) => `- ${feature}`),
  ];
  // Begins with a blank line, because the caller appends it directly to the person's text.
  return `\n\n${lines.join("\n")}`;
}
