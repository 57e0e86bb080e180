/** Where Git led the repositories in a folder, as their logs and commits tell it: nothing of it hangs on when somebody looks. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { readGit } from "../../git/run-git.ts";
import { type Content, isCopied, linkTarget, sizeIn } from "./change.ts";
import { stateFolderOf } from "./git-branch.ts";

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
export type Way = { old: Kept | undefined; next: Kept | undefined };
export type Ways = ReadonlyMap<string, Way>;
/** What Git brought into a repository, and what was only committed there; null for what it can't tell. */
export type History = { home: string; folder: string; isOpen: boolean; ways: { brought: Ways[]; made: Ways[] } | null };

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
export const MOST_KNOWN = 100;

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
export function createHistories(dir: string) {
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

export const insideOf = ({ home }: History, path: string) => (home ? path.slice(home.length + 1) : path);
const textOf = askOnce(async (folder, id) => (await readGit(folder, ["cat-file", "blob", id])).stdout);
export const isSame = (a: Kept | undefined, b: Kept | undefined) => a?.id === b?.id && a?.mode === b?.mode;

async function sizeOf(history: History, kept: Kept): Promise<number> {
  const size = Number((await readGit(history.folder, ["cat-file", "-s", kept.id])).stdout || Number.NaN);
  const real = size <= LONGEST_POINTER && POINTER.exec(await textOf(history.folder, kept.id))?.[1];
  return real ? Number(real) : size;
}

/** Whether this is what Git wrote there, or would keep of it. Of what isn't kept as text only the size is known. */
export async function isFrom(history: History, content: Content | null, kept: Kept | undefined): Promise<boolean> {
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
export async function plainTextOf(history: History, path: string, kept: Kept): Promise<string | null> {
  const text = await textOf(history.folder, kept.id);
  const isPlain = kept.mode.startsWith("100") && !POINTER.test(text) && !looksSecret(path, text);
  return isPlain && (await isFrom(history, text, kept)) ? text : null;
}
