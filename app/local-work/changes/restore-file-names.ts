/**
 * Gives files that a task renamed their old names back, also if files took each other's names. The moves are planned first. No file from
 * before the task is deleted to free a name.
 */
import { randomBytes } from "node:crypto";
import { readdir } from "node:fs/promises";
import { posix } from "node:path";
import { failure } from "../files/resolve-path.ts";
import { type Content, fileIn, hasContent, isCopied, sameContent, sizeIn } from "./change.ts";
import type { FileBackups, HasCopy } from "./file-backups.ts";
import { contentsAt } from "./folder-snapshot.ts";
import { CHANGED, type Failure, type Outcome, renameItem, setContent, setMode } from "./restore-file.ts";
import { type ChangesByPath, foldersAbove, targetsIn } from "./task-changes.ts";

const ASIDE = ".velmo-aside-";

type Options = { remove: (abs: string, content: Content) => Promise<void>; copies: FileBackups; hasCopy: HasCopy };

/** Returns a temporary name beside a path, for an item that has to free its name. */
export const temporaryName = (path: string) =>
  posix.join(posix.dirname(path), `.${posix.basename(path)}${ASIDE}${randomBytes(4).toString("hex")}`);

const isSameFile = (a: Content | null, b: Content | null) => isCopied(a) && isCopied(b) && fileIn(a) === fileIn(b);
/** Compares a secret with a text by size: files whose names look like secrets aren't read. */
const isSecretAsText = (secret: Content | null, text: Content | null) =>
  isCopied(secret) && typeof text === "string" && sizeIn(secret) === Buffer.byteLength(text);

/**
 * Returns old names by present path, for files that were only renamed and files without a backup of their original. All other files are
 * restored from their text or backup.
 */
function oldNames(changes: ChangesByPath, hasCopy: HasCopy): Map<string, string> {
  const names = new Map<string, string>();
  for (const [name, path] of targetsIn(changes)) {
    const before = changes.get(name)?.before ?? null;
    const { after } = changes.get(path)!;
    const isOnlyOne = (isSameFile(before, after) || isSecretAsText(before, after)) && !hasCopy(before);
    if (before !== null && (isOnlyOne || sameContent(before, after))) names.set(path, name);
  }
  return names;
}

/**
 * Groups files that must be renamed together: files that took each other's names, and files that occupy the path of a folder that another
 * one needs.
 */
export function renamedTogether(changes: ChangesByPath, hasCopy: HasCopy): Set<string>[] {
  const names = oldNames(changes, hasCopy);
  const files = new Set([...names].flat());
  const groups = new Map<string, Set<string>>();
  for (const move of targetsIn(changes)) {
    const above = [...foldersAbove(move)].filter((path) => files.has(path));
    const near = [...move.filter((path) => changes.has(path)), ...above];
    const [group = new Set<string>(), ...others] = new Set(near.flatMap((path) => groups.get(path) ?? []));
    for (const path of [...near, ...others.flatMap((other) => [...other])]) groups.set(path, group.add(path));
  }
  return [...new Set(groups.values())].filter((group) => [...group].some((path) => names.has(path)));
}

/** Either all files get their names back, or none. Returns the outcome for each path. */
export async function restoreFileNames(dir: string, group: ChangesByPath, { remove, copies, hasCopy }: Options) {
  const paths = [...group.keys()];
  const found = new Map((await copies.statesOf(dir, [...group])).map((item, at) => [paths[at]!, item]));
  const contentOf = (path: string) => found.get(path)!.content;
  const names = oldNames(group, hasCopy);
  const isBack = (path: string) => hasContent(contentOf(path), group.get(path)!.before, group.get(path)!.after);
  const isLeft = (path: string) => {
    const [now, { before, after }] = [contentOf(path), group.get(path)!];
    // A file gets its old name back even if its content has changed since.
    const isRenamed = isSameFile(now, after) || (typeof now === "string" && typeof after === "string");
    return hasContent(now, after, before) || (names.has(path) && isRenamed);
  };
  // If a file is already restored, only the change still contains its previous permissions.
  const modeOf = (path: string) => (isBack(path) ? group.get(path)!.newMode : undefined) ?? found.get(path)!.mode;
  const outcomes = new Map<string, Outcome>(paths.map((path) => [path, { failed: null, mode: modeOf(path) }]));

  function failAll(path: string, failed: Failure) {
    const error = `It was renamed together with ${path}, which can’t be put back, so it was left as it is.`;
    for (const other of paths) outcomes.set(other, { failed: other === path ? failed : { error, conflict: failed!.conflict } });
    return outcomes;
  }
  const changed = paths.find((path) => contentOf(path) !== null && !isBack(path) && !isLeft(path));
  if (changed !== undefined) return failAll(changed, CHANGED);

  const renamed: [from: string, to: string][] = [];
  async function move(from: string, to: string): Promise<Failure> {
    const failed = await renameItem(dir, from, to).catch((error) => ({
      error: failure("It could not get its old name again", error),
      conflict: false,
    }));
    if (!failed) renamed.push([from, to]);
    return failed;
  }
  async function giveUp(path: string, failed: Failure) {
    for (const [from, to] of renamed.splice(0).reverse()) await move(to, from);
    return failAll(path, failed);
  }

  const moves = new Map([...names].filter(([path, name]) => contentOf(path) !== null && isLeft(path) && !isBack(name)));
  const places = new Map([...moves.keys()].map((path) => [path, path]));
  for (const [path, name] of moves) {
    if (moves.size === 1 && !foldersAbove([path, name]).has(path.length < name.length ? path : name)) continue;
    // The file may be in a folder that has the file's old name.
    const aside = temporaryName(path.startsWith(`${name}/`) ? name : path);
    const failed = await move(path, aside);
    if (failed) return giveUp(path, failed);
    places.set(path, aside);
  }
  const filled = new Set(moves.values());
  for (const name of filled) {
    if (moves.has(name)) continue;
    const { failed } = await setContent(dir, name, { before: null, after: contentOf(name), remove, copies });
    if (failed) return giveUp(name, failed);
  }
  // A folder must be empty before a file can get its name.
  const leftFolders = foldersAbove(moves.keys());
  const inOrder = [...moves].sort(([, a], [, b]) => Number(leftFolders.has(a)) - Number(leftFolders.has(b)));
  for (const [path, name] of inOrder) {
    const { mode } = group.get(name)!;
    const isOtherMode = mode !== undefined && mode !== found.get(path)!.mode;
    const failed = (await move(places.get(path)!, name)) ?? (isOtherMode ? await setMode(dir, name, mode) : null);
    if (failed) return giveUp(path, failed);
  }
  for (const path of paths) {
    const { before, mode } = group.get(path)!;
    if (filled.has(path) || (moves.has(path) ? before === null : isBack(path))) continue;
    const after = moves.has(path) ? null : contentOf(path);
    outcomes.set(path, { ...(await setContent(dir, path, { before, after, mode, remove, copies })), mode: modeOf(path) });
  }
  return outcomes;
}

/** Crash recovery: moves items with temporary names to their old names, or else back to where they were. */
export async function returnSteppedAside(dir: string, lists: readonly ChangesByPath[]) {
  const paths = new Set(lists.flatMap((changes) => [...changes.keys()]));
  const names = new Map(lists.flatMap((changes) => [...targetsIn(changes)].map(([name, path]) => [path, name] as const)));
  let left: { place: string; path: string }[] = [];
  for (const folder of new Set([...paths].map((path) => posix.dirname(path)))) {
    for (const entry of await readdir(posix.join(dir, folder)).catch(() => [])) {
      const path = posix.join(folder, entry.slice(1).split(ASIDE)[0]!);
      if (entry.includes(ASIDE) && paths.has(path)) left.push({ place: posix.join(folder, entry), path });
    }
  }
  const isFree = async (path: string) => (await contentsAt(dir, [path]))[0]!.content === null;
  // If another file has the item's name, the item moves on to its old name, which may free the way for another item.
  for (let before = -1; before !== left.length; ) {
    before = left.length;
    const still: typeof left = [];
    for (const item of left) {
      const name = names.get(item.path);
      const goesOn = name !== undefined && !(await isFree(item.path)) && (await isFree(name));
      if (!goesOn || (await renameItem(dir, item.place, name))) still.push(item);
    }
    left = still;
  }
  for (const { place, path } of left) await renameItem(dir, place, path);
}
