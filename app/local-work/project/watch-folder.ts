import { type FSWatcher, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join, sep } from "node:path";

const QUIET_MS = 300;
const LOOK_AGAIN_MS = 1_000;
const MAX_FOLDERS = 4_000;
/** macOS and Windows watch a folder recursively. On Linux, each folder is watched separately, except the thousands in node_modules. */
const isWhole = process.platform === "darwin" || process.platform === "win32";

const ignored = (path: string) => path.split(sep).some((part) => part.startsWith(".") || part === "node_modules");

/** Debounce: calls `onChange` once the project's own files have changed and then stayed the same for a moment. Never, if watching fails. */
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
        // The folder itself was removed, and a build may have created a new one in its place.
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

  /** A site's own folder may be missing until its build is done. */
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
