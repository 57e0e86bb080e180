/** Build artifacts in the project's `dist/`. */
import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import { isFolder, modifiedAt } from "../common/file-stats.ts";
import { originalFs } from "../common/original-fs.ts";
import { readJson } from "../common/read-json.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../common/retry-busy.ts";

// `originalFs`: artifacts contain packaged Electron apps, whose `.asar` files must be copied as files.
const { copyFile, cp, mkdir, rm, writeFile } = originalFs.promises;

const ENDINGS = [".apk", ".aab"];
const distOf = (dir: string) => join(dir, "dist");

const filesIn = (path: string, ending: string): string[] => {
  const stats = statSync(path, { throwIfNoEntry: false });
  const files = !stats ? [] : stats.isDirectory() ? readdirSync(path).map((name) => join(path, name)) : [path];
  return files.filter((file) => extname(file).toLowerCase() === ending);
};

/** Deletes files of earlier builds from the output folders, so that they can't be taken for results of this build. */
export async function clearOldOutputs(outputs: Record<string, string>, formats: readonly string[]) {
  for (const format of formats) for (const file of filesIn(outputs[format]!, `.${format}`)) await rm(file);
}

/** Preferred variants if an app is split by processor type: universal, unnamed, arm64 (current phones), then any other. */
const PROCESSORS = [/universal/, /^(?!.*(?:armeabi|arm64|x86))/, /arm64-v8a/, /(?:)/];

/** Returns the file that the build produced for a format, or null. */
export function builtFile(output: string, format: string): string | null {
  const isStage = (file: string) => output !== file && /unsigned|unaligned/.test(basename(file));
  const files = filesIn(output, `.${format}`).filter((file) => !isStage(file));
  const rankOf = (file: string) => PROCESSORS.findIndex((processor) => processor.test(basename(file)));
  return files.sort((one, other) => rankOf(one) - rankOf(other) || modifiedAt(other) - modifiedAt(one))[0] ?? null;
}

const fileInUseError = (name: string) =>
  new Error(`Could not replace ${name}: it is open in another program. Close it and build again.`);

/** Copies a file to `dist/` and returns its path. Atomic: it writes a `.part` file and renames it. */
export async function copyArtifact(source: string, dir: string, name: string): Promise<string> {
  const target = join(distOf(dir), name);
  const part = `${target}.part`;
  await mkdir(distOf(dir), { recursive: true });
  try {
    await copyFile(source, part);
    await renameWhenFree(part, target).catch(() => {
      throw fileInUseError(name);
    });
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  return target;
}

/** File size in bytes. Null for a folder. */
export function sizeOf(path: string): number | null {
  const stats = statSync(path);
  return stats.isDirectory() ? null : stats.size;
}

/** Packages made by `electron-builder`. These names count as packages only in a folder that also contains its log files. */
const PACKAGES = /\.(?:dmg|pkg|zip|exe|msi|appx|AppImage|deb|rpm|snap|tar\.\w+|blockmap)$|-unpacked$|^mac(?:-\w+)?$/i;
const PACKAGER_NOTES = /^builder-(?:debug|effective-config)\.ya?ml$/;

/** Artifacts of earlier builds in a project folder, including builds that the person ran without Velmo. */
function earlierArtifacts(dir: string, folder: string): string[] {
  const names = isFolder(join(dir, folder)) ? readdirSync(join(dir, folder)) : [];
  const holdsPackages = names.some((name) => PACKAGER_NOTES.test(name));
  const isResult = (name: string) =>
    ENDINGS.includes(extname(name).toLowerCase()) ||
    (folder === "dist" && ["desktop", "game"].includes(name)) ||
    (holdsPackages && PACKAGES.test(name));
  return names.filter(isResult).map((name) => join(folder, name));
}

/** Stash folder of a project: `results/` contains the artifacts, `project.json` the project's path. */
const stashedArtifacts = (place: string) => join(place, "results");
const stashRecord = (place: string) => join(place, "project.json");

/**
 * Moves artifacts of earlier builds to a stash outside the project during a build. Otherwise the project's web build would delete them, or
 * the packager would include them in the app.
 */
export async function stashArtifacts(dir: string, place: string, folders: readonly string[]) {
  const isAnyThere = folders.some((folder) => earlierArtifacts(dir, folder).length);
  if (!isAnyThere) return;
  await mkdir(place, { recursive: true });
  await writeFile(stashRecord(place), JSON.stringify({ dir }));
  for (const folder of folders) {
    // Sequential, because one of the folders may contain another.
    for (const path of earlierArtifacts(dir, folder)) await moveTo(join(stashedArtifacts(place), path), join(dir, path));
  }
}

/** Moves the stashed artifacts back into the project. */
export async function restoreArtifacts(dir: string, place: string) {
  const aside = stashedArtifacts(place);
  if (!existsSync(aside)) return;
  await mergeBack(aside, dir);
  await rm(aside, { recursive: true, force: true });
}

/** Deletes the build's temporary files. Artifacts that couldn't be restored stay in the stash. */
export async function deleteTemporaryFiles(place: string) {
  const rest = existsSync(stashedArtifacts(place)) ? join(place, "work") : place;
  await rm(rest, { recursive: true, force: true });
}

/** Stashed artifacts whose project folder no longer exists. `wasTold` records that the person was notified. */
export type OrphanedArtifacts = { dir: string; results: string; wasTold: () => Promise<void> };

/**
 * At start-up, restores artifacts that were stashed when the application crashed or quit during a build. Returns those without a project
 * folder, unless the person was already notified.
 */
export async function restoreAllArtifacts(workFolder: string, log: (line: string) => void): Promise<OrphanedArtifacts[]> {
  const stranded: OrphanedArtifacts[] = [];
  for (const name of existsSync(workFolder) ? readdirSync(workFolder) : []) {
    const place = join(workFolder, name);
    const results = stashedArtifacts(place);
    try {
      const { dir, isTold } = (readJson(stashRecord(place)) ?? {}) as { dir?: string; isTold?: true };
      if (dir && isFolder(dir)) await restoreArtifacts(dir, place);
      else if (dir && !isTold && existsSync(results)) {
        stranded.push({ dir, results, wasTold: () => writeFile(stashRecord(place), JSON.stringify({ dir, isTold: true })) });
      }
      await deleteTemporaryFiles(place);
    } catch (error) {
      log(`Earlier results are still in ${results}: ${(error as Error).message}`);
    }
  }
  return stranded;
}

/** If the project has a newer file with the same name, keeps the newer file. */
async function mergeBack(from: string, to: string) {
  if (!existsSync(to)) await moveTo(to, from);
  else if (statSync(from).isDirectory() && statSync(to).isDirectory()) {
    for (const name of readdirSync(from)) await mergeBack(join(from, name), join(to, name));
  }
}

/** Moves a file or folder and replaces the target. Works across disks. If it fails, source and target are unchanged. */
export async function moveTo(to: string, from: string) {
  // Unusual suffixes, so that no file of the person is overwritten.
  const old = `${to}.velmo-old`;
  const part = `${to}.velmo-part`;
  const isThere = existsSync(to);
  await mkdir(dirname(to), { recursive: true });
  if (isThere) {
    await rm(old, { recursive: true, force: true });
    await renameWhenFree(to, old).catch(() => {
      throw fileInUseError(basename(to));
    });
  }
  try {
    await renameWhenFree(from, to).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code !== "EXDEV") throw error;
      // Another disk: copy to a temporary name, then rename, so that a crash leaves no partial target.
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
