import { useEffect, useState } from "react";
import type { WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "./engine-client.ts";

/** Returns the state of this window's local folder and task. Null until the shell has responded. */
export function useLocalFolderState(): WorkspaceSnapshot | null {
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

/** Changes when tracked files change. Also when the task's status changes, because a build writes files that aren't tracked. */
export const filesVersionOf = (state: WorkspaceSnapshot | null) => `${state?.changesRevision} ${state?.session?.status}`;
