import { existsSync } from "node:fs";
import { mkdir, stat, writeFile } from "node:fs/promises";
import { availableParallelism, totalmem } from "node:os";
import { join, relative } from "node:path";
import { readText } from "../../common/read-text.ts";
import { builtFile, clearOldOutputs, copyArtifact } from "../artifacts.ts";
import { BuildFailure, type BuildWork, type KindOfBuild, type PreparedBuild, waitFor } from "../build-context.ts";
import { mergeBuildState, readBuildState } from "../build-state.ts";
import { fileBase } from "../identity.ts";
import { inspectAab, inspectApk } from "../signing/inspect.ts";
import { type RunOptions, run } from "../signing/run.ts";
import { injectedSigningEnv, type UploadKey } from "../signing/upload-key.ts";
import type { AndroidFormat, BuildArtifact, BuildRecipe, BuildTarget, PhoneTest } from "../types.ts";
import { expoImageProblems } from "./expo.ts";
import { isGeneratedProject, noteGeneratedProject } from "./generated-project.ts";
import { GRADLE_OUTPUTS, gradleAndroid, gradleVersion } from "./gradle-project.ts";
import { gradleSettings } from "./gradle-settings.ts";
import { packageNames } from "./package-names.ts";
import { androidRecipe } from "./recipe.ts";
import { tryOnPhone } from "./try-on-phone.ts";
import { carryVersionCode, lastBuild, raiseExpoCode } from "./version-code.ts";

const GB = 1e9;
const ACCOUNT = process.platform === "win32" ? "this Windows account" : "your account on this computer";
const FORMATS: readonly AndroidFormat[] = ["apk", "aab"];
const PHRASES: Readonly<Record<AndroidFormat, string>> = {
  apk: "an APK (to install on a phone)",
  aab: "an AAB (for Google Play)",
};

export const androidBuild: KindOfBuild = {
  hint: "An Android build needs an Expo, React Native, Capacitor, Flutter or Gradle Android project in this folder.",
  reason: (appName) => `To build ${appName} as an Android app (APK and AAB).`,
  spaceNeeded({ via }, dir) {
    if (via === "gradle") return 3 * GB;
    // In bytes. The first build downloads Gradle's libraries and the native toolchain.
    return (["android/app/build", "build/app/outputs"].some((path) => existsSync(join(dir, path))) ? 4 : 10) * GB;
  },
  plan(dir, target, { formats: asked = [], clean = false }) {
    const formats = asked.length ? FORMATS.filter((format) => asked.includes(format)) : FORMATS;
    return {
      what: formats.map((format) => PHRASES[format]).join(" and "),
      steps: [
        ...androidRecipe(dir, target, { formats, clean }).steps.map(({ name }) => name),
        "Sign with this project’s own upload key (.velmo/keys, made once and kept out of Git)",
        "Check the result: who signed it, the package name and the version",
        `Copy the ${formats.map((format) => format.toUpperCase()).join(" and ")} to dist/`,
      ],
    };
  },
  prepare,
};

async function prepare(work: BuildWork): Promise<PreparedBuild> {
  const { dir, target, app, request, services, signal, begin, warn } = work;
  const { formats = FORMATS, clean = false } = request;
  begin("signing key");
  const packages = packageNames(dir);
  const key = await services.uploadKey(dir, {
    appName: app.name,
    packages,
    env: work.env,
    interactive: !request.auto,
    signal,
  });
  // Change the project's files only after the signing prompt, which the person may decline.
  const last = lastVersion(work, key);
  const raised = target.via === "expo" ? raiseExpoCode(dir, last) : null;
  if (raised) {
    warn(
      `Raised versionCode to ${raised.code}: version ${last!.versionName} was built before as ${last!.versionCode}, and a phone installs an update only with a higher one.`,
    );
  }

  begin("preparing the build folder");
  const gradle = await gradleOptions(work);
  const env = { ...work.env, ...gradle.env };
  const isGenerated =
    target.via === "expo" &&
    (!existsSync(join(dir, "android")) || isGeneratedProject(dir) || (await isIgnored(dir, "android/", { env, signal })));
  const buildDir = await buildFolder(work, isGenerated);
  // A short copy of the project has an Android project of its own.
  const onGenerated = () => isGenerated && buildDir === dir && noteGeneratedProject(dir);
  if (raised) carryVersionCode(buildDir, raised);
  if (raised) onGenerated();
  const recipe = androidRecipe(buildDir, target, { formats, clean, generated: clean && isGenerated, onGenerated });
  if (key.created) {
    warn(
      `Made a new upload key for this app in ${relative(dir, key.file)} (not committed). Export a backup of it: Google Play only accepts later versions signed with it, and its password is locked to ${ACCOUNT}.`,
    );
  }
  if (key.migrated) {
    warn(
      `The upload key password is now stored encrypted for ${ACCOUNT} (it was in plain text). Export a backup of the key to use it on another computer.`,
    );
  }
  if (target.via === "expo") checkImages(dir);
  await clearOldOutputs(recipe.outputs, formats);
  return {
    recipe,
    env,
    signingEnv: { ...signingEnv(target, key), GRADLE_OPTS: `${env.GRADLE_OPTS} ${gradle.ownProcess(key.sha256)}` },
    secrets: [key.password],
    packedFolders: target.via === "capacitor" ? ["dist"] : [],
    buildDir,
    collect: () => collect({ ...work, env }, buildDir, recipe, formats, key),
  };
}

async function gradleOptions({ env, log, services }: BuildWork) {
  const { gradleHome: long, shortFolders } = services;
  const { home: gradleHome, note } = long && shortFolders ? await shortFolders.gradleHome(long) : { home: long, note: null };
  if (note) log(`[build] ${note}`);
  const settings = gradleSettings({ cpus: availableParallelism(), memoryBytes: totalmem(), gradleHome });
  if (gradleHome) {
    const file = join(gradleHome, "gradle.properties");
    await mkdir(gradleHome, { recursive: true });
    if (readText(file) !== settings.gradleProperties) await writeFile(file, settings.gradleProperties);
  }
  const own = [env.GRADLE_OPTS, settings.env.GRADLE_OPTS].filter(Boolean).join(" ");
  return { ...settings, env: { ...settings.env, GRADLE_OPTS: own } };
}

/** Returns the folder to build in: the project itself, or on Windows a copy with a shorter path. */
async function buildFolder({ dir, target: { via }, log, signal, services: { shortFolders } }: BuildWork, isGenerated: boolean) {
  if (!shortFolders) return dir;
  const without = [
    ...["node_modules", "dist", ".expo", ".velmo"],
    ...(isGenerated ? ["android"] : GRADLE_OUTPUTS.map((name) => `android/${name}`)),
    ...(via === "gradle" || via === "flutter" ? GRADLE_OUTPUTS : []),
  ];
  // `always` for Expo: its live preview keeps files in the project open, which blocks the build.
  const place = await shortFolders.buildFolder(dir, { always: via === "expo", without, signal });
  if (place.note) log(`[build] ${place.note}`);
  return place.dir;
}

/**
 * Environment variables that pass the signing key to Gradle. On Linux, Flutter runs `gradlew` with `sh`, and dash drops variables with dots
 * in their names. So for Flutter, the key is passed in JAVA_TOOL_OPTIONS.
 */
function signingEnv({ via }: BuildTarget, key: UploadKey): Record<string, string> {
  const variables = injectedSigningEnv(key);
  if (via !== "flutter" || process.platform !== "linux") return variables;
  const options = Object.entries(variables).map(
    ([name, value]) => `"-D${name.replace("ORG_GRADLE_PROJECT_", "org.gradle.project.")}=${value}"`,
  );
  return { JAVA_TOOL_OPTIONS: options.join(" ") };
}

const isIgnored = (dir: string, path: string, using: RunOptions) =>
  run("git", ["check-ignore", "--quiet", "--", path], { ...using, cwd: dir }).then(
    () => true,
    () => false,
  );

function checkImages(dir: string) {
  const problems = expoImageProblems(dir);
  if (!problems.length) return;
  const [images, them] = problems.length > 1 ? ["images", "them"] : ["an image", "it"];
  const list = problems.map(({ field, file, problem }) => `${file} (${field}) ${problem}`).join("; ");
  throw new BuildFailure({
    stage: "checking the app's images",
    category: "build",
    summary: `app.json names ${images} that cannot be built: ${list}. Write ${them} again as a valid PNG.`,
    forPerson: `The app’s settings name ${images} that can’t be used. Ask the agent to make ${them} again, then try again.`,
    excerpt: problems.map(({ field, file, problem }) => `${field}: ${file} ${problem}`).join("\n"),
  });
}

type Inspected = Partial<Awaited<ReturnType<typeof inspectApk>>> & { certSha256: string | null };

/** Copies the built files to `dist/` and checks their signatures. */
async function collect(
  work: BuildWork,
  buildDir: string,
  { outputs }: BuildRecipe,
  formats: readonly AndroidFormat[],
  key: UploadKey,
) {
  const { dir, app, env, signal } = work;
  const checks: { ok: boolean; what: string }[] = [];
  const artifacts: BuildArtifact[] = [];
  let apk: Inspected | undefined;
  for (const format of formats) {
    const name = format.toUpperCase();
    const built = builtFile(outputs[format]!, format);
    if (!built) {
      checks.push({ ok: false, what: `${name}: Gradle produced no .${format} in ${relative(dir, outputs[format]!)}` });
      continue;
    }
    const file: Inspected =
      format === "apk" ? await inspectApk(built, { env, signal }) : await inspectAab(built, { env, signal });
    if (format === "apk") apk = file;
    const { certSha256, ...manifest } = file;
    const version = (apk?.versionName || app.version).replace(/[^\w.-]/g, "");
    const copy = await copyArtifact(built, dir, `${fileBase(app.name)}-${version}.${format}`);
    checks.push({ ok: certSha256 === key.sha256, what: signedBy(name, certSha256, key) });
    artifacts.push({ kind: format, file: copy, bytes: (await stat(copy)).size, ...manifest });
  }
  if (!artifacts.length) throw new BuildFailure({ category: "build", summary: "Gradle finished but produced no APK or AAB." });
  const name = apk?.package ?? packageNames(dir)[0];
  // The next build needs the package name before signing.
  if (name && readBuildState(dir).package !== name) mergeBuildState(dir, { package: name });
  const signers = name ? work.services.signed.signersOf(name) : [];
  if (signers.length && !signers.includes(key.sha256)) {
    const what = `${name} was signed with another key before, so phones and Google Play refuse this as its update: build again, and Velmo asks which key to use`;
    checks.push({ ok: false, what });
  } else {
    noteBuild(work, buildDir, apk, key);
  }
  const builtApk = artifacts.find(({ kind }) => kind === "apk");
  const phoneTest = await tryIt(work, builtApk, checks).catch((error): PhoneTest => {
    // All files are finished, so Stop ends only this test.
    if (work.signal.aborted) return { ran: false, detail: "The test on Velmo's emulator phone was stopped." };
    throw error;
  });
  return { artifacts, checks, isSound: checks.every(({ ok }) => ok), phoneTest };
}

/** Installation errors that the phone causes, not the APK: it is full, busy or too slow. */
const PHONE_ERRORS = /INSTALL_FAILED_(?:INSUFFICIENT_STORAGE|MEDIA_UNAVAILABLE|VERIFICATION_TIMEOUT|INTERNAL_ERROR|ABORTED)/;

/**
 * Tests the APK on the agent's phone. The build fails only if the phone refuses the APK or the app crashes: other problems may be caused by
 * the phone.
 */
async function tryIt(work: BuildWork, apk: BuildArtifact | undefined, checks: { ok: boolean; what: string }[]) {
  const { env, services, signal, request, begin, warn } = work;
  if (!apk || !services.adb || request.testOnPhone === false) return null;
  begin("trying it on the agent phone");
  const wait = (ms: number) => (services.wait ?? waitFor)(ms, signal);
  const test = await tryOnPhone({ apk: apk.file, packageName: apk.package, adb: services.adb(), env, signal, wait });
  if (!test.ran) return test;
  if ("step" in test) {
    const isRefused = /INSTALL_(?:PARSE_)?FAILED_/.test(test.detail) && !PHONE_ERRORS.test(test.detail);
    if (isRefused) checks.push({ ok: false, what: `On the agent phone: it refused the APK: ${test.detail}` });
    else warn(`On the agent phone: install failed: ${test.detail}`);
  } else if (test.crash) checks.push({ ok: false, what: "On the agent phone: it crashed on start" });
  else if (test.inFront) checks.push({ ok: true, what: "Installed and opened on the agent phone; it stayed open" });
  else warn("On the agent phone: it did not stay in front after opening");
  return test;
}

const lastVersion = ({ dir, services: { signed } }: BuildWork, { sha256 }: UploadKey) =>
  lastBuild(dir, (name) => signed.lastBuild(sha256, name));

function signedBy(name: string, certSha256: string | null, key: UploadKey) {
  if (certSha256 === key.sha256) return `${name} signed with this app's upload key`;
  const why = certSha256 ? "another key, probably a debug key" : "no signature found";
  return `${name} is NOT signed with this app's upload key (${why}): the project's build.gradle may set its own signing config for release`;
}

/** Stores the signer and the highest version code. Phones reject an update without a higher code. */
function noteBuild(work: BuildWork, buildDir: string, apk: Inspected | undefined, key: UploadKey) {
  const { dir, app, warn, target, services } = work;
  const root = target.via === "gradle" ? (gradleAndroid(buildDir)?.root ?? buildDir) : join(buildDir, "android");
  const versionName = apk?.versionName ?? gradleVersion(root).versionName ?? app.version;
  // The version code may be computed in `build.gradle`, and an AAB doesn't show it. Flutter manages version codes itself.
  const versionCode = target.via === "flutter" ? 0 : Number(apk?.versionCode ?? gradleVersion(root).versionCode) || 0;
  const last = lastVersion(work, key);
  for (const name of packageNames(dir)) services.signed.noteBuild(key.sha256, name, { versionName, versionCode });
  if (!versionCode) return;
  if (last && versionCode <= last.versionCode) {
    const place =
      target.via === "expo" ? "android.versionCode in the app's Expo settings" : "versionCode in the app's build.gradle";
    warn(
      `versionCode ${last.versionCode} of version ${last.versionName} was built before: raise ${place}, or a phone will refuse this APK as an update.`,
    );
    return;
  }
  mergeBuildState(dir, { android: { versionName, versionCode, at: new Date().toISOString() } });
}
