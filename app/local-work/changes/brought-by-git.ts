/**
 * What Git brought into a folder: other people's commits with a clone, a pull or a merge, or another branch. It is no task's work,
 * whoever gave the order, and an undo leaves it: put back, it would be taken out of the project by the next commit.
 *
 * A change remembers how Git stood before it. What lies between that and now is asked of Git each time that it matters, so it makes
 * no difference when somebody looked at the folder. In doubt a file is kept.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { readGit } from "../../git/run-git.ts";
import { type Change, type Content, isCopied, isFolderMark, isTorn, linkTarget, sizeIn } from "./change.ts";
import type { Difference } from "./compare.ts";
import { stateFolderOf } from "./git-branch.ts";
import { type FolderSnapshot, isKnown } from "./snapshot.ts";
import { foldersAbove, type TaskChanges } from "./task-changes.ts";

/**
 * How Git stands in each repository, by its folder; "" for the one at or above the whole folder. That is its commit; while a merge is
 * open, the tree that Git made of both sides, with the marks of its conflicts; and from where and when it came to the commit, since it
 * may come there again.
 */
export type Stands = Record<string, string>;
type State = { log: string; merge: string };
/** From one commit or tree to another. */
type Step = { from: string; to: string };
type Kept = { mode: string; id: string };
type Way = { old: Kept | undefined; next: Kept | undefined };
type Ways = ReadonlyMap<string, Way>;
/** What Git brought into a repository, and what was only committed there; null for what it can't tell. */
type History = { home: string; folder: string; isOpen: boolean; ways: { brought: Ways[]; made: Ways[] } | null };

const OPEN = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REBASE_HEAD"];
/** What Git LFS keeps in place of a large file. */
const POINTER = /^version https:\/\/git-lfs.*^size (\d+)$/ms;
const LONGEST_POINTER = 1_024;
/** These make a commit of what lies in the folder, and bring nothing. */
const COMMITS = /^(?:commit(?: \((?:amend|initial)\))?|revert):/;
const SETTLES = /^commit \(merge\):/;
/** A rebase takes commits away and makes them again: only what came of it all counts. */
const GOES_ON = /^(?:rebase|pull)\b.*\((?!start)\w+\):/;
const EMPTY_TREES = new Map([
  [40, "4b825dc642cb6eb9a060e54bf8d69288fbee4904"],
  [64, "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321"],
]);
/** So many answers of Git are kept. Of as many files that it brought and a command removed, the texts are fetched from it. */
const MOST_KNOWN = 100;

async function stateOf(folder: string): Promise<State | null> {
  const place = await stateFolderOf(folder);
  if (!place) return null;
  const isOpen = OPEN.some((name) => existsSync(join(place, name)));
  const [log, merge] = await Promise.all([
    readFile(join(place, "logs/HEAD"), "utf8").catch(() => ""),
    isOpen ? readFile(join(place, "AUTO_MERGE"), "utf8").catch(() => "") : "",
  ]);
  return { log, merge: merge.trim() };
}

const linesIn = (log: string) =>
  [...log.matchAll(/^(\w+) (\w+) [^\t\n]*?(\d+) [+-]\d+(?:\t(.*))?$/gm)].map(([, from = "", to = "", time = "", what = ""]) => ({
    from,
    to,
    what,
    came: `${from} ${time}`,
  }));
const NOWHERE = " ";
function standIn({ log, merge }: State): string {
  const [last] = linesIn(log.slice(log.lastIndexOf("\n", log.length - 2) + 1));
  return last ? `${last.to} ${merge} ${last.came}` : NOWHERE;
}

export async function standsIn(dir: string, paths: Iterable<string>): Promise<Stands> {
  const inner = [...paths].filter((path) => path.endsWith("/.git")).map((path) => path.slice(0, -"/.git".length));
  const stands = ["", ...inner].map(async (folder) => {
    const state = await stateOf(join(dir, folder));
    return [folder, state ? standIn(state) : NOWHERE] as const;
  });
  return Object.fromEntries(await Promise.all(stands));
}

const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));

/** How Git stood where this file lies when the folder was last looked at. */
function standAt(path: string, seen: FolderSnapshot, now: FolderSnapshot): string {
  const folder = folderOf(path);
  // A repository that came since stood nowhere.
  return seen.git[folder] ?? (folder === "" || now.items.has(`${folder}/.git`) ? NOWHERE : standAt(folder, seen, now));
}

/** What Git keeps under an id never changes, and matters at each look. */
function askOnce<T>(ask: (folder: string, from: string, to: string) => Promise<T>) {
  const known = new Map<string, Promise<T>>();
  return (folder: string, from: string, to = ""): Promise<T> => {
    const key = [from, to, folder].join(" ");
    const answer = known.get(key) ?? ask(folder, from, to);
    known.delete(key);
    known.set(key, answer);
    if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!);
    // Git may have been too busy.
    void answer.then((told) => told === null && known.delete(key));
    return answer;
  };
}

/** From where a reset brought something. It may also take commits away, whose files an undo brings back. */
const sharedBy = askOnce(async (folder, from, to) => (await readGit(folder, ["merge-base", from, to])).stdout.trim() || from);

/** What Git makes of the two sides of a merge, before anybody settles its conflicts. */
const joinedBy = askOnce(async (folder, from, to) => {
  const joined = await readGit(folder, ["merge-tree", "--write-tree", from, `${to}^2`]);
  return joined.code === 0 || joined.code === 1 ? joined.stdout.split("\n")[0]! : to;
});

/** What differs between two commits or trees, by path from the folder on. */
const waysOf = askOnce(async (folder, from, to): Promise<Ways | null> => {
  const trees = [from, to].map((id) => (/^0*$/.test(id) ? EMPTY_TREES.get(Math.max(from.length, to.length))! : id));
  const found = await readGit(folder, ["diff-tree", "-r", "-z", "--no-renames", "--relative", ...trees]);
  if (found.code !== 0) return null;
  const rows = found.stdout.matchAll(/:(\d+) (\d+) (\w+) (\w+) \w\0([^\0]+)\0/g);
  const keptAs = (mode: string, id: string) => (/^0+$/.test(id) ? undefined : { mode, id });
  return new Map(
    [...rows].map(([, mode = "", newMode = "", id = "", newId = "", path = ""]) => [
      path,
      { old: keptAs(mode, id), next: keptAs(newMode, newId) },
    ]),
  );
});

/** Where Git led a repository since it stood so. Null when it brought nothing. */
async function historySince(dir: string, home: string, stand: string): Promise<History | null> {
  const folder = join(dir, home);
  const state = await stateOf(folder);
  if (!state || standIn(state) === stand) return null;
  let [head = "", merge = "", ...came] = stand.split(" ");
  const log = linesIn(state.log);
  // Git tidies its log now and then, so the line that led to the commit may be gone.
  const last = log.findIndex((line) => line.to === head && line.came === came.join(" "));
  const at = head === "" ? 0 : last + 1 || log.findIndex(({ from }) => from === head);
  // Another repository is there now.
  if (at < 0) return null;
  const [steps, commits]: [Step[], Step[]] = [[], []];
  for (const { what, ...line } of log.slice(at)) {
    const { from, to } = line;
    if (COMMITS.test(what)) commits.push(line);
    else if (SETTLES.test(what)) {
      const joined = merge || (await joinedBy(folder, from, to));
      if (!merge) steps.push({ from, to: joined });
      commits.push({ from: joined, to });
    } else if (what.startsWith("reset:")) steps.push({ from: merge || (await sharedBy(folder, from, to)), to });
    else if (GOES_ON.test(what) && steps.at(-1)?.to === from && !merge) steps.at(-1)!.to = to;
    else steps.push({ from: merge || from, to });
    merge = "";
    head = to;
  }
  if (merge !== state.merge) steps.push({ from: merge || head, to: state.merge || head });
  const isStep = ({ from, to }: Step) => from !== to;
  if (!steps.some(isStep)) return null;
  const [brought, made] = await Promise.all(
    [steps, commits].map((all) => Promise.all(all.filter(isStep).map(({ from, to }) => waysOf(folder, from, to)))),
  );
  const isTold = (ways: (Ways | null)[]): ways is Ways[] => !ways.includes(null);
  const ways = isTold(brought!) && isTold(made!) ? { brought, made } : null;
  return { home, folder, isOpen: state.merge !== "", ways };
}

/** Asks each repository once. */
function createHistories(dir: string) {
  const homes = new Map<string, string>([["", ""]]);
  const known = new Map<string, Promise<History | null>>();
  function homeOf(folder: string): string {
    const home = homes.get(folder) ?? (existsSync(join(dir, folder, ".git")) ? folder : homeOf(folderOf(folder)));
    homes.set(folder, home);
    return home;
  }
  return (path: string, stand: string) => {
    const home = homeOf(folderOf(path));
    const key = `${stand}\n${home}`;
    const history = known.get(key) ?? historySince(dir, home, stand);
    known.set(key, history);
    return history;
  };
}

const insideOf = ({ home }: History, path: string) => (home ? path.slice(home.length + 1) : path);
const textOf = askOnce(async (folder, id) => (await readGit(folder, ["cat-file", "blob", id])).stdout);
const isSame = (a: Kept | undefined, b: Kept | undefined) => a?.id === b?.id && a?.mode === b?.mode;

async function sizeOf(history: History, kept: Kept): Promise<number> {
  const size = Number((await readGit(history.folder, ["cat-file", "-s", kept.id])).stdout || Number.NaN);
  const real = size <= LONGEST_POINTER && POINTER.exec(await textOf(history.folder, kept.id))?.[1];
  return real ? Number(real) : size;
}

/** Whether this is what Git wrote there, or would keep of it. Of what isn't kept as text only the size is known. */
async function isFrom(history: History, content: Content | null, kept: Kept | undefined): Promise<boolean> {
  if (content === null || !kept) return content === null && !kept;
  if (isCopied(content)) return sizeIn(content) === (await sizeOf(history, kept));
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

/** A text of Git's, where that is all it takes to have the file again. */
async function plainTextOf(history: History, path: string, kept: Kept): Promise<string | null> {
  const text = await textOf(history.folder, kept.id);
  const isPlain = kept.mode.startsWith("100") && !POINTER.test(text) && !looksSecret(path, text);
  return isPlain && (await isFrom(history, text, kept)) ? text : null;
}

type Work = Pick<Change, "before" | "after" | "mode" | "newMode" | "from" | "brought" | "shared">;

/**
 * A change without what Git brought; null when that is all of it. What was done further is measured from what it brought. Where Git
 * joined others' work with what was done here, that stays in the list with a mark; and so does work that wasn't committed and that Git
 * wrote over, without one, since only an undo leads back to it.
 */
async function withoutBrought<T extends Work>(path: string, change: T, history: History): Promise<T | null> {
  const joined = { ...change, brought: true, shared: true };
  if (!history.ways) return joined;
  const inside = insideOf(history, path);
  const waysIn = (all: readonly Ways[]) => all.flatMap((ways) => ways.get(inside) ?? []);
  const is = (content: Content | null, kept: Kept | undefined) => isFrom(history, content, kept);
  const { before, after, newMode = 0 } = change;
  const [brought, made] = [waysIn(history.ways.brought), waysIn(history.ways.made)];
  if (brought.length === 0) return change;
  // What one commit holds was made here, though a merge wrote it once more.
  for (const { old, next } of made) if ((await is(before, old)) && (await is(after, next))) return change;

  let isOnWay = false;
  let ways: Way[] = [];
  for (const [at, way] of brought.entries()) {
    isOnWay = (isOnWay && isSame(way.old, brought[at - 1]!.next)) || (await is(before, way.old));
    // The conflicts of an open merge are for the task to settle, on top of what was here.
    if (isOnWay && (await is(after, way.next))) return history.isOpen && isTorn(after) ? joined : null;
  }
  for (const way of brought) {
    // What came before the change, or led on from it, is no part of it.
    if (await is(after, way.old)) break;
    ways = (await is(before, way.next)) ? [] : [...ways, way];
  }
  if (ways.length === 0) return change;
  const last = ways.at(-1)!.next;
  const isJoined = ways.some(({ old }, at) => at > 0 && !isSame(old, ways[at - 1]!.next));
  if (isJoined || !(await is(before, ways[0]!.old))) return made.length === 0 && (await is(after, last)) ? change : joined;
  const { from, ...changed } = change;
  if (!last) return { ...changed, before: null } as T;
  const text = await plainTextOf(history, path, last);
  if (text === null || isTorn(text)) return joined;
  const isProgram = last.mode === "100755";
  return { ...changed, before: text, mode: Boolean(newMode & 0o100) === isProgram ? change.newMode : change.mode } as T;
}

/** Where a file that was committed here came from, if the same commit only gave it another name. */
function firstNameOf(path: string, history: History): string | undefined {
  const inside = insideOf(history, path);
  for (const ways of history.ways?.made ?? []) {
    const { old, next } = ways.get(inside) ?? {};
    const first = next && !old && [...ways].find(([, way]) => way.old?.id === next.id && !way.next);
    if (first) return path.slice(0, path.length - inside.length) + first[0];
  }
  return undefined;
}

/**
 * What happened between two looks, without what Git alone did, and the paths of that. While a command is at work, Git may not be done
 * with what it touches: that counts as it was before until then.
 */
export async function broughtBetween(dir: string, differences: readonly Difference[], seen: FolderSnapshot, now: FolderSnapshot) {
  const historyOf = createHistories(dir);
  const isMidway = now.git === seen.git;
  const left: Difference[] = [];
  const brought: string[] = [];
  for (const difference of differences) {
    const { path, before } = difference;
    const stand = standAt(path, seen, now);
    const history = isTorn(before) ? null : await historyOf(path, stand);
    const isTouched = history?.ways?.brought.some((ways) => ways.has(insideOf(history, path)));
    if (isTouched && (isMidway || !(await withoutBrought(path, difference, history!)))) brought.push(path);
    else left.push({ ...difference, stand });
  }
  const held = isMidway ? [...brought, ...foldersAbove(brought)] : [];
  // It may have changed since then.
  if (held.length > 0) now.at = seen.at;
  for (const path of held) {
    const item = seen.items.get(path);
    if (item && !(item.kind === "folder" && now.items.has(path))) now.items.set(path, item);
    else if (!item) now.items.delete(path);
    now.missing.delete(path);
  }
  const paths = new Set(left.map(({ path }) => path));
  const own = left.map(({ from, ...rest }) => (from !== undefined && paths.has(from) ? { ...rest, from } : rest));
  return { own: await withRemoved(dir, own, { seen, now, historyOf }), brought, isMidway };
}

/** Adds what Git brought and the same command moved or removed: no look ever met it. */
async function withRemoved(
  dir: string,
  own: Difference[],
  { seen, now, historyOf }: { seen: FolderSnapshot; now: FolderSnapshot; historyOf: ReturnType<typeof createHistories> },
): Promise<Difference[]> {
  const removed: Difference[] = [];
  for (const [home, stand] of Object.entries(seen.git)) {
    const pathOf = (inside: string) => (home ? `${home}/${inside}` : inside);
    const history = await historyOf(pathOf(".git"), stand);
    const last = new Map(history?.ways?.brought.flatMap((ways) => [...ways]));
    const missing = [...last].flatMap(([inside, { next }]) => {
      const path = pathOf(inside);
      const isGone = !now.items.has(path) && isKnown(now, path) && !existsSync(join(dir, path));
      return next && isGone ? [{ path, inside, next }] : [];
    });
    if (!history || missing.length === 0) continue;
    // Some people have only a part of the project in their folder.
    const left = (await readGit(history.folder, ["ls-files", "-t", "-z"])).stdout.split("\0");
    const isLeftOut = new Set(left.filter((line) => line.startsWith("S ")).map((line) => line.slice(2)));
    for (const [at, { path, inside, next }] of missing.entries()) {
      if (isLeftOut.has(inside) || next.mode === "160000") continue;
      const before = at < MOST_KNOWN ? await plainTextOf(history, path, next) : null;
      const mode = next.mode === "100755" ? 0o755 : 0o644;
      if (before !== null) {
        if (!seen.items.has(path)) removed.push({ path, before, after: null, mode, since: seen.at, at: now.at, stand });
        continue;
      }
      // It can't be had again, so it stays under its new name.
      for (const one of own)
        if (one.before === null && (await isFrom(history, one.after, next))) Object.assign(one, { brought: true, shared: true });
    }
  }
  return [...own, ...removed];
}

/**
 * Takes what Git brought out of a task's changes: it may say so only after it has written the files. `wholeOnly`: nothing else of them
 * is touched, since more is to be added. Gives whether something was.
 */
export async function leaveBrought({ dir, entries, folders }: TaskChanges, wholeOnly = false): Promise<boolean> {
  const historyOf = createHistories(dir);
  const gone: string[] = [];
  let isChanged = false;
  for (const [path, change] of [...entries]) {
    if (change.stand === undefined || (change.brought && change.shared) || isFolderMark(change.after)) continue;
    const history = await historyOf(path, change.stand);
    const left = history ? await withoutBrought(path, change, history) : change;
    if (left === change || (left && wholeOnly)) continue;
    isChanged = true;
    const first = left?.brought && left.before === null && left.from === undefined ? firstNameOf(path, history!) : undefined;
    // Both names are one file, which stays or goes back as a whole.
    const isRenamed = first !== undefined && entries.get(first)?.after === null;
    if (left) entries.set(path, isRenamed ? { ...left, from: first } : left);
    else gone.push(path);
  }
  for (const path of gone) entries.delete(path);
  for (const [path, { from, ...change }] of gone.length > 0 ? [...entries] : [])
    if (from !== undefined && gone.includes(from)) entries.set(path, change);
  // A folder goes with its files.
  for (const folder of foldersAbove(gone)) folders.delete(folder);
  return isChanged;
}
