/**
 * Local work on this computer: tracks each window's folder and task through the engine's events, and runs the folder's project. This file
 * only connects the modules beside it.
 */
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type { BaseWindow } from "electron";
import type { LocalStart } from "../bridge/records.ts";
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
import { commandsToRun, detectProject, isRunAllowed, projectRun, runFingerprint } from "./project/detect.ts";
import { createRunners } from "./project/runners.ts";
import { createServerPidFile } from "./project/server-pid-file.ts";
import { killLeftovers } from "./project/stale-servers.ts";
import { createResume } from "./resume.ts";
import { createSitePublisher } from "./site-publish.ts";
import { type ChangeWatch, createTasks } from "./tasks.ts";
import { createPreviewTools, needsNoStart, PREVIEW_TOOLS } from "./tools/agent-tools.ts";
import { trackEarlierFindings } from "./tools/earlier-findings.ts";
import { createToolFolder } from "./tools/tool-folder.ts";
import { createTurnEnd } from "./turn-end.ts";
import { createSnapshots } from "./window-snapshot.ts";
import { createWorkspaceWindows, type WorkspaceWindows } from "./windows.ts";
import { WorkspaceStore } from "./workspace-state.ts";

/**
 * Delay in ms of the first network check. The first request loads the network modules, which is slow, so it waits until the first window is
 * open.
 */
const FIRST_NETWORK_CHECK = 2_000;
const NETWORK_CHECK = 10_000;
const FOLDER_CHECK = 15_000;

type Options<Keeper> = {
  engine: EngineClient;
  feed: EngineFeed;
  lendTools: Engine["lendTools"];
  /** Folder for the application's own data. */
  dataFolder: string;
  /** Version of the application, which its tool servers report. */
  version: string;
  /** Folder for projects if the person has chosen none. */
  defaultFolder: string;
  /** URL that the network check requests. */
  probeUrl: string;
  systemOnline: () => boolean;
  sendToStudio: Parameters<typeof createWorkspaceWindows>[0]["sendToStudio"];
  dialogs: Dialogs;
  showFolder: (dir: string) => Promise<unknown>;
  restartEngine: (window: BaseWindow) => Promise<LocalStart>;
  openExternal: (url: string) => Promise<boolean>;
  createRunner: Parameters<typeof createRunners>[0]["createRunner"];
  changes: Keeper;
  /** Called when the state of a window's repository has changed. */
  onRepo: (state: RepositoryState) => void;
  drafts: Parameters<typeof createFolders>[0]["drafts"];
};

type ChangeKeeper = ChangeWatch &
  ToolWatch &
  Pick<ChangeTracker, "byPerson" | "hasWorkedIn"> & {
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
  const shown = new EventEmitter<{ turn: [turn: { task: string; folder: string }]; page: [url: string] }>();
  const lastEditAt = new Map<string, number>();
  /** Runs that the person has allowed the agent once, by folder key. The value is the fingerprint of the commands at that time. */
  const agreedRuns = new Map<string, string | null>();
  const projects = { detectProject, commandsToRun, runFingerprint, isRunAllowed };
  const startFolder = () => (store.currentFolder && existsSync(store.currentFolder) ? store.currentFolder : defaultFolder);

  const network = createNetworkWatch({
    probeUrl: options.probeUrl,
    systemOnline: options.systemOnline,
    async onReached(again) {
      if (again) runners.restartFailed(windows.folders());
      void git.networkReached(again).catch((error) => console.warn("[velmo] could not retry pushes:", (error as Error).message));
      await resume.automatically((id) => ({ status: tasks.statusOf(id), stopped: turns.isStopped(id) }));
    },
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
    refreshGit: (dir) => git.look(dir),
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
    engineResponds: feed.isResponding,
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
  const runners = createRunners({
    store,
    windows,
    liveServers,
    createRunner: options.createRunner,
    onPageWorks: (url) => emitSafely(shown, "page", url),
  });
  const { turnEnd, undone } = createTurnEnd({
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
  const folders = createFolders({
    store,
    windows,
    tasks,
    turns,
    engine,
    defaultFolder,
    changes,
    drafts,
    dialogs,
    resetRun: runners.reset,
  });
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
    sites: createSitePublisher({ detectProject, runnerFor: runners.runnerFor }),
    showFolder: options.showFolder,
    openExternal: options.openExternal,
    restartEngine: options.restartEngine,
  });

  feed.on("responding", () => windows.broadcast());
  const resolveToolDir = createToolFolder({ store, turns, defaultFolder, startFolder });
  const callPreviewTool = createPreviewTools({
    resolveToolDir,
    detectProject,
    lastEditAt,
    online: network.online,
    runnerFor: runners.runnerFor,
    taskFolders: () => turns.folders.known(),
    earlierFindings: trackEarlierFindings({ turns, changes, runnerOf: runners.runnerOf, detectProject }),
    mayRun(dir) {
      const agreed = agreedRuns.get(folderKey(dir));
      agreedRuns.delete(folderKey(dir));
      return () => mayRunUnasked(dir) || isRunAllowed(dir, agreed);
    },
  });
  options.lendTools({
    key: "velmo_preview",
    label: "preview tools",
    spec: {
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
      // Changes made outside Velmo emit no event, so the folders on screen are polled.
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
    /** Calls the listener after each turn that ended normally, once the project was run and checked. */
    onTurnShown: (listener: (turn: { task: string; folder: string }) => void) => void shown.on("turn", listener),
    /** Calls the listener with the URL of a project's page each time that the page has passed its check. */
    onPageWorks: (listener: (url: string) => void) => void shown.on("page", listener),
    beforeMessage: (dir: string) => changes.ready(dir),
    /** Shows the folder's app as it is after an undo. */
    undone: (dir: string) => void undone(dir).catch((error) => console.warn("[velmo] the app after an undo:", error.message)),
    /** Returns whether the agent may start a run without a prompt. Also true if the run would only check the page of a running server. */
    previewRunAutoAllowed(dir: string, anew: boolean): boolean {
      const runner = runners.runnerOf(realFolder(resolve(dir)));
      return mayRunUnasked(dir) || (!anew && runner !== undefined && needsNoStart(runner, detectProject(runner.dir)));
    },
    projectRun,
    /** Allows the agent to run a folder's project once, unless its commands have changed since. */
    agreeToRun({ folder, fingerprint }: { folder: string; fingerprint: string | null }) {
      agreedRuns.set(folderKey(realFolder(resolve(folder))), fingerprint);
    },
    attach: windows.attach,
    broadcast: windows.broadcast,
    folderFor: (window: BaseWindow | null) => windows.stateOf(window)?.folder ?? null,
    storageAt: runners.storageAt,
    isProjectUrl: runners.isProjectUrl,
    isProjectPort: runners.isProjectPort,
    openFolder: folders.openFolder,
    pickFolder: folders.pickFolder,
    newProject: folders.newProject,
    newTaskFolder: folders.newTaskFolder,
    confirmTaskFolder: folders.confirmTaskFolder,
    seedApprovedFolders: (origin: string | null, authorization: string | null) =>
      seedApprovedFolders(store, origin, authorization),
    /** Returns the snapshot of an attached window. Throws for other windows. */
    get(window: BaseWindow): WorkspaceSnapshot {
      return { ...snapshotOf(stateOf(window)), platform: process.platform };
    },
    /** Runs an action that a studio page requests. */
    act: async (window: BaseWindow, action: { type?: unknown }): Promise<unknown> =>
      dispatch(actions, { window, state: stateOf(window) }, action),
    /** Stops all runs, and waits for change tracking and Git. Never rejects. */
    async shutdown() {
      timers.forEach(clearInterval);
      // Tasks that were interrupted by the engine's exit still get a final snapshot of their changes.
      await Promise.all([runners.stopAll(), changes.settled(), git.settled()]);
    },
  };

  /** Returns whether the project may run without a prompt: the person has permanently allowed exactly these commands, or there are none. */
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
