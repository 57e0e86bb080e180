/**
 * Runs the app after a task's turn or an undo, if files in the task's folder have changed since the last run. The agent may have written the
 * code that this starts, so the person must have allowed it, like any other command.
 */

import { isPageServed } from "../bridge/is-page-served.ts";
import type { DetectedProject } from "../bridge/runner-records.ts";
import { folderKey } from "../common/folders.ts";
import { withTimeout } from "../common/with-timeout.ts";
import type { TaskFolders } from "../engine/events/task-folders.ts";
import type { ProjectRunner } from "./project/runner.ts";

type Runner = Pick<
  ProjectRunner,
  "state" | "set" | "start" | "stop" | "reverify" | "noteEdit" | "needsRestartForEdits" | "isOutdated"
>;

/** Maximum time in ms that a turn's end waits for the app. A start that takes longer continues. */
const START_WAIT_MS = 120_000;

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
    // "idle" and not "stopped": the person stopped nothing, so a page may be shown again without a click.
    if (runner.isOutdated() && (await runner.stop()).status === "stopped") runner.set({ status: "idle", phase: undefined });
    const { status, stale } = runner.state;
    const isStarting = ["installing", "starting", "verifying"].includes(status);
    if (isStarting && !(stale && mayRun(folder))) return reload(folder);
    // The server is starting with the code from before the edit, which may be why its page doesn't answer.
    if (isStarting) await runner.stop();
    if (isPageServed(runner.state) && !runner.needsRestartForEdits()) await runner.reverify();
    else if (!detectProject(folder).previewable || !mayRun(folder)) return;
    else {
      // The Preview loads the new run's page by itself. A reload could interrupt the person, who may be using the page by now.
      await withTimeout(runner.start({ offline: !online(), mayRun: () => mayRun(folder) }), START_WAIT_MS);
      return;
    }
    reload(folder);
  }

  return {
    async turnEnd(sessionId: string, dir: unknown): Promise<{ folder: string | null }> {
      const folder = folders.folderOf(sessionId, dir);
      if (!folder) return { folder };
      const edited = lastEditAt.get(folderKey(folder)) ?? 0;
      const runner = getRunner(folder);
      const ranSince = (runner?.state.updatedAt ?? 0) > edited;
      // Commands change files, too, but the engine reports no edit for them.
      if (runner?.isOutdated() || (edited && !ranSince && detectProject(folder).previewable)) await showEdits(folder);
      return { folder };
    },
    /** Call after an undo, or after it was reverted. Does nothing if the app never ran or the person stopped it. */
    async undone(folder: string) {
      const runner = getRunner(folder);
      if (!runner || runner.state.status === "stopped") return;
      runner.noteEdit();
      await showEdits(folder);
    },
  };
}
