/**
 * What is written for a new task, for the time after its page. Each window keeps it under a name of its own, so that none writes
 * over another's, and holds a lock of that name for as long as it lives: what nobody holds was left by a window that is gone.
 */
import { isRecord } from "../../../common/is-record.ts";
import { type Draft, draftPlace, keepDraft } from "../../chat/draft-storage.ts";
import type { AgentMode } from "../../foundation/limits.ts";
import { localStore, tabStore } from "../../foundation/storage.ts";
import type { TaskPlace } from "./task-place.ts";

/** How it will be made, by the person's choice or as they had it last. */
export type Choices = {
  place: TaskPlace;
  projectId: string | null;
  mode: AgentMode;
  /** The address of the page that it is written on: a kind's, a project's or the home. */
  page: string;
  /** As whom a channel runs; missing for none of the person's own agents. */
  agentId?: string;
};
export type KeptTask = Draft & { chosen: Choices };
/** `at`: in milliseconds since 1970. */
type Stored = KeptTask & { at: number };

const WINDOW_KEY = "velmo:window";
// The name is taken out while a page is open: a copy of this tab then doesn't get the same one.
const nameBefore = tabStore.take(WINDOW_KEY);
let ownWindow = nameBefore ?? crypto.randomUUID();
const forGood = () => new Promise<never>(() => {});
if (globalThis.window) {
  window.addEventListener("pagehide", () => tabStore.set(WINDOW_KEY, ownWindow));
  void navigator.locks.request(ownWindow, forGood);
}
/** False when another window has the name. */
const holdName = (name: string) =>
  new Promise<boolean>((resolve) => {
    void navigator.locks.request(name, { ifAvailable: true }, (lock) => {
      resolve(lock !== null);
      return lock && forGood();
    });
  });

const keyOf = (account: string, window = ownWindow) => draftPlace.home(account, window);
function read(key: string): Stored | null {
  const kept = localStore.read(key);
  return isRecord(kept) && typeof kept.text === "string" && isRecord(kept.chosen) ? (kept as Stored) : null;
}

export const keptTask = (account: string) => read(keyOf(account));
export function keepTask(account: string, { text, files, chosen }: KeptTask) {
  const key = keyOf(account);
  if (!keepDraft(key, [text], files, { chosen, at: Date.now() }))
    noteEnd(key).catch((error) => console.warn("A crash now may bring back words that were sent:", error));
}

const answerOf = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
/** Since when a key is gone. The local storage itself has that on the disk a second later, and a crash would bring the words back. */
type Ending = { key: string; at: number };
async function endings(): Promise<IDBObjectStore> {
  const opening = indexedDB.open("velmo:ended-tasks");
  opening.onupgradeneeded = () => opening.result.createObjectStore("endings", { keyPath: "key" });
  const database = await answerOf(opening);
  const store = database.transaction("endings", "readwrite").objectStore("endings");
  database.close();
  return store;
}
const noteEnd = async (key: string) => answerOf((await endings()).put({ key, at: Date.now() } satisfies Ending));
async function removeEnded() {
  const store = await endings();
  const ended: Ending[] = await answerOf(store.getAll());
  for (const { key, at } of ended) if ((read(key)?.at ?? 0) <= at) localStore.remove(key);
  store.clear();
}

let isNewWindow = nameBefore === null;
/**
 * For a window that has just opened: what one that is gone left last, and how many more there are. `goOn` makes this window the
 * one that has it.
 */
export async function leftTask(account: string): Promise<{ task: KeptTask; others: number; goOn: () => void } | null> {
  if (!isNewWindow) return null;
  isNewWindow = false;
  await removeEnded().catch((error) => console.warn("Words that were sent may come back:", error));
  const { held = [], pending = [] } = await navigator.locks.query();
  const open = new Set([...held, ...pending].map(({ name }) => name));
  const start = keyOf(account, "");
  const left = localStore
    .keys(start)
    .map((key) => key.slice(start.length))
    .filter((name) => !open.has(name))
    .toSorted((a, b) => (read(keyOf(account, b))?.at ?? 0) - (read(keyOf(account, a))?.at ?? 0));
  for (const [place, name] of left.entries()) {
    // Windows that open at once each get another one.
    const task = (await holdName(name)) && read(keyOf(account, name));
    if (!task) continue;
    const goOn = () => {
      ownWindow = name;
    };
    return { task, others: left.length - place - 1, goOn };
  }
  return null;
}
