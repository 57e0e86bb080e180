/** Remembers what a page check found before a task's first edit, so that the agent doesn't change pages that nobody asked about. */

import type { DetectedProject, QualityFinding } from "../../bridge/runner-records.ts";
import { foldersOverlap, sameFolder } from "../../common/folders.ts";
import type { Turns } from "../../engine/events/turns.ts";
import type { ChangeTracker } from "../changes/change-tracker.ts";
import type { ProjectRunner } from "../project/runner.ts";

type Collaborators = {
  turns: Pick<Turns, "on" | "working">;
  changes: Pick<ChangeTracker, "hasWorkedIn">;
  runnerOf: (dir: string) => Pick<ProjectRunner, "state"> | undefined;
  detectProject: (dir: string) => Pick<DetectedProject, "previewable">;
};

/** `findings`: null until the task's first edit. Empty if no check ran before that edit, or if the edit was before a restart of Velmo. */
type Start = { folder: string; hadProject: boolean; findings: readonly QualityFinding[] | null };

export function trackEarlierFindings({ turns, changes, runnerOf, detectProject }: Collaborators) {
  const starts = new Map<string, Start>();
  const findingsIn = (dir: string) => runnerOf(dir)?.state.verification?.quality ?? [];

  turns.on("began", ({ task, folder }) => {
    if (!folder || starts.has(task)) return;
    const start: Start = { folder, hadProject: detectProject(folder).previewable, findings: null };
    starts.set(task, start);
    void changes.hasWorkedIn(task, folder).then((hasWorked) => {
      if (hasWorked) start.findings = [];
    });
  });
  // The event doesn't say which task has edited the file.
  turns.on("edited", ({ folder }) => {
    for (const task of turns.working()) {
      const start = starts.get(task);
      if (start && sameFolder(start.folder, folder)) start.findings ??= findingsIn(folder);
    }
  });

  /** Returns the findings in a folder that are older than the working task's changes, or null if the task has created the project. */
  return (dir: string): readonly QualityFinding[] | null => {
    const start = turns
      .working()
      .map((task) => starts.get(task))
      .find((start) => start && foldersOverlap(start.folder, dir));
    return start?.hadProject ? (start.findings ?? findingsIn(dir)) : null;
  };
}
