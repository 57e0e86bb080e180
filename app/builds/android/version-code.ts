/** Version codes. Phones and Google Play accept an update only if its version code is higher than the previous one. */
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
 * Returns the highest version built so far. The project's own record may be outdated, for example after `git checkout`, so the versions
 * signed on this computer count too.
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
  /** Modification time of the settings before the code was raised. */
  changedAt: number;
};

/** Raises the version code in an Expo app's `app.json` if the last build had the same or a higher one. */
export function raiseExpoCode(dir: string, last: BuiltVersion | null): RaisedCode | null {
  const expo = readExpo(dir);
  // Only a plain `app.json` is edited, not settings in JavaScript or with comments.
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
 * Writes the raised version code into the generated Android project, if nothing else has changed. This avoids generating the project again,
 * which takes minutes.
 */
export function carryVersionCode(dir: string, { code, changedAt }: RaisedCode) {
  const file = join(dir, "android/app/build.gradle");
  const line = /^([ \t]*versionCode[ \t]+)\d+([ \t]*)$/m;
  const generatedAt = modifiedAt(file);
  if (!generatedAt || changedAt > generatedAt) return;
  const text = readFileSync(file, "utf8");
  if (line.test(text)) writeFileSync(file, text.replace(line, `$1${code}$2`));
}
