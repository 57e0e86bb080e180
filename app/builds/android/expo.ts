import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { modifiedAt } from "../../common/file-stats.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";

/** Returns the settings of an Expo app. Null if `app.json` is missing, isn't valid JSON, or contains no settings. */
export function readExpo(dir: string): Record<string, unknown> | null {
  const app = readJson(join(dir, "app.json"));
  return isRecord(app) && isRecord(app.expo) ? app.expo : null;
}

const SETTINGS = ["app.json", "app.config.js", "app.config.ts"];
const IMAGES = [
  "icon",
  "splash.image",
  "android.icon",
  "android.adaptiveIcon.foregroundImage",
  "android.adaptiveIcon.backgroundImage",
  "android.adaptiveIcon.monochromeImage",
  "android.splash.image",
  "notification.icon",
];

/** Image files that the settings refer to, each with its settings key. Skips URLs. */
function imagesOf(dir: string): { field: string; file: string }[] {
  const expo = readExpo(dir);
  return IMAGES.flatMap((path) => {
    const file = path.split(".").reduce<unknown>((value, key) => (isRecord(value) ? value[key] : undefined), expo);
    return typeof file === "string" && file && !/^https?:/i.test(file) ? [{ field: `expo.${path}`, file }] : [];
  });
}

/** Time of the latest change to the files from which the Android project is generated. */
export const settingsChangedAt = (dir: string): number =>
  Math.max(...[...SETTINGS, ...imagesOf(dir).map(({ file }) => file)].map((name) => modifiedAt(join(dir, name))));

/** Whether the Android project must be generated again: its sources are newer, or the last generation was interrupted. */
export function expoConfigChanged(dir: string): boolean {
  const generated = modifiedAt(join(dir, "android/app/build.gradle"));
  return generated ? settingsChangedAt(dir) > generated : existsSync(join(dir, "android"));
}

export type ImageProblem = { field: string; file: string; problem: string };

/** Returns the images that would break the build. The error messages of `expo prebuild` name neither the file nor the setting. */
export function expoImageProblems(dir: string): ImageProblem[] {
  return imagesOf(dir).flatMap((image) => {
    const problem = imageProblem(join(dir, image.file));
    return problem ? [{ ...image, problem }] : [];
  });
}

function imageProblem(path: string): string | null {
  try {
    const bytes = readFileSync(path);
    return /\.png$/i.test(path) ? pngProblem(bytes) : null;
  } catch {
    return "does not exist";
  }
}

const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** Size of a chunk without its data: length, type and checksum. */
const AROUND_DATA = 12;

/** Returns what is wrong with a PNG file, or null if it's valid. */
export function pngProblem(bytes: Buffer): string | null {
  if (!bytes.subarray(0, 8).equals(PNG_SIGNATURE)) return "is not a PNG file";
  let at = 8;
  while (bytes.length - at >= AROUND_DATA) {
    const end = at + AROUND_DATA + bytes.readUInt32BE(at);
    if (end > bytes.length) return "is cut short (a chunk runs past the end of the file)";
    const type = bytes.toString("latin1", at + 4, at + 8);
    const stored = bytes.readUInt32BE(end - 4);
    const real = crc32(bytes.subarray(at + 4, end - 4));
    if (stored !== real) {
      return `has a wrong checksum in its ${type} chunk (stored ${stored}, should be ${real}): each chunk's CRC must be zlib.crc32 of its type and data`;
    }
    if (type === "IEND") return null;
    at = end;
  }
  return at < bytes.length ? "is cut short (it ends in the middle of a chunk)" : "has no IEND chunk";
}
