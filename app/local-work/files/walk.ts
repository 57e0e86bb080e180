import { readdir } from "node:fs/promises";

/** Folders that hold what tools make, not what a person writes. Nothing searches or tracks them, at any depth. */
const MADE_BY_TOOLS: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  ".next",
  ".nuxt",
  ".svelte-kit",
  ".turbo",
  ".cache",
  ".parcel-cache",
  ".venv",
  "venv",
  "__pycache__",
  ".pytest_cache",
  ".mypy_cache",
  ".ruff_cache",
  ".gradle",
  "Pods",
  ".idea",
]);
/** So are these beside a project that is built. Anywhere else people keep their own files under such names. */
const BUILT: ReadonlySet<string> = new Set(["dist", "build", "out", "coverage", "target"]);
const PROJECT_FILE =
  /^(?:package\.json|deno\.jsonc?|tsconfig\.json|Cargo\.toml|pom\.xml|(?:build|settings)\.gradle(?:\.kts)?|build\.sbt|pyproject\.toml|setup\.(?:py|cfg)|CMakeLists\.txt|meson\.build|makefile|go\.mod|composer\.json|pubspec\.yaml|Podfile)$/i;

/** Whether a folder that is passed over has a name under which people keep files too. */
export const mayHoldWork = (path: string) => BUILT.has(path.slice(path.lastIndexOf("/") + 1));

/** Whether it has the name of what tools make, and can make again. */
export const isMadeByTools = (path: string) => MADE_BY_TOOLS.has(path.slice(path.lastIndexOf("/") + 1));

const FOLDERS_AT_ONCE = 16;

/**
 * Walks a folder breadth first, in the order of names, and hands out its files as relative paths with "/". Links are never
 * followed: one could lead out of the folder, or back into itself without end. The walk ends early after `ms`.
 */
export function walkFolder(root: string, ms: number) {
  const end = performance.now() + ms;
  const folders = [""];
  let files: string[] = [];
  /** Links, devices and folders that are not or could not be listed: there, but nobody looked inside. */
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
      const isProject = entries.some(({ name }) => PROJECT_FILE.test(name));
      for (const entry of entries.sort(byName)) {
        const path = prefix + entry.name;
        if (entry.isFile()) {
          files.push(path);
          continue;
        }
        others.push(path);
        const isMade = MADE_BY_TOOLS.has(entry.name) || (isProject && BUILT.has(entry.name));
        if (entry.isDirectory() && !isMade) folders.push(path);
        else passedOver.push(path);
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
