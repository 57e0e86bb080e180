import { join } from "node:path";
import { isRecord } from "../../common/is-record.ts";
import { readText } from "../../common/read-text.ts";
import { readBuildState } from "../build-state.ts";
import { readExpo } from "./expo.ts";
import { appBuildFile } from "./gradle-project.ts";

const PACKAGE = /^[a-z]\w*(?:\.[a-z]\w*)+$/i;

/** Package name in the files of an Android project, if it isn't computed. */
function inAndroidProject(root: string) {
  const build = appBuildFile(root);
  return (
    /\bapplicationId\s*=?\s*["']([^"']+)["']/.exec(build)?.[1] ??
    /\bnamespace\s*=?\s*["']([^"']+)["']/.exec(build)?.[1] ??
    /<manifest\b[^>]*\spackage\s*=\s*["']([^"']+)["']/.exec(readText(join(root, "app/src/main/AndroidManifest.xml")))?.[1]
  );
}

function inCapacitorSettings(dir: string) {
  const text = ["json", "ts", "js"].map((ending) => readText(join(dir, `capacitor.config.${ending}`))).join("\n");
  return /\bappId["']?\s*:\s*["']([^"']+)["']/.exec(text)?.[1];
}

/** Package names of a project's app: the one in its files and the one of the last build. They differ if the build computes the name. */
export function packageNames(dir: string): string[] {
  const android = readExpo(dir)?.android;
  const named =
    (isRecord(android) && android.package) ||
    (inAndroidProject(dir) ?? inAndroidProject(join(dir, "android")) ?? inCapacitorSettings(dir));
  const names = [named, readBuildState(dir).package].filter((name) => typeof name === "string" && PACKAGE.test(name));
  return [...new Set(names as string[])];
}
