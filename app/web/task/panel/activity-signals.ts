import { useEffect, useRef } from "react";
import { isPageServed } from "../../../bridge/is-page-served.ts";
import type { ActivityEntry, WorkspaceSnapshot } from "../../../bridge/records.ts";
import { samePath } from "../../engine/paths.ts";
import { useActivityEntries } from "../activity-entries.ts";
import { useRemotePreviewState } from "../remote-preview.ts";
import type { ActivitySignal } from "./auto-switch-tab.ts";

/**
 * Returns the signal for an activity entry, or null. Changes of files on a server count as "command", because they don't change the task's
 * folder.
 */
export function activitySignal(entry: ActivityEntry): ActivitySignal | null {
  if (entry.kind === "command") return entry.status === "running" ? "command" : null;
  if (entry.kind !== "file" || entry.status !== "done" || (entry.op !== "create" && entry.op !== "edit")) return null;
  return entry.host ? "command" : "edit";
}

/** Returns whether the Preview can show the task's own project. */
export const showsApp = (state: WorkspaceSnapshot | null, folder: string) =>
  Boolean(state?.runner && isPageServed(state.runner) && samePath(state.folder?.dir, folder));

/** Returns whether the Preview shows why the task's own project couldn't be run. */
const showsFailure = (state: WorkspaceSnapshot | null, folder: string) =>
  state?.runner?.status === "failed" && samePath(state.folder?.dir, folder) && !isPageServed(state.runner);

/**
 * Calls `onSign` for each new activity of the agent. `pageShows` says whether the Preview has a page at that moment. A page or a failed run
 * that is already there when the component mounts counts as a signal.
 */
export function useActivitySignals(
  { sessionId, folder, state }: { sessionId: string; folder: string; state: WorkspaceSnapshot | null },
  onSign: (sign: ActivitySignal, pageShows: boolean) => void,
) {
  const server = useRemotePreviewState()?.hostId ?? null;
  const shown = showsApp(state, folder);
  const tell = (sign: ActivitySignal) => onSign(sign, shown || server !== null);
  const latest = useRef(tell);
  latest.current = tell;
  useActivityEntries(sessionId, (entry) => {
    const sign = activitySignal(entry);
    // While the Preview shows a site on a server, changes of that site stay in the Preview.
    if (sign && !(sign === "command" && server)) latest.current(sign);
  });
  useEffect(() => {
    if (server) latest.current("preview");
  }, [server]);
  const hasFailed = showsFailure(state, folder);
  useEffect(() => {
    if (shown || hasFailed) latest.current("preview");
  }, [shown, hasFailed]);
}
