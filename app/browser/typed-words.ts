/** What the person has written on a page and may lose with it. */
import type { WebContents } from "electron";
import TYPING from "./page/typing.js?raw";
import { askBeside, type Beside } from "./page-connection.ts";

/** Where Velmo's own scripts run, beside those of a page. */
export const WORLD = "velmo";

/** People write before a slow page is whole. */
export const TYPED_WORDS: Beside = { world: WORLD, source: TYPING };

/** What is written next, or with the next key, is the agent's. */
export const announceAgent = (page: WebContents) => askBeside(page, WORLD, "globalThis.velmoAgentWrites?.()", 500);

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

/** Whether words stand anywhere on the page, in its text or in a field; also where the page doesn't answer. */
export async function isShown(page: WebContents, words: string): Promise<boolean> {
  const look = `globalThis.velmoShows?.(${JSON.stringify(words)})`;
  const answers = await askBeside<boolean>(page, WORLD, look, 2_000).catch(() => []);
  return !answers.length || answers.some(({ answer }) => answer);
}
