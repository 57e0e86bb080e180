/**
 * Records that Velmo generated the Android project of an Expo app. Only then may a clean build delete the project and generate it again:
 * the person or the agent may have edited it since.
 */
import { type Dirent, readdirSync, readFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { sha256 } from "../../common/sha256.ts";
import { mergeBuildState, readBuildState } from "../build-state.ts";
import { GRADLE_OUTPUTS } from "./gradle-project.ts";

/** Returns the fingerprint of all files in `android/` except Gradle's output. Null if there are none. */
function fingerprint(dir: string): string | null {
  const root = join(dir, "android");
  const nameOf = (path: string) => relative(root, path).replaceAll(sep, "/");
  const filesIn = (folder: string): string[] =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry: Dirent) => {
      const path = join(folder, entry.name);
      if (!entry.isDirectory()) return [path];
      return GRADLE_OUTPUTS.includes(nameOf(path)) ? [] : filesIn(path);
    });
  try {
    const files = filesIn(root).map((path) => `${sha256(readFileSync(path))} ${nameOf(path)}`);
    return files.length ? sha256(files.sort().join("\n")) : null;
  } catch {
    return null;
  }
}

/** Call it each time after Velmo has written to the generated project. */
export function noteGeneratedProject(dir: string) {
  const generatedAndroid = fingerprint(dir);
  if (generatedAndroid !== (readBuildState(dir).generatedAndroid ?? null)) mergeBuildState(dir, { generatedAndroid });
}

/** Whether Velmo generated the Android project, and its files are unchanged since. */
export function isGeneratedProject(dir: string): boolean {
  const { generatedAndroid } = readBuildState(dir);
  return typeof generatedAndroid === "string" && generatedAndroid === fingerprint(dir);
}
