import { readdir } from "node:fs/promises";

/** Folders that hold what tools make, not what a person writes. Nothing searches or tracks them, at any depth. */
export const SKIP_DIRS: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "dist",
  "build",
  "out",
  ".next",
  ".nuxt",
  ".svelte-kit",
  ".turbo",
  ".cache",
  ".parcel-cache",
  "coverage",
  ".venv",
  "venv",
  "__pycache__",
  "target",
  ".gradle",
  "Pods",
  ".idea",
]);

const FOLDERS_AT_ONCE = 16;

/**
 * Walks a folder breadth first, in the order of names, and hands out its files as relative paths with "/". Links are never
 * followed: one could lead out of the folder, or back into itself without end. The walk ends early after `ms`.
 */
export function walkFolder(root: string, ms: number) {
  const end = performance.now() + ms;
  const folders = [""];
  let files: string[] = [];
  /** Links, devices and folders that could not be listed: there, but nobody looked inside. */
  const passedOver: string[] = [];
  /** What was met and is no file: every folder, also those that nothing enters, and every link and device. */
  const others: string[] = [];

  async function list(folder: string) {
    try {
      return await readdir(`${root}/${folder}`, { withFileTypes: true });
    } catch (error) {
      if (folder === "" || (error as NodeJS.ErrnoException).code !== "ENOENT") passedOver.push(folder);
      return [];
    }
  }

  async function lookFurther() {
    const batch = folders.splice(0, FOLDERS_AT_ONCE);
    const listings = await Promise.all(batch.map(list));
    listings.forEach((entries, at) => {
      const prefix = batch[at] ? `${batch[at]}/` : "";
      for (const entry of entries.sort(byName)) {
        const path = prefix + entry.name;
        if (entry.isFile()) {
          files.push(path);
          continue;
        }
        others.push(path);
        if (!entry.isDirectory()) passedOver.push(path);
        else if (!SKIP_DIRS.has(entry.name)) folders.push(path);
      }
    });
  }

  return {
    /** The next files, at most `count`; none when the walk is over. */
    async next(count: number): Promise<string[]> {
      while (files.length < count && folders.length > 0 && performance.now() < end) await lookFurther();
      if (performance.now() >= end) return [];
      const taken = files.slice(0, count);
      files = files.slice(count);
      return taken;
    },
    others: (): readonly string[] => others,
    unfinished: () => files.length > 0 || folders.length > 0,
    /** Everything that is there and was not handed out. A folder among these stands for all that lies in it. */
    unseen: () => [...files, ...folders, ...passedOver],
  };
}

const collator = new Intl.Collator();
const byName = (a: { name: string }, b: { name: string }) => collator.compare(a.name, b.name);
/** The order of paths wherever a person reads a list of them. */
export const comparePaths = collator.compare;
