import { useEffect, useState } from "react";
import type { WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "./engine-client.ts";

/** The state of this window's folder and task; null until the shell has responded. */
export function useWorkspaceState(): WorkspaceSnapshot | null {
  const [state, setState] = useState<WorkspaceSnapshot | null>(null);
  useEffect(() => {
    const workspace = getLocalBridge()?.workspace;
    const end = workspace?.onState(setState);
    // If the call fails, the next change event brings the state.
    workspace?.get().then(setState, () => {});
    return end;
  }, []);
  return state;
}

/**
 * Changes whenever files may have changed: on tracked changes, and when the task's status changes, which covers untracked ones such as a
 * build's output.
 */
export const filesVersionOf = (state: WorkspaceSnapshot | null) => `${state?.changesRevision} ${state?.session?.status}`;
