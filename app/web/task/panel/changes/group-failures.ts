import type { RejectedChange } from "../../../../bridge/records.ts";

/** Up to this many files are listed one by one. */
const MAX_LINES = 3;
const FAILED = "It could not be put back";

export type FailureLine = {
  text: string;
  /** The files that the line is about, where it names none. */
  paths: string[];
};

/** What could not be put back, in lines to read. Where many files have one reason, as on a full disk, it is told once. */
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
