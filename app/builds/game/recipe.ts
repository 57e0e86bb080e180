import { existsSync, lstatSync } from "node:fs";
import { join, posix } from "node:path";
import { readText } from "../../common/read-text.ts";
import { appIdentity, fileBase } from "../identity.ts";
import type { BuildRecipe, GameTarget, RecipeStep } from "../types.ts";
import { godotPresetsFile, PLATFORMS, type Preset, parsePresets } from "./presets.ts";

const TIMEOUT_MS = 20 * 60_000;

export type GodotRecipe = BuildRecipe & {
  /** The presets of a project that has none; null where its own are used, which nobody changes. */
  writePresets: string | null;
  /** What is wanted and has no preset. */
  missing: string[];
  /** What the project would have exported to a place that is none for exports. */
  moved: { name: string; from: string; to: string }[];
  forMac: boolean;
};

/** What people play on most: the web, and a computer like this one. */
export function usualTargets(platform = process.platform): GameTarget[] {
  return ["web", platform === "win32" ? "windows" : platform === "darwin" ? "macos" : "linux"];
}

/** Earlier versions of Godot called Linux "Linux/X11". */
const isFor = (preset: Preset, target: GameTarget) => preset.platform.split("/")[0] === PLATFORMS[target].platform;

/** Whether a path within the project leads through a link, or is one: what is written there would land elsewhere. */
export function leadsThroughLink(dir: string, path: string): boolean {
  const parts = path.split("/");
  const places = parts.map((_, index) => join(dir, ...parts.slice(0, index + 1)));
  return places.some((place) => lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink());
}

/** A page that no exported game lies beside was written by somebody. */
const isOwnPage = (file: string) => /\.html$/i.test(file) && existsSync(file) && !existsSync(file.replace(/html$/i, "pck"));

/**
 * Where a preset puts its export, as a path within the project; null for one that leads out of it, into its hidden folders or to one
 * of its sources: a project that came from elsewhere could have any file replaced.
 */
function ownPlace(dir: string, exportPath: string, target: GameTarget): string | null {
  const path = posix.normalize(exportPath.replaceAll("\\", "/")).replace(/^\/+/, "");
  const isWithin = path.includes("/") && !/:|(?:^|\/)\./.test(path) && !leadsThroughLink(dir, path);
  return isWithin && PLATFORMS[target].endings.test(path) && !isOwnPage(join(dir, path)) ? path : null;
}

/** What exports a folder's game, for whoever runs it and whoever is asked before. Only reads. */
export function godotRecipe(dir: string, targets: readonly GameTarget[] = usualTargets()): GodotRecipe {
  const { name: appName } = appIdentity(dir);
  const own = parsePresets(readText(join(dir, "export_presets.cfg")));
  const writePresets = own.length ? null : godotPresetsFile(targets, appName);
  const presets = writePresets ? parsePresets(writePresets) : own;
  const exported = presets.flatMap((preset) => {
    const target = targets.find((wanted) => isFor(preset, wanted));
    if (!target) return [];
    const usual = `dist/game/${fileBase(preset.name).toLowerCase()}/${PLATFORMS[target].file(fileBase(appName))}`;
    const own = ownPlace(dir, preset.exportPath, target);
    return [{ ...preset, target, path: own ?? usual, isMoved: Boolean(preset.exportPath) && own === null }];
  });
  const step = (name: string, ...args: string[]): RecipeStep => ({
    name,
    command: "godot",
    args: ["--headless", "--path", dir, ...args],
    cwd: dir,
    timeoutMs: TIMEOUT_MS,
  });
  const exports = exported.map(({ name, path }) => step(`Export for ${name}`, "--export-release", name, join(dir, path)));
  return {
    // A project that was never open in Godot's editor has nothing imported yet.
    steps: exports.length ? [step("Import the project's assets", "--import"), ...exports] : [],
    outputs: Object.fromEntries(exported.map(({ name, path }) => [name, join(dir, path)])),
    writePresets,
    missing: targets
      .filter((target) => !presets.some((preset) => isFor(preset, target)))
      .map((target) => PLATFORMS[target].platform),
    moved: exported.filter(({ isMoved }) => isMoved).map(({ name, exportPath, path }) => ({ name, from: exportPath, to: path })),
    forMac: exported.some(({ target }) => target === "macos"),
  };
}
