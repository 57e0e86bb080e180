import { setImmediate } from "node:timers/promises";
import type { FileChange } from "../../bridge/records.ts";
import { compareLines } from "../../common/line-diff.ts";
import { type Change, type Content, hasNewMode, isCopied, isMark, type Mark, sameContent } from "./change.ts";
import type { FolderChange } from "./compare.ts";

/** Maximum time in ms of comparing texts before other events are processed, so that the application doesn't freeze. */
const IN_ONE_GO_MS = 10;
const NOT_SHOWN = "(Not shown: it is no text, too large, or looks like a secret)";
const EMPTY = "(An empty file)";
const PERMISSIONS = "(Permissions changed)";
const LINE_ENDS = "(Line ends changed)";

/** A text that the person sees when they open a change, and the numbers of changed lines. */
type Patch = Pick<FileChange, "additions" | "deletions" | "patch">;
/** A sentence in place of changed lines. */
const note = (patch: string): Patch => ({ additions: 0, deletions: 0, patch });

function patchOf(before: string | null, after: string | null): Patch {
  if ((before ?? after) === "" && (before === null || after === null)) return note(EMPTY);
  if (after === null) {
    const lines = (before ?? "").replace(/\n$/, "").split("\n");
    return { additions: 0, deletions: lines.length, patch: lines.map((line) => `-${line}`).join("\n") };
  }
  const ends = before === null ? [null] : [lineEndsOf(before), lineEndsOf(after)];
  if (before === null || ends.includes(null) || ends[0] === ends[1]) {
    const { text: patch, ...counts } = compareLines(before, after);
    return { ...counts, patch };
  }
  // Compare without CR: otherwise every line would be shown as removed and added again.
  const [old, now] = [before.replaceAll("\r\n", "\n"), after.replaceAll("\r\n", "\n")];
  if (old === now) return note(LINE_ENDS);
  const { text, ...counts } = compareLines(old, now);
  return { ...counts, patch: `${LINE_ENDS}\n${text}` };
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
  ...note(newMode === undefined ? "(An empty folder)" : PERMISSIONS),
});

type Described = Patch & Pick<FileChange, "status">;
type Asked = {
  change: Change;
  before: Content | null;
  /** Reads the text of a large file. Null if the text can't be shown. */
  textOf: (content: Mark) => Promise<string | null>;
};
const described = new WeakMap<Change, { before: Content | null; answer: Described }>();

async function describe({ change, before, textOf }: Asked): Promise<Described> {
  const { after } = change;
  const isRewritten = before !== null && after !== null && (isCopied(before) || isCopied(after));
  const readText = (content: Content) => (isCopied(content) ? textOf(content) : content);
  const [old, now] = isRewritten ? await Promise.all([before, after].map(readText)) : [];
  let patch = note("");
  if (hasNewMode(change) && sameContent(change.before, after)) patch = note(PERMISSIONS);
  else if (typeof old === "string" && typeof now === "string") patch = patchOf(old, now);
  else if (isMark(before) || isMark(after)) patch = note(after === null ? NOT_SHOWN : "");
  else if (before !== after) patch = patchOf(before, after);
  return { status: before === null ? "added" : after === null ? "deleted" : "modified", ...patch };
}

/** Describes changes for the list: status, patch and numbers of lines. Results are cached. */
export async function describeChanges(list: readonly Asked[]): Promise<Described[]> {
  const answers: Described[] = [];
  let began = performance.now();
  for (const asked of list) {
    const { change, before } = asked;
    const known = described.get(change);
    const answer = known?.before === before ? known.answer : await describe(asked);
    described.set(change, { before, answer });
    answers.push(answer);
    if (performance.now() - began < IN_ONE_GO_MS) continue;
    await setImmediate();
    began = performance.now();
  }
  return answers;
}
