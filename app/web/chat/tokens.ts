/**
 * Draft of a message: text with tokens. A token stands for a connection, an output format or a slash command. It behaves like a single
 * character when typing, moving the caret and deleting.
 */
import type { GatekeeperDescription, MessageCapsule, OutputFormat, SlashCommand } from "../../../server-api/index.ts";
import { changedRange } from "../foundation/changed-range.ts";
import type { VendorBranding } from "../foundation/vendors.ts";

type Span = { start: number; length: number };
export type CapsuleSpan = Span & {
  kind: "capsule";
  gatekeeperId: string;
  description: GatekeeperDescription;
  vendorId?: string;
};
export type FormatSpan = Span & { kind: "format"; format: OutputFormat };
export type CommandSpan = Span & { kind: "command"; choice: SlashCommand };
/**
 * Invisible placeholder for pending text or a pending connection. It moves with the surrounding text, and is removed when its content is
 * inserted.
 */
export type PlaceholderToken = Span & { kind: "place"; id: number };
let lastPlace = 0;
export const newPlaceId = () => ++lastPlace;
export type Token = CapsuleSpan | FormatSpan | CommandSpan | PlaceholderToken;

export type Draft = { readonly text: string; readonly tokens: readonly Token[] };
export const EMPTY_DRAFT: Draft = { text: "", tokens: [] };

/** Space for a logo before a token's name. A word joiner and a no-break space prevent a line break between them. */
export const LOGO_SPACER = "\u2003\u2060\u00a0";

const endOf = ({ start, length }: Span) => start + length;
/** The visible tokens. */
export const shownTokens = ({ tokens }: Draft) =>
  tokens.filter((token): token is Exclude<Token, PlaceholderToken> => token.kind !== "place");
export const tokensOf = <Kind extends Token["kind"]>({ tokens }: Draft, kind: Kind) =>
  tokens.filter((token): token is Extract<Token, { kind: Kind }> => token.kind === kind).sort((a, b) => a.start - b.start);

const moveFrom = (tokens: readonly Token[], from: number, by: number) =>
  tokens.map((token) => (token.start >= from ? { ...token, start: token.start + by } : token));

// The logo spacer (U+2003) starts a token. It doesn't count as the space before this token.
const endsInSpace = (text: string) => text === "" || /\s$/.test(text);
const beginsWithSpace = (text: string) => /^[^\S\u2003]/.test(text);

/** Replaces a range with a token's text and adds spaces around it where they are missing. */
export function insertTokenText(text: string, from: number, to: number, token: string) {
  const [before, after] = [text.slice(0, from), text.slice(to)];
  const inserted = (endsInSpace(before) ? "" : " ") + token + (beginsWithSpace(after) ? "" : " ");
  const start = from + (endsInSpace(before) ? 0 : 1);
  const caret = from + inserted.length + (/^[^\S\u2003\r\n]/.test(after) ? 1 : 0);
  return { value: before + inserted + after, start, length: token.length, caret, delta: inserted.length - (to - from) };
}

type NewToken = Omit<CapsuleSpan, keyof Span> | Omit<FormatSpan, keyof Span> | Omit<CommandSpan, keyof Span>;
export type Edited = { draft: Draft; caret: number };

/** Replaces a range of the draft with a new token. */
export function insertToken(draft: Draft, from: number, to: number, text: string, token: NewToken): Edited {
  const { value, start, length, caret, delta } = insertTokenText(draft.text, from, to, text);
  const others = draft.tokens.filter(
    (other) => (endOf(other) <= from || other.start >= to) && !(token.kind === "command" && other.kind === "command"),
  );
  return { draft: { text: value, tokens: [...moveFrom(others, to, delta), { ...token, start, length }] }, caret };
}

/** Removes a token and one of the spaces around it. */
export function removeTokenText(text: string, { start, length }: Span) {
  const [before, after] = [text.slice(0, start), text.slice(start + length)];
  const gap = endsInSpace(before) && /^[ \t]/.test(after) ? 1 : 0;
  return { value: before + after.slice(gap), caret: start, delta: -length - gap };
}

export function removeToken(draft: Draft, token: Token): Edited {
  const { value, caret, delta } = removeTokenText(draft.text, token);
  const others = draft.tokens.filter((other) => other !== token);
  return { draft: { text: value, tokens: moveFrom(others, endOf(token), delta) }, caret };
}

/** Replaces the output format at the start of the draft. The person may have deleted the previous one. */
export function withFormatInFront(draft: Draft, before: OutputFormat | undefined, after: OutputFormat | undefined): Draft {
  const old = tokensOf(draft, "format").find(({ start, format }) => !start && format.blueprintId === before?.blueprintId);
  const rest = old ? removeToken(draft, old).draft : draft;
  return after ? insertToken(rest, 0, 0, LOGO_SPACER + after.output.noun, { kind: "format", format: after }).draft : rest;
}

/** Replaces a range with text. Tokens that overlap the range are removed. */
export function replaceRange(draft: Draft, from: number, to: number, words: string): Edited {
  const kept = draft.tokens.filter((token) => endOf(token) <= from || token.start >= to);
  return {
    draft: {
      text: draft.text.slice(0, from) + words + draft.text.slice(to),
      tokens: moveFrom(kept, to, words.length - (to - from)),
    },
    caret: from + words.length,
  };
}

/** Moves a position inside a token to one of the token's edges. */
export function snapOutOfToken(position: number, tokens: readonly Span[], direction: "left" | "right" | "nearest"): number {
  const around = tokens.find((token) => token.start < position && position < endOf(token));
  if (!around) return position;
  const nearer = position - around.start <= endOf(around) - position ? "left" : "right";
  return (direction === "nearest" ? nearer : direction) === "left" ? around.start : endOf(around);
}

/**
 * Updates the draft after the person edited the text. An edit inside a connection token removes the whole token; an edit inside another
 * token turns it into plain text. The returned text may differ from the text box, which must then be updated. Don't update the text box
 * during IME composition: with `composing`, touched tokens become plain text.
 */
export function reconcileEdit(draft: Draft, text: string, caret: number | null, composing = false): Edited {
  const old = draft.text;
  const { from, oldEnd, newEnd } = changedRegion(old, text, caret);
  const shift = newEnd - oldEnd;
  const isTouched = (token: Span) => from < endOf(token) && oldEnd > token.start;
  const follow = (tokens: readonly Token[], by: number) =>
    moveFrom(
      tokens.filter((token) => !isTouched(token)),
      oldEnd,
      by,
    );

  const touched = tokensOf(draft, "capsule").filter(isTouched);
  // Text may replace whole connection tokens, but can't be typed inside one.
  const [first, last] = [touched[0], touched.at(-1)];
  if (!first || !last || composing || (from <= first.start && oldEnd >= endOf(last))) {
    return { draft: { text, tokens: follow(draft.tokens, shift) }, caret: caret ?? newEnd };
  }
  if (from === oldEnd) return { draft, caret: from };
  const cutStart = Math.min(from, first.start);
  const cutEnd = newEnd + Math.max(0, endOf(last) - oldEnd);
  const value = text.slice(0, cutStart) + text.slice(cutEnd);
  return { draft: { text: value, tokens: follow(draft.tokens, value.length - old.length) }, caret: cutStart };
}

/** Finds the edited range: the old text from `from` to `oldEnd` became the new text from `from` to `newEnd`. */
function changedRegion(old: string, text: string, caret: number | null) {
  const { start: from, end: oldEnd, newEnd } = changedRange(old, text);
  // When a repeated character is typed, only the caret shows which one is new.
  const back = caret === null ? 0 : newEnd - caret;
  const fits = back > 0 && from - back >= 0 && old.slice(oldEnd - back, oldEnd) === text.slice(newEnd - back, newEnd);
  return fits ? { from: from - back, oldEnd: oldEnd - back, newEnd: newEnd - back } : { from, oldEnd, newEnd };
}

/** Text of a connection token: its title, preceded by space for the logo if there is one. */
export const capsuleName = (branding: VendorBranding, { title }: GatekeeperDescription, vendorId = "") =>
  (branding.get(vendorId)?.logoUrl ? LOGO_SPACER : "") + title;

/** Converts a sent message back into a draft, with tokens for its connections. */
export function draftOf(message: string, capsules: readonly MessageCapsule[] | null = [], branding: VendorBranding): Draft {
  let draft: Draft = { text: message, tokens: [] };
  // From last to first, so that earlier positions stay valid.
  for (const { position: start, length, ...capsule } of [...(capsules ?? [])].sort((a, b) => b.position - a.position)) {
    const name = capsuleName(branding, capsule.description, capsule.vendorId);
    const { text, tokens } = replaceRange(draft, start, start + length, name).draft;
    draft = { text, tokens: [{ ...capsule, kind: "capsule", start, length: name.length }, ...tokens] };
  }
  return draft;
}

/** Removes the sent text from the draft. Text that was typed during sending stays. */
export function afterSending(draft: Draft, sent: Draft): Draft {
  if (!draft.text.startsWith(sent.text)) return draft;
  // Also removes the space that was inserted after a token.
  const length = sent.text.length + /^[ \n]*/.exec(draft.text.slice(sent.text.length))![0].length;
  return {
    text: draft.text.slice(length),
    tokens: moveFrom(
      draft.tokens.filter(({ start }) => start >= length),
      length,
      -length,
    ),
  };
}

export type SlashWord = { query: string; tokenStart: number; tokenEnd: number; tailStart: number; tail: string };

/**
 * Finds the slash command at the caret, or directly before the spaces in front of the caret. Words with a second "/" are paths and don't
 * count.
 */
export function findSlashToken(text: string, caret: number): SlashWord | null {
  let at = Math.min(Math.max(0, caret), text.length);
  const isSpace = (index: number) => /\s/.test(text[index] as string);
  while (at > 0 && isSpace(at - 1)) at--;
  let [tokenStart, tokenEnd] = [at, at];
  while (tokenStart > 0 && !isSpace(tokenStart - 1)) tokenStart--;
  while (tokenEnd < text.length && !isSpace(tokenEnd)) tokenEnd++;
  const word = text.slice(tokenStart, tokenEnd);
  if (word.lastIndexOf("/") !== 0) return null;
  let tailStart = tokenEnd;
  while (tailStart < text.length && isSpace(tailStart)) tailStart++;
  return { query: word.slice(1).toLowerCase(), tokenStart, tokenEnd, tailStart, tail: text.slice(tailStart) };
}

/** Identifies a typed slash command, so that its menu stays closed after it was dismissed. */
export function slashTokenKey(text: string, caret: number): string | null {
  const word = findSlashToken(text, caret);
  return word && `${word.tokenStart}:${text.slice(word.tokenStart, word.tokenEnd)}`;
}
