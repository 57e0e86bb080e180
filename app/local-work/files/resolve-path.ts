import { lstat, mkdir, realpath } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";

export type Refusal = {
  ok: false;
  error: string;
  missing?: true;
  conflict?: true;
  tooLarge?: true;
  binary?: true;
  folder?: true;
};
export type ResolvedPath = { ok: true; root: string; abs: string; exists: boolean };

export const refuse = (error: string, flags: Omit<Refusal, "ok" | "error"> = {}): Refusal => ({ ok: false, error, ...flags });
/** Returns the system's error code, for the end of a sentence. */
export const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException)?.code ?? "error";
/** Returns an error message with the reason that the system gives. */
export const failure = (what: string, error: unknown): string =>
  ["ENOSPC", "EDQUOT"].includes(codeOf(error)) ? `${what}. The disk is full.` : `${what} (${codeOf(error)}).`;
export const slashed = (path: string): string => path.split(sep).join("/");
export const segmentsOf = (rel: string) => rel.split(/[/\\]+/).filter((segment) => segment !== "" && segment !== ".");

/** Whether a path means the project folder itself. */
export const isFolderItself = (rel: unknown): boolean => typeof rel !== "string" || segmentsOf(rel).length === 0;

/**
 * Whether a path leads into `.git`. Git runs programs that files there define, so pages must not change them, neither by name nor through a
 * link (`resolvePath`).
 */
export const namesGit = (rel: unknown): boolean =>
  typeof rel === "string" && segmentsOf(rel).some((segment) => segment.toLowerCase() === ".git");
export const leadsIntoGit = ({ root, abs }: ResolvedPath): boolean => namesGit(relative(root, abs));

/** Whether a path is the folder or in it. Doesn't resolve links. */
export function contains(root: string, abs: string): boolean {
  const [folder, path] = process.platform === "win32" ? [root.toLowerCase(), abs.toLowerCase()] : [root, abs];
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
export const areNested = (a: string, b: string) => contains(a, b) || contains(b, a);

/** A path as read from the disk, by segments. On Linux, a name may contain "\", which separates names elsewhere. */
export type ExactPath = readonly string[];
const isExact = (rel: unknown): rel is ExactPath => Array.isArray(rel);

async function rootFor(dir: string, rel: unknown): Promise<{ root: string; segments: readonly string[] } | Refusal> {
  const isInside = isExact(rel)
    ? rel.every((name) => name && name !== "." && name !== "..")
    : isInsideFolder(rel) && !isFolderItself(rel);
  if (!isInside) return refuse("That is not a file inside the project folder.");
  try {
    return { root: await realpath(dir), segments: isExact(rel) ? rel : segmentsOf(rel as string) };
  } catch {
    return refuse("The project folder is not there any more.");
  }
}

const absent = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(codeOf(error));

/** Returns the location of an item. Links in its path are resolved, but not the item itself, if that is a link. */
export async function resolveItem(dir: string, rel: unknown): Promise<ResolvedPath | Refusal> {
  const start = await rootFor(dir, rel);
  if ("ok" in start) return start;
  const { root, segments } = start;
  let abs: string;
  try {
    abs = join(await realpath(join(root, ...segments.slice(0, -1))), segments.at(-1)!);
  } catch (error) {
    return absent(error) ? refuse("Its folder is not there.", { missing: true }) : refuse("That file cannot be reached.");
  }
  if (!contains(root, abs)) return refuse("That file is outside the project folder.");
  try {
    await lstat(abs);
    return { ok: true, root, abs, exists: true };
  } catch (error) {
    return absent(error) ? { ok: true, root, abs, exists: false } : refuse("That file cannot be reached.");
  }
}

/** Returns where a path leads, with all links resolved. Returns an error if that is outside the project folder (path traversal). */
export async function resolvePath(dir: string, rel: unknown): Promise<ResolvedPath | Refusal> {
  const start = await rootFor(dir, rel);
  if ("ok" in start) return start;
  const { root, segments } = start;
  let abs: string;
  try {
    abs = await realpath(join(root, ...segments));
  } catch (error) {
    return absent(error) ? resolveItem(dir, rel) : refuse("That file cannot be reached.");
  }
  return contains(root, abs) ? { ok: true, root, abs, exists: true } : refuse("That file is outside the project folder.");
}

/** Creates missing folders above a path, and returns them. Never creates one outside the project folder or in `.git`. */
export async function makeFoldersFor(dir: string, path: ExactPath): Promise<ExactPath[]> {
  const made: ExactPath[] = [];
  for (let depth = 1; depth < path.length; depth++) {
    const folder = await resolvePath(dir, path.slice(0, depth));
    if (!folder.ok || leadsIntoGit(folder)) break;
    if (folder.exists) continue;
    await mkdir(folder.abs).then(
      () => made.push(path.slice(0, depth)),
      () => {},
    );
  }
  return made;
}
