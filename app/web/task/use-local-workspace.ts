import { useEffect, useMemo, useRef, useState } from "react";
import type { ActionAnswer, ActionName, WorkspaceAction, WorkspaceSnapshot } from "../../bridge/records.ts";
import { getLocalBridge } from "../engine/engine-client.ts";
import { samePath } from "../engine/paths.ts";
import { useLocalFolderState } from "../engine/use-local-folder-state.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";

export type PrintedLine = { stream: string; line: string; dir: string };
export type LocalWorkspace = {
  state: WorkspaceSnapshot | null;
  /** Last output lines of the project, oldest first. */
  logs: readonly PrintedLine[];
  /** Reload count for the preview of a static page. Each increase is a reload request. */
  reloads: number;
  /** Identifies the counter `reloads`, which restarts when the component mounts. */
  since: number;
  /** Sends an action to the workspace. Resolves with null outside the desktop application. */
  act: <Name extends ActionName>(action: WorkspaceAction<Name>) => Promise<ActionAnswer<Name> | null>;
};

const MAX_LOG_ENTRIES = 300;
const act: LocalWorkspace["act"] = async (action) => (await getLocalBridge()?.workspace.action(action)) ?? null;

/** State of the folder that this window shows. */
export function useLocalWorkspace(): LocalWorkspace {
  const state = useLocalFolderState();
  const [logs, setLogs] = useState<readonly PrintedLine[]>([]);
  const [reloads, setReloads] = useState(0);
  const [since] = useState(() => performance.now());
  const kept = useRef<readonly PrintedLine[]>([]);
  useEffect(() => {
    const workspace = getLocalBridge()?.workspace;
    if (!workspace) return;
    // Throttled to one render per frame: a build prints hundreds of lines per second.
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
    // Loads earlier output. The response also contains the lines that arrived since this component mounted.
    act({ type: "run:logs" }).then(
      (lines) => {
        if (over || !lines?.length) return;
        const others = kept.current.filter((line) => !samePath(line.dir, dir));
        kept.current = [...others, ...lines.map((line) => ({ ...line, dir }))].slice(-MAX_LOG_ENTRIES);
        setLogs(kept.current);
      },
      (error) => console.warn("Failed to load earlier output of the project:", error),
    );
    return () => {
      over = true;
    };
  }, [dir]);
  return useMemo(() => ({ state, logs, reloads, since, act }), [state, logs, reloads, since]);
}
