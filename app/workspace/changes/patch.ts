import type { FileChange } from "../../bridge/records.ts";
import { lineDiff } from "../../common/line-diff.ts";

/**
 * A file as it was before a task first changed it and as the task left it; null where there was none. `mode` is what its
 * permissions were. Never changed in place.
 */
export type Change = { readonly before: string | null; readonly after: string | null; readonly mode?: number };

/** What a person sees when they open a change. */
export function patchOf(before: string | null, after: string | null): string {
  if (after !== null) return lineDiff(before, after);
  const lines = (before ?? "").split("\n");
  return lines.map((line) => `-${line}`).join("\n");
}

type Described = Pick<FileChange, "status" | "additions" | "deletions" | "patch">;
const described = new WeakMap<Change, Described>();

/** A change in words and numbers, worked out once. */
export function describeChange(change: Change): Described {
  const known = described.get(change);
  if (known) return known;
  const { before, after } = change;
  const patch = patchOf(before, after);
  const lines = patch.split("\n");
  const answer: Described = {
    status: before === null ? "added" : after === null ? "deleted" : "modified",
    additions: lines.filter((line) => line.startsWith("+")).length,
    deletions: lines.filter((line) => line.startsWith("-")).length,
    patch,
  };
  described.set(change, answer);
  return answer;
}
