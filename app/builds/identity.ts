import { basename, join } from "node:path";
import { readText } from "../common/read-text.ts";
import { readManifest } from "../local-work/project/packages.ts";
import { readExpo } from "./android/expo.ts";
import { gradleVersion } from "./android/gradle-project.ts";
import type { AppIdentity } from "./types.ts";

const MAX_CHARACTERS = 40;

/** A project's own words as a part of one line: nothing in them can pass for a sentence of Velmo's. */
const inOneLine = (text: string) =>
  Array.from(text.replace(/[\s\p{Cc}\p{Zl}\p{Zp}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ").trim())
    .slice(0, MAX_CHARACTERS)
    .join("");

/** An app's name in a question to the person. */
export const quoted = (name: string) => `“${name.replace(/[“”]/g, '"')}”`;

const first = (...values: unknown[]) => values.find((value) => ["string", "number"].includes(typeof value) && value !== "");

/** What a project's app is called and which version it is, by the first of its files that says so. */
export function appIdentity(dir: string): AppIdentity {
  const expo = readExpo(dir) ?? {};
  const manifest = readManifest(dir) ?? {};
  const pubspec = readText(join(dir, "pubspec.yaml"));
  const game = readText(join(dir, "project.godot"));
  const inGame = (key: string) => new RegExp(`^config/${key}="([^"]*)"`, "m").exec(game)?.[1];
  const application = /<application\b[^>]*/.exec(readText(join(dir, "app/src/main/AndroidManifest.xml")))?.[0] ?? "";
  // Other labels name a text that lies elsewhere.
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

/** A name as it can stand in the name of a file everywhere. */
export const fileBase = (name: string) =>
  name
    .normalize("NFKD")
    .replace(/[^A-Za-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_CHARACTERS) || "App";
