/**
 * Local work on this computer: each window's folder and task, followed through the engine's events, and the project that
 * runs there. This file only puts the pieces together; each is a file of its own beside it.
 */
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type { BaseWindow } from "electron";
import type { WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { emitSafely } from "../common/emit-safely.ts";
import { realFolder } from "../common/file-stats.ts";
import { folderKey } from "../common/folders.ts";
import type { RepositoryState } from "../engine/activity/normalizer.ts";
import type { EngineClient } from "../engine/client.ts";
import type { Engine } from "../engine/engine.ts";
import type { EngineFeed } from "../engine/events/feed.ts";
import { createActions, dispatch } from "./actions.ts";
import { seedApprovedFolders } from "./approval-seed.ts";
import type { ChangeTracker } from "./changes/change-tracker.ts";
import { type ToolWatch, trackToolCalls } from "./changes/track-tool-calls.ts";
import { createChats } from "./chats.ts";
import { createFolders, type Dialogs } from "./folders.ts";
import { createGit } from "./git.ts";
import { createNetworkWatch } from "./network-watch.ts";
import { commandsToRun, detectProject, isRunAllowed, runFingerprint, scriptsToRun } from "./project/detect.ts";
import { createRunners } from "./project/runners.ts";
import { createServerPidFile } from "./project/server-pid-file.ts";
import { killLeftovers } from "./project/stale-servers.ts";
import { createResume } from "./resume.ts";
import { createSitePublisher } from "./site-publish.ts";
import { type ChangeWatch, createTasks } from "./tasks.ts";
import { createPreviewTools, needsNoStart, PREVIEW_TOOLS } from "./tools/agent-tools.ts";
import { createToolFolder } from "./tools/tool-folder.ts";
import { createTurnEnd } from "./turn-end.ts";
import { createSnapshots } from "./window-snapshot.ts";
import { createWorkspaceWindows, type WorkspaceWindows } from "./windows.ts";
import { WorkspaceStore } from "./workspace-state.ts";

/** Once the first window stands: what requests to the internet need is loaded with the first of them, which takes a while. */
const FIRST_NETWORK_CHECK = 2_000;
const NETWORK_CHECK = 10_000;
const FOLDER_CHECK = 15_000;
const PREVIEW_CALL_TIMEOUT = 600_000;

type Options<Keeper> = {
  engine: EngineClient;
  feed: EngineFeed;
  lendTools: Engine["lendTools"];
  /** Where the application keeps its own files. */
  dataFolder: string;
  /** The application's version, which its tool servers report. */
  version: string;
  /** Where projects go when the person has chosen no folder. */
  defaultFolder: string;
  /** What "online" is measured against. */
  probeUrl: string;
  systemOnline: () => boolean;
  sendToStudio: Parameters<typeof createWorkspaceWindows>[0]["sendToStudio"];
  dialogs: Dialogs;
  showFolder: (dir: string) => Promise<unknown>;
  openExternal: (url: string) => Promise<boolean>;
  createRunner: Parameters<typeof createRunners>[0]["createRunner"];
  changes: Keeper;
  /** Hears how the repositories stand in which windows work. */
  onRepo: (state: RepositoryState) => void;
  drafts: Parameters<typeof createFolders>[0]["drafts"];
};

type ChangeKeeper = ChangeWatch &
  ToolWatch &
  Pick<ChangeTracker, "byPerson"> & {
    readonly revision: number;
    ready: (dir: string) => Promise<unknown>;
    moveTask: (task: string, from: string, to: string) => Promise<unknown>;
    settled: () => Promise<unknown>;
  };

export function createCodeWorkspace<Keeper extends ChangeKeeper>(options: Options<Keeper>) {
  const { dataFolder, defaultFolder, changes, engine, feed } = options;
  const { turns } = feed;
  const store = new WorkspaceStore(join(dataFolder, "workspace.json"));
  const liveServers = createServerPidFile(join(dataFolder, "dev-servers.json"));
  const resume = createResume({ engine });
  const shown = new EventEmitter<{ turn: [turn: { task: string; folder: string }] }>();
  const lastEditAt = new Map<string, number>();
  /** What the person let the agent run once, by folder: the commands as they were then. */
  const agreedRuns = new Map<string, string | null>();
  const projects = { detectProject, commandsToRun, scriptsToRun, runFingerprint, isRunAllowed };
  const startFolder = () => (store.currentFolder && existsSync(store.currentFolder) ? store.currentFolder : defaultFolder);

  const network = createNetworkWatch({
    probeUrl: options.probeUrl,
    systemOnline: options.systemOnline,
    async onReached(again) {
      if (again) runners.restartFailed(windows.folders());
      void git.networkReached(again).catch((error) => console.warn("[velmo] waiting pushes:", (error as Error).message));
      await resume.automatically((id) => ({ status: tasks.statusOf(id), stopped: turns.isStopped(id) }));
    },
    onOffline: () => runners.cancelInstalls(),
    onChange: () => windows.broadcast(),
  });

  const tasks = createTasks({
    engine,
    feed,
    network,
    resume,
    changes,
    lastEditAt,
    isAllowedDirectory: (dir) => folders.isAllowedDirectory(dir),
    runnerOf: (dir) => runners.runnerOf(dir),
    reloadStatic: (dir) => runners.reloadStatic(dir),
    async turnEnd(task, dir) {
      const { folder } = await turnEnd(task, dir);
      if (folder) git.look(folder);
      if (folder) emitSafely(shown, "turn", { task, folder });
    },
    broadcast: () => windows.broadcast(),
  });

  trackToolCalls({ feed, changes });

  const snapshotOf = createSnapshots({
    store,
    tasks,
    projects,
    network: network.state,
    resume,
    git: { view: (dir) => git.view(dir) },
    runnerSnapshot: (dir) => runners.runnerOf(dir)?.snapshot() ?? null,
    changesRevision: () => changes.revision,
  });
  const windows: WorkspaceWindows = createWorkspaceWindows({
    store,
    folders: turns.folders,
    snapshotOf,
    sendToStudio: options.sendToStudio,
    onFolder: (dir) => git.look(dir),
  });
  const git = createGit({
    store,
    windows,
    turns,
    ask: options.dialogs.ask,
    openExternal: options.openExternal,
    changes,
    onRepo: options.onRepo,
  });
  const runners = createRunners({ store, windows, liveServers, createRunner: options.createRunner });
  const turnEnd = createTurnEnd({
    folders: turns.folders,
    lastEditAt,
    detectProject,
    mayRun: mayRunUnasked,
    online: network.online,
    getRunner: runners.runnerOf,
    runnerFor: runners.runnerFor,
    reload: (dir) => windows.sendToFolder(dir, "ws:reload", { dir }),
  });
  const { dialogs, drafts } = options;
  const folders = createFolders({ store, windows, tasks, turns, engine, defaultFolder, changes, drafts, dialogs });
  const { isAllowedDirectory } = folders;

  const chats = createChats({ store, engine, tasks, windows, isAllowedDirectory });
  const actions = createActions({
    store,
    windows,
    tasks,
    turns,
    folders,
    chats,
    runners,
    projects,
    network,
    resume,
    git,
    sites: createSitePublisher({ detectProject, runnerFor: runners.runnerFor, online: network.online }),
    showFolder: options.showFolder,
    openExternal: options.openExternal,
  });

  // A question to run the project shows its commands as they are by then.
  feed.on("event", ({ type }) => void (type === "permission.asked" && windows.broadcast()));

  const resolveToolDir = createToolFolder({ store, turns, defaultFolder, startFolder });
  const callPreviewTool = createPreviewTools({
    resolveToolDir,
    detectProject,
    lastEditAt,
    online: network.online,
    runnerFor: runners.runnerFor,
    taskFolders: () => turns.folders.known(),
    mayRun(dir) {
      const agreed = agreedRuns.get(folderKey(dir));
      agreedRuns.delete(folderKey(dir));
      return () => mayRunUnasked(dir) || isRunAllowed(dir, agreed);
    },
  });
  options.lendTools({
    key: "velmo_preview",
    label: "preview tools",
    timeout: PREVIEW_CALL_TIMEOUT,
    spec: {
      name: "velmo-preview",
      title: "Velmo live preview",
      version: options.version,
      tools: PREVIEW_TOOLS,
      call: callPreviewTool,
    },
  });

  const timers = [
    setTimeout(() => void network.check(), FIRST_NETWORK_CHECK),
    setInterval(() => void network.check(), NETWORK_CHECK),
    setInterval(() => {
      // What the person changes by hand says nothing to anybody: the folders on screen are read again.
      if (windows.taskFolders().length) windows.broadcast();
      git.lookAround();
    }, FOLDER_CHECK),
  ];
  void liveServers.stopLeftovers(killLeftovers);

  return {
    store,
    changes,
    startFolder,
    isAllowedDirectory,
    resolveToolDir,
    /** Calls back after each turn that ended by itself, once the project was run and checked. */
    onTurnShown: (listener: (turn: { task: string; folder: string }) => void) => void shown.on("turn", listener),
    beforeMessage: (dir: string) => changes.ready(dir),
    /** Whether the agent may call for a run unasked: also where that only checks the page of what runs already. */
    previewRunAutoAllowed(dir: string, anew: boolean): boolean {
      const runner = runners.runnerOf(realFolder(resolve(dir)));
      return mayRunUnasked(dir) || (!anew && runner !== undefined && needsNoStart(runner, detectProject(runner.dir)));
    },
    /** The person lets the agent run a folder's project this once. */
    agreeToRun(dir: string) {
      const folder = realFolder(resolve(dir));
      agreedRuns.set(folderKey(folder), runFingerprint(folder));
    },
    attach: windows.attach,
    broadcast: windows.broadcast,
    folderFor: (window: BaseWindow | null) => windows.stateOf(window)?.folder ?? null,
    storageAt: runners.storageAt,
    openFolder: folders.openFolder,
    pickFolder: folders.pickFolder,
    newProject: folders.newProject,
    newTaskFolder: folders.newTaskFolder,
    confirmTaskFolder: folders.confirmTaskFolder,
    seedApprovedFolders: (origin: string | null, authorization: string | null) =>
      seedApprovedFolders(store, origin, authorization),
    /** What an attached window shows; fails for any other. */
    get(window: BaseWindow): WorkspaceSnapshot {
      return { ...snapshotOf(stateOf(window)), platform: process.platform };
    },
    /** Does what a window's studio asks for and gives the answer. */
    act: async (window: BaseWindow, action: { type?: unknown }): Promise<unknown> =>
      dispatch(actions, { window, state: stateOf(window) }, action),
    /** Stops everything that works here. Never fails. */
    async shutdown() {
      timers.forEach(clearInterval);
      // The tasks that the engine's end cut off still get their last look.
      await Promise.all([runners.stopAll(), changes.settled(), git.settled()]);
    },
  };

  /** Whether a folder's project may run unasked: the person allowed these very commands for good, or there are none. */
  function mayRunUnasked(dir: string): boolean {
    if (!existsSync(dir)) return false;
    const project = detectProject(dir);
    return runFingerprint(dir, project) === null || isRunAllowed(dir, store.project(dir).runAllowed, project);
  }

  function stateOf(window: BaseWindow) {
    const state = windows.stateOf(window);
    if (!state) throw new Error("Not allowed.");
    return state;
  }
}
