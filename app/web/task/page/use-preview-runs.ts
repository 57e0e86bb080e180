import { useCallback, useEffect, useRef, useState } from "react";
import type { WorkspaceSnapshot } from "../../../bridge/records.ts";
import type { EngineMessage, PermissionRequest } from "../../engine/engine-records.ts";
import { samePath } from "../../engine/paths.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { PREVIEW_RUN_PERMISSION, previewRunAutoAllowed, requestedFolder } from "./requests.ts";

/** The project of the task's own folder, as far as the window works there. */
export const projectOf = (state: WorkspaceSnapshot | null, folder: string | null) =>
  state && folder && samePath(state.folder?.dir, folder) ? state.project : null;

export type PreviewRun = {
  /** For the task's own project: the commands that would run, and the scripts that these start. */
  runs: { text: string; starts: string[] }[];
  /** For a run elsewhere: the folder. Nothing is known of what would run there, so it can't be allowed for good. */
  elsewhere: string | null;
};
type Standing = "judged" | "asked" | "answered";

/**
 * Answers the agent's requests to run the project where the person has already decided, and gives the requests that are left
 * to ask. Each is judged by the commands that the project has at that moment: the agent may just have changed them.
 */
export function usePreviewRuns({
  permissions,
  messages,
  folder,
  workspace,
  allow,
}: {
  permissions: readonly PermissionRequest[];
  messages: readonly EngineMessage[];
  folder: string | null;
  workspace: Pick<LocalWorkspace, "state" | "refresh">;
  /** Lets a request pass once. */
  allow: (requestId: string) => void;
}) {
  const standing = useRef(new Map<string, Standing>());
  const [asked, setAsked] = useState<ReadonlySet<string>>(new Set());
  const latest = useRef(allow);
  latest.current = allow;
  const { state, refresh } = workspace;

  useEffect(() => {
    const ask = (id: string) => {
      standing.current.set(id, "asked");
      setAsked((before) => (before.has(id) ? before : new Set(before).add(id)));
    };
    async function judge(request: PermissionRequest, taskFolder: string) {
      const { id } = request;
      const wasAsked = standing.current.get(id) === "asked";
      standing.current.set(id, "judged");
      const named = requestedFolder(request, messages);
      const own = named === null || (named !== undefined && samePath(named, taskFolder));
      const project = own ? projectOf(await refresh(), taskFolder) : null;
      // The person may have pressed a button meanwhile.
      if (standing.current.get(id) !== "judged") return;
      if (!previewRunAutoAllowed(project)) return ask(id);
      standing.current.set(id, "answered");
      setAsked((before) => new Set([...before].filter((other) => other !== id)));
      // The shell has let it pass already, unless the person has decided only since it was asked.
      if (wasAsked) latest.current(id);
    }
    if (!folder) return;
    const nowAllowed = previewRunAutoAllowed(projectOf(state, folder));
    for (const request of permissions) {
      if (request.permission !== PREVIEW_RUN_PERMISSION) continue;
      const known = standing.current.get(request.id);
      // An answer for good settles the others that wait, too.
      if (!known || (known === "asked" && nowAllowed)) void judge(request, folder);
    }
  }, [permissions, messages, folder, state, refresh]);

  /** The person is answering this request themselves; `false` when that failed. */
  const answering = useCallback((id: string, isAnswering: boolean) => {
    if (standing.current.has(id)) standing.current.set(id, isAnswering ? "answered" : "asked");
  }, []);
  /** What is known of a run that is asked for: its commands, or the folder elsewhere that it is about. */
  function describe(request: PermissionRequest): PreviewRun {
    const named = requestedFolder(request, messages);
    const own = named === null || (named !== undefined && samePath(named, folder));
    const project = own ? projectOf(state, folder) : null;
    const runs = project?.runs.map((text, at) => ({ text, starts: project.starts[at] ?? [] })) ?? [];
    return { runs, elsewhere: own ? null : (named ?? null) };
  }
  return {
    describe,
    toAsk: permissions.filter(({ id, permission }) => permission !== PREVIEW_RUN_PERMISSION || asked.has(id)),
    answering,
  };
}
