import type { FileChange } from "../../../../bridge/records.ts";
import type { SessionDiff } from "../../../engine/engine-records.ts";
import { changedFileKey, dropNoOpChanges, type EditedFile } from "../../edited-files.ts";
import { relativeToFolder } from "../../tool-call-labels.ts";

/** A file in the Changes tab. */
export type ChangeRow = Omit<FileChange, "status"> & {
  status: string;
  /** The shell has a backup of the file, so the change can be undone. */
  managed: boolean;
};

const reportedRow = (folder: string) => (change: SessionDiff) => ({
  path: relativeToFolder(change.file, folder).replaceAll("\\", "/"),
  status: change.status ?? "",
  additions: change.additions,
  deletions: change.deletions,
  patch: change.patch ?? "",
  edited: false,
  managed: false,
});

/** Combines the changes tracked by the shell with edits that the tools have just reported. */
export function trackedRows(changes: readonly FileChange[], fromTools: readonly EditedFile[], folder: string): ChangeRow[] {
  const rows = changes.map((change) => ({ ...change, managed: true }));
  const known = new Set(changes.map(({ path }) => changedFileKey(path, folder)));
  const fresh = dropNoOpChanges(fromTools).filter(({ file }) => !known.has(changedFileKey(file, folder)));
  return [...rows, ...fresh.map(reportedRow(folder))];
}

/**
 * Changes for shells without change tracking: the engine's list, or the edits reported by tools if the engine's list is empty, as without
 * Git.
 */
export const engineRows = (diff: readonly SessionDiff[], fromTools: readonly EditedFile[], folder: string): ChangeRow[] =>
  (diff.length ? diff : dropNoOpChanges(fromTools)).map(reportedRow(folder));
