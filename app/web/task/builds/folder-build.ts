/** The build of a task's folder, whoever started it: the agent, the person, or the end of a turn. */
import { createContext, useContext, useEffect, useMemo, useSyncExternalStore } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import type { BuildCapabilities, BuildKind, BuildSnapshot, BuildTarget, ToolchainProgress } from "../../../bridge/records.ts";
import { createListeners } from "../../../common/listeners.ts";
import { liesIn, samePath } from "../../engine/paths.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

const MAX_LOG_LINES = 200;
const MAX_RUNS = 10;

export type BuildBridge = VelmoDesktop["build"];

export type FolderBuildView = {
  snapshot: BuildSnapshot | null;
  /** Every run in the folder or in a project inside it, since the view opened, and the last one before it, oldest first. */
  runs: readonly BuildSnapshot[];
  /** When each of them began: the same list until there is another run. */
  starts: readonly number[];
  /** The latest run's last lines. */
  logs: readonly string[];
  targets: readonly BuildTarget[];
  capabilities: BuildCapabilities;
  /** Tools for builds that are installed now, for whichever folder. */
  toolchains: ToolchainProgress | null;
  /** A start or a stop is on its way. */
  pending: boolean;
  /** Why the last start or stop failed. */
  error: string | null;
};

/** Follows the folder's build from `follow` until the function that it gives is called. */
export function createFolderBuild(folder: string, bridge: BuildBridge) {
  const { subscribe, tell } = createListeners();
  let view: FolderBuildView = {
    snapshot: null,
    runs: [],
    starts: [],
    logs: [],
    targets: [],
    capabilities: { exportKey: false },
    toolchains: null,
    pending: false,
    error: null,
  };
  const set = (patch: Partial<FolderBuildView>) => {
    view = { ...view, ...patch };
    tell();
  };

  function take(snapshot: BuildSnapshot) {
    const { startedAt, status } = snapshot;
    if (!startedAt || status === "idle") {
      if (!view.runs.length) set({ snapshot });
      return;
    }
    const others = view.runs.filter((run) => run.startedAt !== startedAt);
    const runs = [...others, snapshot].sort((a, b) => a.startedAt! - b.startedAt!).slice(-MAX_RUNS);
    const latest = runs.at(-1)!;
    const isNew = others.length === view.runs.length;
    set({
      runs,
      snapshot: latest,
      ...(isNew && { starts: runs.map((run) => run.startedAt!) }),
      ...(isNew && latest === snapshot && { logs: [] }),
    });
  }

  async function readTargets() {
    const answer = await bridge.targets(folder);
    if (answer.ok) set({ targets: answer.targets, capabilities: answer.capabilities });
  }

  async function readStatus() {
    const answer = await bridge.status(folder);
    if (!answer.ok) return;
    const { logs, ...snapshot } = answer.snapshot;
    take(snapshot);
    if (view.snapshot?.startedAt === snapshot.startedAt) set({ logs });
  }

  /** `what` went wrong, as a sentence. */
  async function asking(what: string, request: () => Promise<{ ok: boolean; error?: string }>) {
    set({ pending: true });
    try {
      const answer = await request();
      if (!answer.ok) set({ error: answer.error || what });
    } catch (error) {
      const { message } = error as Error;
      set({ error: message ? `${what.slice(0, -1)}: ${message}` : what });
    }
    set({ pending: false });
  }

  return {
    folder,
    bridge,
    get: () => view,
    subscribe,

    follow() {
      // An agent may make its project in a folder of its own; and the shell may know the task's by another path that leads to it.
      const isOwn = (dir: string) => samePath(dir, folder) || liesIn(dir, folder) || samePath(dir, view.snapshot?.dir);
      const ends = [
        bridge.onState((snapshot) => {
          if (!isOwn(snapshot.dir)) return;
          const isOver = view.snapshot?.status === "building" && snapshot.status !== "building";
          take(snapshot);
          // A build may have made of the project what it was not before.
          if (isOver) this.lookAgain();
        }),
        bridge.onLog(({ dir, lines }) => {
          if (samePath(dir, view.snapshot?.dir)) set({ logs: [...view.logs, ...lines].slice(-MAX_LOG_LINES) });
        }),
        bridge.onToolchains((progress) => set({ toolchains: progress.active ? progress : null })),
      ];
      // An installation that goes on says so again.
      set({ toolchains: null, error: null });
      readStatus().catch((error) => console.warn("The folder's build can't be read:", error));
      return () => {
        for (const end of ends) end();
      };
    },

    /** Looks what the folder can be built into: the agent may have made the project only now. */
    lookAgain: () => void readTargets().catch((error) => console.warn("What the folder can be built into can't be read:", error)),

    start(dir: string, kind: BuildKind = "android") {
      set({ error: null });
      return asking("The build could not start.", async () => {
        const answer = await bridge.start(dir, kind, {});
        if (answer.ok) take(answer.snapshot);
        return answer;
      });
    },
    stop: () => asking("The build could not be stopped.", () => bridge.stop(view.snapshot?.dir ?? folder)),
  };
}
export type FolderBuild = ReturnType<typeof createFolderBuild>;

/** Whoever comes back to a task finds its earlier builds, with their files. */
const kept = new Map<string, FolderBuild>();
const MAX_KEPT = 8;

function keptBuild(folder: string): FolderBuild | null {
  const bridge = getDesktopBridge()?.build;
  const build = kept.get(folder) ?? (bridge && createFolderBuild(folder, bridge));
  if (!build) return null;
  kept.delete(folder);
  kept.set(folder, build);
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
  return build;
}

/** Null outside the desktop application, and as long as the task has no folder. */
export function useFolderBuild(folder: string | null): FolderBuild | null {
  const build = useMemo(() => (folder ? keptBuild(folder) : null), [folder]);
  useEffect(() => build?.follow(), [build]);
  return build;
}

const never = () => () => {};
/** One part of what is known of a build; whoever shows it is drawn anew when that part changes. */
export function useBuildView<Part>(build: FolderBuild | null, part: (view: FolderBuildView) => Part): Part | null {
  return useSyncExternalStore(build?.subscribe ?? never, () => (build ? part(build.get()) : null));
}

/** The build of the folder that the transcript is about. */
export const BuildContext = createContext<FolderBuild | null>(null);
export const useBuildHere = () => useContext(BuildContext);
