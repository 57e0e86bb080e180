/** The live feed of what the agent does, as the parts of a task's page listen to it. */
import { useEffect, useRef } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import type { ActivityEntry } from "../../bridge/records.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** The shell's activity feed, when this shell has one. */
export const getActivityBridge = (): VelmoDesktop["activity"] | null => getDesktopBridge()?.activity ?? null;

/** Entries without a task are shown in every task; errors among them only if they came after `since`. */
export function entryBelongsTo(entry: ActivityEntry, taskId: string | null, since: number): boolean {
  if (!taskId || entry.sessionId === taskId) return true;
  if (entry.sessionId) return false;
  return entry.kind !== "error" || (entry.at ?? 0) >= since;
}

/** Hears each new or changed entry of the task while the view is there; a command's output is not among them. */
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
