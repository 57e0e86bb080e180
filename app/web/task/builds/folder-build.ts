/** State of the builds in a task's folder. Builds are started by the agent, by the person, or automatically at the end of a turn. */
import { createContext, useContext, useEffect, useMemo, useSyncExternalStore } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import type { BuildCapabilities, BuildKind, BuildSnapshot, BuildTarget, ToolchainProgress } from "../../../bridge/records.ts";
import { createListeners } from "../../../common/listeners.ts";
import { isInFolder, samePath } from "../../engine/paths.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

const MAX_LOG_LINES = 200;
const MAX_RUNS = 10;

export type BuildBridge = VelmoDesktop["build"];

export type LocalBuildState = {
  snapshot: BuildSnapshot | null;
  /** Builds in the folder or in a project inside it, oldest first: all since the view opened, and the last one before. */
  runs: readonly BuildSnapshot[];
  /** Start times of `runs`. The array stays the same object until a build is added. */
  starts: readonly number[];
  /** Last log lines of the latest build. */
  logs: readonly string[];
  targets: readonly BuildTarget[];
  capabilities: BuildCapabilities;
  /** Progress while build tools are installed, for any folder. */
  toolchains: ToolchainProgress | null;
  /** A start or stop request is in progress. */
  pending: boolean;
  /** Why the last start or stop request failed. */
  error: string | null;
};

/** Listens to build events of the folder from the call of `follow` until the function that `follow` returns is called. */
export function createFolderBuild(folder: string, bridge: BuildBridge) {
  const { subscribe, tell } = createListeners();
  let view: LocalBuildState = {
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
  const set = (patch: Partial<LocalBuildState>) => {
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

  /** Runs a request and stores its error in the view. `what` is the error message if the request gives none. */
  async function runRequest(what: string, request: () => Promise<{ ok: boolean; error?: string }>) {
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
      // The agent may create its project in a subfolder. The shell may also report the folder by another path, such as a symbolic link.
      const isOwn = (dir: string) => samePath(dir, folder) || isInFolder(dir, folder) || samePath(dir, view.snapshot?.dir);
      const ends = [
        bridge.onState((snapshot) => {
          if (!isOwn(snapshot.dir)) return;
          const isOver = view.snapshot?.status === "building" && snapshot.status !== "building";
          take(snapshot);
          // A build may have added a platform to the project, which changes the available build targets.
          if (isOver) this.lookAgain();
        }),
        bridge.onLog(({ dir, lines }) => {
          if (samePath(dir, view.snapshot?.dir)) set({ logs: [...view.logs, ...lines].slice(-MAX_LOG_LINES) });
        }),
        bridge.onToolchains((progress) => set({ toolchains: progress.active ? progress : null })),
      ];
      // A running toolchain installation sends its progress again.
      set({ toolchains: null, error: null });
      readStatus().catch((error) => console.warn("Failed to read the build status:", error));
      return () => {
        for (const end of ends) end();
      };
    },

    /** Reads the available build targets again: the agent may have just created the project. */
    lookAgain: () => void readTargets().catch((error) => console.warn("Failed to read the build targets:", error)),

    start(dir: string, kind: BuildKind = "android") {
      set({ error: null });
      return runRequest("The build could not start.", async () => {
        const answer = await bridge.start(dir, kind, {});
        if (answer.ok) take(answer.snapshot);
        return answer;
      });
    },
    stop: () => runRequest("The build could not be stopped.", () => bridge.stop(view.snapshot?.dir ?? folder)),
  };
}
export type FolderBuild = ReturnType<typeof createFolderBuild>;

/** LRU cache: earlier builds and their files are still shown when the person returns to a task. */
const buildCache = new Map<string, FolderBuild>();
const MAX_KEPT = 8;

function cachedBuild(folder: string): FolderBuild | null {
  const bridge = getDesktopBridge()?.build;
  const build = buildCache.get(folder) ?? (bridge && createFolderBuild(folder, bridge));
  if (!build) return null;
  buildCache.delete(folder);
  buildCache.set(folder, build);
  if (buildCache.size > MAX_KEPT) buildCache.delete(buildCache.keys().next().value!);
  return build;
}

/** Null outside the desktop application, and while the task has no folder. */
export function useLocalBuild(folder: string | null): FolderBuild | null {
  const build = useMemo(() => (folder ? cachedBuild(folder) : null), [folder]);
  useEffect(() => build?.follow(), [build]);
  return build;
}

const never = () => () => {};
/** Selects a part of the build state. The component renders again only when this part changes. */
export function useBuildView<Part>(build: FolderBuild | null, part: (view: LocalBuildState) => Part): Part | null {
  return useSyncExternalStore(build?.subscribe ?? never, () => (build ? part(build.get()) : null));
}

/** Build state of the folder that the transcript belongs to. */
export const BuildContext = createContext<FolderBuild | null>(null);
export const useBuildHere = () => useContext(BuildContext);
