/** Collects the files that a task edited, and finds edits that were reverted. */
import { type EngineMessage, isToolPart } from "../engine/engine-records.ts";
import { sameItems } from "./timeline.ts";
import { createsFile, editStats, relativeToFolder, toolCategory, toolFilePath } from "./tool-call-labels.ts";

export type EditedFile = {
  /** Path as given by the tool. */
  file: string;
  patch: string;
  /** Patch of each edit, oldest first. */
  patches: string[];
  additions: number;
  deletions: number;
  status: "added" | "modified";
};

/** Sorted by their first edit. */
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

/** Normalized path that matches a file's edits with its entry in the change list. */
export function changedFileKey(path: string, folder: string | null | undefined): string {
  const key = relativeToFolder(path, folder).replaceAll("\\", "/").replace(/^\.\//, "");
  return /^[a-z]:/i.test(folder ?? "") ? key.toLowerCase() : key;
}

export type Hunk = { oldStart: number; newStart: number; before: string[]; after: string[] };

/** Parses the hunks of a unified diff. Returns null if the diff has none or is incomplete. */
export function parseHunks(patch: string): Hunk[] | null {
  const lines = patch.split("\n");
  // "\ No newline at end of file": the hunks don't show whether the line break was there before.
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

const reverses = (later: readonly Hunk[], earlier: readonly Hunk[]) =>
  later.length === earlier.length &&
  later.every((hunk, at) => {
    const other = earlier[at]!;
    return (
      hunk.before.length > 0 &&
      hunk.after.length > 0 &&
      hunk.oldStart === other.newStart &&
      hunk.newStart === other.oldStart &&
      sameItems(hunk.before, other.after) &&
      sameItems(hunk.after, other.before)
    );
  });

type Change = { status: string; patches?: readonly string[] };
/** Returns whether later edits reverted all earlier edits of a file. */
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
