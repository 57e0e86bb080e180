import { useEffect, useMemo, useRef, useState } from "react";
import type { ActionAnswer, ActionName, WorkspaceAction, WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "../engine/engine-client.ts";
import { samePath } from "../engine/paths.ts";
import { useWorkspaceState } from "../engine/use-workspace-state.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";

export type PrintedLine = { stream: string; line: string; dir: string };
export type LocalWorkspace = {
  state: WorkspaceSnapshot | null;
  /** What the folder's project printed last, oldest first. */
  logs: readonly PrintedLine[];
  /** Grows each time the static preview should load its page anew. */
  reloads: number;
  /** When the counting began: another view of the workspace counts anew. */
  since: number;
  /** Asks the workspace for something; null outside the desktop application. */
  act: <Name extends ActionName>(action: WorkspaceAction<Name>) => Promise<ActionAnswer<Name> | null>;
};

const MAX_LOG_ENTRIES = 300;
const act: LocalWorkspace["act"] = async (action) => (await getLocalBridge()?.workspace.action(action)) ?? null;

/** What this window's folder is doing, while the view is there. */
export function useLocalWorkspace(): LocalWorkspace {
  const state = useWorkspaceState();
  const [logs, setLogs] = useState<readonly PrintedLine[]>([]);
  const [reloads, setReloads] = useState(0);
  const [since] = useState(() => performance.now());
  const kept = useRef<readonly PrintedLine[]>([]);
  useEffect(() => {
    const workspace = getLocalBridge()?.workspace;
    if (!workspace) return;
    // A build prints hundreds of lines a second.
    const showLogs = oncePerFrame(() => setLogs(kept.current));
    const ends = [
      workspace.onLog(({ dir, lines }) => {
        kept.current = [...kept.current, ...lines.map((entry) => ({ ...entry, dir }))].slice(-MAX_LOG_ENTRIES);
        showLogs.ask();
      }),
      workspace.onReload(() => setReloads((count) => count + 1)),
    ];
    return () => {
      showLogs.cancel();
      for (const end of ends) end();
    };
  }, []);
  const dir = state?.folder?.dir;
  useEffect(() => {
    if (!dir) return;
    let over = false;
    // What was printed before this view came. The answer also has what was told since.
    act({ type: "run:logs" }).then(
      (lines) => {
        if (over || !lines?.length) return;
        const others = kept.current.filter((line) => !samePath(line.dir, dir));
        kept.current = [...others, ...lines.map((line) => ({ ...line, dir }))].slice(-MAX_LOG_ENTRIES);
        setLogs(kept.current);
      },
      (error) => console.warn("What the project printed before couldn't be loaded:", error),
    );
    return () => {
      over = true;
    };
  }, [dir]);
  return useMemo(() => ({ state, logs, reloads, since, act }), [state, logs, reloads, since]);
}
