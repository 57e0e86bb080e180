import { setImmediate } from "node:timers/promises";
import type { FileChange } from "../../bridge/records.ts";
import { lineDiff } from "../../common/line-diff.ts";
import { type Change, type Content, hasNewMode, isMark, sameContent } from "./change.ts";
import type { FolderChange } from "./compare.ts";

/** Maximum time in ms of comparing texts before other events are processed, so that the application doesn't freeze. */
const IN_ONE_GO_MS = 10;
const NOT_SHOWN = "(Not shown: it is no text, too large, or looks like a secret)";
const EMPTY = "(An empty file)";
const PERMISSIONS = "(Permissions changed)";
const LINE_ENDS = "(Line ends changed)";

/** Returns the text that the person sees when they open a change. */
function patchOf(before: string | null, after: string | null): string {
  if ((before ?? after) === "" && (before === null || after === null)) return EMPTY;
  if (after === null) {
    const lines = (before ?? "").replace(/\n$/, "").split("\n");
    return lines.map((line) => `-${line}`).join("\n");
  }
  if (before === null) return lineDiff(null, after);
  const ends = [lineEndsOf(before), lineEndsOf(after)];
  if (ends.includes(null) || ends[0] === ends[1]) return lineDiff(before, after);
  // Compare without CR: otherwise every line would be shown as removed and added again.
  const [old, now] = [before.replaceAll("\r\n", "\n"), after.replaceAll("\r\n", "\n")];
  return old === now ? LINE_ENDS : `${LINE_ENDS}\n${lineDiff(old, now)}`;
}

/** Returns the line ending of a text, or null if the text has only one line or mixed endings. */
function lineEndsOf(text: string): "\n" | "\r\n" | null {
  if (!text.includes("\r")) return text.includes("\n") ? "\n" : null;
  const lines = text.split("\n").length - 1;
  const windows = text.split("\r\n").length - 1;
  if (lines === 0 || (windows > 0 && windows < lines)) return null;
  return windows === 0 ? "\n" : "\r\n";
}

export const describeFolder = ({ newMode }: FolderChange): Described => ({
  status: newMode === undefined ? "deleted" : "modified",
  additions: 0,
  deletions: 0,
  patch: newMode === undefined ? "(An empty folder)" : PERMISSIONS,
});

type Described = Pick<FileChange, "status" | "additions" | "deletions" | "patch">;
type Asked = { change: Change; before: Content | null };
const described = new WeakMap<Change, { before: Content | null; answer: Described }>();

function describe({ change, before }: Asked): Described {
  const { after } = change;
  let patch = "";
  if (hasNewMode(change) && sameContent(change.before, after)) patch = PERMISSIONS;
  else if (isMark(before) || isMark(after)) patch = after === null ? NOT_SHOWN : "";
  else if (before !== after) patch = patchOf(before, after);
  const lines = patch.split("\n");
  return {
    status: before === null ? "added" : after === null ? "deleted" : "modified",
    additions: lines.filter((line) => line.startsWith("+")).length,
    deletions: lines.filter((line) => line.startsWith("-")).length,
    patch,
  };
}

/** Describes changes for the list: status, patch and numbers of lines. Results are cached. */
export async function describeChanges(list: readonly Asked[]): Promise<Described[]> {
  const answers: Described[] = [];
  let began = performance.now();
  for (const asked of list) {
    const { change, before } = asked;
    const known = described.get(change);
    const answer = known?.before === before ? known.answer : describe(asked);
    described.set(change, { before, answer });
    answers.push(answer);
    if (performance.now() - began < IN_ONE_GO_MS) continue;
    await setImmediate();
    began = performance.now();
  }
  return answers;
}
