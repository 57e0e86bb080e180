import { type Draft, newPlaceId, replaceRange, tokensOf } from "./tokens.ts";

/**
 * Creates a function that writes one dictation into a draft. `heard` is the whole transcript so far. The first call appends the text, later
 * calls replace only this text. After the person edits or sends it, only newly heard words are added.
 */
export function createDictationWriter() {
  const id = newPlaceId();
  let before = "";
  let taken = 0;
  return (draft: Draft, heard: string): Draft => {
    const place = tokensOf(draft, "place").find((token) => token.id === id);
    if (!place) taken = before.length;
    before = heard;
    const words = heard.slice(taken).trimStart();
    if (!place && !words) return draft;
    const { text } = draft;
    const gap = place || !text || /\s$/.test(text) ? "" : " ";
    const spaced = gap ? replaceRange(draft, text.length, text.length, gap).draft : draft;
    const { start, length } = place ?? { start: spaced.text.length, length: 0 };
    const { draft: written } = replaceRange(spaced, start, start + length, words);
    const others = written.tokens.filter((token) => token.kind !== "place" || token.id !== id);
    return { ...written, tokens: [...others, { kind: "place", id, start, length: words.length }] };
  };
}
