/** Resolves paths as the system would, and classifies them relative to the task's folder. */
import { type Dirent, existsSync, lstatSync, readdirSync, realpathSync, statSync } from "node:fs";
import { dirname, isAbsolute, join, parse, relative, resolve, sep } from "node:path";
import { isKeynote } from "../../common/keynote.ts";
import { isSecretFile } from "../../common/looks-secret.ts";

/** `guarded`: inside the folder, but files written there may run later without permission, such as Git hooks. */
export type Place = "open" | "secret" | "guarded" | "outside";

/** Returns the names that the disk has: on macOS, `ſ` and `K` (Kelvin) in a path match files with `s` and `k`. */
const realPath = realpathSync.native;

const GUARDED = new Set([".git", ".gitmodules", ".opencode", ".husky", ".vscode", ".velmo", "node_modules"]);
const MAX_ENTRIES = 20_000;

/** Matches alternative file names on Windows, where "ENV~1", ".env::$DATA" and ".env." all open ".env". */
const OTHER_NAME = /~\d|:|[. ]$/;

/** On Windows, converts the paths of Git's bash for other programs: "/c/Users" becomes "c:/Users". */
export const withDrives = (command: string, platform = process.platform) =>
  platform === "win32" ? command.replace(/(?<=^|[\s"'<>=;&|(])\/([a-z])(?=\/)/gi, "$1:") : command;

/**
 * Returns the file that the system would open for a path. Each link is resolved before the next `..`: `link/../x` is next to the link's
 * target. Returns null if that is uncertain.
 */
export function followPath(path: string, from: string, platform = process.platform): string | null {
  if (path.includes("\0")) return null;
  // On Windows, Git's bash has its own root folder, so "/tmp" is another folder there.
  if (platform === "win32" && /^[\\/](?![\\/])/.test(path)) return null;
  const top = isAbsolute(path) ? parse(path).root : "";
  let at: string;
  try {
    at = top || realPath(from);
  } catch {
    return null;
  }
  let missing = false;
  for (const name of path.slice(top.length).split(platform === "win32" ? /[\\/]/ : "/")) {
    if (!name || name === ".") continue;
    if (name === "..") {
      if (missing) return null;
      at = dirname(at);
      continue;
    }
    if (platform === "win32" && OTHER_NAME.test(name)) return null;
    const next = join(at, name);
    if (missing) {
      at = next;
      continue;
    }
    try {
      at = realPath(next);
    } catch (error) {
      // A missing file is fine. A broken link or an unreadable folder isn't.
      if ((error as NodeJS.ErrnoException).code !== "ENOENT" || isLink(next)) return null;
      missing = true;
      at = next;
    }
  }
  return at;
}

function isLink(path: string) {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

export function createPlaces(folder: string, alsoReadable: readonly string[] = []) {
  const real = (path: string) => {
    try {
      return realPath(path);
    } catch {
      return resolve(path);
    }
  };
  const root = real(folder);
  const readable = alsoReadable.map(real);
  /** `relative` ignores case on Windows. */
  const isIn = (path: string, parent: string) => {
    const way = relative(parent, path);
    return !isAbsolute(way) && way.split(sep)[0] !== "..";
  };

  /** Classifies a path for reading, or with `write` for changing it. */
  function placeOf(path: string, from = folder, { write = false } = {}): Place {
    const file = followPath(path, from);
    if (file === null) return "outside";
    if (!isIn(file, root)) return !write && readable.some((parent) => isIn(file, parent)) ? "open" : "outside";
    const inside = relative(root, file);
    if (write && inside.split(sep).some((name) => GUARDED.has(name.toLowerCase()))) return "guarded";
    return (isSecretFile(inside) || isSecretFile(path)) && !isKeynote(file) ? "secret" : "open";
  }

  /** Returns the first file below a folder that a search must not show, or "too many files" above the limit. */
  function secretBelow(path: string, matches: (name: string) => boolean = () => true): string | null {
    const waiting = [path];
    let seen = 0;
    for (let dir = waiting.pop(); dir !== undefined; dir = waiting.pop()) {
      let entries: Dirent[];
      try {
        entries = readdirSync(dir, { withFileTypes: true });
      } catch {
        continue;
      }
      for (const entry of entries) {
        if (++seen > MAX_ENTRIES) return "too many files";
        const file = join(dir, entry.name);
        if (entry.isDirectory()) {
          // Node.js replaces what isn't UTF-8 in a name, and can't open such a folder.
          if (entry.name.includes("\uFFFD")) return relative(root, file);
          if (entry.name !== "node_modules" && entry.name !== ".git") waiting.push(file);
        } else if (matches(entry.name) && isSecretFile(relative(root, file)) && !isKeynote(file)) return relative(root, file);
      }
    }
    return null;
  }

  /**
   * Returns the paths inside the folder that change when a path is written: a link and its target, or the outermost folder that has to be
   * created.
   */
  function changedAt(path: string, from: string): string[] {
    const followed = followPath(path, from);
    const places = [resolve(from, path), ...(followed === null ? [] : [resolve(folder, relative(root, followed))])];
    return places.map((place) => {
      let outermost = place;
      while (!existsSync(dirname(outermost))) outermost = dirname(outermost);
      return outermost;
    });
  }

  return { root, placeOf, secretBelow, changedAt };
}

export type Places = ReturnType<typeof createPlaces>;

export const exists = (path: string) => statSync(path, { throwIfNoEntry: false }) !== undefined;
