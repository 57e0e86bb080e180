/*
 * Decides from a folder's package manifest and a few marker files which kinds of app can be built
 * from it. The Android check returns a list of one or none, so the caller can spread it beside the
 * game and desktop targets.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { readText } from "../common/read-text.ts";
import { dependenciesOf, readManifest } from "../local-work/project/packages.ts";
import { gradleAndroid } from "./android/gradle-project.ts";
import type { BuildTarget } from "./types.ts";

const CAPACITOR = ["capacitor.config.ts", "capacitor.config.js", "capacitor.config.json"];

const GAME: BuildTarget = { id: "game", via: "godot", label: "Godot game", toolchains: ["godot"] };
const DESKTOP: BuildTarget = {
  id: "desktop",
  via: "electron",
  label: "Electron desktop app",
  toolchains: ["node"],
  needsNode: true,
};

/** Detects what a folder can be built into, at most one target per kind. Doesn't change any file. */
export function detectBuildTargets(dir: string): BuildTarget[] {
  // Object.hasOwn keeps names that every object inherits from counting as packages.
  const usesElectron = Object.hasOwn(dependenciesOf(readManifest(dir)), "electron");
  return [...androidTarget(dir), ...(existsSync(join(dir, "project.godot")) ? [GAME] : []), ...(usesElectron ? [DESKTOP] : [])];
}

function androidTarget(dir: string): BuildTarget[] {
  const packages = dependenciesOf(readManifest(dir));
  const has = (name: string) => Object.hasOwn(packages, name);
  const android = (via: BuildTarget["via"], label: string, toolchains: string[]): BuildTarget[] => [
    { id: "android", via, label, toolchains, ...(toolchains.includes("node") ? { needsNode: true } : {}) },
  ];
  const gradle = gradleAndroid(dir);

  // Frameworks are tested before plain Gradle, because their projects can contain an Android
  // project too.
  if (/^[ \t]*flutter[ \t]*:/m.test(readText(join(dir, "pubspec.yaml")))) {
    return android("flutter", "Flutter app for Android", ["flutter", "android-sdk"]);
  }
  if (has("expo")) return android("expo", "Expo app for Android", ["android-sdk", "node"]);
  if (has("@capacitor/android") && CAPACITOR.some((name) => existsSync(join(dir, name)))) {
    return android("capacitor", "Capacitor app for Android", ["android-sdk", "node"]);
  }
  // The targets above don't need an Android project yet, since their recipes can create it. The
  // two below do.
  if (!gradle) return [];
  if (has("react-native")) return android("react-native", "React Native app for Android", ["android-sdk", "node"]);
  // Without a wrapper in the project, Gradle itself must be installed as a toolchain.
  return android("gradle", "Android app", gradle.wrapper ? ["android-sdk"] : ["android-sdk", "gradle"]);
}
