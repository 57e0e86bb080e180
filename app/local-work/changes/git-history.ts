/** Where Git led the repositories in a folder, as their logs and commits tell it: nothing of it hangs on when somebody looks. */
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
 * How Git stands in each repository, by its folder; "" for the one at or above the whole folder. That is its commit; while a merge is
 * open, the tree that Git made of both sides, with the marks of its conflicts; and from where and when it came to the commit, since it
 * may come there again.
 */
export type Stands = Record<string, string>;
type State = { log: string; merge: string };
/** From one commit or tree to another. */
type Step = { from: string; to: string };
/** `text`: it was put together here, and Git doesn't have it. */
export type Kept = { mode: string; id: string; text?: string };
export type Way = { old: Kept | undefined; next: Kept | undefined };
type Ways = ReadonlyMap<string, Way>;
/**
 * What became of a repository's files, by path from its folder on: all of it, and of that what was committed here, or taken away by a
 * reset, the oldest first. Null where Git can't tell.
 */
export type History = { home: string; folder: string; stand: string; isOpen: boolean; ways: { all: Ways; made: Ways[] } | null };

const OPEN = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "rebase-merge", "rebase-apply"];
/** What Git LFS keeps in place of a large file. */
const POINTER = /^version https:\/\/git-lfs.*^size (\d+)$/ms;
const LONGEST_POINTER = 1_024;
/** These make a commit of what lies in the folder, and bring nothing. */
const COMMITS = /^(?:commit(?: \((?:amend|initial)\))?|revert):/;
const SETTLES = /^commit \(merge\):/;
const EMPTY_TREES = new Map([
  [40, "4b825dc642cb6eb9a060e54bf8d69288fbee4904"],
  [64, "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321"],
]);
/** So many answers of Git are kept. Of as many files that it brought and a command removed, the texts are fetched from it. */
export const MAX_KNOWN = 100;

/** What Git keeps under an id never changes, and matters at each look. */
function askOnce<Asked extends unknown[], T>(ask: (...asked: Asked) => Promise<T>, isTold: (answer: T) => boolean = () => true) {
  const known = new Map<string, Promise<T>>();
  return (key: string, ...asked: Asked): Promise<T> => {
    const answer = known.get(key) ?? ask(...asked);
    known.delete(key);
    known.set(key, answer);
    if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!);
    // Git may have been too busy.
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

/** The same lines as other repositories have in a file. */
const logInTables = askOnce(async (folder: string) => {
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

export async function standsIn(dir: string, paths: Iterable<string>): Promise<Stands> {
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

/** Reads what Git says of the differences in several steps. */
function waysIn(said: string): Ways[] {
  const steps: Map<string, Way>[] = [];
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

/** The same for any number of commits, which Git tells in one go. */
async function waysOfCommits(folder: string, steps: readonly Step[]): Promise<Ways[] | null> {
  if (steps.length === 0) return [];
  const asked = steps.map(({ from, to }) => (isNothing(from) ? to : `${to} ${from}`));
  const found = await readGit(folder, ["diff-tree", ...DIFFER, "--root", "--stdin"], `${asked.join("\n")}\n`);
  return found.code === 0 ? waysIn(found.stdout) : null;
}

/** What Git makes of the two sides of a merge, before anybody settles its conflicts. */
async function joinedBy(folder: string, { from, to }: Step): Promise<string> {
  const joined = await readGit(folder, ["merge-tree", "--write-tree", from, `${to}^2`]);
  return joined.code === 0 || joined.code === 1 ? joined.stdout.split("\n")[0]! : to;
}

const waysSince = askOnce(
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
        // It may also bring something. What it takes away of earlier commits comes back with an undo.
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

/** Where Git led a repository since it stood so. Null when it brought nothing. */
async function historySince(home: string, folder: string, stand: string, state: State | null): Promise<History | null> {
  const now = state && standIn(state);
  if (!now || now === stand) return null;
  const [head = "", merge = "", ...came] = stand.split(" ");
  const log = linesIn(state.log);
  // Git tidies its log now and then, so the line that led to the commit may be gone.
  const last = log.findIndex((line) => line.to === head && line.came === came.join(" "));
  const at = head === "" ? 0 : last + 1 || log.findIndex(({ from }) => from === head);
  // Another repository is there now.
  if (at < 0) return null;
  const lines = log.slice(at);
  const step = { from: merge || head || (lines[0]?.from ?? ""), to: state.merge || (lines.at(-1)?.to ?? head) };
  if (step.from === step.to || (!merge && !state.merge && lines.every(({ what }) => COMMITS.test(what)))) return null;
  const ways = await waysSince(`${stand}\n${now}\n${folder}`, folder, step, lines, merge);
  return { home, folder, stand: now, isOpen: state.merge !== "", ways };
}

/** Tells in which folder's repository a file lies. */
export function homesIn(dir: string) {
  const homes = new Map<string, string>([["", ""]]);
  function homeOf(folder: string): string {
    const home = homes.get(folder) ?? (existsSync(join(dir, folder, ".git")) ? folder : homeOf(folderOf(folder)));
    homes.set(folder, home);
    return home;
  }
  return (path: string) => homeOf(folderOf(path));
}

/** Asks each repository once. */
export function createHistories(dir: string) {
  const homeOf = homesIn(dir);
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
const textById = askOnce(async (folder: string, id: string) => (await readGit(folder, ["cat-file", "blob", id])).stdout);
const textOf = ({ folder }: Repository, { id, text }: Kept) => text ?? textById(`${folder} ${id}`, folder, id);
export const isSame = (a: Kept | undefined, b: Kept | undefined) => a?.id === b?.id;

const sizeById = askOnce(async (history: Repository, kept: Kept) => {
  const size = Number((await readGit(history.folder, ["cat-file", "-s", kept.id])).stdout || Number.NaN);
  const real = size <= LONGEST_POINTER && POINTER.exec(await textOf(history, kept))?.[1];
  return real ? Number(real) : size;
}, Number.isFinite);

function idOf(text: string, { length }: string): string {
  const bytes = Buffer.from(text);
  const hash = createHash(length === 40 ? "sha1" : "sha256");
  return hash.update(`blob ${bytes.length}\0`).update(bytes).digest("hex");
}

/** Whether this is what Git wrote there, or would keep of it. Of what isn't kept as text only the size is known. */
export async function isFrom(history: Repository, content: Content | null, kept: Kept | undefined): Promise<boolean> {
  if (content === null || !kept) return content === null && !kept;
  if (isCopied(content)) return sizeIn(content) === (await sizeById(`${history.folder} ${kept.id}`, history, kept));
  const text = typeof content === "string" ? content : linkTarget(content);
  return text !== null && [text, text.replaceAll("\r\n", "\n")].some((words) => idOf(words, kept.id) === kept.id);
}

/** What Git would keep of a file: one of the `likely`, where it is that. */
async function asKept(history: History, content: Content | null, likely: (Kept | undefined)[]): Promise<Kept | undefined> {
  for (const kept of likely) if (await isFrom(history, content, kept)) return kept;
  if (isMark(content)) return { mode: "", id: content.mark };
  const { id } = likely.find(Boolean)!;
  return content === null ? undefined : { mode: "100644", id: idOf(content, id), text: content };
}

/** A text of Git's, where that is all it takes to have the file again. */
export async function plainTextOf(history: Repository, path: string, kept: Kept): Promise<string | null> {
  if (!kept.mode.startsWith("100")) return null;
  const text = await textOf(history, kept);
  return !POINTER.test(text) && !looksSecret(path, text) && (await isFrom(history, text, kept)) ? text : null;
}

/** A file with what two versions of it changed of a third; null where that can't be one. */
async function joinKept(history: History, path: string, all: (Kept | undefined)[]): Promise<Kept | undefined | null> {
  const [first, ours, theirs] = all;
  if (isSame(first, ours)) return theirs;
  if (isSame(first, theirs) || isSame(ours, theirs)) return ours;
  const texts = await Promise.all(all.map((kept) => (kept ? plainTextOf(history, path, kept) : null)));
  const text = texts.includes(null) ? null : mergeTexts(...(texts as [string, string, string]));
  return text === null ? null : { mode: theirs!.mode, id: idOf(text, theirs!.id), text };
}

/** What others did to a file: all that Git did, without what was committed here. Null where that can't be told apart. */
export async function broughtInto(history: History, path: string): Promise<Way | null> {
  const inside = insideOf(history, path);
  const { all, made } = history.ways!;
  const { old, next } = all.get(inside)!;
  let left: Kept | undefined | null = next;
  for (const ways of made.toReversed()) {
    const own = ways.get(inside);
    if (own && left !== null) left = await joinKept(history, path, [own.next, left, own.old]);
  }
  return left === null ? null : { old, next: left };
}

/** What a file would be if Git had brought the same into it, and what it was otherwise; null where that can't be told. */
export async function withBrought(history: History, path: string, { old, next }: Way, content: Content | null) {
  return joinKept(history, path, [old, await asKept(history, content, [old, next]), next]);
}

/** What is ready for the next commit, by path from the folder on. Nothing while a merge is open: there it settles the conflicts. */
export async function readyIn(folder: string): Promise<Ways> {
  const place = await stateFolderOf(folder);
  if (!place || OPEN.some((name) => existsSync(join(place, name)))) return new Map();
  const found = await readGit(folder, ["diff", "--cached", "--raw", "--no-abbrev", "--no-ext-diff", ...DIFFER]);
  return waysIn(found.stdout)[0] ?? new Map();
}
