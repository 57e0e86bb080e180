import { useEffect, useMemo, useSyncExternalStore } from "react";
import { getLocalBridge } from "../engine/engine-client.ts";
import { createLocalTask, type LocalTaskView, type TaskChat } from "./local-task.ts";

export type LocalTaskHandle = LocalTaskView & TaskChat["deeds"];

/** Follows one task while the view is there. The deeds stay the same functions as long as the task does. */
export function useLocalTask(id: string): LocalTaskHandle {
  const task = useMemo(() => createLocalTask(id, getLocalBridge()), [id]);
  useEffect(() => task.follow(), [task]);
  const view = useSyncExternalStore(task.subscribe, task.get);
  return useMemo(() => ({ ...view, ...task.deeds }), [view, task]);
}
