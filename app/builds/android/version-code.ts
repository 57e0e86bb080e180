/** A phone takes an APK as an update, and Google Play any file, only with a higher version code than the last. */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { modifiedAt } from "../../common/modified-at.ts";
import { readJson } from "../../common/read-json.ts";
import { readBuildState } from "../build-state.ts";
import type { BuiltVersion } from "../signing/key-copies.ts";
import { readExpo } from "./expo.ts";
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

/** Raises the code of an Expo app in its app.json, where the last build needs it, and says so. */
export function raiseExpoCode(dir: string, last: BuiltVersion | null): string | null {
  const expo = readExpo(dir);
  // Settings that are a program, or hold comments, are the person's to change.
  if (!expo || !last) return null;
  const android = isRecord(expo.android) ? expo.android : {};
  const own = Number.parseInt(String(android.versionCode), 10) || 1;
  if (own > last.versionCode) return null;

  const file = join(dir, "app.json");
  const before = modifiedAt(file);
  const code = last.versionCode + 1;
  const settings = { ...(readJson(file) as object), expo: { ...expo, android: { ...android, versionCode: code } } };
  writeFileAtomic(file, `${JSON.stringify(settings, null, 2)}\n`, { mode: statSync(file).mode });
  carryCode(join(dir, "android/app/build.gradle"), code, before);
  return `Raised versionCode to ${code}: version ${last.versionName} was built before as ${last.versionCode}, and a phone installs an update only with a higher one.`;
}

/** Spares generating the Android project anew, which takes minutes, where the code is all that has changed since. */
function carryCode(file: string, code: number, settingsChangedAt: number) {
  const line = /^([ \t]*versionCode[ \t]+)\d+([ \t]*)$/m;
  const generatedAt = modifiedAt(file);
  if (!generatedAt || settingsChangedAt > generatedAt) return;
  const text = readFileSync(file, "utf8");
  if (line.test(text)) writeFileSync(file, text.replace(line, `$1${code}$2`));
}
