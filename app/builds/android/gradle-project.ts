import { existsSync } from "node:fs";
import { join } from "node:path";
import { readText } from "../../common/read-text.ts";

const SETTINGS = ["settings.gradle", "settings.gradle.kts"];
export const WRAPPER = process.platform === "win32" ? "gradlew.bat" : "gradlew";

/** The build file of the app itself, in whichever of the two languages it is written. */
export const appBuildFile = (root: string) =>
  ["app/build.gradle", "app/build.gradle.kts"].map((name) => readText(join(root, name))).join("\n");

/** The Gradle project of a folder that makes an Android app; `wrapper`: it brings the Gradle that it wants. */
export function gradleAndroid(dir: string): { root: string; wrapper: boolean } | null {
  const hasSettings = (root: string) => SETTINGS.some((name) => existsSync(join(root, name)));
  const android = join(dir, "android");
  const isApp = hasSettings(dir) && appBuildFile(dir).includes("com.android.application");
  const root = isApp ? dir : hasSettings(android) ? android : null;
  return root === null ? null : { root, wrapper: existsSync(join(root, WRAPPER)) };
}

/** What an app's build file says of its version, where it says so in plain words. */
export function gradleVersion(root: string): { versionName?: string | undefined; versionCode?: number | undefined } {
  const text = appBuildFile(root);
  const code = /\bversionCode\s*=?\s*(\d+)/.exec(text)?.[1];
  return {
    versionName: /\bversionName\s*=?\s*["']([^"']+)["']/.exec(text)?.[1],
    versionCode: code === undefined ? undefined : Number(code),
  };
}
