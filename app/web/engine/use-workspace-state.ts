import { useCallback, useEffect, useState } from "react";
import type { WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "./engine-client.ts";

/**
 * What this window's folder and task are doing; null until the shell has answered. `refresh` reads it anew, for what must not be
 * judged by an older one, and gives null when the shell doesn't answer.
 */
export function useWorkspaceState() {
  const [state, setState] = useState<WorkspaceSnapshot | null>(null);
  const refresh = useCallback(async () => {
    const snapshot = await getLocalBridge()
      ?.workspace.get()
      .catch(() => null);
    if (snapshot) setState(snapshot);
    return snapshot ?? null;
  }, []);
  useEffect(() => {
    const end = getLocalBridge()?.workspace.onState(setState);
    // Without an answer the next change brings the state.
    void refresh();
    return end;
  }, [refresh]);
  return { state, refresh };
}

/** Another one whenever a task may have changed files. What nobody follows, such as a build, is there when its turn ends. */
export const filesVersionOf = (state: WorkspaceSnapshot | null) => `${state?.changesRevision} ${state?.session?.status}`;
