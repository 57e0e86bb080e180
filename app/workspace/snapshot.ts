/*
 * Builds the record that a window displays, afresh on each call and without keeping any state of
 * its own. The window's folder leads to the project and the runner, its session id to the task,
 * and computePhase then joins task and runner into one phase. Network, pending and recent folders
 * are asked for without the window's state. A window with neither folder nor session still gets a
 * full record, with null in those places.
 */
import { existsSync } from "node:fs";
import type { DetectedProject, RunnerSnapshot } from "../bridge/runner-records.ts";
import type { ResumeOffer, WorkspaceProject, WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { folderKey, folderName } from "../common/folders.ts";
import { computePhase } from "./phase.ts";
import type { Tasks } from "./tasks.ts";
import type { WindowState } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

/** What the workspace reads of a folder to show it. */
export type ProjectReader = {
  detectProject: (dir: string) => DetectedProject;
  commandsToRun: (project: DetectedProject) => string[];
  scriptsToRun: (dir: string, project: DetectedProject) => string[][];
  /** Sums up what running the folder's project executes; null when that is nothing. */
  runFingerprint: (dir: string) => string | null;
};

type Collaborators = {
  store: WorkspaceStore;
  tasks: Pick<Tasks, "view">;
  projects: ProjectReader;
  runnerSnapshot: (dir: string) => RunnerSnapshot | null;
  changesRevision: () => number;
  network: () => WorkspaceSnapshot["network"];
  resume: () => ResumeOffer | null;
};

/** Makes what a window shows, from its own folder and task alone: nothing of another window's work is in it. */
export function createSnapshots(collaborators: Collaborators) {
  const { store, tasks, projects } = collaborators;

  function projectIn(dir: string): WorkspaceProject {
    const project = projects.detectProject(dir);
    const fingerprint = projects.runFingerprint(dir);
    const { kind, frameworkLabel, packageManager, mobile = false, previewable, reason, git = false } = project;
    // Permission holds for one fingerprint: if "a" was stored and the project now sums up to "b",
    // this is false until "b" is stored. The null check keeps a project with nothing to run from
    // matching a stored null.
    const runAllowed = fingerprint !== null && fingerprint === store.project(dir).runAllowed;
    return {
      kind,
      frameworkLabel,
      packageManager,
      mobile,
      previewable,
      reason,
      git,
      runs: projects.commandsToRun(project),
      starts: projects.scriptsToRun(dir, project),
      runAllowed,
    };
  }

  function offerFor(dir: string | null) {
    const offer = collaborators.resume();
    // A missing folder on either side matches, so a window without a folder sees the offer too;
    // two folders are compared by key, not by their spelling.
    return offer && (!dir || !offer.dir || folderKey(offer.dir) === folderKey(dir)) ? offer : null;
  }

  return ({ folder: dir, session: sessionId, previewOpen, device }: WindowState): WorkspaceSnapshot => {
    // A folder that has since been deleted stays in the record with exists false, but its project
    // is null because detection is skipped.
    const exists = dir !== null && existsSync(dir);
    // Without a session the phase is computed as not busy; with one, every status except "idle"
    // counts as busy.
    const session = sessionId === null ? null : tasks.view(sessionId);
    const runner = dir === null ? null : collaborators.runnerSnapshot(dir);
    return {
      folder: dir === null ? null : { dir, name: folderName(dir), exists },
      project: exists ? projectIn(dir) : null,
      session,
      phase: computePhase({ busy: session !== null && session.status !== "idle", todos: session?.todos, runner }),
      runner,
      // Git has no service here yet.
      git: null,
      gitBusy: null,
      lastGitOp: null,
      changesRevision: collaborators.changesRevision(),
      pending: store.pending,
      network: collaborators.network(),
      resume: offerFor(dir),
      recent: store.recentFolders(),
      previewOpen,
      device,
    };
  };
}
