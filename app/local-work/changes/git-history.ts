/**
 * Finds out from Git's logs and commits what Git did in the repositories of a folder. The result doesn't depend on when the folder is
 * scanned.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { readGit } from "../../git/run-git.ts";
import { type Content, isCopied, isMark, linkTarget, sizeIn } from "./change.ts";
import { stateFolderOf, tablesIn } from "./git-branch.ts";
import { mergeTexts } from "./merge-texts.ts";

/**
 * Git state of each repository, by its folder; "" is the repository that contains the whole folder. A state consists of the commit, the
 * tree that Git created if a merge is open, including conflict markers, and the log entry that led to the commit, since Git may reach the
 * same commit again.
 */
export type GitStates = Record<string, string>;
type State = { log: string; merge: string };
/** Two commits or trees to compare. */
type Step = { from: string; to: string };
/** A version of a file in Git. `text`: the version was merged here, and Git doesn't have it. */
export type GitVersion = { mode: string; id: string; text?: string };
export type VersionChange = { old: GitVersion | undefined; next: GitVersion | undefined };
type Ways = ReadonlyMap<string, VersionChange>;
/**
 * How a repository's files changed, by path inside the repository. `all`: everything. `made`: the part that was committed here or removed
 * by a reset, oldest first. `ways` is null if Git can't tell.
 */
export type History = { home: string; folder: string; stand: string; isOpen: boolean; ways: { all: Ways; made: Ways[] } | null };

const OPEN = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "rebase-merge", "rebase-apply"];
/** Git LFS pointer: the text that Git stores in place of a large file. */
const POINTER = /^version https:\/\/git-lfs.*^size (\d+)$/ms;
const LONGEST_POINTER = 1_024;
/** Log entries of commands that commit the folder's own files, and bring none from others. */
const COMMITS = /^(?:commit(?: \((?:amend|initial)\))?|revert):/;
const SETTLES = /^commit \(merge\):/;
const EMPTY_TREES = new Map([
  [40, "4b825dc642cb6eb9a060e54bf8d69288fbee4904"],
  [64, "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321"],
]);
/** Maximum number of cached results of Git. Also the maximum number of removed files whose text is read from Git. */
export const MAX_KNOWN = 100;

/**
 * Caches results by key: objects in Git never change, and every scan needs them. `isTold`: whether a result is valid and may stay cached.
 */
function cacheResults<Asked extends unknown[], T>(
  ask: (...asked: Asked) => Promise<T>,
  isTold: (answer: T) => boolean = () => true,
) {
  const known = new Map<string, Promise<T>>();
  return (key: string, ...asked: Asked): Promise<T> => {
    const answer = known.get(key) ?? ask(...asked);
    known.delete(key);
    known.set(key, answer);
    if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!);
    // Don't cache failures: Git may have been busy.
    void answer.then((told) => !isTold(told) && known.delete(key));
    return answer;
  };
}

async function stateOf(folder: string): Promise<State | null> {
  const place = await stateFolderOf(folder);
  if (!place) return null;
  const isOpen = OPEN.some((name) => existsSync(join(place, name)));
  const tables = await readFile(tablesIn(place), "utf8").catch(() => null);
  const [log, merge] = await Promise.all([
    tables === null ? readFile(join(place, "logs/HEAD"), "utf8").catch(() => "") : logInTables(`${place}\n${tables}`, folder),
    isOpen ? readGit(folder, ["rev-parse", "-q", "--verify", "AUTO_MERGE"]) : null,
  ]);
  return { log, merge: merge?.stdout.trim() ?? "" };
}

/** Returns the log of a repository in the reftable format, in the format of `logs/HEAD`. */
const logInTables = cacheResults(async (folder: string) => {
  const said = await readGit(folder, ["reflog", "show", "--date=raw", "--format=%H %gd%x09%gs", "HEAD"]);
  const lines = said.stdout.split("\n").filter(Boolean).reverse();
  return lines.map((line, at) => `${at > 0 ? lines[at - 1]!.split(" ")[0] : "0"} ${line.replace("}", "")}\n`).join("");
}, Boolean);

const linesIn = (log: string) =>
  [...log.matchAll(/^(\w+) (\w+) [^\t\n]*?(\d+) [+-]\d+(?:\t(.*))?$/gm)].map(([, from = "", to = "", time = "", what = ""]) => ({
    from,
    to,
    what,
    came: `${from} ${time}`,
  }));
export const NOWHERE = " ";
function standIn({ log, merge }: State): string {
  const [last] = linesIn(log.slice(log.lastIndexOf("\n", log.length - 2) + 1));
  return last ? `${last.to} ${merge} ${last.came}` : NOWHERE;
}

export async function readGitStates(dir: string, paths: Iterable<string>): Promise<GitStates> {
  const inner = [...paths].filter((path) => path.endsWith("/.git")).map((path) => path.slice(0, -"/.git".length));
  const stands = ["", ...inner].map(async (folder) => {
    const state = await stateOf(join(dir, folder));
    return [folder, state ? standIn(state) : NOWHERE] as const;
  });
  return Object.fromEntries(await Promise.all(stands));
}

export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));

const isNothing = (id: string) => /^0*$/.test(id);
const DIFFER = ["-r", "-z", "--no-renames", "--relative"];

/** Parses the output of `git diff-tree` for one or more steps. */
function waysIn(said: string): Ways[] {
  const steps: Map<string, VersionChange>[] = [];
  const keptAs = (mode: string, id: string) => (isNothing(id) ? undefined : { mode, id });
  const rows = said.matchAll(/([\da-f]{40,})\0(?=:)|:(\d+) (\d+) (\w+) (\w+) \w\0([^\0]+)\0/g);
  for (const [, step, mode = "", newMode = "", id = "", newId = "", path = ""] of rows) {
    if (step || steps.length === 0) steps.push(new Map());
    if (!step) steps.at(-1)!.set(path, { old: keptAs(mode, id), next: keptAs(newMode, newId) });
  }
  return steps;
}

async function waysBetween(folder: string, { from, to }: Step): Promise<Ways | null> {
  const trees = [from, to].map((id) => (isNothing(id) ? EMPTY_TREES.get(Math.max(from.length, to.length))! : id));
  const found = await readGit(folder, ["diff-tree", ...DIFFER, ...trees]);
  return found.code === 0 ? (waysIn(found.stdout)[0] ?? new Map()) : null;
}

/** Like `waysBetween`, but for any number of commits with one Git process. */
async function waysOfCommits(folder: string, steps: readonly Step[]): Promise<Ways[] | null> {
  if (steps.length === 0) return [];
  const asked = steps.map(({ from, to }) => (isNothing(from) ? to : `${to} ${from}`));
  const found = await readGit(folder, ["diff-tree", ...DIFFER, "--root", "--stdin"], `${asked.join("\n")}\n`);
  return found.code === 0 ? waysIn(found.stdout) : null;
}

/** Returns the tree that Git creates from both sides of a merge, before conflicts are resolved. */
async function joinedBy(folder: string, { from, to }: Step): Promise<string> {
  const joined = await readGit(folder, ["merge-tree", "--write-tree", from, `${to}^2`]);
  return joined.code === 0 || joined.code === 1 ? joined.stdout.split("\n")[0]! : to;
}

const waysSince = cacheResults(
  async (folder: string, { from, to }: Step, lines: readonly (Step & { what: string })[], merge: string) => {
    const made: (Ways | null)[] = [];
    let commits: Step[] = [];
    async function take(step?: Step) {
      made.push(...((await waysOfCommits(folder, commits)) ?? [null]));
      commits = [];
      if (step) made.push(await waysBetween(folder, step));
    }
    for (const [at, line] of lines.entries()) {
      const open = at === 0 ? merge : "";
      if (COMMITS.test(line.what)) commits.push(line);
      else if (SETTLES.test(line.what)) await take({ from: open || (await joinedBy(folder, line)), to: line.to });
      else if (line.what.startsWith("reset:") && !open) {
        // A reset may also bring commits of others. The commits that it removes count as made here, so that an undo restores them.
        const shared = (await readGit(folder, ["merge-base", line.from, line.to])).stdout.trim();
        if (shared && shared !== line.from) await take({ from: line.from, to: shared });
      }
    }
    await take();
    const all = await waysBetween(folder, { from, to });
    const isTold = (ways: (Ways | null)[]): ways is Ways[] => !ways.includes(null);
    return all && isTold(made) ? { all, made } : null;
  },
  (ways) => ways !== null,
);

/** Returns what Git did in a repository since the state `stand`, or null if it brought nothing. */
async function historySince(home: string, folder: string, stand: string, state: State | null): Promise<History | null> {
  const now = state && standIn(state);
  if (!now || now === stand) return null;
  const [head = "", merge = "", ...came] = stand.split(" ");
  const log = linesIn(state.log);
  // Git prunes its log, so the entry that led to the commit may be missing.
  const last = log.findIndex((line) => line.to === head && line.came === came.join(" "));
  const at = head === "" ? 0 : last + 1 || log.findIndex(({ from }) => from === head);
  // The log doesn't contain the state: another repository is there now.
  if (at < 0) return null;
  const lines = log.slice(at);
  const step = { from: merge || head || (lines[0]?.from ?? ""), to: state.merge || (lines.at(-1)?.to ?? head) };
  if (step.from === step.to || (!merge && !state.merge && lines.every(({ what }) => COMMITS.test(what)))) return null;
  const ways = await waysSince(`${stand}\n${now}\n${folder}`, folder, step, lines, merge);
  return { home, folder, stand: now, isOpen: state.merge !== "", ways };
}

/** Returns a function that finds the folder of the repository in which a file is. */
export function repositoryFinder(dir: string) {
  const homes = new Map<string, string>([["", ""]]);
  function homeOf(folder: string): string {
    const home = homes.get(folder) ?? (existsSync(join(dir, folder, ".git")) ? folder : homeOf(folderOf(folder)));
    homes.set(folder, home);
    return home;
  }
  return (path: string) => homeOf(folderOf(path));
}

/** Returns a function that reads histories. The state of each repository is read only once. */
export function createHistories(dir: string) {
  const homeOf = repositoryFinder(dir);
  const states = new Map<string, Promise<State | null>>();
  const known = new Map<string, Promise<History | null>>();
  async function find(home: string, stand: string) {
    const folder = join(dir, home);
    const state = states.get(home) ?? stateOf(folder);
    states.set(home, state);
    return historySince(home, folder, stand, await state);
  }
  return (path: string, stand: string) => {
    const home = homeOf(path);
    const key = `${stand}\n${home}`;
    const history = known.get(key) ?? find(home, stand);
    known.set(key, history);
    return history;
  };
}

type Repository = Pick<History, "home" | "folder">;
export const insideOf = ({ home }: Repository, path: string) => (home ? path.slice(home.length + 1) : path);
const textById = cacheResults(async (folder: string, id: string) => (await readGit(folder, ["cat-file", "blob", id])).stdout);
const textOf = ({ folder }: Repository, { id, text }: GitVersion) => text ?? textById(`${folder} ${id}`, folder, id);
export const isSame = (a: GitVersion | undefined, b: GitVersion | undefined) => a?.id === b?.id;

const sizeById = cacheResults(async (history: Repository, kept: GitVersion) => {
  const size = Number((await readGit(history.folder, ["cat-file", "-s", kept.id])).stdout || Number.NaN);
  const real = size <= LONGEST_POINTER && POINTER.exec(await textOf(history, kept))?.[1];
  return real ? Number(real) : size;
}, Number.isFinite);

function idOf(text: string, { length }: string): string {
  const bytes = Buffer.from(text);
  const hash = createHash(length === 40 ? "sha1" : "sha256");
  return hash.update(`blob ${bytes.length}\0`).update(bytes).digest("hex");
}

/**
 * Whether Git would store this content as the version `kept`. Ignores line endings. If the content isn't stored as text, only the size is
 * compared.
 */
export async function matchesVersion(
  history: Repository,
  content: Content | null,
  kept: GitVersion | undefined,
): Promise<boolean> {
  if (content === null || !kept) return content === null && !kept;
  if (isCopied(content)) return sizeIn(content) === (await sizeById(`${history.folder} ${kept.id}`, history, kept));
  const text = typeof content === "string" ? content : linkTarget(content);
  return text !== null && [text, text.replaceAll("\r\n", "\n")].some((words) => idOf(words, kept.id) === kept.id);
}

/** Returns the version that Git would store for a content: one of `likely` if equal, otherwise a new one. */
async function asKept(
  history: History,
  content: Content | null,
  likely: (GitVersion | undefined)[],
): Promise<GitVersion | undefined> {
  for (const kept of likely) if (await matchesVersion(history, content, kept)) return kept;
  if (isMark(content)) return { mode: "", id: content.mark };
  const { id } = likely.find(Boolean)!;
  return content === null ? undefined : { mode: "100644", id: idOf(content, id), text: content };
}

/**
 * Returns the text of a version in Git, or null if the text isn't enough to restore the file, such as for links, LFS pointers and secrets.
 */
export async function plainTextOf(history: Repository, path: string, kept: GitVersion): Promise<string | null> {
  if (!kept.mode.startsWith("100")) return null;
  const text = await textOf(history, kept);
  return !POINTER.test(text) && !looksSecret(path, text) && (await matchesVersion(history, text, kept)) ? text : null;
}

/** Three-way merge of versions in Git: the common ancestor and two versions. Returns null on a conflict. */
async function mergeVersions(
  history: History,
  path: string,
  all: (GitVersion | undefined)[],
): Promise<GitVersion | undefined | null> {
  const [first, ours, theirs] = all;
  if (isSame(first, ours)) return theirs;
  if (isSame(first, theirs) || isSame(ours, theirs)) return ours;
  const texts = await Promise.all(all.map((kept) => (kept ? plainTextOf(history, path, kept) : null)));
  const text = texts.includes(null) ? null : mergeTexts(...(texts as [string, string, string]));
  return text === null ? null : { mode: theirs!.mode, id: idOf(text, theirs!.id), text };
}

/** Returns what others changed in a file: all of Git's changes without the commits made here. Null if they can't be separated. */
export async function gitChangeOf(history: History, path: string): Promise<VersionChange | null> {
  const inside = insideOf(history, path);
  const { all, made } = history.ways!;
  const { old, next } = all.get(inside)!;
  let left: GitVersion | undefined | null = next;
  for (const ways of made.toReversed()) {
    const own = ways.get(inside);
    if (own && left !== null) left = await mergeVersions(history, path, [own.next, left, own.old]);
  }
  return left === null ? null : { old, next: left };
}

/** Applies the changes that Git brought to another version of the file. Returns null on a conflict. */
export async function applyGitChange(history: History, path: string, { old, next }: VersionChange, content: Content | null) {
  return mergeVersions(history, path, [old, await asKept(history, content, [old, next]), next]);
}

/** Returns staged files, by path inside the repository. Empty while a merge is open, because staging then means resolving conflicts. */
export async function readStagedFiles(folder: string): Promise<Ways> {
  const place = await stateFolderOf(folder);
  if (!place || OPEN.some((name) => existsSync(join(place, name)))) return new Map();
  const found = await readGit(folder, ["diff", "--cached", "--raw", "--no-abbrev", "--no-ext-diff", ...DIFFER]);
  return waysIn(found.stdout)[0] ?? new Map();
}
