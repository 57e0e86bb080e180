/** What the person has entered into a page and may lose with it. */
import type { WebContents } from "electron";
import TYPING from "./page/typing.js?raw";
import { askBeside, type Beside } from "./page-connection.ts";

const WORLD = "velmo-typing";

/** People write before a slow page is whole. */
export const TYPED_WORDS: Beside = { world: WORLD, source: TYPING };

/** Asks the script in the page and its frames. */
async function ask<Answer>(page: WebContents, name: string, argument: unknown, patience: number): Promise<Answer[]> {
  if (!page.getURL()) return [];
  const code = `globalThis.${name}?.(${JSON.stringify(argument)})`;
  return askBeside<Answer>(page, WORLD, code, patience).catch(() => []);
}

/** What comes next is the agent's, and none of the person's words: a key or press, or text that comes without one. */
export const announceAgent = (page: WebContents, by: "press" | "text") => ask(page, "velmoAgentActs", by === "press", 500);

/** What may take away something on a page. */
export type Press = {
  /** The frame in which it does, by its place in those around it. */
  frame: readonly number[];
  /** Whether everything in the frame goes. */
  all: boolean;
  /** Where it is made in that frame; null for a key, which goes to what has the focus. */
  point: { x: number; y: number } | null;
  /** Whether it changes what has the focus, and nothing else. */
  isWriting?: boolean;
};
export type Entered = {
  kind: "letter" | "line" | "choice" | "drawing";
  /** What its field is called on the page. */
  name: string;
  /** How a letter begins. */
  words: string;
  /** What of it is new, word by word; it may hold a secret. */
  news: string[];
  /** When they began. */
  since: number;
  /** When they last changed it. */
  at: number;
  /** When somebody pressed what may send it. */
  pressed: number[];
  /** What is sent together has the same one. */
  form: string;
};

/** What the person entered that may go with a press, or with the page. */
export async function enteredIn(page: WebContents, press: Press | null) {
  const frames = await ask<Entered[]>(page, "velmoUnsent", press, 2_000);
  return frames.flatMap((entered, frame) => entered.map((one) => ({ ...one, form: `${frame}.${one.form}` })));
}
