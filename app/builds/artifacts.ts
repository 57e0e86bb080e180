/** What a build leaves for people, in the project's `dist/`. */
import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import { isFolder, modifiedAt } from "../common/file-stats.ts";
import { originalFs } from "../common/original-fs.ts";
import { readJson } from "../common/read-json.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../common/retry-busy.ts";

// Among the results are packaged apps, which are moved whole.
const { copyFile, cp, mkdir, rm, writeFile } = originalFs.promises;

const ENDINGS = [".apk", ".aab"];
const distOf = (dir: string) => join(dir, "dist");

const filesIn = (path: string, ending: string): string[] => {
  const stats = statSync(path, { throwIfNoEntry: false });
  const files = !stats ? [] : stats.isDirectory() ? readdirSync(path).map((name) => join(path, name)) : [path];
  return files.filter((file) => extname(file).toLowerCase() === ending);
};

/** Removes what earlier builds left of the given formats, so that none of it can pass for this build's. */
export async function clearOldOutputs(outputs: Record<string, string>, formats: readonly string[]) {
  for (const format of formats) for (const file of filesIn(outputs[format]!, `.${format}`)) await rm(file);
}

/** Of an app that is split by processor, what runs on most phones comes first: all in one, then that of today's phones. */
const PROCESSORS = [/universal/, /^(?!.*(?:armeabi|arm64|x86))/, /arm64-v8a/, /(?:)/];

/** The file of a format that a build made; null when it made none. */
export function builtFile(output: string, format: string): string | null {
  const isStage = (file: string) => output !== file && /unsigned|unaligned/.test(basename(file));
  const files = filesIn(output, `.${format}`).filter((file) => !isStage(file));
  const rankOf = (file: string) => PROCESSORS.findIndex((processor) => processor.test(basename(file)));
  return files.sort((one, other) => rankOf(one) - rankOf(other) || modifiedAt(other) - modifiedAt(one))[0] ?? null;
}

const inUse = (name: string) => new Error(`Could not replace ${name}: it is open in another program. Close it and build again.`);

/** Puts a file into `dist/`, whole or not at all, and answers where it is. */
export async function copyArtifact(source: string, dir: string, name: string): Promise<string> {
  const target = join(distOf(dir), name);
  const part = `${target}.part`;
  await mkdir(distOf(dir), { recursive: true });
  try {
    await copyFile(source, part);
    await renameWhenFree(part, target).catch(() => {
      throw inUse(name);
    });
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  return target;
}

/** Null for a folder. */
export function sizeOf(path: string): number | null {
  const stats = statSync(path);
  return stats.isDirectory() ? null : stats.size;
}

/** What `electron-builder` leaves beside its own notes: where those lie, these are packages and no part of an app. */
const PACKAGES = /\.(?:dmg|pkg|zip|exe|msi|appx|AppImage|deb|rpm|snap|tar\.\w+|blockmap)$|-unpacked$|^mac(?:-\w+)?$/i;
const PACKAGER_NOTES = /^builder-(?:debug|effective-config)\.ya?ml$/;

/** The results of earlier builds in a folder of a project, also of those that somebody ran by hand. */
function earlierResults(dir: string, folder: string): string[] {
  const names = isFolder(join(dir, folder)) ? readdirSync(join(dir, folder)) : [];
  const holdsPackages = names.some((name) => PACKAGER_NOTES.test(name));
  const isResult = (name: string) =>
    ENDINGS.includes(extname(name).toLowerCase()) ||
    (folder === "dist" && ["desktop", "game"].includes(name)) ||
    (holdsPackages && PACKAGES.test(name));
  return names.filter(isResult).map((name) => join(folder, name));
}

/** In the place of a project's build: its earlier results, and the note whose they are. */
const resultsIn = (place: string) => join(place, "results");
const noteIn = (place: string) => join(place, "project.json");

/**
 * Moves earlier results out of the folders that a project builds its web pages into or packs into its app: they would be deleted, or
 * become a part of the next one. They go outside of the project, where no packager looks.
 */
export async function stashArtifacts(dir: string, place: string, folders: readonly string[]) {
  const isAnyThere = folders.some((folder) => earlierResults(dir, folder).length);
  if (!isAnyThere) return;
  await mkdir(place, { recursive: true });
  await writeFile(noteIn(place), JSON.stringify({ dir }));
  for (const folder of folders) {
    // Read one after the other: one folder may lie in another.
    for (const path of earlierResults(dir, folder)) await moveTo(join(resultsIn(place), path), join(dir, path));
  }
}

/** The way back. */
export async function restoreArtifacts(dir: string, place: string) {
  const aside = resultsIn(place);
  if (!existsSync(aside)) return;
  await moveBack(aside, dir);
  await rm(aside, { recursive: true, force: true });
}

/** Removes what a build needed while it ran. Results that could not be put back stay. */
export async function clearPlace(place: string) {
  const rest = existsSync(resultsIn(place)) ? join(place, "work") : place;
  await rm(rest, { recursive: true, force: true });
}

/** Earlier results whose project is no longer in `dir`. */
export type StrandedResults = { dir: string; results: string; wasTold: () => Promise<void> };

/** Puts back what builds had set aside that ended with the application. Answers what has no place any more and nobody was told of. */
export async function putAllResultsBack(workFolder: string, log: (line: string) => void): Promise<StrandedResults[]> {
  const stranded: StrandedResults[] = [];
  for (const name of existsSync(workFolder) ? readdirSync(workFolder) : []) {
    const place = join(workFolder, name);
    const results = resultsIn(place);
    try {
      const { dir, isTold } = (readJson(noteIn(place)) ?? {}) as { dir?: string; isTold?: true };
      if (dir && isFolder(dir)) await restoreArtifacts(dir, place);
      else if (dir && !isTold && existsSync(results)) {
        stranded.push({ dir, results, wasTold: () => writeFile(noteIn(place), JSON.stringify({ dir, isTold: true })) });
      }
      await clearPlace(place);
    } catch (error) {
      log(`Earlier results are still in ${results}: ${(error as Error).message}`);
    }
  }
  return stranded;
}

/** What the project has made under the same name meanwhile is newer, and stays. */
async function moveBack(from: string, to: string) {
  if (!existsSync(to)) await moveTo(to, from);
  else if (statSync(from).isDirectory() && statSync(to).isDirectory()) {
    for (const name of readdirSync(from)) await moveBack(join(from, name), join(to, name));
  }
}

/** Moves a file or folder, also to another disk, in place of what is there. When it fails, both are as they were. */
export async function moveTo(to: string, from: string) {
  // People keep files of their own under the usual endings.
  const old = `${to}.velmo-old`;
  const part = `${to}.velmo-part`;
  const isThere = existsSync(to);
  await mkdir(dirname(to), { recursive: true });
  if (isThere) {
    await rm(old, { recursive: true, force: true });
    await renameWhenFree(to, old).catch(() => {
      throw inUse(basename(to));
    });
  }
  try {
    await renameWhenFree(from, to).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code !== "EXDEV") throw error;
      // Whole or not at all, also when the application ends meanwhile.
      await rm(part, { recursive: true, force: true });
      await cp(from, part, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
      await renameWhenFree(part, to);
    });
  } catch (error) {
    await rm(part, { recursive: true, force: true });
    if (isThere) await renameWhenFree(old, to, FOLDER_RETRIES);
    throw error;
  }
  await rm(from, { recursive: true, force: true });
  await rm(old, { recursive: true, force: true });
}
