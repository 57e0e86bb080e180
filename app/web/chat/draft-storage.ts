/**
 * Keeps the messages that people write until they are sent, whatever ends their page. Each change is kept at once. Windows that
 * show the same place have a draft each; the one that was there last is what the next window finds.
 */

import { canPersistDraft } from "../../common/can-persist-draft.ts";
import { isRecord } from "../../common/is-record.ts";
import { localStore, tabStore } from "../foundation/storage.ts";
import { LOGO_SPACER } from "./tokens.ts";

/** `files`: the names of those that were attached. */
export type Draft = { text: string; files: readonly string[] };

/** The names under which drafts lie in the browser's storage, also since earlier versions. */
export const draftPlace = {
  home: (account: string, window: string) => `velmo:task-in-hand:${account}:${window}`,
  task: (id: string) => `velmo:local-task-draft:${id}`,
  chat: (keptAs: string, id: number | "new" | "") => `velmo:chat-draft:${keptAs}:${id}`,
};

/** What this page last read or wrote in each place. */
const known = new Map<string, string | null>();

export function readDraft(place: string): Draft | null {
  const kept = tabStore.get(place) ?? localStore.get(place);
  known.set(place, kept);
  if (kept === null) return null;
  try {
    const draft: unknown = JSON.parse(kept);
    if (isRecord(draft) && typeof draft.text === "string" && Array.isArray(draft.files)) return draft as Draft;
  } catch {}
  // Earlier versions kept the words alone.
  return { text: kept, files: [] };
}

/**
 * Each of the texts is kept unless it holds a secret; `more` is what the place needs to go on with them. Answers false when
 * something was kept and nothing is now.
 */
export function keepDraft(place: string, texts: readonly string[], files: readonly string[] = [], more = {}): boolean {
  const kept = texts.filter((text) => text.trim() && canPersistDraft(text)).join("\n\n");
  // Tokens come back as words, which need no room for a logo.
  const text = kept.replaceAll(LOGO_SPACER, "");
  const draft = text || files.length ? JSON.stringify({ text, files, ...more }) : null;
  const before = known.has(place) ? known.get(place) : localStore.get(place);
  if (draft === before) return true;
  known.set(place, draft);
  if (draft !== null) {
    tabStore.set(place, draft);
    localStore.set(place, draft);
    return true;
  }
  tabStore.remove(place);
  // What another window wrote there stays.
  if (localStore.get(place) === before) localStore.remove(place);
  return false;
}

globalThis.window?.addEventListener("pagehide", () => {
  // Another window may have put its own words in their place, and sent them.
  for (const place of known.keys()) {
    const own = tabStore.get(place);
    if (own !== null) localStore.set(place, own);
  }
});
