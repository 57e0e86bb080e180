/** The files that a task edited, told apart from those that it put back as they were. */
import { type EngineMessage, isToolPart } from "../engine/engine-records.ts";
import { createsFile, editStats, relativeToFolder, toolCategory, toolFilePath } from "./tool-call-labels.ts";

export type EditedFile = {
  /** As the tool gave it. */
  file: string;
  patch: string;
  /** Each edit's own, oldest first. */
  patches: string[];
  additions: number;
  deletions: number;
  status: "added" | "modified";
};

/** In the order of their first edit. */
export function collectEditedFiles(messages: readonly EngineMessage[]): EditedFile[] {
  const files = new Map<string, EditedFile>();
  for (const part of messages.flatMap(({ parts }) => parts)) {
    if (!isToolPart(part) || part.state?.status !== "completed" || toolCategory(part.tool) !== "edit") continue;
    const path = toolFilePath(part);
    if (path === null) continue;
    const { additions, deletions, patch } = editStats(part);
    const file = files.get(path);
    if (file) {
      file.patches.push(patch);
      file.patch = [file.patch, patch].filter(Boolean).join("\n");
      file.additions += additions;
      file.deletions += deletions;
    } else {
      const status = createsFile(part) ? "added" : "modified";
      files.set(path, { file: path, patch, patches: [patch], additions, deletions, status });
    }
  }
  return [...files.values()];
}

/** Under which a file's edits and its entry in the change list find each other. */
export function changedFileKey(path: string, folder: string | null | undefined): string {
  const key = relativeToFolder(path, folder).replaceAll("\\", "/").replace(/^\.\//, "");
  return /^[a-z]:/i.test(folder ?? "") ? key.toLowerCase() : key;
}

export type Hunk = { oldStart: number; newStart: number; before: string[]; after: string[] };

/** The hunks of a unified diff; null when it has none or can't be read whole. */
export function parseHunks(patch: string): Hunk[] | null {
  const lines = patch.split("\n");
  // The mark of a file without a last line break: its hunks don't tell what the file held.
  if (lines.some((line) => line.startsWith("\\ "))) return null;
  const hunks: Hunk[] = [];
  for (let at = 0; at < lines.length; ) {
    const header = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(lines[at++]!);
    if (!header) continue;
    const [, oldStart, oldCount = "1", newStart, newCount = "1"] = header;
    const before: string[] = [];
    const after: string[] = [];
    while (before.length < Number(oldCount) || after.length < Number(newCount)) {
      const line = lines[at++];
      if (line === undefined || !/^[-+ ]|^$/.test(line)) return null;
      if (!line.startsWith("+")) before.push(line.slice(1));
      if (!line.startsWith("-")) after.push(line.slice(1));
    }
    if (before.length > Number(oldCount) || after.length > Number(newCount)) return null;
    hunks.push({ oldStart: Number(oldStart), newStart: Number(newStart), before, after });
  }
  return hunks.length ? hunks : null;
}

const sameLines = (a: readonly string[], b: readonly string[]) => a.length === b.length && a.every((line, at) => line === b[at]);
const reverses = (later: readonly Hunk[], earlier: readonly Hunk[]) =>
  later.length === earlier.length &&
  later.every((hunk, at) => {
    const other = earlier[at]!;
    return (
      hunk.before.length > 0 &&
      hunk.after.length > 0 &&
      hunk.oldStart === other.newStart &&
      hunk.newStart === other.oldStart &&
      sameLines(hunk.before, other.after) &&
      sameLines(hunk.after, other.before)
    );
  });

type Change = { status: string; patches?: readonly string[] };
/** Whether a file's edits took each other back, so that it is as it was. */
export function isNoOpChange({ status, patches = [] }: Change): boolean {
  if (status !== "modified" || !patches.length) return false;
  const standing: (Hunk[] | null)[] = [];
  for (const patch of patches) {
    const hunks = parseHunks(patch);
    const last = standing.at(-1);
    if (hunks && last && reverses(hunks, last)) standing.pop();
    else standing.push(hunks);
  }
  return !standing.length;
}
export const dropNoOpChanges = <Item extends Change>(changes: readonly Item[]): Item[] =>
  changes.filter((change) => !isNoOpChange(change));
