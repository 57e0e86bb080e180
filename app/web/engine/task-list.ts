/** A persisted list of the tasks on this computer, so that the list is shown before the engine has started. */

import { useEffect, useState } from "react";
import { isRecord } from "../../common/is-record.ts";
import { localTaskTitle } from "../../common/local-task-title.ts";
import { scopeToAccount } from "../foundation/account-storage.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { localStore } from "../foundation/storage.ts";
import {
  callLocalEngine,
  ensureLocalEngine,
  getLocalBridge,
  type LocalBridge,
  localEngineErrorText,
  requireLocalBridge,
} from "./engine-client.ts";
import type { EngineSession } from "./engine-records.ts";

/** A session of the engine. Stored tasks may have further fields of the engine's record. */
export type LocalTask = Pick<EngineSession, "id" | "directory" | "title" | "time">;
export type ListedTask = LocalTask & { pinned: boolean };

/** Maximum number of stored tasks, favorites not counted. */
export const MAX_LOCAL_TASKS = 50;
const TASKS_KEY = "velmo:local-tasks";
const PINS_KEY = "velmo:local-task-pins";
const DELETED_KEY = "velmo:deleted-local-tasks";
/** Maximum number of stored ids of deleted tasks. */
const MAX_DELETED = 500;
/** Window event after each write of the tasks or pins. */
export const LOCAL_TASKS_CHANGED_EVENT = "velmo:local-tasks-changed";
/** Debounce in ms: a burst of engine events causes one request. */
const REFRESH_DELAY = 1_500;

function readList(key: string): unknown[] {
  const stored = localStore.read(key);
  return Array.isArray(stored) ? stored : [];
}
function write(key: string, list: unknown[]) {
  localStore.set(key, JSON.stringify(list));
  window.dispatchEvent(new Event(LOCAL_TASKS_CHANGED_EVENT));
}

const isTask = (item: unknown): item is EngineSession =>
  isRecord(item) && typeof item.id === "string" && typeof item.directory === "string";

/** The time of the last activity, in milliseconds since 1970. */
export const taskTime = ({ time }: Pick<LocalTask, "time">) => time?.updated ?? time?.created ?? 0;
const newestFirst = (tasks: LocalTask[]) => tasks.toSorted((a, b) => taskTime(b) - taskTime(a));

/** Sorted by last activity, newest first. */
export function readLocalTasks(): LocalTask[] {
  scopeToAccount(TASKS_KEY, PINS_KEY);
  return readList(TASKS_KEY).filter(isTask);
}
export function writeLocalTasks(tasks: readonly LocalTask[]) {
  const pins = readLocalTaskPins();
  write(
    TASKS_KEY,
    tasks.filter(({ id }, place) => place < MAX_LOCAL_TASKS || pins.has(id)),
  );
}

export const readLocalTaskPins = (): Set<string> => new Set(readList(PINS_KEY).filter((id) => typeof id === "string"));
export function setLocalTaskPin(id: string, pinned: boolean) {
  const pins = readLocalTaskPins();
  if (pinned) pins.add(id);
  else pins.delete(id);
  write(PINS_KEY, [...pins]);
}

/** Adds or updates a task. An empty title doesn't replace a known one. */
export function rememberLocalTask(task: LocalTask) {
  const tasks = readLocalTasks();
  const known = tasks.find(({ id }) => id === task.id);
  const merged = { ...known, ...task, title: task.title || known?.title };
  writeLocalTasks(newestFirst([merged, ...tasks.filter(({ id }) => id !== task.id)]));
}

/** Rejects with a message for the person, and then changes nothing. */
export async function renameLocalTask(task: LocalTask, title: string) {
  await callLocalEngine(requireLocalBridge(), "PATCH", `/session/${task.id}`, { directory: task.directory }, { title });
  rememberLocalTask({ ...task, title });
}

/** Ids of tasks that were deleted on this computer. */
export const readDeletedTasks = () => new Set(readList(DELETED_KEY));

/** Deletes the task and its chat, never files in its folder. Rejects with a message for the person, and then changes nothing. */
export async function deleteLocalTask({ id, directory }: LocalTask) {
  await callLocalEngine(requireLocalBridge(), "DELETE", `/session/${id}`, { directory });
  setLocalTaskPin(id, false);
  localStore.set(DELETED_KEY, JSON.stringify([id, ...readList(DELETED_KEY)].slice(0, MAX_DELETED)));
  writeLocalTasks(readLocalTasks().filter((task) => task.id !== id));
}

/** False for a session whose first message was never sent. Its text is restored on the home page. */
const hasFirstMessage = ({ title, time }: LocalTask) => localTaskTitle(title) !== "New task" || time?.updated !== time?.created;

const readListed = (): ListedTask[] => {
  const pins = readLocalTaskPins();
  return readLocalTasks()
    .filter(hasFirstMessage)
    .map((task) => ({ ...task, pinned: pins.has(task.id) }));
};

/** The person's tasks, newest first, synchronized with the engine while the component is mounted. Empty in a browser. */
export function useLocalTaskList(): readonly ListedTask[] {
  const [tasks, setTasks] = useState(() => (getLocalBridge() ? readListed() : []));
  useEffect(() => {
    const bridge = getLocalBridge();
    return bridge ? followTaskList(bridge, () => setTasks(readListed())) : undefined;
  }, []);
  return tasks;
}

/** Restores the list from the engine if browser storage lost it, as on a full disk. */
const taskListRecovery = defineQuery(
  async (bridge: LocalBridge) => {
    if (localStore.get(TASKS_KEY) !== null || !(await bridge.workspace.get()).recent.length) return;
    await ensureLocalEngine(bridge);
    const sessions = await callLocalEngine(bridge, "GET", "/experimental/session", { roots: true, limit: MAX_LOCAL_TASKS });
    writeLocalTasks(tasksIn(Array.isArray(sessions) ? sessions : []));
  },
  { what: "the tasks on this computer" },
);

/** Why the task list couldn't be restored, and a function to try again. */
export function useTaskListRecovery() {
  const bridge = getLocalBridge();
  const { failed, error, loading, reload } = useQuery(taskListRecovery, bridge);
  return { problem: failed ? localEngineErrorText(error) : null, loading: bridge !== null && loading, reload };
}

/** The person's tasks among the engine's sessions: omits subagent sessions and archived ones. */
const tasksIn = (sessions: readonly unknown[]): LocalTask[] =>
  newestFirst(
    sessions
      .filter(isTask)
      .filter(({ parentID, time }) => !parentID && !time?.archived)
      .map(({ id, title, directory, time }) => ({ id, title, directory, time })),
  );

const allTasks = defineQuery(
  async (bridge: LocalBridge) => {
    // If the stored list isn't full, the engine has no further tasks: don't start it.
    if (readLocalTasks().length < MAX_LOCAL_TASKS) return [];
    await ensureLocalEngine(bridge);
    const sessions = await callLocalEngine(bridge, "GET", "/experimental/session", { roots: true, limit: 100_000 });
    return tasksIn(Array.isArray(sessions) ? sessions : []).filter(hasFirstMessage);
  },
  { what: "the tasks on this computer", freshFor: 0 },
);

/** All tasks for a search, also those too old for the stored list. They are loaded while `searching`. */
export function useAllLocalTasks(searching: boolean): { tasks: readonly LocalTask[]; loading: boolean } {
  const bridge = searching ? getLocalBridge() : null;
  const { value: every = [], loading } = useQuery(allTasks, bridge);
  const listed = useLocalTaskList();
  return {
    tasks: [...new Map([...every, ...listed].map((task) => [task.id, task])).values()],
    loading: bridge !== null && loading,
  };
}

/** Synchronizes the stored list with the engine and calls `onChange` after each change. Returns a function that stops this. */
export function followTaskList(bridge: Pick<LocalBridge, "call" | "onEvent">, onChange: () => void): () => void {
  let current = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function refresh() {
    const read = (path: string, query?: Record<string, string | number | boolean>) =>
      bridge.call("GET", path, query).catch(() => null);
    const answer = await read("/experimental/session", { roots: true, limit: MAX_LOCAL_TASKS });
    if (!answer?.ok || !Array.isArray(answer.data)) return;
    const latest = answer.data.filter(isTask);
    const older = [...readLocalTaskPins()].filter((pin) => !latest.some(({ id }) => id === pin));
    const favorites = await Promise.all(older.map((id) => read(`/session/${id}`)));
    if (current) writeLocalTasks(tasksIn([...latest, ...favorites.map((favorite) => favorite?.ok && favorite.data)]));
  }

  const stopListening = bridge.onEvent(({ type, properties }) => {
    if (type !== "session.created" && type !== "session.updated" && type !== "session.deleted") return;
    const { info } = properties;
    if (type === "session.updated" && info.title) {
      const task = readLocalTasks().find(({ id }) => id === info.id);
      if (task && task.title !== info.title) rememberLocalTask({ ...task, title: info.title });
    }
    clearTimeout(timer);
    timer = setTimeout(refresh, REFRESH_DELAY);
  });
  window.addEventListener(LOCAL_TASKS_CHANGED_EVENT, onChange);
  void refresh();
  return () => {
    current = false;
    clearTimeout(timer);
    stopListening();
    window.removeEventListener(LOCAL_TASKS_CHANGED_EVENT, onChange);
  };
}
