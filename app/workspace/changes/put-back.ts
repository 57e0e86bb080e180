/** Makes files again what they were. Nothing is destroyed: what is removed or replaced lies in the trash. */
import { randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { chmod, lstat, readdir, rename, rm, rmdir, stat, symlink, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { RejectedChange } from "../../bridge/records.ts";
import { replaceFile } from "../../common/atomic-write.ts";
import { codeOf, failure, leadsIntoGit, makeFoldersFor, type Place, placeItem } from "../files/place.ts";
import { asGoodAs, type Change, type Content, fileIn, isCopied, isFolderMark, isMark, linkTarget } from "./change.ts";
import type { Copies } from "./copies.ts";
import { contentsAt } from "./snapshot.ts";
import { type Changes, followFolder, lostFiles, rowsOf, type TaskChanges, withPartners } from "./task-changes.ts";

export type Trash = (abs: string) => Promise<unknown>;
/** Null when it went well. */
type Failure = { error: string; conflict: boolean } | null;

const FILES_AT_ONCE = 32;
const UNFINISHED = ".velmo-save-";
export const changedBy = (who: string) => `${who} changed this file after the task wrote it, so it was left as it is.`;
const CHANGED: Failure = { error: changedBy("You"), conflict: true };
const NO_COPY: Failure = { error: "Velmo keeps no copy of this kind of file. Look for it in the trash.", conflict: false };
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
  const lost = from === "entries" ? lostFiles(given, await copies.all()) : new Set();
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

  async function alone(path: string) {
    const change = given.get(path)!;
    const { failed, mode } = await setContent(dir, path, { ...change, remove, copies, resuming: changes.undoing });
    settle(path, change, failed, mode);
  }

  /** Gives a file its old name again; what lay under its new name before comes back too. */
  async function moved(path: string) {
    const change = given.get(path)!;
    const source = change.from!;
    const origin = given.get(source)!;
    const [here, there] = await contentsAt(dir, [path, source]);
    const isDone = asGoodAs(here!.content, change.before) && asGoodAs(there!.content, origin.before);
    let failed: Failure = isDone || isSameFile(here!.content, change.after) ? null : CHANGED;
    if (!failed && !isDone) failed = await renameItem(dir, path, source);
    if (!failed && change.before !== null) {
      const { before, mode } = change;
      failed = (await setContent(dir, path, { before, after: null, mode, remove, copies })).failed;
    }
    settle(path, change, failed);
    settle(source, origin, failed);
  }

  async function folder(path: string) {
    const change = changes[from].get(path)!;
    const failed = await renameItem(dir, path, change.from!);
    results.set(path, failed ? { ok: false, ...failed } : { ok: true });
    if (failed) return;
    changes[from].delete(path);
    for (const other of inFolder()) followFolder(other, { from: path, to: change.from! });
    changes[to].set(change.from!, { before: null, after: change.after, from: path });
  }

  const folders = [...wanted].filter((path) => isFolderMark(given.get(path)!.after));
  const moves = [...wanted].filter((path) => !folders.includes(path) && isPlainMove(given, path));
  const inMoves = new Set(moves.flatMap((path) => [path, given.get(path)!.from!]));
  const rest = [...wanted].filter((path) => !inMoves.has(path) && !folders.includes(path));
  // A folder that a task made where a file was must be empty before the file can come back.
  const isNew = (path: string) => given.get(path)!.before === null;
  const steps: [paths: string[], step: (path: string) => Promise<void>, atOnce: number][] = [
    [rest.filter(isNew), alone, FILES_AT_ONCE],
    [moves, moved, 1],
    [rest.filter((path) => !isNew(path)), alone, FILES_AT_ONCE],
    // Inner ones first: they are found by their outer folder's present name.
    [folders.sort((a, b) => b.length - a.length), folder, 1],
  ];
  for (const [paths, step, atOnce] of steps) {
    for (let at = 0; at < paths.length; at += atOnce) {
      const batch = paths.slice(at, at + atOnce);
      if (isEnding()) for (const path of batch) results.set(path, { ok: false, error: LEFT });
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

/** A file that only has to get its old name again: nobody has a copy of it, or it still is what it was. */
function isPlainMove(changes: Changes, path: string): boolean {
  const change = changes.get(path)!;
  const origin = change.from === undefined ? undefined : changes.get(change.from);
  if (!origin || origin.after !== null) return false;
  return isMark(origin.before) || isMark(change.after) || origin.before === change.after;
}

/** The same text, or the same thing on the disk, whatever was written into it since: only its name is changed. */
function isSameFile(a: Content | null, b: Content | null): boolean {
  if (asGoodAs(a, b)) return true;
  return isCopied(a) && isCopied(b) && fileIn(a) === fileIn(b);
}

type Wanted = Pick<Change, "before" | "after" | "mode" | "newMode"> & {
  remove: (abs: string, content: Content) => Promise<void>;
  copies: Copies;
  resuming?: boolean;
};

/** Makes a path hold what it held before, while it is as the task left it. Gives the permissions that it had until now. */
async function setContent(
  dir: string,
  path: string,
  { before, after, mode = 0o644, newMode, remove, copies, resuming }: Wanted,
): Promise<{ failed: Failure; mode?: number }> {
  const [now] = await contentsAt(dir, [path]);
  const { content } = now!;
  if (asGoodAs(content, before)) {
    const at = newMode !== undefined && now!.mode === newMode ? await placeItem(dir, path.split("/")) : null;
    const refused = at && placeProblem(at);
    if (!at?.ok || refused) return { failed: refused, mode: now!.mode };
    const failed = await chmod(at.abs, mode).then(
      () => null,
      (error) => ({ error: failure("Its permissions could not be put back", error), conflict: false }),
    );
    return { failed, mode: now!.mode };
  }
  if (!asGoodAs(content, after) && !(resuming && content === null)) return { failed: CHANGED };
  const link = linkTarget(before);
  const copy = await copies.find(before);
  if (isMark(before) && link === null && !copy) return { failed: NO_COPY };
  if (before !== null && content === null) await makeFoldersFor(dir, path.split("/"));
  const at = await placeItem(dir, path.split("/"));
  const refused = placeProblem(at);
  if (refused || !at.ok) return { failed: refused };
  try {
    if (before === null) {
      await remove(at.abs, content!);
      return { failed: null, mode: now!.mode };
    }
    if (content === null && at.exists) await rmdir(at.abs);
    if (link !== null) {
      if (content !== null) await remove(at.abs, content);
      await symlink(link, at.abs);
      return { failed: null, mode: now!.mode };
    }
    await replaceFile(at.abs, typeof before === "string" ? Buffer.from(before) : createReadStream(copy!), {
      mode,
      overwrite: false,
      temporary: join(dirname(at.abs), `.${basename(at.abs)}${UNFINISHED}${randomBytes(4).toString("hex")}`),
      // The new text is whole on the disk by now, so that a full one costs nothing.
      async beforeMove(temporary) {
        await chmod(temporary, mode);
        if (copy) {
          const { atime, mtimeMs } = await stat(copy);
          await utimes(temporary, atime, mtimeMs / 1_000);
        }
        if (content !== null) await remove(at.abs, content);
      },
    });
    return { failed: null, mode: now!.mode };
  } catch (error) {
    if (["EEXIST", "ENOTEMPTY"].includes(codeOf(error))) return { failed: CHANGED };
    return { failed: { error: failure("It could not be put back", error), conflict: false } };
  }
}

function placeProblem(at: Awaited<ReturnType<typeof placeItem>>): Failure {
  if (!at.ok) return { error: at.error, conflict: false };
  return leadsIntoGit(at) ? { error: "Files inside .git are left alone: Git runs what is in them.", conflict: false } : null;
}

/** Gives a file or folder another name, and never that of something else. */
async function renameItem(dir: string, path: string, name: string): Promise<Failure> {
  await makeFoldersFor(dir, name.split("/"));
  const [at, target] = [await placeItem(dir, path.split("/")), await placeItem(dir, name.split("/"))];
  const refused = placeProblem(at) ?? placeProblem(target);
  if (refused) return refused;
  const [from, to] = [at as Place, target as Place];
  if (!from.exists) return { error: "It is not there any more.", conflict: true };
  try {
    // An emptied folder may be left in its place.
    if (to.exists && (await lstat(to.abs)).isDirectory()) await rmdir(to.abs);
    else if (to.exists) return { error: `${name} is taken by another file.`, conflict: true };
    await rename(from.abs, to.abs);
    return null;
  } catch (error) {
    if (codeOf(error) === "ENOTEMPTY") return { error: `${name} is taken by another folder.`, conflict: true };
    return { error: failure(`It could not be named ${name} again`, error), conflict: false };
  }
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
