/**
 * Persists drafts of new tasks in localStorage. Each window has its own key, so that windows don't overwrite each other, and holds a Web
 * Lock with the same name. A stored draft without a lock belongs to a closed window and can be restored.
 */
import { isRecord } from "../../../common/is-record.ts";
import { type Draft, draftKeys, saveDraft } from "../../chat/draft-storage.ts";
import type { AgentMode } from "../../foundation/limits.ts";
import { localStore, tabStore } from "../../foundation/storage.ts";
import type { TaskPlace } from "./task-place.ts";

/** Settings of the new task. */
export type Choices = {
  place: TaskPlace;
  projectId: string | null;
  mode: AgentMode;
  /** Path of the page where the draft was written. */
  page: string;
  /** Agent that a channel runs as. Missing for the default agent. */
  agentId?: string;
};
/** `key`: idempotency key. Missing in drafts of earlier versions. */
export type StoredDraft = Draft & { chosen: Choices; key?: string };
/** `at`: time of the last change in ms since 1970. */
type Stored = StoredDraft & { at: number };

const WINDOW_KEY = "velmo:window";
// Removed from sessionStorage while the page is open: a duplicated tab copies sessionStorage and would otherwise use the same name.
const nameBefore = tabStore.take(WINDOW_KEY);
let ownWindow = nameBefore ?? crypto.randomUUID();
const neverResolves = () => new Promise<never>(() => {});
if (globalThis.window) {
  window.addEventListener("pagehide", () => tabStore.set(WINDOW_KEY, ownWindow));
  void navigator.locks.request(ownWindow, neverResolves);
}
/** Acquires the lock for a window name. Resolves with false if another window holds it. */
const acquireWindowLock = (name: string) =>
  new Promise<boolean>((resolve) => {
    void navigator.locks.request(name, { ifAvailable: true }, (lock) => {
      resolve(lock !== null);
      return lock && neverResolves();
    });
  });

const keyOf = (account: string, window = ownWindow) => draftKeys.home(account, window);
function read(key: string): Stored | null {
  const kept = localStore.read(key);
  const isValid = isRecord(kept) && typeof kept.text === "string" && isRecord(kept.chosen) && isRecord(kept.chosen.place);
  return isValid ? (kept as Stored) : null;
}

export const keptTask = (account: string) => read(keyOf(account));
export function keepTask(account: string, { text, files, ...more }: StoredDraft) {
  const key = keyOf(account);
  if (!saveDraft(key, [text], files, { ...more, at: Date.now() }))
    recordDeletion(key).catch((error) =>
      console.warn("Failed to record a deleted draft, which may reappear after a crash:", error),
    );
}

const requestResult = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
/**
 * Time at which a draft was deleted. Browsers write localStorage to disk about a second later, so a crash could bring back a sent draft.
 * IndexedDB is written earlier.
 */
type DeletedDraft = { key: string; at: number };
async function openDeletions(): Promise<IDBObjectStore> {
  const opening = indexedDB.open("velmo:ended-tasks");
  opening.onupgradeneeded = () => opening.result.createObjectStore("endings", { keyPath: "key" });
  const database = await requestResult(opening);
  const store = database.transaction("endings", "readwrite").objectStore("endings");
  database.close();
  return store;
}
const recordDeletion = async (key: string) =>
  requestResult((await openDeletions()).put({ key, at: Date.now() } satisfies DeletedDraft));
async function removeEnded() {
  const store = await openDeletions();
  const ended: DeletedDraft[] = await requestResult(store.getAll());
  for (const { key, at } of ended) if ((read(key)?.at ?? 0) <= at) localStore.remove(key);
  store.clear();
}

let isNewWindow = nameBefore === null;
/**
 * For a new window: returns the latest draft of a closed window and the number of further ones. Null if there is none. `goOn` makes this
 * window the owner of the draft.
 */
export async function findLeftDraft(account: string): Promise<{ task: StoredDraft; others: number; goOn: () => void } | null> {
  if (!isNewWindow) return null;
  isNewWindow = false;
  await removeEnded().catch((error) => console.warn("Failed to remove deleted drafts, which may reappear:", error));
  const { held = [], pending = [] } = await navigator.locks.query();
  const open = new Set([...held, ...pending].map(({ name }) => name));
  const start = keyOf(account, "");
  const left = localStore
    .keys(start)
    .map((key) => key.slice(start.length))
    .filter((name) => !open.has(name))
    .toSorted((a, b) => (read(keyOf(account, b))?.at ?? 0) - (read(keyOf(account, a))?.at ?? 0));
  for (const [place, name] of left.entries()) {
    // Skip drafts that another new window has just taken.
    const task = (await acquireWindowLock(name)) && read(keyOf(account, name));
    if (!task) continue;
    const goOn = () => {
      ownWindow = name;
    };
    return { task, others: left.length - place - 1, goOn };
  }
  return null;
}
