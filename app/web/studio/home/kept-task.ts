/**
 * What is written for a new task, for the time after its page. Each window keeps it under a name of its own, so that none writes
 * over another's, and holds a lock of that name for as long as it lives: what nobody holds was left by a window that is gone.
 */
import { isRecord } from "../../../common/is-record.ts";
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
};
/** `files`: the names of those that were attached. `at`: in milliseconds since 1970. */
export type KeptTask = { text: string; files: string[]; chosen: Choices; at: number };

const WINDOW_KEY = "velmo:window";
// The name waits there between two pages alone: a copy of this tab gets another one.
const ownWindow = tabStore.take(WINDOW_KEY) ?? crypto.randomUUID();
if (globalThis.window) {
  window.addEventListener("pagehide", () => tabStore.set(WINDOW_KEY, ownWindow));
  void navigator.locks.request(ownWindow, () => new Promise(() => {}));
}

const keyOf = (account: string, window = ownWindow) => `velmo:task-in-hand:${account}:${window}`;
function read(key: string): KeptTask | null {
  const kept = localStore.read(key);
  return isRecord(kept) && typeof kept.text === "string" && isRecord(kept.chosen) ? (kept as KeptTask) : null;
}

export const keptTask = (account: string) => read(keyOf(account));
export function keepTask(account: string, task: KeptTask | null) {
  if (task) localStore.set(keyOf(account), JSON.stringify(task));
  else localStore.remove(keyOf(account));
}

/** What windows left that are gone, the latest first. Whoever goes on with one of them takes it. */
export async function leftTasks(account: string): Promise<{ task: KeptTask; take: () => void }[]> {
  const { held = [], pending = [] } = await navigator.locks.query();
  const open = new Set([...held, ...pending].map(({ name }) => keyOf(account, name)));
  return localStore
    .keys(keyOf(account, ""))
    .filter((key) => !open.has(key))
    .flatMap((key) => {
      const task = read(key);
      return task ? [{ task, take: () => localStore.remove(key) }] : [];
    })
    .toSorted((a, b) => b.task.at - a.task.at);
}
