import type { OutputFormat } from "../../../server-api/index.ts";

type OutputKind = OutputFormat["output"];
export type FormatMention = { position: number; length: number; noun: string; icon: OutputKind["icon"] };

const WORD = /[\p{L}\p{N}_]/u;
const before = (text: string, end: number) => [...text.slice(Math.max(0, end - 2), end)].at(-1) ?? "";
const after = (text: string, start: number) => [...text.slice(start, start + 2)][0] ?? "";

/** Returns the index of the first whole-word match at or after `from`, or -1. */
export function findWholeWord(text: string, word: string, from = 0): number {
  if (!word) return -1;
  for (let at = text.indexOf(word, from); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!WORD.test(before(text, at)) && !WORD.test(after(text, at + word.length))) return at;
  }
  return -1;
}

/** Returns the positions of the chosen formats in a message, in typing order. Formats whose word was edited are left out. */
export function formatMentionPositions(text: string, formats: readonly OutputKind[]): FormatMention[] {
  const mentions: FormatMention[] = [];
  let from = 0;
  for (const { noun, icon } of formats) {
    const position = findWholeWord(text, noun, from);
    if (position < 0) continue;
    mentions.push({ position, length: noun.length, noun, icon });
    from = position + noun.length;
  }
  return mentions;
}
