/**
 * Gives files that a task renamed their old names again, also where they took each other's. Where each has to go is worked out
 * first, and none that was there before the task is ever removed to make room.
 */
import { randomBytes } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { posix } from "node:path";
import { failure } from "../files/place.ts";
import { asGoodAs, type Content, fileIn, isCopied, linkTarget, sizeIn } from "./change.ts";
import type { Copies, HasCopy } from "./copies.ts";
import { CHANGED, type Failure, NO_COPY, renameItem, setContent, setMode } from "./put-file.ts";
import { contentsAt } from "./snapshot.ts";
import { type ChangesByPath, foldersAbove, targetsIn } from "./task-changes.ts";

const ASIDE = ".velmo-aside-";
const MISSING: Failure = { error: "It is not there any more.", conflict: true };

type Options = {
  remove: (abs: string, content: Content) => Promise<void>;
  copies: Copies;
  hasCopy: HasCopy;
  isRedo: boolean;
  /** Texts that were only renamed, to names by which they are not read: see `findRenamedTexts`. */
  renamedTexts: ReadonlySet<string>;
};
type Outcome = {
  failures: Map<string, Failure>;
  /** The permissions that each had until now. */
  modes: Map<string, number | undefined>;
  /** What could not be put back, and where nothing is left of the task's work either. */
  emptied: string[];
};

/** A name beside a path, for what has to make room for a while. */
export const asideOf = (path: string) =>
  posix.join(posix.dirname(path), `.${posix.basename(path)}${ASIDE}${randomBytes(4).toString("hex")}`);

type Known = Pick<Options, "hasCopy" | "isRedo" | "renamedTexts">;

/** Texts that the task only renamed, to a name by which they count as secrets and are not read, such as `.env`. */
export async function findRenamedTexts(dir: string, changes: ChangesByPath): Promise<Set<string>> {
  const found = new Set<string>();
  for (const [name, path] of targetsIn(changes)) {
    const before = changes.get(name)?.before;
    const { after } = changes.get(path)!;
    if (typeof before !== "string" || !isCopied(after) || sizeIn(after) !== Buffer.byteLength(before)) continue;
    const bytes = await readFile(posix.join(dir, path)).catch(() => null);
    if (bytes?.equals(Buffer.from(before))) found.add(path);
  }
  return found;
}

/** Files that have to get their old names again, each with all that it shares a name with. */
export function renamedTogether(changes: ChangesByPath, options: Known): string[][] {
  const targets = targetsIn(changes);
  const names = namesToGive(changes, options);
  const inTheWay = filesForFolders(names);
  const seen = new Set<string>();
  const groups: string[][] = [];
  for (const start of names.keys()) {
    if (seen.has(start)) continue;
    const group = [start];
    seen.add(start);
    // The loop adds to the group that it goes through.
    for (const path of group) {
      for (const next of [changes.get(path)!.from, targets.get(path), ...(inTheWay.get(path) ?? [])]) {
        if (next === undefined || seen.has(next) || !changes.has(next)) continue;
        seen.add(next);
        group.push(next);
      }
    }
    groups.push(group);
  }
  return groups;
}

/** Files in the way of folders: one may have the name of a folder that another file has to go back into, or comes from. */
function filesForFolders(names: ReadonlyMap<string, string>): Map<string, string[]> {
  const met = new Map<string, string[]>();
  const sources = new Map([...names].map(([path, name]) => [name, path]));
  for (const [path, name] of names) {
    const others = [
      ...[...foldersAbove([name])].filter((folder) => names.has(folder)),
      ...[...foldersAbove([path])].flatMap((folder) => sources.get(folder) ?? []),
    ];
    for (const other of others) {
      met.set(path, [...(met.get(path) ?? []), other]);
      met.set(other, [...(met.get(other) ?? []), path]);
    }
  }
  return met;
}

const isKept = (content: Content, hasCopy: HasCopy) =>
  typeof content === "string" || linkTarget(content) !== null || hasCopy(content);

/**
 * By present path, the old name of each file that is still what it was, or what the task made of the only one that there is. What
 * the person has back never takes the name of a lost work of the task.
 */
function namesToGive(changes: ChangesByPath, { hasCopy, isRedo, renamedTexts }: Known): Map<string, string> {
  const names = new Map<string, string>();
  for (const [name, path] of targetsIn(changes)) {
    const before = changes.get(name)?.before ?? null;
    const { after } = changes.get(path)!;
    if (before === null || after === null) continue;
    const isLost = !isKept(before, hasCopy);
    const isHeir = isLost && (!isRedo || isSameFile(before, after));
    const isRenamed = typeof before === typeof after ? asGoodAs(before, after) : isLost && hasSizeOf(before, after);
    if (isHeir || isRenamed || renamedTexts.has(path)) names.set(path, name);
  }
  return names;
}

const isSameFile = (a: Content | null, b: Content | null) => isCopied(a) && isCopied(b) && fileIn(a) === fileIn(b);

const hasSizeOf = (mark: Content, text: Content) =>
  isCopied(mark) && typeof text === "string" && sizeIn(mark) === Buffer.byteLength(text);

export async function giveNamesBack(
  dir: string,
  group: ChangesByPath,
  { remove, copies, hasCopy, isRedo, renamedTexts }: Options,
): Promise<Outcome> {
  const paths = [...group.keys()];
  const found = new Map((await copies.statesOf(dir, [...group])).map((item, at) => [paths[at]!, item]));
  const contentOf = (path: string) => found.get(path)!.content;
  const names = namesToGive(group, { hasCopy, isRedo, renamedTexts });
  // What is gone since can't have its name again, but what it was may be known.
  for (const [path, name] of names) if (contentOf(path) === null && isKept(group.get(name)!.before!, hasCopy)) names.delete(path);

  function refuse(path: string, failed: Failure, emptied: string[] = []): Outcome {
    const error = `It was renamed together with ${path}, which can’t be put back, so it was left as it is.`;
    const others = paths.map((other) => [other, { error, conflict: failed!.conflict }] as const);
    return { failures: new Map([...others, [path, failed]]), modes, emptied };
  }

  // Pictures of one size and time are told apart by what they are on the disk; a copy is none of those that the task found.
  const known = new Set([...group.values()].flatMap(({ before, after }) => [before, after].filter(isCopied).map(fileIn)));
  const isIt = (now: Content | null, then: Content | null) => {
    if (!isCopied(now) || !isCopied(then)) return asGoodAs(now, then);
    return now.mark === then.mark || (!known.has(fileIn(now)) && asGoodAs(now, then));
  };
  const isBack = (path: string) => isIt(contentOf(path), group.get(path)!.before);
  // If a file is back already, only the change still knows which permissions it had until then.
  const modes = new Map(
    paths.map((path) => [path, (isBack(path) ? group.get(path)!.newMode : undefined) ?? found.get(path)!.mode]),
  );
  const isLeft = (path: string) => {
    const [now, { after }] = [contentOf(path), group.get(path)!];
    // Whatever was written into a file since, it is the one that has to get its name again.
    const isRenamed = isSameFile(now, after) || (typeof now === "string" && typeof after === "string");
    return isIt(now, after) || (names.has(path) && isRenamed);
  };

  const changed = paths.find((path) => !isBack(path) && !isLeft(path) && contentOf(path) !== null);
  if (changed !== undefined) return refuse(changed, CHANGED);
  // A copy of another file may look like the one that still has to get its name.
  const isAway = (path: string, name: string) => isSameFile(contentOf(path), group.get(name)!.before);
  const moves = new Map([...names].filter(([path, name]) => isAway(path, name) || !isBack(name)));
  const missing = [...moves.keys()].find((path) => contentOf(path) === null || !isLeft(path));
  if (missing !== undefined) return refuse(missing, MISSING);
  const filled = new Set(moves.values());
  const written = paths.filter((path) => !filled.has(path) && (moves.has(path) || !isBack(path)));
  const unkept = written.find((path) => {
    const { before } = group.get(path)!;
    return before !== null && !isKept(before, hasCopy);
  });
  if (unkept !== undefined) return refuse(unkept, NO_COPY);

  const renamed: [from: string, to: string][] = [];
  async function move(from: string, to: string): Promise<Failure> {
    const failed = await renameItem(dir, from, to).catch((error) => ({
      error: failure("It could not get its old name again", error),
      conflict: false,
    }));
    if (!failed) renamed.push([from, to]);
    return failed;
  }
  const emptied: string[] = [];
  async function giveUp(path: string, failed: Failure): Promise<Outcome> {
    for (const [from, to] of renamed.splice(0).reverse()) await move(to, from);
    return refuse(path, failed, emptied);
  }

  const aside = new Map<string, string>();
  const wantedFolders = foldersAbove(moves.values());
  for (const [path, name] of moves) {
    // It may lie in a folder that has its name, or stand where there has to be one.
    const isInside = path.startsWith(`${name}/`);
    if (!filled.has(path) && !isInside && !wantedFolders.has(path)) continue;
    const place = asideOf(isInside ? name : path);
    const failed = await move(path, place);
    if (failed) return giveUp(path, failed);
    aside.set(path, place);
  }
  for (const name of filled) {
    const content = contentOf(name);
    if (content === null || moves.has(name)) continue;
    const { failed } = await setContent(dir, name, { before: null, after: content, remove, copies });
    if (failed) return giveUp(name, failed);
    emptied.push(name);
  }
  // A folder has to be empty before a file gets its name.
  const leftFolders = foldersAbove(moves.keys());
  const inOrder = [...moves].sort(([, a], [, b]) => Number(leftFolders.has(a)) - Number(leftFolders.has(b)));
  for (const [path, name] of inOrder) {
    const { mode } = group.get(name)!;
    const failed =
      (await move(aside.get(path) ?? path, name)) ??
      (mode === undefined || mode === found.get(path)!.mode ? null : await setMode(dir, name, mode));
    if (failed) return giveUp(path, failed);
  }

  const failures: Outcome["failures"] = new Map();
  for (const path of written) {
    const { before, mode } = group.get(path)!;
    const after = moves.has(path) ? null : contentOf(path);
    const { failed } = await setContent(dir, path, { before, after, mode, remove, copies });
    if (failed) failures.set(path, failed);
  }
  return { failures, modes, emptied: [...failures.keys()].filter((path) => moves.has(path)) };
}

/** After a crash: what had stepped aside for another file goes where it belongs, or else where it was. */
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
  // Where another file has its name by now, it goes on to its own, which may make another one go on.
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
