/** What a build leaves for people, in the project's `dist/`. */
import { existsSync, readdirSync, statSync } from "node:fs";
import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { modifiedAt } from "../common/modified-at.ts";

const ENDINGS = [".apk", ".aab"];
const distOf = (dir: string) => join(dir, "dist");
const asideOf = (dir: string) => join(dir, ".velmo/dist");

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

/** Puts a file into `dist/`, whole or not at all, and answers where it is. */
export async function copyArtifact(source: string, dir: string, name: string): Promise<string> {
  const target = join(distOf(dir), name);
  const part = `${target}.part`;
  await mkdir(distOf(dir), { recursive: true });
  try {
    await copyFile(source, part);
    await rename(part, target).catch(() => {
      throw new Error(`Could not replace ${name}: it is open in another program. Close it and build again.`);
    });
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  return target;
}

/** Moves earlier results out of a folder that the project builds its web pages into: they would be deleted, or packed into the app. */
export const setResultsAside = (dir: string) => moveResults(distOf(dir), asideOf(dir));

/** The way back; also for what a build left aside that ended with the application. */
export async function putResultsBack(dir: string) {
  if (!existsSync(asideOf(dir))) return;
  await moveResults(asideOf(dir), distOf(dir));
  await rm(asideOf(dir), { recursive: true });
}

async function moveResults(from: string, to: string) {
  const files = ENDINGS.flatMap((ending) => (existsSync(from) ? filesIn(from, ending) : []));
  if (files.length) await mkdir(to, { recursive: true });
  for (const file of files) await rename(file, join(to, basename(file)));
}
