/** A phone takes an APK as an update, and Google Play any file, only with a higher version code than the last. */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { modifiedAt } from "../../common/file-stats.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { readBuildState } from "../build-state.ts";
import type { BuiltVersion } from "../signing/key-copies.ts";
import { readExpo, settingsChangedAt } from "./expo.ts";
import { packageNames } from "./package-names.ts";

/**
 * The highest version that was built, of whatever name. The project's word on it may have been put back to an earlier day, so what
 * this computer signed under each package name counts too.
 */
export function lastBuild(dir: string, signedHere: (name: string) => BuiltVersion | null): BuiltVersion | null {
  const { android } = readBuildState(dir);
  const { versionName, versionCode } = isRecord(android) ? android : {};
  const noted = { versionName: String(versionName ?? ""), versionCode: Number(versionCode) || 0 };
  return packageNames(dir).reduce<BuiltVersion | null>(
    (highest, name) => {
      const signed = signedHere(name);
      return signed && signed.versionCode > (highest?.versionCode ?? 0) ? signed : highest;
    },
    noted.versionCode > 0 ? noted : null,
  );
}

export type RaisedCode = {
  code: number;
  /** When the settings were changed before that. */
  changedAt: number;
};

/** Raises the code of an Expo app in its app.json, where the last build needs it. */
export function raiseExpoCode(dir: string, last: BuiltVersion | null): RaisedCode | null {
  const expo = readExpo(dir);
  // Settings that are a program, or hold comments, are the person's to change.
  if (!expo || !last) return null;
  const android = isRecord(expo.android) ? expo.android : {};
  const own = Number.parseInt(String(android.versionCode), 10) || 1;
  if (own > last.versionCode) return null;

  const file = join(dir, "app.json");
  const changedAt = settingsChangedAt(dir);
  const code = last.versionCode + 1;
  const settings = { ...(readJson(file) as object), expo: { ...expo, android: { ...android, versionCode: code } } };
  writeFileAtomic(file, `${JSON.stringify(settings, null, 2)}\n`, { mode: statSync(file).mode });
  return { code, changedAt };
}

/**
 * Writes a raised code into the Android project that was made from the settings: making it anew takes minutes, and is spared where the
 * code is all that has changed since.
 */
export function carryCode(dir: string, { code, changedAt }: RaisedCode) {
  const file = join(dir, "android/app/build.gradle");
  const line = /^([ \t]*versionCode[ \t]+)\d+([ \t]*)$/m;
  const generatedAt = modifiedAt(file);
  if (!generatedAt || changedAt > generatedAt) return;
  const text = readFileSync(file, "utf8");
  if (line.test(text)) writeFileSync(file, text.replace(line, `$1${code}$2`));
}
