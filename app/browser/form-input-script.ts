/** The page script that reports what the person types into form fields. */
import type { WebContents } from "electron";
import type { FieldInfo } from "./agent/protected-fields.ts";
import ABOUT from "./page/about-field.js?raw";
import TYPING from "./page/typing.js?raw";
import { askPageScripts, type PageScript } from "./page-connection.ts";

/** Name of the isolated world in which the script runs. */
export const WORLD = "velmo";

/** Text or selection that the person entered in a field. */
export type FieldInput = {
  /** Id within the document. */
  id: number;
  /** Time of the input, in ms since 1970. */
  at: number;
  /** Key that finds the field again after a reload. */
  place: string;
  about: FieldInfo;
  words: string;
  /** Whether the text is still in the field. */
  isThere: boolean;
  /** The text was probably submitted: the person sent the form, or the field was emptied after their click or key press. */
  byPerson: boolean;
};
export type FormInputReport = { document: string; frame: string; fields: FieldInput[] };

/**
 * The script starts with the document, since people type before a slow page has loaded. `hear` also receives "caret" when the person places
 * the caret in a field.
 */
export const formInputScript = (hear: (what: "caret" | FormInputReport) => void): PageScript => ({
  world: WORLD,
  source: `${ABOUT}\n${TYPING}`,
  tells: { name: "velmoWrites", hear: (what) => hear(JSON.parse(what)) },
});

/** Tells the page script that the next input comes from the agent. */
export const announceAgent = (page: WebContents, how: "writes" | "presses") =>
  askPageScripts(page, WORLD, `globalThis.velmoAgent?.("${how}")`, 500);
