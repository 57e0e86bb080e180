/** Makes files again what they were. Nothing is destroyed: what is removed or replaced lies in the trash. */
import { readdir, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { RejectedChange } from "../../bridge/records.ts";
import { leadsIntoGit, placeItem } from "../files/place.ts";
import { type Change, type Content, isCopied, isFolderMark } from "./change.ts";
import type { Copies } from "./copies.ts";
import { giveNamesBack, renamedTogether, returnSteppedAside } from "./old-names.ts";
import { type Failure, renameItem, setContent, UNFINISHED } from "./put-file.ts";
import { type Changes, followFolder, lostFiles, rowsOf, type TaskChanges, withPartners } from "./task-changes.ts";

export type Trash = (abs: string) => Promise<unknown>;

const FILES_AT_ONCE = 32;
const SHARED =
  "Something else was at work in this folder when it changed, so it was left as it is. Reject it by itself to put it back.";
const LEFT = "Velmo was closed before this file was put back.";

type Options = {
  trash: Trash;
  copies: Copies;
  /** True as soon as the application ends: what is not done yet can be done after the next start. */
  isEnding: () => boolean;
  /** Every task's changes in this folder: they follow a folder that gets its old name again. */
  inFolder: () => Iterable<TaskChanges>;
};

/**
 * Takes back a task's changes, or with "undone" what was taken back before. Null stands for all but those that may be somebody
 * else's. What is done goes to the other list, turned round.
 */
export async function putBack(
  changes: TaskChanges,
  from: "entries" | "undone",
  asked: readonly string[] | null,
  { trash, copies, isEnding, inFolder }: Options,
): Promise<RejectedChange[]> {
  const to = from === "entries" ? "undone" : "entries";
  const { dir } = changes;
  const given: Changes = new Map(changes[from]);
  const results = new Map<string, Omit<RejectedChange, "path">>();
  const targets = new Map([...given].map(([path, change]) => [change.from, path]));
  const isRedo = from === "undone";
  const hasCopy = await copies.all();
  const lost = from === "entries" ? lostFiles(given, hasCopy) : new Set();
  const shared = withPartners(
    given,
    [...given.keys()].filter((path) => given.get(path)!.shared),
  );
  const all = [...given.keys()].filter((path) => !shared.has(path) && !lost.has(path));
  const wanted = withPartners(given, asked ?? all);
  if (asked === null) {
    const left = rowsOf(given).filter((path) => shared.has(path) && !lost.has(path));
    for (const path of left) results.set(path, { ok: false, shared: true, error: SHARED });
  }

  function settle(path: string, change: Change, failed: Failure, mode?: number) {
    results.set(path, failed ? { ok: false, ...failed } : { ok: true });
    if (failed) return;
    changes[from].delete(path);
    const source = targets.get(path);
    changes[to].set(path, {
      before: change.after,
      after: change.before,
      ...(mode !== undefined && { mode }),
      ...(change.newMode !== undefined && { newMode: change.mode }),
      ...(source !== undefined && { from: source }),
    });
  }

  /** What is removed for now may be wanted again. */
  async function remove(abs: string, content: Content) {
    if (isCopied(content)) await copies.keep(content, abs);
    await trash(abs);
  }

  async function alone([path]: readonly string[]) {
    const change = given.get(path!)!;
    const { failed, mode } = await setContent(dir, path!, { ...change, remove, copies, resuming: changes.undoing });
    settle(path!, change, failed, mode);
  }

  /** Files that took each other's names: either all of them get their old ones again, or none does. */
  async function together(paths: readonly string[]) {
    const group: Changes = new Map(paths.map((path) => [path, given.get(path)!]));
    const options = { remove, copies, hasCopy, isRedo, resuming: changes.undoing };
    const { failures, modes, emptied } = await giveNamesBack(dir, group, options);
    for (const [path, change] of group) settle(path, change, failures.get(path) ?? null, modes.get(path));
    // What is only half back has no way to where it was.
    if (failures.size > 0 && failures.size < group.size) for (const path of paths) changes[to].delete(path);
    for (const path of emptied) {
      const { before, mode } = group.get(path)!;
      if (before === null) changes[from].delete(path);
      else changes[from].set(path, { before, after: null, ...(mode !== undefined && { mode }) });
    }
  }

  async function folder([path = ""]: readonly string[]) {
    const change = changes[from].get(path)!;
    const failed = await renameItem(dir, path, change.from!);
    results.set(path, failed ? { ok: false, ...failed } : { ok: true });
    if (failed) return;
    changes[from].delete(path);
    for (const other of inFolder()) followFolder(other, { from: path, to: change.from! });
    changes[to].set(change.from!, { before: null, after: change.after, from: path });
  }

  const folders = [...wanted].filter((path) => isFolderMark(given.get(path)!.after));
  const files: Changes = new Map([...given].filter(([path, { after }]) => wanted.has(path) && !isFolderMark(after)));
  const groups = renamedTogether(files, { hasCopy, isRedo });
  const grouped = new Set(groups.flat());
  const rest = [...wanted].filter((path) => !grouped.has(path) && !folders.includes(path));
  // A folder that a task made where a file was must be empty before the file can come back.
  const isNew = (path: string) => given.get(path)!.before === null;
  const each = (paths: readonly string[]) => paths.map((path) => [path]);
  const steps: [work: string[][], step: (paths: readonly string[]) => Promise<void>, atOnce: number][] = [
    [each(rest.filter(isNew)), alone, FILES_AT_ONCE],
    [groups, together, 1],
    [each(rest.filter((path) => !isNew(path))), alone, FILES_AT_ONCE],
    // Inner ones first: they are found by their outer folder's present name.
    [each(folders.sort((a, b) => b.length - a.length)), folder, 1],
  ];
  for (const [work, step, atOnce] of steps) {
    for (let at = 0; at < work.length; at += atOnce) {
      const batch = work.slice(at, at + atOnce);
      if (isEnding()) for (const path of batch.flat()) results.set(path, { ok: false, error: LEFT });
      else await Promise.all(batch.map(step));
    }
  }
  if (from === "entries") await removeMadeFolders(changes, asked === null ? null : wanted);
  const gone = { ok: false, error: "That change is not there any more." };
  return (asked ?? [...given.keys()].filter((path) => results.has(path))).map((path) => ({
    path,
    ...(results.get(path) ?? gone),
  }));
}

/** Folders that the task made go with its last file; `null` stands for all of them. */
async function removeMadeFolders({ dir, made }: TaskChanges, paths: ReadonlySet<string> | null) {
  const inner = [...made].sort((a, b) => b.length - a.length);
  for (const folder of inner) {
    if (paths && ![...paths].some((path) => path.startsWith(`${folder}/`))) continue;
    const at = await placeItem(dir, folder.split("/"));
    if (at.ok && at.exists && !leadsIntoGit(at)) await rmdir(at.abs).catch(() => {});
  }
}

/** What a run that was cut off had begun to write beside the files that it put back. */
export async function removeUnfinished({ dir, entries, undone }: TaskChanges) {
  await returnSteppedAside(dir, [entries, undone]);
  const folders = new Set([...entries.keys(), ...undone.keys()].map((path) => dirname(path)));
  for (const folder of folders) {
    const names = await readdir(join(dir, folder)).catch(() => []);
    for (const name of names) {
      const target = name.slice(1).split(UNFINISHED)[0]!;
      const path = folder === "." ? target : `${folder}/${target}`;
      if (!name.includes(UNFINISHED) || !(entries.has(path) || undone.has(path))) continue;
      const at = await placeItem(dir, [...path.split("/").slice(0, -1), name]);
      if (at.ok) await rm(at.abs, { force: true }).catch(() => {});
    }
  }
}
