/** What the person has written on a page and may lose with it. */
import type { WebContents } from "electron";
import TYPING from "./page/typing.js?raw";
import { askBeside, type Beside } from "./page-connection.ts";
import { type Sent, sentBy } from "./sent-words.ts";

/** Where Velmo's own scripts run, beside those of a page. */
export const WORLD = "velmo";

/** Notes what is written from a page's beginning on, since people write before a slow one is whole; `hear` learns of each change, of each caret that the person puts somewhere, and, by the times when they were written, of words that are gone as their page is left. */
export const typedWords = (hear: (what: "words" | "caret" | number[]) => void): Beside => ({
  world: WORLD,
  source: TYPING,
  tells: { name: "velmoWrites", hear: (what) => hear(JSON.parse(what)) },
});

/** What is written next, or with the next press, is the agent's. */
export const announceAgent = (page: WebContents, how: "writes" | "presses") =>
  askBeside(page, WORLD, `globalThis.velmoAgent?.("${how}")`, 500);

export type Written = {
  /** Its frame, and those around that. */
  frames: string[];
  /** Of its field. */
  label: string;
  name: string;
  id: string;
  /** Whether it may have many lines. */
  isLetter: boolean;
  isFocused: boolean;
  /** All that stands in the field, which may be a secret, and what did before. */
  words: string;
  old: string;
  /** When it was begun, and when they last changed it. */
  since: number;
  at: number;
};

/** What is there of the person's words; null when the page doesn't answer, as when it is on its way to another one. */
export async function writtenIn(page: WebContents): Promise<Written[] | null> {
  type Found = Omit<Written, "frames">[];
  // DevTools may be open on it.
  const answers = await askBeside<Found>(page, WORLD, "globalThis.velmoWritten?.()", 2_000).catch(() => []);
  const parents = new Map(answers.map(({ frame }) => [frame.id, frame.parentId]));
  const upFrom = (id: string | undefined): string[] => (id ? [id, ...upFrom(parents.get(id))] : []);
  const written = answers.flatMap(({ frame, answer }) => answer.map((one) => ({ ...one, frames: upFrom(frame.id) })));
  return answers.length ? written : null;
}

const wordByWord = (said: string) =>
  new Set(
    said
      .normalize()
      .toLowerCase()
      .match(/[\p{L}\p{N}]+|\p{Extended_Pictographic}/gu),
  );
/** The same for every way to write it down. */
export const plainWords = (said: string) => [...wordByWord(said)].join(" ");

/** Whether a site has taken every new word of it. */
function isSent({ words, old, since }: Written, sent: readonly Sent[]): boolean {
  const taken = sent.filter((one) => one.at >= since && one.status && one.status < 400);
  const [all, known] = [wordByWord(words), wordByWord(old)];
  const news = [...all].filter((word) => !known.has(word));
  const isFound = (word: string) => taken.some(({ text }) => text.includes(word));
  return all.size > 0 && (news.length ? news : [...all]).every(isFound);
}
/** What the person has agreed to send, by the time when they wrote it: what becomes of it is no question any more. */
const letGo = new WeakMap<WebContents, Set<number>>();
export function letWordsGo(page: WebContents, written: readonly Written[]) {
  letGo.set(page, new Set([...(letGo.get(page) ?? []), ...written.map(({ at }) => at)]));
}
export const unsentOf = (page: WebContents, written: readonly Written[], sent = sentBy(page)) =>
  written.filter((one) => !letGo.get(page)?.has(one.at) && !isSent(one, sent));

/** Whether words stand anywhere on the page, in its text or in a field; also where the page doesn't answer. */
export async function isShown(page: WebContents, words: string): Promise<boolean> {
  const look = `globalThis.velmoShows?.(${JSON.stringify(words)})`;
  const answers = await askBeside<boolean>(page, WORLD, look, 2_000).catch(() => []);
  return !answers.length || answers.some(({ answer }) => answer);
}
