/**
 * Runs the app after a task's turn, if files in the task's folder have changed since the last run. The agent may have written the code that
 * this starts, so the person must have allowed it, like any other command.
 */

import { isPageServed } from "../bridge/is-page-served.ts";
import type { DetectedProject } from "../bridge/runner-records.ts";
import { folderKey } from "../common/folders.ts";
import type { TaskFolders } from "../engine/events/task-folders.ts";
import type { ProjectRunner } from "./project/runner.ts";

type Runner = Pick<ProjectRunner, "state" | "start" | "reverify" | "needsRestartForEdits">;

type Collaborators = {
  folders: Pick<TaskFolders, "folderOf">;
  /** Time of the last edit in ms, by folder key. */
  lastEditAt: ReadonlyMap<string, number>;
  getRunner: (dir: string) => Runner | undefined;
  runnerFor: (dir: string) => Runner;
  detectProject: (dir: string) => Pick<DetectedProject, "previewable">;
  /** Whether the project may start without a prompt. */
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
      // A static page is already complete. A reload could interrupt the person, who may be using the page by now.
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
