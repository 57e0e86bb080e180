import type { RejectedChange } from "../../../../bridge/records.ts";

/** Maximum number of files per reason that are listed one by one. */
const MAX_LINES = 3;
const FAILED = "It could not be put back";

export type FailureLine = {
  text: string;
  /** Files that the line is about, if `text` doesn't name them. */
  paths: string[];
};

/** Groups files that could not be restored by reason. Many files with the same reason, such as a full disk, share one line. */
export function groupFailures(failures: readonly RejectedChange[]): FailureLine[] {
  const byReason = new Map<string, string[]>();
  for (const { path, error = "" } of failures) {
    if (!byReason.get(error)?.push(path)) byReason.set(error, [path]);
  }
  return [...byReason].flatMap(([error, paths]): FailureLine[] => {
    if (paths.length <= MAX_LINES) return paths.map((path) => ({ text: `${path}: ${error}`, paths: [] }));
    const many = `${paths.length.toLocaleString("en-US")} files`;
    const text = error.startsWith(FAILED) ? `${many} could not be put back${error.slice(FAILED.length)}` : `${many}: ${error}`;
    return [{ text, paths }];
  });
}
