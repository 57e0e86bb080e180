import { type FSWatcher, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, sep } from "node:path";

const QUIET_MS = 300;
const MOST_FOLDERS = 4_000;

const ignored = (path: string) => path.split(sep).some((part) => part.startsWith(".") || part === "node_modules");

/** Tells when a project's own files have changed and been still for a moment. Where watching fails, nothing is told. */
export function watchFolder(dir: string, onChange: () => void): { close(): void } {
  const watchers = new Map<string, FSWatcher>();
  let timer: NodeJS.Timeout | undefined;
  let closed = false;

  function changed() {
    clearTimeout(timer);
    timer = setTimeout(onChange, QUIET_MS);
  }

  function drop(folder: string) {
    watchers.get(folder)?.close();
    watchers.delete(folder);
  }

  function follow(folder: string, recursive: boolean) {
    if (closed || watchers.has(folder) || watchers.size >= MOST_FOLDERS) return;
    try {
      const watcher = watch(folder, { recursive }, (event, name) => {
        if (name && ignored(name)) return;
        changed();
        if (!recursive && event === "rename") void followBelow(folder);
      });
      watcher.on("error", () => drop(folder));
      watchers.set(folder, watcher);
    } catch {
      return;
    }
    if (!recursive) void followBelow(folder);
  }

  /** Linux watches one folder at a time; going through them here leaves out node_modules and its thousands. */
  async function followBelow(folder: string) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
    if (!entries) drop(folder);
    for (const entry of entries ?? []) if (entry.isDirectory() && !ignored(entry.name)) follow(join(folder, entry.name), false);
  }

  follow(dir, process.platform === "darwin" || process.platform === "win32");
  return {
    close() {
      closed = true;
      clearTimeout(timer);
      for (const folder of [...watchers.keys()]) drop(folder);
    },
  };
}
