import { useEffect, useState } from "react";
import type { WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "./engine-client.ts";

/** What this window's folder and task are doing; null until the shell has answered. */
export function useWorkspaceState(): WorkspaceSnapshot | null {
  const [state, setState] = useState<WorkspaceSnapshot | null>(null);
  useEffect(() => {
    const workspace = getLocalBridge()?.workspace;
    const end = workspace?.onState(setState);
    // Without an answer the next change brings the state.
    workspace?.get().then(setState, () => {});
    return end;
  }, []);
  return state;
}

/**
 * Changes whenever a task may have changed files. Changes that nobody follows, such as a build's, count at the end of its turn.
 */
export const filesVersionOf = (state: WorkspaceSnapshot | null) => `${state?.changesRevision} ${state?.session?.status}`;
