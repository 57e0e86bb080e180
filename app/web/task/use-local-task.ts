import { useEffect, useMemo, useSyncExternalStore } from "react";
import { getLocalBridge } from "../engine/engine-client.ts";
import { createLocalTask, type LocalTaskView, type TaskChat } from "./local-task.ts";

export type LocalTaskHandle = LocalTaskView & TaskChat["controls"];

/** How many tasks are kept current after somebody looked at them, so that going back to one takes no time. */
const MAX_KEPT = 8;
/** The one that was opened last stands at the end. */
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

/** Follows one task while the view is there. The controls stay the same functions as long as the task does. */
export function useLocalTask(id: string): LocalTaskHandle {
  const task = useMemo(() => keptTask(id), [id]);
  useEffect(() => task.follow(), [task]);
  const view = useSyncExternalStore(task.subscribe, task.get);
  return useMemo(() => ({ ...view, ...task.controls }), [view, task]);
}
