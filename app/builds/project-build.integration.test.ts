/*
 * Starts builds through `ProjectBuild` in folders made by `folderWith`, then checks the state they
 * end in, the files they leave and the commands they logged. Small scripts take the place of
 * `expo`, `cap` and `flutter`; Gradle itself runs wherever a test looks at an APK or at the
 * daemon. Each test takes its own `servicesForTest()`, and builds that share one meet what earlier
 * builds left behind, such as a running daemon or a record of the signing key. Several tests
 * depend on that order, so their builds can't be rearranged.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { appendFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { folderWith } from "../local-work/project/fixture.ts";
import { listProcesses } from "../programs/processes.ts";
import type { BuildServices } from "./build-context.ts";
import { mergeBuildState, readBuildState } from "./build-state.ts";
import { describeBuild } from "./describe.ts";
import { androidFiles, servicesForTest } from "./fixture.ts";
import { ProjectBuild } from "./project-build.ts";

// Five Gradle builds run in parallel.
vi.setConfig({ testTimeout: 240_000 });

/** Records the password of the upload key, so that the test can search for leaks. */
function heldKey(services: BuildServices) {
  // Stays empty until a build asks for the key. Every string contains the empty string, so a leak
  // check fails, instead of passing for nothing, if no build ever asked.
  let password = "";
  const uploadKey: BuildServices["uploadKey"] = async (...given) => {
    const key = await services.uploadKey(...given);
    // The parentheses are needed: a line that starts with `{` would be read as a block, not as an
    // assignment.
    ({ password } = key);
    return key;
  };
  // `password` is a function because the value is set only during the build; a plain property
  // would keep the empty string.
  return { password: () => password, uploadKey };
}

/**
 * For builds that end before anything is signed, which spares those tests the making of a real
 * key.
 */
const NO_KEY = { file: "", password: "none", alias: "upload", sha256: "", created: false, migrated: false };
/**
 * `as const` keeps the type `"apk"`, which would otherwise widen to `string`.
 */
const apkOnly = { formats: ["apk" as const] };

/** Replaces `expo prebuild`: writes the version from `app.json` into the Android project. */
const PREBUILD = `#!/usr/bin/env node
const { readFileSync, writeFileSync } = require("node:fs");
const { version, android } = JSON.parse(readFileSync("app.json", "utf8")).expo;
const file = "android/app/build.gradle";
const text = readFileSync(file, "utf8").replace(/versionName '.*'/, "versionName '" + version + "'");
writeFileSync(file, text.replace(/versionCode \\d+/, "versionCode " + android.versionCode));
`;

// Three builds of one project: 1.0.0 gets code 1, 1.1.0 gets code 2, and a third gets code 3
// although the build state has been put back to that of the first.
test.concurrent("each build has the same signer and a higher version code", async () => {
  const services = servicesForTest();
  // The space and the accent check that the whole path through Gradle and the scripts copes with
  // such folder names.
  const folder = "Café menu";
  const files = {
    [`${folder}/app.json`]: { expo: { name: "Budget Tracker!", version: "1.0.0", slug: "budget" } },
    [`${folder}/package.json`]: { dependencies: { expo: "1" } },
    [`${folder}/node_modules/.bin/expo`]: PREBUILD,
    [`${folder}/node_modules/expo/package.json`]: {},
  };
  const dir = join(folderWith({ ...androidFiles(`${folder}/android/`), ...files }), folder);
  // The script is started directly through its `#!` line, which needs the executable bit.
  chmodSync(join(dir, "node_modules/.bin/expo"), 0o755);
  const later = new Date(Date.now() + 1_000);
  // Dates the Gradle file one second ahead, so it is newer than the `app.json` just written.
  // Rewriting `app.json` after the first build reverses that order.
  utimesSync(join(dir, "android/app/build.gradle"), later, later);
  const build = new ProjectBuild(dir, services);
  // Collects the lines of all builds of this test, whereas `build.logs` is emptied at each start.
  const lines: string[] = [];
  build.on("log", (line) => lines.push(line));

  const first = build.start();
  // The second call gets the same promise and its request is ignored: `dist` holds an APK too,
  // although this call asked for an AAB only.
  expect(build.start({ formats: ["aab"] })).toBe(first);
  const made = await first;
  expect(made).toMatchObject({ status: "succeeded", step: "done", error: null, app: { name: "Budget Tracker!" } });
  expect(readdirSync(join(dir, "dist")).sort()).toEqual(["Budget-Tracker-1.0.0.aab", "Budget-Tracker-1.0.0.apk"]);
  expect(describeBuild(made)).toMatch(/ok: APK signed with this app's upload key\nok: AAB signed with this app's upload key/);
  expect(describeBuild(made)).toContain("com.example.notes 1.0.0 (code 1), Android 24+ targeting 29");
  expect(made.warnings).toEqual([expect.stringContaining("Made a new upload key for this app in .velmo/keys/upload.p12")]);

  // Must be read before the next build, which changes this file.
  const stateBefore = readFileSync(join(dir, ".velmo/build-state.json"));
  // Reads the file anew at each call, because builds write the version code into it.
  const settings = () => JSON.parse(readFileSync(join(dir, "app.json"), "utf8")).expo;
  const changed = { ...settings(), version: "1.1.0" };
  writeFileSync(join(dir, "app.json"), JSON.stringify({ expo: changed }));
  const next = await build.start();
  // `toMatchObject` also compares the length of arrays, so this expects exactly two artifacts, the
  // APK first.
  expect(next).toMatchObject({ status: "succeeded", artifacts: [{ versionName: "1.1.0", versionCode: "2" }, { kind: "aab" }] });
  expect(lines).toContain("$ npx expo prebuild --platform android --no-install");

  // Simulates `git checkout` of an older build state.
  writeFileSync(join(dir, ".velmo/build-state.json"), stateBefore);
  expect(await build.start({ formats: ["aab"] })).toMatchObject({ status: "succeeded", artifacts: [{ kind: "aab" }] });
  // Only code has changed: the Android project isn't generated again.
  expect(build.logs.filter(({ line }) => line.startsWith("$"))).toHaveLength(1);
  // The restored state knows only code 1, yet the build uses 3 and not 2, which an earlier build
  // has already used. Nothing else in `app.json` may change.
  expect(settings()).toEqual({ ...changed, android: { versionCode: 3 } });
  expect(readBuildState(dir)).toMatchObject({ android: { versionCode: 3, versionName: "1.1.0" } });

  // The inner `android` folder has the same package name, but the key lies in the `.velmo` folder
  // of its parent. The build must fail here instead of signing the app with a new key.
  expect(await new ProjectBuild(join(dir, "android"), services).start()).toMatchObject({
    status: "failed",
    error: { stage: "signing key", summary: expect.stringContaining("Google Play and phones take no update without it") },
  });

  // The running Gradle daemon was started with the first app's signing key.
  const others = Object.entries(androidFiles()).map(([name, text]) => [name, text.replace("example.notes", "example.tides")]);
  const other = new ProjectBuild(folderWith(Object.fromEntries(others)), services);
  // `succeeded` requires that the checks of the finished APK passed, so it would not appear if the
  // daemon had signed with the key of the first app.
  expect(await other.start(apkOnly)).toMatchObject({ status: "succeeded" });
});

test.concurrent("preserves earlier artifacts without packaging them, and reports an APK with a wrong signature", async () => {
  const services = { ...servicesForTest(), adb: () => "adb" };
  // The build script deletes `dist`, and `cap` then lists `dist` in `packed`. An earlier APK left
  // in place would be lost, and one put back too early would show up in `packed`.
  const dir = folderWith({
    ...androidFiles("android/"),
    "package.json": {
      dependencies: { "@capacitor/android": "1" },
      scripts: { build: "rm -rf dist && mkdir dist && touch dist/index.html" },
    },
    "capacitor.config.json": {},
    "node_modules/@capacitor/android/package.json": {},
    "node_modules/.bin/cap": "#!/bin/sh\nls dist > packed\n",
    "dist/notes-0.9.0.apk": "earlier",
  });
  chmodSync(join(dir, "node_modules/.bin/cap"), 0o755);
  const keytool =
    "-genkeypair -noprompt -alias androiddebugkey -keyalg RSA -storetype PKCS12 -storepass android -dname CN=Debug -keystore";
  // The path is an argument of its own: splitting it at spaces together with the options would
  // break a path that contains one.
  execFileSync("keytool", [...keytool.split(" "), join(dir, "android/app/debug.p12")], { stdio: "ignore" });

  const result = await new ProjectBuild(dir, services).start(apkOnly);
  // A failed check still returns its artifacts, unlike a failed step. The default value makes an
  // empty list fail in the expectations below rather than in the destructuring.
  const [{ file } = { file: "" }] = result.artifacts!;
  expect(result).toMatchObject({ status: "failed", error: { stage: "checking the results", category: "check" } });
  expect(describeBuild(result)).toContain(
    "PROBLEM: APK is NOT signed with this app's upload key (another key, probably a debug key)",
  );
  expect(readdirSync(join(dir, "dist")).sort()).toEqual(["index.html", "notes-0.9.0.apk", basename(file)].sort());
  expect(readFileSync(join(dir, "packed"), "utf8")).toBe("index.html\n");
});

/** Replaces `expo prebuild`: generates a project whose Gradle writes its output folders and fails. */
const GENERATE = `#!/usr/bin/env bash
case "$*" in *--clean*) rm -rf android;; esac
mkdir -p android/app && echo "versionCode 1" > android/app/build.gradle
printf '#!/bin/sh\\nmkdir -p .gradle app/build && date > .gradle/log && date > app/build/log; exit 1\\n' > android/gradlew
`;

test.concurrent("a clean build deletes Expo's Android project only while its files are as Velmo generated them", async () => {
  const dir = folderWith({
    "app.json": { expo: { name: "Notes", version: "1.0.0" } },
    "package.json": { dependencies: { expo: "1" } },
    "node_modules/.bin/expo": GENERATE,
    "node_modules/expo/package.json": {},
  });
  chmodSync(join(dir, "node_modules/.bin/expo"), 0o755);
  // `gradlew` exits with 1, so each of these builds fails. The test looks only at the prebuild
  // command and the generated files.
  const build = new ProjectBuild(dir, { ...servicesForTest(), uploadKey: async () => NO_KEY });
  const isDeleted = async () => {
    // The result is ignored: `start` doesn't reject when the build fails, and `logs` then holds
    // the lines of this build only.
    await build.start({ ...apkOnly, clean: true });
    const [prebuild] = build.logs.filter(({ line }) => line.includes("expo prebuild"));
    return prebuild!.line.endsWith("--clean");
  };
  expect(await isDeleted()).toBe(true);
  // By now `gradlew` has written `.gradle` and `app/build`. Output of Gradle must not count as a
  // change to the project.
  expect(await isDeleted()).toBe(true);
  // Raising the version code changes the generated project, too.
  mergeBuildState(dir, { android: { versionName: "1.0.0", versionCode: 7 } });
  await build.start(apkOnly);
  // The state said 7, so this build uses 8 and writes it into the generated Gradle file. The next
  // clean build must accept that change as the build's own.
  expect(readFileSync(join(dir, "android/app/build.gradle"), "utf8")).toBe("versionCode 8\n");
  expect(await isDeleted()).toBe(true);
  writeFileSync(join(dir, "android/app/Widget.kt"), "class Widget");
  expect(await isDeleted()).toBe(false);
  // Asked twice, because the prebuild in between must not make the added file count as a generated
  // one.
  expect(await isDeleted()).toBe(false);
});

/** Replaces `flutter`: runs the project's Gradle with a changed package name, and copies the APK to Flutter's output folder. */
const FLUTTER = `#!/usr/bin/env bash
[ "$1" = pub ] && exit
cd android && sed -i s/draft/notes/ app/src/main/AndroidManifest.xml
./gradlew assembleRelease && sed -i s/example.notes/example.draft/ app/src/main/AndroidManifest.xml && mkdir -p ../build/app/outputs/flutter-apk && cp app/build/outputs/apk/release/*.apk ../build/app/outputs/flutter-apk/
`;

test.concurrent("signs Flutter builds with the upload key, without its password on a command line", async () => {
  const services = servicesForTest();
  const files = androidFiles("my app/android/");
  const manifest = "my app/android/app/src/main/AndroidManifest.xml";
  // The manifest says `example.draft` before and after the build, and `example.notes` only while
  // Gradle runs. So the name in the APK can't be learned from the project's files.
  const project = {
    ...files,
    [manifest]: files[manifest]!.replace("example.notes", "example.draft"),
    "my app/pubspec.yaml": "name: notes\nflutter:\n",
    "bin/flutter": FLUTTER,
  };
  const root = folderWith(project);
  for (const script of ["my app/android/gradlew", "bin/flutter"]) chmodSync(join(root, script), 0o755);
  // `bin` comes first in `PATH`, so that `flutter` is the script above even on a computer that has
  // Flutter.
  const env = () => ({ ...services.env(), PATH: `${join(root, "bin")}:${process.env.PATH}` });
  const { password, uploadKey } = heldKey(services);
  // Records a different key for this package, so that the build conflicts with an earlier
  // signature.
  services.signed.noteBuild("f".repeat(64), "com.example.notes", { versionName: "1.0.0", versionCode: 1 });
  const build = new ProjectBuild(join(root, "my app"), { ...services, env, uploadKey });
  const over = build.start(apkOnly);
  const commands = new Set<string>();
  const look = async () => {
    for (const { cmd } of await listProcesses()) commands.add(cmd);
  };
  // `pause` resolves to undefined and the build to a snapshot, so the loop lists the processes
  // about every 100 ms until the build is over. A password passed as an argument would be visible
  // in that list.
  while ((await Promise.race([over, pause(100)])) === undefined) await look();
  expect(describeBuild(await over)).toContain("ok: APK signed with this app's upload key");
  // Shows that the sampling did catch Gradle at work; without it, an empty list would pass the
  // next check.
  expect([...commands].join("\n")).toContain("GradleDaemon");
  expect([...commands].join("\n")).not.toContain(password());

  // The package name is known only after the build.
  expect(describeBuild(await over)).toContain("PROBLEM: com.example.notes was signed with another key before");
  // The first build has made the package name known, so the same conflict now stops the build at
  // the signing key instead of showing up in the checks.
  expect(await build.start(apkOnly)).toMatchObject({
    error: { stage: "signing key", summary: expect.stringContaining("not the one that this app was signed with before") },
  });
});

/** A Gradle project whose only task runs this code. */
const gradleFiles = (task: string) => ({
  "settings.gradle": "include ':app'",
  "app/build.gradle": `// com.android.application\ntask assembleRelease { doLast { ${task} } }`,
});

test.concurrent("Stop ends the build's work in the Gradle daemon, even if another build started that daemon", async () => {
  const services = servicesForTest();
  // Starts the Gradle daemon and leaves it idle.
  const earlier = { "app/build/outputs/apk/release/app-release.apk": "of an earlier build" };
  // The project already contains an APK, and its task makes none. The old file must not pass for
  // the result of this build.
  const other = new ProjectBuild(folderWith({ ...gradleFiles("println 'done'"), ...earlier }), services);
  expect(await other.start(apkOnly)).toMatchObject({
    status: "failed",
    error: { stage: "checking the results", summary: "Gradle finished but produced no APK or AAB." },
  });

  // The process id makes the command unique among all processes: with id 4321 it is `sleep
  // 1004321`. A parallel run of the tests can't be mistaken for it.
  const sleeper = `sleep ${1_000_000 + process.pid}`;
  const isAsleep = async () => (await listProcesses()).some(({ cmd }) => cmd === sleeper);
  // The array is joined with commas in the template, which gives Groovy the list
  // `'sleep','1004321'`.
  const build = new ProjectBuild(
    folderWith(gradleFiles(`exec { commandLine ${sleeper.split(" ").map((word) => `'${word}'`)} }`)),
    services,
  );
  const over = build.start(apkOnly);
  // Stopping earlier would end the build before Gradle has started any work, and the test would
  // prove nothing about the daemon.
  await vi.waitUntil(isAsleep, { timeout: 120_000, interval: 200 });
  await build.stop();
  expect(await isAsleep()).toBe(false);
  // Killing the work makes Gradle fail as well, but after a stop the category is `stopped`
  // whatever error came first.
  expect(await over).toMatchObject({ status: "failed", error: { stage: "Build APK with Gradle", category: "stopped" } });
});

test.concurrent("retries a step after a Gradle crash, but not after a compile error", async () => {
  const services = servicesForTest();
  const waits: number[] = [];
  // On the first run, creates the file `crashed` and kills the parent of the shell, which is the
  // Gradle process. On the second run the file exists, so the task goes on to the compile error.
  const crash = "if (!file('crashed').exists()) { file('crashed').text = ''; exec { commandLine 'sh', '-c', 'kill -9 $PPID' } }";
  const dir = folderWith(
    gradleFiles(
      `${crash}; println 'e: file:///Main.kt:3:5 Unresolved reference: x'; throw new GradleException('Compilation error')`,
    ),
  );
  const { password, uploadKey } = heldKey(services);
  // Records the delay and returns at once, so that the test doesn't spend the five seconds.
  const build = new ProjectBuild(dir, { ...services, uploadKey, wait: async (ms) => void waits.push(ms) });
  const result = await build.start(apkOnly);
  expect(result).toMatchObject({
    status: "failed",
    retries: [{ step: "Build APK with Gradle", attempt: 1, category: "daemon" }],
    error: { category: "build", summary: "The code failed to compile. (tried 2 times)", retryable: false },
  });
  expect(result.error?.excerpt).toContain("Main.kt:3:5 Unresolved reference");
  // A single delay: the crash was retried, and the compile error was not.
  expect(waits).toEqual([5_000]);
  // This Gradle version prints all environment variables after a crash.
  const log = build.logs.map(({ line }) => line).join("\n");
  // Shows that the environment was printed, so the missing password means that it was removed from
  // the output.
  expect(log).toContain("android.injected.signing");
  expect(log).not.toContain(password());
  // The retry runs without the daemon, since the plan for a retry may change the step.
  expect(build.logs.filter(({ line }) => line.startsWith("$")).map(({ line }) => line)).toEqual([
    "$ gradle --console=plain assembleRelease",
    "$ gradle --console=plain assembleRelease --no-daemon",
  ]);
});

test.concurrent("fails before the first step with instructions if a build is impossible", async () => {
  const services = servicesForTest();
  const expo = { "package.json": { dependencies: { expo: "1" } }, "node_modules/expo/package.json": {} };
  const gradle = gradleFiles("");
  // The second line is meant for the agent. It belongs in `summary`, and the message for the
  // person must not repeat it.
  const refused = { isError: true, text: "The user declined.\nDo not ask again." };
  // `given` replaces single services for a case. Some cases fail by their data: a write to
  // `/dev/full` reports a full disk, `icon.png` has the content of a GIF, and a `PATH` of
  // `/nowhere` hides every tool.
  const cases: [files: Record<string, unknown>, given: Partial<BuildServices>, stage: string, summary: string][] = [
    [
      { "notes.txt": "" },
      {},
      "detect",
      "An Android build needs an Expo, React Native, Capacitor, Flutter or Gradle Android project in this folder. No buildable project was found.",
    ],
    [
      expo,
      { freeBytes: async () => 2.34e9 },
      "disk space",
      "This build needs about 10.0 GB of free disk space and 2.3 GB is free.",
    ],
    // `askAgain`: the person has just approved the build, so an earlier refusal to install toolchains is ignored.
    [gradle, { ensureToolchains: async (_, { askAgain }) => ({ ...refused, isError: askAgain }) }, "toolchains", refused.text],
    [
      gradle,
      { env: () => ({ ...process.env, PATH: "/nowhere" }), uploadKey: async () => NO_KEY },
      "Build APK with Gradle",
      "gradle was not found: ensure its toolchain.",
    ],
    [
      { "package.json": { dependencies: { expo: "1" } }, "pnpm-lock.yaml": "" },
      { env: () => ({ ...process.env, PATH: "/nowhere" }), uploadKey: async () => NO_KEY },
      "Install packages (pnpm)",
      "pnpm is not installed on this computer",
    ],
    [gradle, { uploadKey: () => appendFile("/dev/full", "key") as never }, "signing key", "The disk is full."],
    [
      { ...expo, "app.json": { expo: { icon: "icon.png", splash: { image: "gone.jpg" } } }, "icon.png": "GIF89a" },
      { uploadKey: async () => NO_KEY },
      "checking the app's images",
      "app.json names images that cannot be built: icon.png (expo.icon) is not a PNG file; gone.jpg (expo.splash.image) does not exist. Write them again as a valid PNG.",
    ],
  ];
  for (const [files, given, stage, summary] of cases) {
    // `given` is spread last, so the disk space case can replace the 1e12 free bytes that let the
    // other cases get past that check.
    const result = await new ProjectBuild(folderWith(files), { ...services, freeBytes: async () => 1e12, ...given }).start(
      apkOnly,
    );
    // The pattern `ry again` in the next check matches both “Try again” and “try again”.
    expect(result).toMatchObject({ status: "failed", error: { stage, summary: expect.stringContaining(summary) } });
    // Messages for the person contain no instructions for the agent.
    expect(result.error!.forPerson).toMatch(/ry again/);
    expect(result.error!.forPerson).not.toMatch(/the user|toolchain/i);
  }
});
