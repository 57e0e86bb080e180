import { type FSWatcher, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join, sep } from "node:path";

const QUIET_MS = 300;
const LOOK_AGAIN_MS = 1_000;
const MAX_FOLDERS = 4_000;
/** Linux watches one folder at a time; going through them here leaves out node_modules and its thousands. */
const isWhole = process.platform === "darwin" || process.platform === "win32";

const ignored = (path: string) => path.split(sep).some((part) => part.startsWith(".") || part === "node_modules");

/** Tells when a project's own files have changed and been still for a moment. Where watching fails, nothing is told. */
export function watchFolder(dir: string, onChange: () => void): { close(): void } {
  const watchers = new Map<string, FSWatcher>();
  let timer: NodeJS.Timeout | undefined;
  let missing: NodeJS.Timeout | undefined;
  let closed = false;

  function changed() {
    clearTimeout(timer);
    timer = setTimeout(onChange, QUIET_MS);
  }

  function drop(folder: string) {
    watchers.get(folder)?.close();
    watchers.delete(folder);
  }

  function follow(folder: string) {
    if (closed || watchers.has(folder) || watchers.size >= MAX_FOLDERS) return;
    try {
      const watcher = watch(folder, { recursive: isWhole }, (event, name) => {
        if (name && ignored(name)) return;
        changed();
        if (isWhole || event !== "rename") return;
        if (name !== basename(folder)) return void followBelow(folder);
        // It was removed itself, and a build may have put another one in its place.
        drop(folder);
        follow(folder);
      });
      watcher.on("error", () => drop(folder));
      watchers.set(folder, watcher);
    } catch {
      if (folder === dir) missing = setTimeout(lookAgain, LOOK_AGAIN_MS);
      return;
    }
    if (!isWhole) void followBelow(folder);
  }

  /** A site's own folder may be gone until its build is done. */
  function lookAgain() {
    follow(dir);
    if (watchers.has(dir)) changed();
  }

  async function followBelow(folder: string) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) if (entry.isDirectory() && !ignored(entry.name)) follow(join(folder, entry.name));
  }

  follow(dir);
  return {
    close() {
      closed = true;
      clearTimeout(timer);
      clearTimeout(missing);
      for (const folder of [...watchers.keys()]) drop(folder);
    },
  };
}
