/** One runner for each project folder, made on first use; what it reports goes to the windows that work in its folder. */

import { folderKey } from "../../common/folders.ts";
import type { WorkspaceWindows } from "../windows.ts";
import type { WorkspaceStore } from "../workspace-state.ts";
import { isRunAllowed, runFingerprint } from "./detect.ts";
import { noteInstalled } from "./packages.ts";
import type { ProjectRunner, RunnerOptions } from "./runner.ts";
import type { ServerPidFile } from "./server-pid-file.ts";

const RELOAD_DELAY = 400;

type Collaborators = {
  createRunner: (dir: string, options: Pick<RunnerOptions, "home" | "pageAt" | "isKept">) => ProjectRunner;
  store: WorkspaceStore;
  windows: Pick<WorkspaceWindows, "broadcast" | "sendToFolder" | "showPreview">;
  liveServers: Pick<ServerPidFile, "add" | "remove">;
};

export function createRunners({ createRunner, store, windows, liveServers }: Collaborators) {
  const runners = new Map<string, ProjectRunner>();
  const reloads = new Map<string, NodeJS.Timeout>();
  /** What each folder's last run was to start. */
  const begun = new Map<string, string | null>();
  // The application was cut off while it installed these.
  for (const dir of store.installing()) {
    noteInstalled(dir, false);
    store.updateProject(dir, { installing: undefined });
  }

  /** Reloads the folder's previews once its files have been still for a moment. */
  function reloadStatic(dir: string) {
    const key = folderKey(dir);
    clearTimeout(reloads.get(key));
    const timer = setTimeout(() => {
      reloads.delete(key);
      windows.sendToFolder(dir, "ws:reload", { dir });
    }, RELOAD_DELAY);
    reloads.set(key, timer.unref());
  }

  function runnerFor(dir: string): ProjectRunner {
    const existing = runners.get(folderKey(dir));
    const { home, pageAt } = store.app(dir);
    // Another folder may have taken the name since.
    if (existing) return Object.assign(existing, { home, pageAt });
    const runner = createRunner(dir, {
      home,
      pageAt,
      isKept: (port) => store.isHome(port),
    });
    runner.on("state", ({ status, url, command, error }) => {
      const installing = status === "installing" || undefined;
      if (store.project(dir).installing !== installing) store.updateProject(dir, { installing });
      if (status === "starting") begun.set(folderKey(dir), runFingerprint(dir));
      // People may enter something before the check has ended.
      if (status === "verifying") store.updateProject(dir, { ...runner.home, pageAt: runner.pageAt });
      if (status === "running" || status === "failed") {
        const failure = error && { error: { stage: error.stage, summary: error.summary } };
        const lastRun = { status, url, command, at: Date.now(), ...failure };
        store.updateProject(dir, { lastRun, ...runner.home, ...(runner.pageAt ? { pageAt: runner.pageAt } : {}) });
        windows.showPreview(dir);
      }
      windows.broadcast();
    });
    runner.on("files-changed", () => reloadStatic(dir));
    runner.on("spawned", ({ pid, port }) => liveServers.add({ pid, port, dir: runner.dir }));
    runner.on("exited", (pid) => liveServers.remove(pid));
    runner.on("log", (lines) => windows.sendToFolder(dir, "ws:log", { dir: runner.dir, lines }));
    runners.set(folderKey(dir), runner);
    return runner;
  }

  return {
    runnerFor,
    reloadStatic,
    /** The folder's runner, if anything ran there. */
    runnerOf: (dir: string) => runners.get(folderKey(dir)),
    /** The storage of the project that shows its page at an address. */
    storageAt(address: string): string | null {
      const runner = [...runners.values()].find(({ live, state }) => live && state.url === address);
      return runner ? store.app(runner.dir).storage : null;
    },
    cancelInstalls() {
      for (const runner of runners.values()) runner.cancelInstall();
    },
    /** Starts again what failed for the network, in the given folders; what was changed since then waits for the person. */
    restartFailed(dirs: string[]) {
      for (const dir of dirs) {
        const runner = runners.get(folderKey(dir));
        const mayRun = () => isRunAllowed(dir, begun.get(folderKey(dir)));
        if (runner?.state.status === "failed" && runner.state.error?.retryable && mayRun()) void runner.start({ mayRun });
      }
    },
    async stopAll() {
      for (const timer of reloads.values()) clearTimeout(timer);
      await Promise.allSettled([...runners.values()].map((runner) => runner.stop()));
    },
  };
}

export type Runners = ReturnType<typeof createRunners>;
