import { useEffect, useMemo, useState } from "react";
import type { ActivityEntry, CommandEntry } from "../../../../bridge/records.ts";
import { oncePerFrame } from "../../../foundation/next-frame.ts";
import { getActivityBridge } from "../../activity-entries.ts";
import { type ActivityState, followActivity, NO_ACTIVITY } from "./activity-state.ts";

/** Live activity of a task. `ready` is true after the first response of the shell. */
export function useTaskActivity(taskId: string) {
  const [state, setState] = useState<ActivityState | null>(null);
  useEffect(() => {
    const activity = getActivityBridge();
    if (!activity) return;
    let latest: ActivityState | null = null;
    // Throttles to one render per frame: a command may print far more often.
    const frame = oncePerFrame(() => setState(latest));
    const stop = followActivity(activity, taskId, (next) => {
      latest = next;
      frame.ask();
    });
    return () => {
      stop();
      frame.cancel();
      setState(null);
    };
  }, [taskId]);
  const { order, entries, output } = state ?? NO_ACTIVITY;
  const inOrder = useMemo(() => order.map((id) => entries[id]!), [order, entries]);
  return { entries: inOrder, output, ready: state !== null, available: getActivityBridge() !== null };
}

export const isCommand = (entry: ActivityEntry): entry is CommandEntry => entry.kind === "command";
