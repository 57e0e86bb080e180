import { existsSync } from "node:fs";
import { join } from "node:path";
import { readText } from "../../common/read-text.ts";

const SETTINGS = ["settings.gradle", "settings.gradle.kts"];
export const WRAPPER = process.platform === "win32" ? "gradlew.bat" : "gradlew";

/** Output folders of Gradle in a project. */
export const GRADLE_OUTPUTS: readonly string[] = ["build", ".gradle", ".kotlin", "app/build", "app/.cxx"];

/** The Android application plugin, by its id or by its usual names in a version catalog. */
const APPLICATION_PLUGIN = /com\.android\.application|\blibs\.plugins\.android\.?application\b/i;

/** Text of the app's build file, in Groovy or Kotlin. */
export const appBuildFile = (root: string) =>
  ["app/build.gradle", "app/build.gradle.kts"].map((name) => readText(join(root, name))).join("\n");

/** Finds the Gradle project of an Android app. `wrapper`: the project contains its own Gradle wrapper. */
export function gradleAndroid(dir: string): { root: string; wrapper: boolean } | null {
  const hasSettings = (root: string) => SETTINGS.some((name) => existsSync(join(root, name)));
  const android = join(dir, "android");
  const isApp = hasSettings(dir) && APPLICATION_PLUGIN.test(appBuildFile(dir));
  const root = isApp ? dir : hasSettings(android) ? android : null;
  return root === null ? null : { root, wrapper: existsSync(join(root, WRAPPER)) };
}

/** Reads the version from the app's build file. Values are missing if the file computes them. */
export function gradleVersion(root: string): { versionName?: string | undefined; versionCode?: number | undefined } {
  const text = appBuildFile(root);
  const code = /\bversionCode\s*=?\s*(\d+)/.exec(text)?.[1];
  return {
    versionName: /\bversionName\s*=?\s*["']([^"']+)["']/.exec(text)?.[1],
    versionCode: code === undefined ? undefined : Number(code),
  };
}
