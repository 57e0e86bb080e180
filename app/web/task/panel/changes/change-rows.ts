import type { FileChange } from "../../../../bridge/records.ts";
import type { SessionDiff } from "../../../engine/engine-records.ts";
import { changedFileKey, dropNoOpChanges, type EditedFile } from "../../edited-files.ts";
import { relativeToFolder } from "../../tool-call-labels.ts";

/** One file of the Changes tab. */
export type ChangeRow = Omit<FileChange, "status"> & {
  status: string;
  /** The shell keeps what it was before, so it can be put back. */
  managed: boolean;
};

type Reported = { file: string; status?: string; additions: number; deletions: number; patch?: string };
const reportedRow = (folder: string) => (change: Reported) => ({
  path: relativeToFolder(change.file, folder).replaceAll("\\", "/"),
  status: change.status ?? "",
  additions: change.additions,
  deletions: change.deletions,
  patch: change.patch ?? "",
  edited: false,
  managed: false,
});

/** What the shell keeps of the task, and what its tools just reported. */
export function trackedRows(changes: readonly FileChange[], fromTools: readonly EditedFile[], folder: string): ChangeRow[] {
  const rows = changes.map((change) => ({ ...change, managed: true }));
  const known = new Set(changes.map(({ path }) => changedFileKey(path, folder)));
  const fresh = dropNoOpChanges(fromTools).filter(({ file }) => !known.has(changedFileKey(file, folder)));
  return [...rows, ...fresh.map(reportedRow(folder))];
}

/** What the engine lists where the shell keeps no changes; without Git it lists nothing, and the tools' word counts. */
export const engineRows = (diff: readonly SessionDiff[], fromTools: readonly EditedFile[], folder: string): ChangeRow[] =>
  (diff.length ? diff : dropNoOpChanges(fromTools)).map(reportedRow(folder));
