import { useEffect, useMemo, useSyncExternalStore } from "react";
import { getLocalBridge } from "../engine/engine-client.ts";
import { createLocalTask, type LocalTaskView, type TaskChat } from "./local-task.ts";

export type LocalTaskHandle = LocalTaskView & TaskChat["controls"];

/** Number of recently opened tasks that stay loaded and up to date, so that switching back is instant. */
const MAX_KEPT = 8;
/** LRU cache, most recently opened last. */
const taskCache = new Map<string, TaskChat>();

function cachedTask(id: string): TaskChat {
  const task = taskCache.get(id) ?? createLocalTask(id, getLocalBridge());
  taskCache.delete(id);
  taskCache.set(id, task);
  for (const [other, old] of taskCache) {
    if (taskCache.size <= MAX_KEPT) break;
    if (old === task || old.isOnScreen()) continue;
    old.end();
    taskCache.delete(other);
  }
  return task;
}

/** Subscribes to a task. The control functions keep their identity while `id` is the same. */
export function useLocalTask(id: string): LocalTaskHandle {
  const task = useMemo(() => cachedTask(id), [id]);
  useEffect(() => task.follow(), [task]);
  const view = useSyncExternalStore(task.subscribe, task.get);
  return useMemo(() => ({ ...view, ...task.controls }), [view, task]);
}
