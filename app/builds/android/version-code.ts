/** A phone takes an APK as an update, and Google Play any file, only with a higher version code than the last. */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { modifiedAt } from "../../common/modified-at.ts";
import { readJson } from "../../common/read-json.ts";
import { readBuildState } from "../build-state.ts";
import { readExpo } from "./expo.ts";

export type LastBuild = { versionName: string; versionCode: number };

/** What was built last, of whatever version. */
export function lastBuild(dir: string): LastBuild | null {
  const { android } = readBuildState(dir);
  const code = isRecord(android) ? Number(android.versionCode) : 0;
  return code > 0 ? { versionName: String((android as LastBuild).versionName ?? ""), versionCode: code } : null;
}

/** Raises the code of an Expo app in its app.json, where the last build needs it, and says so. */
export function raiseExpoCode(dir: string): string | null {
  const expo = readExpo(dir);
  const last = lastBuild(dir);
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
