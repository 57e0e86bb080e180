/**
 * Normalizes the arguments of the `start` tool. Models use many synonyms ("expo", "Mobile App"). A request for an unsupported kind, such as
 * iOS, must not start another build.
 */
import { KIND_ALIASES } from "../engine/prompts/build-kinds.ts";
import type { AndroidFormat, BuildKind, BuildRequest, GameTarget } from "./types.ts";

/**
 * The values are matched after normalizing, so each word must be lower case with hyphens instead
 * of spaces or underscores; anything else would never match. The keys are also used as text: apart
 * from "Browser extensions", which has its own message, the key is inserted into the error for the
 * agent.
 */
const GROUPS = {
  "iOS apps": "ios iphone ipa xcode",
  "Web builds": "web website",
  "Browser extensions":
    "extension chrome-extension chromeextension browser-extension web-extension chrome crx manifest-v3 mv3 safari-extension firefox-extension edge-extension",
};
type Group = keyof typeof GROUPS;
/**
 * Inverts `GROUPS` into one entry per word, so "ipa" leads to "iOS apps" in a single lookup.
 * Because it is a `Map`, a word such as "constructor" finds nothing, unlike on a plain object.
 */
const UNSUPPORTED_KINDS = new Map(
  (Object.keys(GROUPS) as Group[]).flatMap((group) => GROUPS[group].split(" ").map((word) => [word, group] as const)),
);
const FORMATS: readonly AndroidFormat[] = ["apk", "aab"];
const TARGETS: readonly GameTarget[] = ["web", "windows", "macos", "linux"];
/** Kinds that name an operating system. Games are exported for any of them. */
const SYSTEMS: Readonly<Record<string, GameTarget>> = {
  windows: "windows",
  exe: "windows",
  mac: "macos",
  macos: "macos",
  linux: "linux",
};

export const NOTHING_TO_BUILD_TEXT =
  'No build was run: this folder is not an app this tool builds. It makes an Android app from an Expo or React Native project (kind "android"), a Godot game (kind "game") or an Electron desktop app (kind "desktop"). A website, a browser extension, a notebook or an automation has no build here: finish its files and tell the user how to open or load them. Do not start a build for it.';
export const NOT_ANDROID_TEXT =
  "No build was run: this folder is not an Android project (no Expo, React Native, Flutter, Capacitor or Gradle app was found in it). Build an Android app only when the user asked for a phone app; if they did, create the Expo project first and then call the build again.";

/** Error for the agent: why this kind can't be built, and what to do instead. */
export const unsupportedBuildText = (group: Group): string =>
  group === "Browser extensions"
    ? "No build was run: a browser extension needs no build here, and it is not an Android app. Finish the extension's files (manifest.json and its scripts), then tell the user how to load it: open chrome://extensions, turn on Developer mode, choose Load unpacked and pick the extension's folder. Zip that folder only if they want to publish it to the Chrome Web Store. Do not start an Android, game or desktop build for it."
    : `No build was run: ${group} cannot be built here. The build tool makes an Android app (kind "android": APK and AAB), a Godot game (kind "game") or an Electron desktop app (kind "desktop"). For a phone app, build it as Android (Expo or React Native) and tell the user plainly that an iOS version needs a Mac with Xcode. Do not say an iOS build was made.`;

/** Parses a boolean or a word such as "yes" or "0". Returns `otherwise` for other values. */
function flag(value: unknown, otherwise: boolean): boolean {
  if (typeof value === "boolean") return value;
  // Anything that is not a string becomes "" and so falls through to `otherwise`. This includes
  // the number 1, although the string "1" counts as true.
  const word = typeof value === "string" ? value.trim().toLowerCase() : "";
  if (["true", "yes", "1"].includes(word)) return true;
  return ["false", "no", "0"].includes(word) ? false : otherwise;
}

/**
 * Returns the known items in lower case, without duplicates, in the order first mentioned. Unknown
 * ones are dropped silently: "APK, aab apk ipa" with `FORMATS` gives ["apk", "aab"].
 */
function listed<Item extends string>(value: unknown, known: readonly Item[]): Item[] {
  // Only a string is split. Entries of an array are compared whole, so ["apk,aab"] gives nothing.
  // Empty pieces from leading or trailing separators are removed by the filter below.
  const items = Array.isArray(value) ? value : typeof value === "string" ? value.split(/[\s,]+/) : [];
  const words = new Set(items.map((item) => String(item).toLowerCase()));
  return [...words].filter((word): word is Item => (known as readonly string[]).includes(word));
}

/**
 * The `unsupported?: undefined` in the second variant lets callers check `unsupported` on either
 * one, and TypeScript then narrows the union.
 */
export type AskedBuild =
  | { unsupported: Group }
  /** Without `kind`, the project's files decide. */
  | (Omit<BuildRequest, "kind"> & { unsupported?: undefined; kind?: BuildKind });

export function normalizeBuildArgs(args: Record<string, unknown> = {}): AskedBuild {
  // The first argument that is not null or undefined wins; the later ones are then ignored.
  const named = args.kind ?? args.platform ?? args.type ?? args.target ?? "";
  // "Mobile App" becomes "mobile-app" and "manifest_v3" becomes "manifest-v3", the spelling that
  // the lookups below expect.
  const word = String(named)
    .trim()
    .toLowerCase()
    .replace(/[\s_]+/g, "-");
  // Must come before the alias lookup and return alone, so that the result holds no kind that a
  // caller could build.
  const unsupported = UNSUPPORTED_KINDS.get(word);
  if (unsupported) return { unsupported };
  const kind = KIND_ALIASES.get(word);
  const formats = listed(args.formats ?? args.format, FORMATS);
  // Explicit targets take precedence, even if none of them is known. Otherwise a kind that names a
  // system supplies the target: "exe" gives ["windows"]. `Object.hasOwn` keeps inherited property
  // names from being read as systems.
  const targets = listed(args.targets ?? (Object.hasOwn(SYSTEMS, word) ? SYSTEMS[word] : []), TARGETS);
  // Spreading undefined or 0 adds nothing, so an unknown kind or an empty list leaves its property
  // out instead of setting it to undefined or [].
  return {
    ...(kind && { kind }),
    ...(formats.length && { formats }),
    ...(targets.length && { targets }),
    clean: flag(args.clean, false),
    testOnPhone: flag(args.testOnPhone, true),
  };
}
