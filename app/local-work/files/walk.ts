import { readdir } from "node:fs/promises";

/** Folders that contain generated files. They are never searched or tracked, at any depth. */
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
/** These folders are generated only if they are beside a project file. Elsewhere, people use such names for their own files. */
const BUILT: ReadonlySet<string> = new Set(["dist", "build", "out", "coverage", "target"]);
const PROJECT_FILE =
  /^(?:package\.json|deno\.jsonc?|tsconfig\.json|Cargo\.toml|pom\.xml|(?:build|settings)\.gradle(?:\.kts)?|build\.sbt|pyproject\.toml|setup\.(?:py|cfg)|CMakeLists\.txt|meson\.build|makefile|go\.mod|composer\.json|pubspec\.yaml|Podfile)$/i;

/** Whether a folder that was skipped has a name that people use for their own files, too. */
export const mayHoldWork = (path: string) => BUILT.has(path.slice(path.lastIndexOf("/") + 1));

/** Whether a folder has the name of generated files, which can be generated again. */
export const isMadeByTools = (path: string) => MADE_BY_TOOLS.has(path.slice(path.lastIndexOf("/") + 1));

const FOLDERS_AT_ONCE = 16;

/**
 * Walks a folder breadth-first, in alphabetical order, and returns its files as relative paths with "/". Never follows links, which may
 * lead out of the folder or form a loop. Ends early after `ms`.
 */
export function walkFolder(root: string, ms: number) {
  const end = performance.now() + ms;
  const folders = [""];
  let files: string[] = [];
  /** Links, devices, and folders that were skipped or couldn't be listed. */
  const passedOver: string[] = [];
  /** Everything that isn't a file: all folders, also skipped ones, links and devices. */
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
    /** Returns the next files, at most `count`, or none when the walk has ended. */
    async next(count: number): Promise<string[]> {
      while (files.length < count && folders.length > 0 && performance.now() < end) await lookFurther();
      if (performance.now() >= end) return [];
      const taken = files.slice(0, count);
      files = files.slice(count);
      return taken;
    },
    others: (): readonly string[] => others,
    unfinished: () => files.length > 0 || folders.length > 0,
    /** Returns everything that exists and wasn't returned by `next`. A folder stands for everything in it. */
    unseen: () => [...files, ...folders, ...passedOver],
  };
}

const collator = new Intl.Collator();
const byName = (a: { name: string }, b: { name: string }) => collator.compare(a.name, b.name);
/** Sort order of paths in every list that the person sees. */
export const comparePaths = collator.compare;
