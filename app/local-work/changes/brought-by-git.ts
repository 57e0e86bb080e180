/**
 * What Git brought into a folder: other people's commits with a pull or a merge, or another branch. It is no task's work, whoever gave
 * the order, and an undo leaves it: put back, it would be taken out of the project by the next commit.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { readGit } from "../../git/run-git.ts";
import { type Content, isCopied, linkTarget, sizeIn } from "./change.ts";
import type { Difference } from "./compare.ts";
import { stateFolderOf } from "./git-branch.ts";

/** How Git stands in a folder. `merge`: while one is open, the tree that Git made of both sides, with the marks of its conflicts. */
export type GitStand = { log: string; logged: number; merge: string; isWriting: boolean };
/** From one commit or tree to another. */
type Step = { from: string; to: string };
/** What a file held before tasks made this of it; undefined when it isn't a task's work. */
type TextBefore = (path: string, content: Content | null) => Content | null | undefined;
type Kept = { mode: string; id: string; size: number; isPointer?: boolean };

const OPEN = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REBASE_HEAD"];
/** A Git that broke off leaves its lock behind. */
const LONGEST_WRITING_MS = 60_000;
/** What Git LFS keeps in place of a large file. */
const POINTER = /^version https:\/\/git-lfs.*^size (\d+)$/ms;
const LONGEST_POINTER = 1_024;
/** These make a commit of what lies in the folder, and bring nothing. */
const COMMITS = /^(?:commit(?: \((?:amend|initial)\))?|revert):/;

export async function gitStandOf(dir: string): Promise<GitStand | null> {
  const folder = await stateFolderOf(dir);
  if (!folder) return null;
  const log = join(folder, "logs/HEAD");
  const isOpen = OPEN.some((name) => existsSync(join(folder, name)));
  const [logged, merge, lock] = await Promise.all([
    stat(log).catch(() => null),
    isOpen ? readFile(join(folder, "AUTO_MERGE"), "utf8").catch(() => "") : "",
    stat(join(folder, "index.lock")).catch(() => null),
  ]);
  const isWriting = lock !== null && Date.now() - lock.mtimeMs < LONGEST_WRITING_MS;
  return { log, logged: logged?.size ?? 0, merge: merge.trim(), isWriting };
}

/** From where a reset brought something. It may also take commits away, whose files an undo brings back. */
const sharedBy = async (dir: string, { from, to }: Step) => (await readGit(dir, ["merge-base", from, to])).stdout.trim() || from;

/** Where Git led the folder since, and what was only committed there. */
async function stepsSince(dir: string, before: GitStand, now: GitStand): Promise<{ steps: Step[]; commits: Step[] }> {
  const lines = now.logged > before.logged ? (await readFile(now.log)).subarray(before.logged).toString().split("\n") : [];
  const [steps, commits]: [Step[], Step[]] = [[], []];
  let { merge } = before;
  let head = "HEAD";
  for (const line of lines) {
    const [, from = "", to = "", what = ""] = /^(\w+) (\w+) [^\t]*\t(.*)/.exec(line) ?? [];
    // A repository that begins here has brought nothing into what was there.
    if (!to || /^0+$/.test(from)) continue;
    const last = steps.at(-1);
    if (COMMITS.test(what)) commits.push({ from, to });
    else if (what.startsWith("reset:")) steps.push({ from: merge || (await sharedBy(dir, { from, to })), to });
    // A rebase takes commits away and makes them again: only what came of it all counts.
    else if (last?.to === from && !merge) last.to = to;
    else steps.push({ from: merge || from, to });
    merge = "";
    head = to;
  }
  if (merge !== now.merge) steps.push({ from: merge || head, to: now.merge || head });
  return { steps: steps.filter(({ from, to }) => from !== to), commits };
}

/** What a commit or a tree holds of the folder. */
async function filesIn(dir: string, tree: string): Promise<Map<string, Kept> | null> {
  const listed = await readGit(dir, ["ls-tree", "-r", "-l", "-z", tree]);
  if (listed.code !== 0) return null;
  const entries = listed.stdout.matchAll(/(\d+) \w+ (\w+) +(\S+)\t([^\0]+)\0/g);
  return new Map([...entries].map(([, mode = "", id = "", size, path = ""]) => [path, { mode, id, size: Number(size) }]));
}

const isSame = (a: Kept | undefined, b: Kept | undefined) => a?.id === b?.id && a?.mode === b?.mode;

/** Whether this is what Git wrote there, or would keep of it. Of what isn't kept as text only the size is known. */
function isFrom(content: Content | null, kept: Kept | undefined): boolean {
  if (content === null || !kept) return content === null && !kept;
  if (isCopied(content)) return sizeIn(content) === kept.size;
  const text = typeof content === "string" ? content : linkTarget(content);
  if (text === null) return false;
  const idOf = (words: string) => {
    const bytes = Buffer.from(words);
    return createHash(kept.id.length === 40 ? "sha1" : "sha256")
      .update(`blob ${bytes.length}\0`)
      .update(bytes)
      .digest("hex");
  };
  return idOf(text) === kept.id || idOf(text.replaceAll("\r\n", "\n")) === kept.id;
}

/** Whether a text has the marks of a conflict. */
const isTorn = (content: Content | null) => typeof content === "string" && /^<{7} .*^={7}$.*^>{7} /ms.test(content);

/**
 * The differences without what Git brought between the two stands. What was changed further is measured from what it brought. Where
 * Git joined others' work with what was done here, that stays in the list with a mark; and so does work that wasn't committed and that
 * Git wrote over, without one, since only an undo leads back to it.
 */
export async function withoutBrought(
  dir: string,
  differences: Difference[],
  { before, now, textBefore }: { before: GitStand; now: GitStand; textBefore: TextBefore },
): Promise<Difference[]> {
  const led = differences.length > 0 ? await stepsSince(dir, before, now) : null;
  const left = led?.steps.length ? await withoutSteps(dir, differences, led, textBefore) : differences;
  return now.merge ? left.map((change) => (isTorn(change.before) ? { ...change, torn: true } : change)) : left;
}

async function withoutSteps(
  dir: string,
  differences: Difference[],
  { steps, commits }: { steps: readonly Step[]; commits: readonly Step[] },
  textBefore: TextBefore,
): Promise<Difference[]> {
  const trees = new Map<string, Map<string, Kept>>();
  for (const tree of new Set([...steps, ...commits].flatMap(({ from, to }) => [from, to]))) {
    const files = await filesIn(dir, tree);
    // What Git can't tell counts as it does without Git.
    if (!files) return differences;
    trees.set(tree, files);
  }
  const textOf = async (kept: Kept | undefined) => (kept ? (await readGit(dir, ["cat-file", "blob", kept.id])).stdout : "");

  async function withRealSize(kept: Kept | undefined): Promise<Kept | undefined> {
    const size = kept && kept.size <= LONGEST_POINTER && POINTER.exec(await textOf(kept))?.[1];
    return size ? { ...kept, size: Number(size), isPointer: true } : kept;
  }

  async function leftOf(difference: Difference): Promise<Difference | null> {
    const { path, after, newMode = 0 } = difference;
    const changedBy = (led: readonly Step[]) =>
      led
        .map(({ from, to }) => ({ old: trees.get(from)!.get(path), next: trees.get(to)!.get(path) }))
        .filter(({ old, next }) => !isSame(old, next));
    const brought = changedBy(steps);
    // What one commit holds was made here, though a merge wrote it once more.
    const isMade = changedBy(commits).some(({ old, next }) => isFrom(difference.before, old) && isFrom(after, next));
    if (brought.length === 0 || isMade) return difference;
    const isJoined = brought.some(({ old }, at) => at > 0 && !isSame(old, brought[at - 1]!.next));
    if (isCopied(difference.before) || isCopied(after))
      for (const way of brought) Object.assign(way, { old: await withRealSize(way.old), next: await withRealSize(way.next) });
    const last = brought.at(-1)!.next;
    const isClean = (content: Content | null | undefined) => content !== undefined && isFrom(content, brought[0]!.old);
    const isAsBrought = isFrom(after, last);
    const wasClean = isClean(difference.before);
    if (isJoined || !(wasClean || isClean(textBefore(path, difference.before)))) {
      const isWrittenOver = isAsBrought && changedBy(commits).length === 0;
      return isWrittenOver ? difference : { ...difference, brought: true };
    }
    if (wasClean && isAsBrought) return null;
    const { from, ...changed } = difference;
    const isProgram = last?.mode === "100755";
    const mode = Boolean(newMode & 0o100) === isProgram ? difference.newMode : difference.mode;
    if (isAsBrought) return { ...changed, before: after, mode };
    if (!last) return { ...changed, before: null };
    const text = await textOf(last);
    // Of a picture or a secret only a copy can be kept, and there is none of this one.
    return isFrom(text, last) && !last.isPointer && !looksSecret(path, text) ? { ...changed, before: text, mode } : difference;
  }
  const left: Difference[] = [];
  for (const difference of differences) {
    const rest = await leftOf(difference);
    if (rest) left.push(rest);
  }
  const paths = new Set(left.map(({ path }) => path));
  return left.map(({ from, ...rest }) => (from !== undefined && paths.has(from) ? { ...rest, from } : rest));
}
