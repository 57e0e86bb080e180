import { speakableText } from "./markdown-to-speech.ts";

/** The next part of a growing answer that can be spoken, and where it ends; null until a sentence is complete. */
export function nextSpokenChunk(text: string, start: number, isFinal: boolean): { text: string; end: number } | null {
  const end = isFinal ? text.length : endOfSentences(text, start);
  if (end <= start) return null;
  const words = speakableText(text.slice(start, end), "(code shown on screen)").replace(/https?:\/\/\S+/g, "a link");
  return { text: words.replace(/\s+/g, " ").trim(), end };
}

/** The end of the last complete sentence. An open code block is incomplete until its closing fence. */
function endOfSentences(text: string, start: number): number {
  let end = start;
  for (let at = start; ; ) {
    const fence = text.indexOf("```", at);
    const prose = text.slice(at, fence < 0 ? undefined : fence);
    const last = Array.from(prose.matchAll(/[.!?;:](?=\s)|\n/g)).at(-1);
    if (last) end = at + last.index + 1;
    const close = fence < 0 ? -1 : text.indexOf("```", fence + 3);
    if (close < 0) return end;
    at = close + 3;
    end = at;
  }
}

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });
const normalizedWords = (text: string) =>
  Array.from(segmenter.segment(text.toLowerCase()))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/** Whether the person interrupts Velmo: at least two words that aren't mostly an echo of Velmo's own speech. */
export function isInterruption(heard: string, spoken: string): boolean {
  const words = normalizedWords(heard);
  const said = new Set(normalizedWords(spoken));
  return words.length >= 2 && words.filter((word) => said.has(word)).length < words.length * 0.6;
}

type Voice = Pick<SpeechSynthesisVoice, "lang" | "name" | "voiceURI">;
const SOUNDS_GOOD = /natural|neural|online|premium|enhanced|google/i;
const family = (language: string) => language.split("-")[0]!.toLowerCase();
export const voicesFor = <V extends Voice>(voices: readonly V[], language: string) =>
  voices.filter(({ lang }) => lang.toLowerCase().startsWith(family(language)));

/** The voice that the person selected, else the best-sounding one for the language. */
export function chooseLiveVoice<V extends Voice>(voices: readonly V[], chosen: string | null, language: string): V | null {
  const rank = ({ name, lang }: V) => (SOUNDS_GOOD.test(name) ? 2 : 0) + (lang === language ? 1 : 0);
  const best = voicesFor(voices, language).sort((a, b) => rank(b) - rank(a))[0];
  return voices.find(({ voiceURI }) => voiceURI === chosen) ?? best ?? null;
}
