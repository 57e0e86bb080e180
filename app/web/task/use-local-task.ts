import { useEffect, useMemo, useSyncExternalStore } from "react";
import { getLocalBridge } from "../engine/engine-client.ts";
import { createLocalTask, type LocalTaskView, type TaskChat } from "./local-task.ts";

export type LocalTaskHandle = LocalTaskView & TaskChat["controls"];

/** Number of recently opened tasks that stay loaded and up to date, so that switching back is instant. */
const MAX_KEPT = 8;
/** LRU cache, most recently opened last. */
const kept = new Map<string, TaskChat>();

function keptTask(id: string): TaskChat {
  const task = kept.get(id) ?? createLocalTask(id, getLocalBridge());
  kept.delete(id);
  kept.set(id, task);
  for (const [other, old] of kept) {
    if (kept.size <= MAX_KEPT) break;
    if (old === task || old.isOnScreen()) continue;
    old.end();
    kept.delete(other);
  }
  return task;
}

/** Subscribes to a task. The control functions keep their identity while `id` is the same. */
export function useLocalTask(id: string): LocalTaskHandle {
  const task = useMemo(() => keptTask(id), [id]);
  useEffect(() => task.follow(), [task]);
  const view = useSyncExternalStore(task.subscribe, task.get);
  return useMemo(() => ({ ...view, ...task.controls }), [view, task]);
}
