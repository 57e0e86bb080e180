/** Test fixture: an Android project that Debian's Gradle really builds and signs, without network access. */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterAll } from "vitest";
import { folderWith } from "../local-work/project/fixture.ts";
import type { BuildServices } from "./build-context.ts";
import { createKeyCopies } from "./signing/key-copies.ts";
import { ensureUploadKey } from "./signing/upload-key.ts";

/** Files of the project. `folder` is a prefix such as "android/". */
export const androidFiles = (folder = ""): Record<string, string> => ({
  [`${folder}settings.gradle`]: "include ':app'",
  [`${folder}app/build.gradle`]: readFileSync(join(import.meta.dirname, "fixture.gradle"), "utf8"),
  [`${folder}app/src/main/AndroidManifest.xml`]:
    '<manifest xmlns:android="http://schemas.android.com/apk/res/android" package="com.example.notes"><application android:label="Notes" android:hasCode="false"/></manifest>',
  [`${folder}gradlew`]: '#!/bin/sh\nexec bash "$(command -v gradle)" "$@"\n',
});

/** The Gradle daemon keeps running after a build, so the tests stop it at the end. */
export const gradleHomes: string[] = [];
afterAll(() => {
  for (const home of gradleHomes.filter((home) => existsSync(join(home, "daemon"))))
    execFileSync("gradle", ["--stop"], { env: { ...process.env, GRADLE_USER_HOME: home }, stdio: "ignore" });
}, 60_000);

/** Build services for a computer with all toolchains. */
export function servicesForTest(): BuildServices {
  const home = folderWith({ "sdk/build-tools/": "", "gradle/": "" });
  symlinkSync("/usr/lib/android-sdk/build-tools/debian", join(home, "sdk/build-tools/29.0.3"));
  gradleHomes.push(join(home, "gradle"));
  const copies = createKeyCopies(join(home, "keys"));
  const secrets = {
    encrypt: (text: string) => Buffer.from(text).reverse(),
    decrypt: (sealed: Buffer) => sealed.reverse().toString(),
  };
  return {
    ensureToolchains: async () => ({ text: "Already installed." }),
    uploadKey: (dir, { appName, packages, env, signal }) =>
      ensureUploadKey(dir, { appName, packages, env, signal, secrets, copies }),
    signed: copies,
    env: () => ({ ...process.env, LC_ALL: "C", ANDROID_HOME: join(home, "sdk") }),
    gradleHome: join(home, "gradle"),
    workFolder: join(home, "work"),
  };
}
