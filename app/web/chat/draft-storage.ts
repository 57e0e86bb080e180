/**
 * Stores message drafts until they are sent. Each change is stored immediately. Each window has its own draft in `sessionStorage`. New windows
 * get the latest draft from `localStorage`.
 */

import { canPersistDraft } from "../../common/can-persist-draft.ts";
import { isRecord } from "../../common/is-record.ts";
import { localStore, tabStore } from "../foundation/storage.ts";
import { LOGO_SPACER } from "./tokens.ts";

/** `files`: names of the attached files. */
export type Draft = { text: string; files: readonly string[] };

/** Storage keys of the drafts. Earlier versions used the same keys. */
export const draftKeys = {
  home: (account: string, window: string) => `velmo:task-in-hand:${account}:${window}`,
  task: (id: string) => `velmo:local-task-draft:${id}`,
  chat: (keptAs: string, id: number | "new" | "") => `velmo:chat-draft:${keptAs}:${id}`,
};

/** The last value that this page read or wrote for each key. */
const known = new Map<string, string | null>();

export function readDraft(place: string): Draft | null {
  const kept = tabStore.get(place) ?? localStore.get(place);
  known.set(place, kept);
  if (kept === null) return null;
  try {
    const draft: unknown = JSON.parse(kept);
    if (isRecord(draft) && typeof draft.text === "string" && Array.isArray(draft.files)) return draft as Draft;
  } catch {}
  // Earlier versions stored only the text.
  return { text: kept, files: [] };
}

/**
 * Stores the texts, except those that contain a secret. `more` are additional fields to store. Returns false if this deleted a stored
 * draft.
 */
export function saveDraft(place: string, texts: readonly string[], files: readonly string[] = [], more = {}): boolean {
  const kept = texts.filter((text) => text.trim() && canPersistDraft(text)).join("\n\n");
  // Tokens are restored as text, without placeholders for logos.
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
  // Preserves the draft of another window.
  if (localStore.get(place) === before) localStore.remove(place);
  return false;
}

globalThis.window?.addEventListener("pagehide", () => {
  // Another window may have overwritten or deleted the entry, so store this window's draft again.
  for (const place of known.keys()) {
    const own = tabStore.get(place);
    if (own !== null) localStore.set(place, own);
  }
});
