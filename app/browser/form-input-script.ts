/** What Velmo hears of the person's writing on a page, from a script beside the page's own. */
import type { WebContents } from "electron";
import type { FieldInfo } from "./agent/protected-fields.ts";
import ABOUT from "./page/about-field.js?raw";
import TYPING from "./page/typing.js?raw";
import { askPageScripts, type PageScript } from "./page-connection.ts";

/** Where Velmo's own scripts run, beside those of a page. */
export const WORLD = "velmo";

/** What the person left in a field, or chose there. */
export type Written = {
  /** Its number in its document. */
  id: number;
  /** When they wrote it. */
  at: number;
  /** How the field is found when the page is loaded anew. */
  place: string;
  about: FieldInfo;
  words: string;
  /** Whether it stands in the field now. */
  isThere: boolean;
  /** Whether they sent its form, or it left its field at another press of their own: it has most likely arrived. */
  byPerson: boolean;
};
export type Told = { document: string; frame: string; fields: Written[] };

/** Follows what is written from a page's beginning on, since people write before a slow one is whole; `hear` learns of each caret that the person puts somewhere, too. */
export const formInputScript = (hear: (what: "caret" | Told) => void): PageScript => ({
  world: WORLD,
  source: `${ABOUT}\n${TYPING}`,
  tells: { name: "velmoWrites", hear: (what) => hear(JSON.parse(what)) },
});

/** What is written next, or with the next press, is the agent's. */
export const announceAgent = (page: WebContents, how: "writes" | "presses") =>
  askPageScripts(page, WORLD, `globalThis.velmoAgent?.("${how}")`, 500);
