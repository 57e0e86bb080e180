import { lstat, realpath, rename } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { Result } from "../../bridge/records.ts";
import { codeOf, isFolderItself, leadsIntoGit, namesGit, refuse, resolveItem, resolvePath, slashed } from "./resolve-path.ts";

type Missing = { missing: true };
const GONE = "It is not there any more.";

const BAD_NAMES: [(name: string) => boolean, string | ((name: string) => string)][] = [
  [(name) => name.trim() === "", "Give it a name."],
  [(name) => name !== name.trim(), "A name cannot start or end with a space."],
  [(name) => name === "." || name === "..", "That name is taken by the folder itself."],
  [(name) => /[<>:"/\\|?*]/.test(name) || hasControl(name), 'A name cannot hold any of these: < > : " / \\ | ? *'],
  [(name) => /[. ]$/.test(name), "A name cannot end with a dot or a space."],
  [(name) => /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name), (name) => `${name} is a name Windows keeps for itself.`],
  [(name) => name.toLowerCase() === ".git", "That name is Git's own."],
  [(name) => Buffer.byteLength(name) > 255, "That name is too long."],
];
const hasControl = (name: string) => [...name].some((character) => character < " ");

/** Returns why a file or folder can't have this name on some operating system, or null. The project may be used on any of them. */
export function badFileName(name: unknown): string | null {
  const given = typeof name === "string" ? name : "";
  const answer = BAD_NAMES.find(([applies]) => applies(given))?.[1] ?? null;
  return typeof answer === "function" ? answer(given) : answer;
}

/** Renames a file, folder or link within its folder. Never replaces another item. */
export async function renamePath(dir: string, rel: unknown, name: unknown): Promise<Result<{ path: string }, Missing>> {
  if (isFolderItself(rel)) return refuse("The project folder itself is not renamed from here.");
  const inGit = refuse("Files inside .git are not renamed from here: Git runs what is in them.");
  if (namesGit(rel)) return inGit;
  const bad = badFileName(name);
  if (bad !== null) return refuse(bad);
  const at = await resolveItem(dir, rel);
  if (!at.ok) return refuse(at.error);
  if (leadsIntoGit(at)) return inGit;
  if (!at.exists) return refuse(GONE, { missing: true });
  const target = join(dirname(at.abs), String(name));
  const renamed = { ok: true as const, path: slashed(relative(at.root, target)) };
  if (target === at.abs) return renamed;
  try {
    if (!(await isFree(target, at.abs))) return refuse(`${name} is already there.`);
    await rename(at.abs, target);
    return renamed;
  } catch (error) {
    const code = codeOf(error);
    const why = ["EBUSY", "EPERM"].includes(code) ? "it is open in another program, or you may not change it" : code;
    return refuse(`It could not be renamed (${why}).`);
  }
}

/** Whether nothing is at `target`, or only the item itself, on a disk that ignores case. */
async function isFree(target: string, item: string): Promise<boolean> {
  try {
    const there = await lstat(target);
    if (process.platform === "linux" || target.toLowerCase() !== item.toLowerCase()) return false;
    const itself = await lstat(item);
    return there.ino === itself.ino && there.dev === itself.dev;
  } catch (error) {
    if (codeOf(error) === "ENOENT") return true;
    throw error;
  }
}

/** Moves a file, folder or link to the trash. The target of a link stays. */
export async function deletePath(
  dir: string,
  rel: unknown,
  { trash }: { trash?: (abs: string) => Promise<void> },
): Promise<Result<object, Missing>> {
  const itself = refuse("The project folder itself is not deleted from here.");
  if (isFolderItself(rel)) return itself;
  const inGit = refuse("Files inside .git are not deleted from here: Git runs what is in them.");
  if (namesGit(rel)) return inGit;
  if (!trash) return refuse("Deleting is not available here.");
  const at = await resolveItem(dir, rel);
  if (!at.ok) return refuse(at.error);
  if (leadsIntoGit(at)) return inGit;
  if (!at.exists) return refuse(GONE, { missing: true });
  if ((await realpath(at.abs).catch(() => null)) === at.root) return itself;
  try {
    await trash(at.abs);
    return { ok: true };
  } catch (error) {
    const bin = process.platform === "win32" ? "Recycle Bin" : "Trash";
    return refuse(`It could not be moved to the ${bin} (${(error as Error)?.message || codeOf(error)}).`);
  }
}

/** Returns the real location of a path, to open it or to show it in its folder. An empty path is the project folder. */
export async function locatePath(dir: string, rel: unknown): Promise<Result<{ abs: string }, Missing>> {
  if (rel === "" || rel === ".") {
    const abs = await realpath(dir).catch(() => null);
    return abs === null ? refuse("The project folder is not there any more.", { missing: true }) : { ok: true, abs };
  }
  const at = await resolvePath(dir, rel);
  if (!at.ok) return refuse(at.error);
  return at.exists ? { ok: true, abs: at.abs } : refuse(GONE, { missing: true });
}
