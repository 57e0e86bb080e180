import { useCallback, useEffect, useMemo, useState } from "react";
import type { ActionAnswer, ActionName, WorkspaceAction, WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "../engine/engine-client.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";

export type PrintedLine = { stream: string; line: string; dir: string };
export type LocalWorkspace = {
  /** Null until the shell has answered. */
  state: WorkspaceSnapshot | null;
  /** What the folder's project printed last, oldest first. */
  logs: readonly PrintedLine[];
  /** Grows each time the static preview should load its page anew. */
  reloads: number;
  /** When the counting began: another view of the workspace counts anew. */
  since: number;
  /** Asks the workspace for something; null outside the desktop application. */
  act: <Name extends ActionName>(action: WorkspaceAction<Name>) => Promise<ActionAnswer<Name> | null>;
  /** Reads the state anew, for what must not be judged by an older one; null when the shell doesn't answer. */
  refresh: () => Promise<WorkspaceSnapshot | null>;
};

const MAX_LOG_ENTRIES = 300;
const act: LocalWorkspace["act"] = async (action) => (await getLocalBridge()?.workspace.action(action)) ?? null;

/** What this window's folder is doing, while the view is there. */
export function useLocalWorkspace(): LocalWorkspace {
  const [state, setState] = useState<WorkspaceSnapshot | null>(null);
  const [logs, setLogs] = useState<readonly PrintedLine[]>([]);
  const [reloads, setReloads] = useState(0);
  const [since] = useState(() => performance.now());
  const refresh = useCallback(async () => {
    const snapshot = await getLocalBridge()
      ?.workspace.get()
      .catch(() => null);
    if (snapshot) setState(snapshot);
    return snapshot ?? null;
  }, []);
  useEffect(() => {
    const workspace = getLocalBridge()?.workspace;
    if (!workspace) return;
    let kept: PrintedLine[] = [];
    // A build prints hundreds of lines a second.
    const showLogs = oncePerFrame(() => setLogs(kept));
    const ends = [
      workspace.onState(setState),
      workspace.onLog(({ dir, lines }) => {
        kept = [...kept, ...lines.map((entry) => ({ ...entry, dir }))].slice(-MAX_LOG_ENTRIES);
        showLogs.ask();
      }),
      workspace.onReload(() => setReloads((count) => count + 1)),
    ];
    // Without an answer the next change brings the state.
    void refresh();
    return () => {
      showLogs.cancel();
      for (const end of ends) end();
    };
  }, [refresh]);
  return useMemo(() => ({ state, logs, reloads, since, act, refresh }), [state, logs, reloads, since, refresh]);
}
