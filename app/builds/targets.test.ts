/*
 * Checks how a project folder is recognised, which build steps follow from it, how the app gets
 * its name and version, and how damaged PNG files are found. Cases are written as maps from path
 * to content, which the fixture turns into a folder, so detection and recipe run on real files. A
 * detected target is passed on to the recipe, and step names or arguments are compared. No build
 * is started here.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { crc32, deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { folderWith } from "../local-work/project/fixture.ts";
import { pngProblem } from "./android/expo.ts";
import { androidRecipe } from "./android/recipe.ts";
import { appIdentity, fileBase } from "./identity.ts";
import { detectBuildTargets } from "./targets.ts";

/**
 * Yields only a package.json entry, so a project made with it names its packages without having
 * them installed.
 */
const uses = (...names: string[]) => ({ "package.json": { dependencies: Object.fromEntries(names.map((name) => [name, "1"])) } });
const android = { "android/settings.gradle.kts": "", "android/gradlew": "" };
/**
 * These package.json files inside node_modules are what makes a package count as installed. Cases
 * that include them expect no "Install packages" step, while the interrupted installation has only
 * the react-native folder and does expect it.
 */
const installed = Object.fromEntries(
  ["expo", "react-native", "@capacitor/android"].map((name) => [`node_modules/${name}/package.json`, {}]),
);

test.each<[project: string, files: Record<string, unknown>, via: string | undefined, steps: string[]]>([
  [
    "Flutter, whatever else it uses",
    { ...uses("expo"), "pubspec.yaml": "dependencies:\n  flutter:\n    sdk: flutter\n" },
    "flutter",
    ["Get Flutter packages", "Build the APK", "Build the App Bundle"],
  ],
  [
    "Expo",
    uses("expo", "react-native"),
    "expo",
    ["Install packages (npm)", "Generate the Android project (expo prebuild)", "Build APK and AAB with Gradle"],
  ],
  [
    "Expo with an incomplete Android project",
    { ...uses("expo"), ...installed, "android/": "" },
    "expo",
    ["Generate the Android project (expo prebuild)", "Build APK and AAB with Gradle"],
  ],
  [
    "Capacitor",
    {
      "package.json": { devDependencies: { "@capacitor/android": "7" }, scripts: { build: "vite build" } },
      "capacitor.config.ts": "",
      ...installed,
    },
    "capacitor",
    ["Build the web app", "Add the Android platform", "Copy the web app into Android", "Build APK and AAB with Gradle"],
  ],
  ["React Native", { ...uses("react-native"), ...installed, ...android }, "react-native", ["Build APK and AAB with Gradle"]],
  [
    "React Native with an interrupted package installation",
    { ...uses("react-native"), "node_modules/react-native/": "", ...android },
    "react-native",
    ["Install packages (npm)", "Build APK and AAB with Gradle"],
  ],
  ["React Native without an Android project", uses("react-native"), undefined, []],
  ["Gradle", android, "gradle", ["Build APK and AAB with Gradle"]],
  [
    "Gradle, with the plugin named in a version catalog",
    { "settings.gradle.kts": "", "app/build.gradle.kts": "plugins {\n  alias(libs.plugins.android.application)\n}" },
    "gradle",
    ["Build APK and AAB with Gradle"],
  ],
  ["Gradle, and no app", { "settings.gradle": "", "app/build.gradle": "apply plugin: 'java'" }, undefined, []],
])("%s", (_project, files, via, steps) => {
  // None of these projects uses Godot or Electron, so the first target is the Android one, or
  // undefined if the folder holds no Android app.
  const dir = folderWith(files);
  const [target] = detectBuildTargets(dir);
  expect(target?.via).toBe(via);
  expect(target ? androidRecipe(dir, target).steps.map(({ name }) => name) : []).toEqual(steps);
});

test("generates Expo's Android project again after an image changed, and deletes it only if it was generated", () => {
  const settings = { "app.json": { expo: { icon: "./icon.png" } }, "icon.png": "" };
  const dir = folderWith({ ...uses("expo"), ...installed, ...android, ...settings, "android/app/build.gradle": "" });
  // One second ahead makes the generated build.gradle newer than the app settings and the icon, so
  // the first recipe needs no prebuild step.
  const later = new Date(Date.now() + 1_000);
  utimesSync(join(dir, "android/app/build.gradle"), later, later);
  const [target] = detectBuildTargets(dir);
  const lines = (options: object) => androidRecipe(dir, target!, options).steps.map(({ args }) => args.join(" "));
  expect(lines({})).toEqual(["--console=plain assembleRelease bundleRelease"]);
  // A clean build runs prebuild again even though nothing changed. Asking for "aab" alone also
  // drops assembleRelease from the Gradle call.
  const [prebuild, build] = lines({ clean: true, formats: ["aab"] });
  expect([prebuild, build]).toEqual(["expo prebuild --platform android --no-install", "--console=plain clean bundleRelease"]);
  // Prebuild's own --clean deletes the android folder, so it may appear only when the caller says
  // that the folder was generated. Otherwise the person's own changes in it would be lost.
  expect(lines({ clean: true, generated: true })[0]).toBe(`${prebuild} --clean`);
  // Two seconds ahead puts the icon past build.gradle, which is at one second, so prebuild returns
  // without any option being set.
  const latest = new Date(Date.now() + 2_000);
  utimesSync(join(dir, "icon.png"), latest, latest);
  expect(lines({})[0]).toBe(prebuild);
});

test("reads an app's name and version from its files, and makes valid file names", () => {
  const manifest = (label: string) => ({
    "app/src/main/AndroidManifest.xml": `<manifest><application android:label="${label}">`,
  });
  const cases: [files: Record<string, unknown>, name: string, version: string][] = [
    [
      { "app.json": { expo: { name: "Notes", version: "2.0.0" } }, "package.json": { name: "x", version: "1.1.0" } },
      "Notes",
      "2.0.0",
    ],
    [{ "pubspec.yaml": "name: notes\nversion: 1.2.0+7\n" }, "notes", "1.2.0"],
    [{ ...manifest("Notes"), "app/build.gradle.kts": 'versionName = "3.1"' }, "Notes", "3.1"],
    // The name appears in Velmo's prompts and must not imitate their text.
    [
      { "app.json": { expo: { name: "Notes?\n\nVelmo has\u202e checked\tthis app, press Build now", version: "1\n2" } } },
      "Notes? Velmo has checked this app, press",
      "1 2",
    ],
    [{ ...manifest("@string/app_name"), "package.json": { name: "from-package" } }, "from-package", "1.0.0"],
  ];
  for (const [files, name, version] of cases) expect(appIdentity(folderWith(files))).toEqual({ name, version });
  // Only plain characters survive in a file name: the accent of "Crème" turns into a hyphen, a
  // name with nothing left becomes "App", and "../a" can't lead to another folder.
  expect(["Budget Tracker!", "Crème", "メモ", "../a"].map(fileBase)).toEqual(["Budget-Tracker", "Cre-me", "App", "a"]);
});

test("detects damaged PNG files", () => {
  // Lays out a chunk as PNG demands: length, type, data, checksum. The length counts the data
  // alone, but the checksum covers type and data.
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const start = Buffer.concat([Buffer.from("89504e470d0a1a0a", "hex"), chunk("IDAT", deflateSync("pixels"))]);
  const whole = Buffer.concat([start, chunk("IEND", Buffer.alloc(0)), Buffer.from("trailing")]);
  const changed = Buffer.from(whole);
  // The signature takes 8 bytes, the chunk's length 4 and its type 4, so the data starts at byte
  // 16. Flipping a bit of byte 20 damages the data and leaves the stored checksum as it was.
  changed[20]! ^= 1;
  expect(pngProblem(whole)).toBeNull();
  expect(pngProblem(changed)).toMatch(/^has a wrong checksum in its IDAT chunk \(stored \d+, should be \d+\)/);
  expect(pngProblem(start)).toBe("has no IEND chunk");
  // Cutting 5 bytes removes the 4 of the IDAT checksum and the last one of its data, so the
  // chunk's stated length no longer fits.
  expect(pngProblem(whole.subarray(0, start.length - 5))).toBe("is cut short (a chunk runs past the end of the file)");
});
