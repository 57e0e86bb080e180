/*
 * Builds what a window displays from its own state and from values that the collaborators supply
 * at that moment. The function that `createSnapshots` returns looks up the folder, the task and
 * the runner, derives the phase from them and adds values that don't depend on the window. Nothing
 * is kept between calls, so a snapshot is as current as its sources, and the project of an
 * existing folder is detected again for each one.
 */
import { existsSync } from "node:fs";
import type { DetectedProject, RunnerSnapshot } from "../bridge/runner-records.ts";
import type { WorkspaceProject, WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { folderName } from "../common/folders.ts";
import type { WorkspaceGit } from "./git.ts";
import { computePhase } from "./phase.ts";
import type { Resume } from "./resume.ts";
import type { Tasks } from "./tasks.ts";
import type { WindowState } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

/** Reads the project information that a snapshot contains. */
export type ProjectReader = {
  detectProject: (dir: string) => DetectedProject;
  commandsToRun: (project: DetectedProject) => string[];
  /** Returns a fingerprint of the commands and scripts that a run executes, or null if there are none. */
  runFingerprint: (dir: string) => string | null;
  isRunAllowed: (dir: string, allowed: string | undefined, project?: DetectedProject) => boolean;
};

type Collaborators = {
  store: WorkspaceStore;
  tasks: Pick<Tasks, "view">;
  projects: ProjectReader;
  runnerSnapshot: (dir: string) => RunnerSnapshot | null;
  changesRevision: () => number;
  network: () => WorkspaceSnapshot["network"];
  engineResponds: () => boolean;
  resume: Pick<Resume, "offerFor">;
  git: Pick<WorkspaceGit, "view">;
};

/** Creates a window's snapshot. It contains only the window's own folder and task, nothing of other windows. */
export function createSnapshots(collaborators: Collaborators) {
  const { store, tasks, projects } = collaborators;

  // Joins what detection finds with the permission stored for this folder. Detection may omit
  // `mobile` and `git`, which then count as false. Its result is passed on, so that the commands
  // and the permission refer to the same project.
  function projectIn(dir: string): WorkspaceProject {
    const project = projects.detectProject(dir);
    const { kind, frameworkLabel, packageManager, mobile = false, previewable, reason, git = false } = project;
    return {
      kind,
      frameworkLabel,
      packageManager,
      mobile,
      previewable,
      reason,
      git,
      runs: projects.commandsToRun(project),
      runAllowed: projects.isRunAllowed(dir, store.project(dir).runAllowed, project),
    };
  }

  return ({ folder: dir, session: sessionId, previewOpen, device }: WindowState): WorkspaceSnapshot => {
    // A folder that was deleted stays in the snapshot with `exists` false but has no project,
    // since detection runs only on a folder that is there. Its runner and its Git view are still
    // looked up.
    const exists = dir !== null && existsSync(dir);
    const session = sessionId === null ? null : tasks.view(sessionId);
    const runner = dir === null ? null : collaborators.runnerSnapshot(dir);
    return {
      folder: dir === null ? null : { dir, name: folderName(dir), exists },
      project: exists ? projectIn(dir) : null,
      session,
      phase: computePhase({ busy: session !== null && session.status !== "idle", todos: session?.todos, runner }),
      runner,
      ...collaborators.git.view(dir),
      changesRevision: collaborators.changesRevision(),
      network: collaborators.network(),
      engineResponds: collaborators.engineResponds(),
      resume: collaborators.resume.offerFor({ session: sessionId, folder: dir }),
      recent: store.recentFolders(),
      previewOpen,
      device,
    };
  };
}
