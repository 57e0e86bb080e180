/** Creates one runner for each project folder, on first use, and forwards its events to the windows that work in the folder. */

import { existsSync } from "node:fs";
import { folderKey } from "../../common/folders.ts";
import type { WorkspaceWindows } from "../windows.ts";
import type { WorkspaceStore } from "../workspace-state.ts";
import { isRunAllowed, runFingerprint } from "./detect.ts";
import { recordInstall } from "./packages.ts";
import type { ProjectRunner, RunnerOptions } from "./runner.ts";
import type { ServerPidFile } from "./server-pid-file.ts";

const RELOAD_DELAY = 400;

type Collaborators = {
  createRunner: (dir: string, options: Pick<RunnerOptions, "home" | "pageAt" | "isKept">) => ProjectRunner;
  store: WorkspaceStore;
  windows: Pick<WorkspaceWindows, "broadcast" | "sendToFolder" | "showPreview">;
  liveServers: Pick<ServerPidFile, "add" | "remove">;
  /** Called with the URL of a page each time that it has passed its check. */
  onPageWorks: (url: string) => void;
};

export function createRunners({ createRunner, store, windows, liveServers, onPageWorks }: Collaborators) {
  const runners = new Map<string, ProjectRunner>();
  const reloads = new Map<string, NodeJS.Timeout>();
  /** Fingerprint of the commands that each folder's last run started. */
  const begun = new Map<string, string | null>();
  // The application was interrupted during these installs.
  for (const dir of store.installing()) {
    recordInstall(dir, false);
    store.updateProject(dir, { installing: undefined });
  }

  /** Debounce: reloads the folder's previews once its files haven't changed for `RELOAD_DELAY`. */
  function reloadStatic(dir: string) {
    const key = folderKey(dir);
    clearTimeout(reloads.get(key));
    const timer = setTimeout(() => {
      reloads.delete(key);
      windows.sendToFolder(dir, "ws:reload", { dir });
    }, RELOAD_DELAY);
    reloads.set(key, timer.unref());
  }

  /** Stops runs of folders that were renamed or deleted. A renamed folder keeps its port, which the old run would block. */
  function stopMoved(dir: string, port: number | undefined) {
    for (const [key, runner] of runners) {
      if (key === folderKey(dir) || !runner.live) continue;
      if (!existsSync(runner.dir) || (port && runner.state.port === port)) void runner.stop();
    }
  }

  function runnerFor(dir: string): ProjectRunner {
    const existing = runners.get(folderKey(dir));
    const { home, pageAt } = store.app(dir);
    stopMoved(dir, home?.port);
    // Another folder may have this path by now.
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
      // Store the address before the check ends, because the person may already enter data in the page.
      if (status === "verifying") store.updateProject(dir, { ...runner.home, pageAt: runner.pageAt });
      if (status === "running" || status === "failed") {
        const failure = error && { error: { stage: error.stage, summary: error.summary } };
        const lastRun = { status, url, command, at: Date.now(), ...failure };
        store.updateProject(dir, { lastRun, ...runner.home, ...(runner.pageAt ? { pageAt: runner.pageAt } : {}) });
        windows.showPreview(dir);
      }
      if (status === "running" && url) onPageWorks(url);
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
    /** Returns the folder's runner, or undefined if nothing has run there. */
    runnerOf: (dir: string) => runners.get(folderKey(dir)),
    /** Returns the browser partition of the project whose page has this URL. */
    storageAt(address: string): string | null {
      const runner = [...runners.values()].find(({ live, state }) => live && state.url === address);
      return runner ? store.app(runner.dir).storage : null;
    },
    /** Whether a URL on this computer belongs to a running project. */
    isProjectUrl: (address: string): boolean =>
      [...runners.values()].some(({ live, state }) => live && state.url && new URL(state.url).port === new URL(address).port),
    /** Whether a running project listens on a port of this computer. `storage`: considers only the project with this browser partition. */
    async isProjectPort(port: number, storage?: string | null): Promise<boolean> {
      const asked = [...runners.values()].filter(
        ({ live, dir }) => live && (storage === undefined || store.app(dir).storage === storage),
      );
      return (await Promise.all(asked.map((runner) => runner.listensOn(port)))).includes(true);
    },
    /** Restarts runs that failed because of the network. If a project's commands have changed since, it waits for the person. */
    restartFailed(dirs: string[]) {
      for (const dir of dirs) {
        const runner = runners.get(folderKey(dir));
        const mayRun = () => isRunAllowed(dir, begun.get(folderKey(dir)));
        if (runner?.state.status === "failed" && runner.state.error?.retryable && mayRun()) void runner.start({ mayRun });
      }
    },
    /** Stops the folder's run. The next one reads the stored address again. */
    async reset(dir: string) {
      await runners.get(folderKey(dir))?.stop();
      runners.delete(folderKey(dir));
    },
    async stopAll() {
      for (const timer of reloads.values()) clearTimeout(timer);
      await Promise.allSettled([...runners.values()].map((runner) => runner.stop()));
    },
  };
}

export type Runners = ReturnType<typeof createRunners>;
