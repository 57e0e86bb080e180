/**
 * What runs when a task's turn is over: the app, in the task's own folder, when files changed since it last ran. The agent may have
 * written what that starts, so it needs the person's word like any other command.
 */

import { isPageServed } from "../bridge/is-page-served.ts";
import type { DetectedProject } from "../bridge/runner-records.ts";
import { folderKey } from "../common/folders.ts";
import type { TaskFolders } from "../engine/events/task-folders.ts";
import type { ProjectRunner } from "./project/runner.ts";

type Runner = Pick<ProjectRunner, "state" | "start" | "reverify" | "needsRestartForEdits">;

type Collaborators = {
  folders: Pick<TaskFolders, "folderOf">;
  /** Folder key to the time of the last edit there; 0 when nothing needs running. */
  lastEditAt: ReadonlyMap<string, number>;
  getRunner: (dir: string) => Runner | undefined;
  runnerFor: (dir: string) => Runner;
  detectProject: (dir: string) => Pick<DetectedProject, "previewable">;
  /** Whether the folder's project may start unasked. */
  mayRun: (dir: string) => boolean;
  online?: () => boolean;
  reload?: (folder: string) => void;
};

export function createTurnEnd({
  folders,
  lastEditAt,
  getRunner,
  runnerFor,
  detectProject,
  mayRun,
  online = () => true,
  reload = () => {},
}: Collaborators) {
  async function showEdits(folder: string) {
    const runner = runnerFor(folder);
    const { status } = runner.state;
    if (["installing", "starting", "verifying"].includes(status)) return reload(folder);
    if (isPageServed(runner.state) && !runner.needsRestartForEdits()) await runner.reverify();
    else if (!mayRun(folder)) return;
    else {
      const { project } = await runner.start({ offline: !online(), mayRun: () => mayRun(folder) });
      // Plain files were whole at once, and the person may be using their page by now.
      if (project?.kind === "static") return;
    }
    reload(folder);
  }

  return async (sessionId: string, dir: unknown): Promise<{ folder: string | null }> => {
    const folder = folders.folderOf(sessionId, dir);
    if (!folder) return { folder };
    const edited = lastEditAt.get(folderKey(folder)) ?? 0;
    const ranSince = (getRunner(folder)?.state.updatedAt ?? 0) > edited;
    if (edited && !ranSince && detectProject(folder).previewable) await showEdits(folder);
    return { folder };
  };
}
