/*
 * Works out how to build an app for Android, as plain data: an ordered list of commands and the
 * places where the APK and AAB will be. It runs none of them and only looks at the disk to decide
 * which steps are needed. Flutter gets its own list. The other kinds end in one Gradle step; for
 * Expo and Capacitor, the steps before it create or update the `android/` folder in which Gradle
 * then runs.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { readManifest, scriptsOf } from "../../local-work/project/packages.ts";
import { installStep, scriptStep } from "../package-steps.ts";
import type { AndroidFormat, BuildRecipe, BuildTarget, RecipeStep } from "../types.ts";
import { expoConfigChanged } from "./expo.ts";
import { gradleAndroid, WRAPPER } from "./gradle-project.ts";

type Options = {
  formats?: readonly AndroidFormat[];
  /** Build from scratch. */
  clean?: boolean;
  /** `android/` is generated from the project's settings and has no manual changes, so a clean build may delete it. */
  generated?: boolean;
  /** Called each time after `android/` was generated, also after a failure. */
  onGenerated?: () => void;
};

/** Lists the steps that build the Android files. Also used for the plan in the approval prompt, so it changes no file. */
export function androidRecipe(dir: string, { via }: BuildTarget, options: Options = {}): BuildRecipe {
  const { formats = ["apk", "aab"], clean = false, generated = false, onGenerated } = options;
  if (via === "flutter") return flutterRecipe(dir, formats);

  // `gradleAndroid` finds the project in the folder itself or in its `android/`. If it finds none,
  // `root` falls back to the folder and the command is plain `gradle`, looked up on the PATH.
  const project = via === "gradle" ? gradleAndroid(dir) : null;
  const root = via === "gradle" ? (project?.root ?? dir) : join(dir, "android");
  // For all kinds but plain Gradle, an earlier step creates the wrapper.
  const wrapper = via !== "gradle" || project?.wrapper ? join(root, WRAPPER) : null;
  const build: RecipeStep = {
    name: `Build ${formats.map((format) => format.toUpperCase()).join(" and ")} with Gradle`,
    command: wrapper ?? "gradle",
    args: [
      "--console=plain",
      ...(clean ? ["clean"] : []),
      ...(formats.includes("apk") ? ["assembleRelease"] : []),
      ...(formats.includes("aab") ? ["bundleRelease"] : []),
    ],
    cwd: root,
    gradle: true,
    ...(wrapper ? { makeExecutable: wrapper } : {}),
  };
  return {
    steps: [
      ...(via === "gradle" ? [] : installStep(dir)),
      ...(via === "expo" ? prebuildStep(dir, { clean, generated, onGenerated }) : []),
      ...(via === "capacitor" ? capacitorSteps(dir) : []),
      build,
    ],
    outputs: { apk: join(root, "app/build/outputs/apk/release"), aab: join(root, "app/build/outputs/bundle/release") },
  };
}

function flutterRecipe(dir: string, formats: readonly AndroidFormat[]): BuildRecipe {
  const step = (name: string, ...args: string[]): RecipeStep => ({ name, command: "flutter", args, cwd: dir });
  // These outputs are files, while the Gradle recipe names folders.
  return {
    steps: [
      step("Get Flutter packages", "pub", "get"),
      ...(formats.includes("apk") ? [{ ...step("Build the APK", "build", "apk", "--release"), gradle: true as const }] : []),
      ...(formats.includes("aab")
        ? [{ ...step("Build the App Bundle", "build", "appbundle", "--release"), gradle: true as const }]
        : []),
    ],
    outputs: {
      apk: join(dir, "build/app/outputs/flutter-apk/app-release.apk"),
      aab: join(dir, "build/app/outputs/bundle/release/app-release.aab"),
    },
  };
}

function prebuildStep(dir: string, { clean, generated, onGenerated }: Options): RecipeStep[] {
  // The folder check is needed because `expoConfigChanged` also returns false if there is no
  // `android/` at all. Without it, a new project would get no prebuild step.
  if (!clean && existsSync(join(dir, "android")) && !expoConfigChanged(dir)) return [];
  // If a clean build finds `generated` false, prebuild still runs, but without `--clean`, so that
  // manual changes aren't deleted with the folder.
  return [
    {
      name: "Generate the Android project (expo prebuild)",
      command: "npx",
      // `--clean` deletes `android/` without a prompt.
      args: ["expo", "prebuild", "--platform", "android", "--no-install", ...(clean && generated ? ["--clean"] : [])],
      cwd: dir,
      env: { CI: "1" },
      ownFault: "expo prebuild failed on the project (app.json, a config plugin or an image it names); see the output.",
      ...(onGenerated && { onEnd: onGenerated }),
    },
  ];
}

function capacitorSteps(dir: string): RecipeStep[] {
  const step = (name: string, command: string, ...args: string[]): RecipeStep => ({ name, command, args, cwd: dir });
  // `cap sync` copies the built web files into an existing platform, so the web build and `cap
  // add` must come first.
  return [
    ...(Object.hasOwn(scriptsOf(readManifest(dir)), "build") ? [scriptStep(dir, "Build the web app", "build")] : []),
    ...(existsSync(join(dir, "android")) ? [] : [step("Add the Android platform", "npx", "cap", "add", "android")]),
    step("Copy the web app into Android", "npx", "cap", "sync", "android"),
  ];
}
