import { useEffect, useRef } from "react";
import { isPageServed } from "../../../bridge/is-page-served.ts";
import type { ActivityEntry, WorkspaceSnapshot } from "../../../bridge/records.ts";
import { samePath } from "../../engine/paths.ts";
import { useActivityEntries } from "../activity-entries.ts";
import { useRemotePreviewState } from "../remote-preview.ts";
import type { Sign } from "./auto-switch-tab.ts";

/** What an entry of the activity feed is a sign of. A file on a server is no change in the task's folder. */
export function signOf(entry: ActivityEntry): Sign | null {
  if (entry.kind === "command") return entry.status === "running" ? "command" : null;
  if (entry.kind !== "file" || entry.status !== "done" || (entry.op !== "create" && entry.op !== "edit")) return null;
  return entry.host ? "command" : "edit";
}

/** Whether the task's own app can be looked at in the window. */
const showsApp = (state: WorkspaceSnapshot | null, folder: string) =>
  Boolean(state?.runner && isPageServed(state.runner) && samePath(state.folder?.dir, folder));

/**
 * Tells each sign of the agent's work in the task, and whether the Preview has a page by then; one that is there already counts
 * as a sign when the view appears.
 */
export function useSignsOfWork(
  { sessionId, folder, state }: { sessionId: string; folder: string; state: WorkspaceSnapshot | null },
  onSign: (sign: Sign, pageShows: boolean) => void,
) {
  const server = useRemotePreviewState()?.hostId ?? null;
  const shown = showsApp(state, folder);
  const tell = (sign: Sign) => onSign(sign, shown || server !== null);
  const latest = useRef(tell);
  latest.current = tell;
  useActivityEntries(sessionId, (entry) => {
    const sign = signOf(entry);
    // A site that is being changed is best seen on its own page.
    if (sign && !(sign === "command" && server)) latest.current(sign);
  });
  useEffect(() => {
    if (server) latest.current("preview");
  }, [server]);
  useEffect(() => {
    if (shown) latest.current("preview");
  }, [shown]);
}
