/** Access to the shell's activity feed for the components of a task page. */
import { useEffect, useRef } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import type { ActivityEntry } from "../../bridge/records.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** Returns null if this version of the shell has no activity feed. */
export const getActivityBridge = (): VelmoDesktop["activity"] | null => getDesktopBridge()?.activity ?? null;

/** Entries without a task id belong to every task, except errors older than `since`. */
export function entryBelongsTo(entry: ActivityEntry, taskId: string | null, since: number): boolean {
  if (!taskId || entry.sessionId === taskId) return true;
  if (entry.sessionId) return false;
  return entry.kind !== "error" || (entry.at ?? 0) >= since;
}

/** Calls `callback` for each new or changed entry of the task while the component is mounted. Command output isn't included. */
export function useActivityEntries(taskId: string | null, callback: (entry: ActivityEntry) => void) {
  const latest = useRef(callback);
  latest.current = callback;
  useEffect(() => {
    const since = Date.now();
    return getActivityBridge()?.onEvent((message) => {
      if (message.type === "entry" && entryBelongsTo(message.entry, taskId, since)) latest.current(message.entry);
    });
  }, [taskId]);
}
