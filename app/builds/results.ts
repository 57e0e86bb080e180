/** What a build leaves for people, in the project's `dist/`. */
import { existsSync, readdirSync, statSync } from "node:fs";
import { copyFile, cp, mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { modifiedAt } from "../common/modified-at.ts";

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
    await rename(part, target).catch(() => {
      throw inUse(name);
    });
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  return target;
}

/** What a folder holds now, each with what changes when it is written again. */
export function filesNow(folder: string): Map<string, string> {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return new Map(
    names.map((name) => {
      const { mtimeMs, size, ino } = statSync(join(folder, name), { throwIfNoEntry: false }) ?? {};
      return [name, [mtimeMs, size, ino].join()];
    }),
  );
}

/** The names of what was written into a folder since. */
export const changesSince = (folder: string, before: Map<string, string>): string[] =>
  [...filesNow(folder)].filter(([name, state]) => before.get(name) !== state).map(([name]) => name);

/** Null for a folder. */
export function sizeOf(path: string): number | null {
  const stats = statSync(path);
  return stats.isDirectory() ? null : stats.size;
}

/** Folders in `dist/` that hold nothing but results. */
const RESULT_FOLDERS = ["desktop", "game"];

/**
 * Moves earlier results out of a folder that the project builds its web pages into: they would be deleted, or packed into the app.
 * They go outside of the project, where no packager looks.
 */
export async function setResultsAside(dir: string, aside: string) {
  const dist = distOf(dir);
  const names = existsSync(dist) ? readdirSync(dist) : [];
  for (const name of names) {
    if (!ENDINGS.includes(extname(name).toLowerCase()) && !RESULT_FOLDERS.includes(name)) continue;
    await moveTo(join(aside, name), join(dist, name));
  }
}

/** The way back; also for what a build left aside that ended with the application. */
export async function putResultsBack(dir: string, aside: string) {
  if (!existsSync(aside)) return;
  await moveBack(aside, distOf(dir));
  await rm(aside, { recursive: true, force: true });
}

/** What the project has made under the same name meanwhile is newer, and stays. */
async function moveBack(from: string, to: string) {
  if (!existsSync(to)) await moveTo(to, from);
  else if (statSync(from).isDirectory() && statSync(to).isDirectory()) {
    for (const name of readdirSync(from)) await moveBack(join(from, name), join(to, name));
  }
}

/** Moves a file or folder, also to another disk, in place of what is there. */
export async function moveTo(to: string, from: string) {
  try {
    await mkdir(dirname(to), { recursive: true });
    await rm(to, { recursive: true, force: true });
    await rename(from, to).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code !== "EXDEV") throw error;
      await cp(from, to, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
      await rm(from, { recursive: true });
    });
  } catch (error) {
    if (!["EPERM", "EACCES", "EBUSY"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    throw inUse(basename(to));
  }
}
