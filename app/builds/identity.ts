import { basename, join } from "node:path";
import { readText } from "../common/read-text.ts";
import { readManifest } from "../local-work/project/packages.ts";
import { readExpo } from "./android/expo.ts";
import { gradleVersion } from "./android/gradle-project.ts";
import type { AppIdentity } from "./types.ts";

const MAX_CHARACTERS = 40;

/**
 * Makes text from the project safe for a prompt: one short line without control and bidirectional characters, so that it can't imitate
 * Velmo's own sentences.
 */
const inOneLine = (text: string) =>
  Array.from(text.replace(/[\s\p{Cc}\p{Zl}\p{Zp}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ").trim())
    .slice(0, MAX_CHARACTERS)
    .join("");

/** An app's name in quotation marks. Quotation marks in the name are replaced, so that the name can't end the quotation. */
export const quoted = (name: string) => `“${name.replace(/[“”]/g, '"')}”`;

const first = (...values: unknown[]) => values.find((value) => ["string", "number"].includes(typeof value) && value !== "");

/** Reads the app's name and version from the first project file that contains them. */
export function appIdentity(dir: string): AppIdentity {
  const expo = readExpo(dir) ?? {};
  const manifest = readManifest(dir) ?? {};
  const pubspec = readText(join(dir, "pubspec.yaml"));
  const game = readText(join(dir, "project.godot"));
  const inGame = (key: string) => new RegExp(`^config/${key}="([^"]*)"`, "m").exec(game)?.[1];
  const application = /<application\b[^>]*/.exec(readText(join(dir, "app/src/main/AndroidManifest.xml")))?.[0] ?? "";
  // Other labels are references to string resources.
  const label = /\sandroid:label\s*=\s*"([^"@?][^"]*)"/.exec(application)?.[1]?.replaceAll("&amp;", "&");
  const name = first(
    expo.name,
    inGame("name"),
    game && basename(dir),
    manifest.productName,
    /^name:[ \t]*(\S+)/m.exec(pubspec)?.[1],
    label,
    manifest.name,
    basename(dir),
  );
  const version = first(
    expo.version,
    inGame("version"),
    /^version:[ \t]*([\d.]+)/m.exec(pubspec)?.[1],
    gradleVersion(dir).versionName,
    gradleVersion(join(dir, "android")).versionName,
    manifest.version,
  );
  return { name: inOneLine(String(name ?? "")) || "App", version: inOneLine(String(version ?? "")) || "1.0.0" };
}

/** Converts a name to a file name that is valid on all systems. */
export const fileBase = (name: string) =>
  name
    .normalize("NFKD")
    .replace(/[^A-Za-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_CHARACTERS) || "App";
