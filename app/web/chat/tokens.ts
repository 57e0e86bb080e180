/**
 * What a message is written as: its text, and the tokens in it. A token is a whole: it stands for a connection, a kind of
 * output or a slash command, and is typed, moved over and deleted as one character would be.
 */
import type { GatekeeperDescription, MessageCapsule, OutputFormat, SlashCommand } from "../../../server-api/index.ts";
import type { VendorBranding } from "../foundation/vendors.ts";

type Span = { start: number; length: number };
export type CapsuleToken = Span & {
  kind: "capsule";
  gatekeeperId: string;
  description: GatekeeperDescription;
  vendorId?: string;
};
export type FormatToken = Span & { kind: "format"; format: OutputFormat };
export type CommandToken = Span & { kind: "command"; choice: SlashCommand };
/** A place that moves with the text around it while something for it is being fetched; it ends when it is written in. */
export type PlaceToken = Span & { kind: "place"; id: number };
let lastPlace = 0;
export const newPlaceId = () => ++lastPlace;
export type Token = CapsuleToken | FormatToken | CommandToken | PlaceToken;

export type Draft = { readonly text: string; readonly tokens: readonly Token[] };
export const EMPTY_DRAFT: Draft = { text: "", tokens: [] };

/** Leaves room for a logo in front of a token's name, and never lets the two part at the end of a line. */
export const LOGO_SPACER = "\u2003\u2060\u00a0";

const endOf = ({ start, length }: Span) => start + length;
/** The tokens that people see. */
export const shownTokens = ({ tokens }: Draft) =>
  tokens.filter((token): token is Exclude<Token, PlaceToken> => token.kind !== "place");
export const tokensOf = <Kind extends Token["kind"]>({ tokens }: Draft, kind: Kind) =>
  tokens.filter((token): token is Extract<Token, { kind: Kind }> => token.kind === kind).sort((a, b) => a.start - b.start);

const moveFrom = (tokens: readonly Token[], from: number, by: number) =>
  tokens.map((token) => (token.start >= from ? { ...token, start: token.start + by } : token));

// The spacer begins a token, which wants its own space before it.
const endsInSpace = (text: string) => text === "" || /\s$/.test(text);
const beginsWithSpace = (text: string) => /^[^\S\u2003]/.test(text);

/** Puts a token's text in place of a range, set apart by spaces. */
export function insertTokenText(text: string, from: number, to: number, token: string) {
  const [before, after] = [text.slice(0, from), text.slice(to)];
  const inserted = (endsInSpace(before) ? "" : " ") + token + (beginsWithSpace(after) ? "" : " ");
  const start = from + (endsInSpace(before) ? 0 : 1);
  const caret = from + inserted.length + (/^[^\S\u2003\r\n]/.test(after) ? 1 : 0);
  return { value: before + inserted + after, start, length: token.length, caret, delta: inserted.length - (to - from) };
}

type NewToken = Omit<CapsuleToken, keyof Span> | Omit<FormatToken, keyof Span> | Omit<CommandToken, keyof Span>;
export type Edited = { draft: Draft; caret: number };

/** Puts a new token in place of a range of the draft. */
export function insertToken(draft: Draft, from: number, to: number, text: string, token: NewToken): Edited {
  const { value, start, length, caret, delta } = insertTokenText(draft.text, from, to, text);
  const others = draft.tokens.filter(
    (other) => (endOf(other) <= from || other.start >= to) && !(token.kind === "command" && other.kind === "command"),
  );
  return { draft: { text: value, tokens: [...moveFrom(others, to, delta), { ...token, start, length }] }, caret };
}

/** Cuts a token out, with the space that set it apart. */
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

/** Puts one format in front of the draft in place of another; the one before may be gone from there by now. */
export function withFormatInFront(draft: Draft, before: OutputFormat | undefined, after: OutputFormat | undefined): Draft {
  const old = tokensOf(draft, "format").find(({ start, format }) => !start && format.blueprintId === before?.blueprintId);
  const rest = old ? removeToken(draft, old).draft : draft;
  return after ? insertToken(rest, 0, 0, LOGO_SPACER + after.output.noun, { kind: "format", format: after }).draft : rest;
}

/** Puts other words in place of a range; a token that the range touches ends. */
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

/** Where the caret may stand: a position inside a token becomes one of its edges. */
export function snapOutOfToken(position: number, tokens: readonly Span[], direction: "left" | "right" | "nearest"): number {
  const around = tokens.find((token) => token.start < position && position < endOf(token));
  if (!around) return position;
  const nearer = position - around.start <= endOf(around) - position ? "left" : "right";
  return (direction === "nearest" ? nearer : direction) === "left" ? around.start : endOf(around);
}

/**
 * The draft after the person changed the text in the box. An edit that cuts into a connection takes the whole of it out;
 * one that touches another token leaves its words as plain text. The answer's text may differ from the box's, which then
 * follows it. While an input method is composing, the box must be left as it is: `composing` only ends what was touched.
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
  // Text may replace whole connections, but nothing can be typed into the middle of one.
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

/** Old text from `from` to `oldEnd` became new text from `from` to `newEnd`. */
function changedRegion(old: string, text: string, caret: number | null) {
  let from = 0;
  while (from < old.length && from < text.length && old[from] === text[from]) from++;
  let [oldEnd, newEnd] = [old.length, text.length];
  while (oldEnd > from && newEnd > from && old[oldEnd - 1] === text[newEnd - 1]) {
    oldEnd--;
    newEnd--;
  }
  // In "aa" only the caret tells which of the two letters is new.
  const back = caret === null ? 0 : newEnd - caret;
  const fits = back > 0 && from - back >= 0 && old.slice(oldEnd - back, oldEnd) === text.slice(newEnd - back, newEnd);
  return fits ? { from: from - back, oldEnd: oldEnd - back, newEnd: newEnd - back } : { from, oldEnd, newEnd };
}

/** How a connection is called in a draft: behind the room for its logo, where it has one. */
export const capsuleName = (branding: VendorBranding, { title }: GatekeeperDescription, vendorId = "") =>
  (branding.get(vendorId)?.logoUrl ? LOGO_SPACER : "") + title;

/** A message that was sent, to be written on: its connections are tokens again. */
export function draftOf(message: string, capsules: readonly MessageCapsule[] | null = [], branding: VendorBranding): Draft {
  let draft: Draft = { text: message, tokens: [] };
  // From the end, so that the ones before stay where they are.
  for (const { position: start, length, ...capsule } of [...(capsules ?? [])].sort((a, b) => b.position - a.position)) {
    const name = capsuleName(branding, capsule.description, capsule.vendorId);
    const { text, tokens } = replaceRange(draft, start, start + length, name).draft;
    draft = { text, tokens: [{ ...capsule, kind: "capsule", start, length: name.length }, ...tokens] };
  }
  return draft;
}

/** What is left in the box when a message has gone: what came in behind it meanwhile, without the gap between them. */
export function afterSending(draft: Draft, sent: Draft): Draft {
  if (!draft.text.startsWith(sent.text)) return draft;
  // The space that a token brings along goes with it.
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

/** The word at the caret, or just before the space that the caret follows, when a "/" begins it and no other makes a path of it. */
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

/** Tells one slash word from another, so that a menu closed for one stays closed. */
export function slashTokenKey(text: string, caret: number): string | null {
  const word = findSlashToken(text, caret);
  return word && `${word.tokenStart}:${text.slice(word.tokenStart, word.tokenEnd)}`;
}
