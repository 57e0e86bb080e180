import { join, posix } from "node:path";
import { readText } from "../../common/read-text.ts";
import { appIdentity, fileBase } from "../identity.ts";
import type { BuildRecipe, GameTarget, RecipeStep } from "../types.ts";
import { godotPresetsFile, PLATFORMS, type Preset, parsePresets } from "./presets.ts";

const TIMEOUT_MS = 20 * 60_000;

/** Whatever lies here was exported. */
export const EXPORTS = "dist/game";

/** `made`: where Godot leaves it. `place`: where its preset wants it, if that may be. `usual`: where it goes otherwise. */
export type GodotExport = { name: string; made: string; wanted: string; place: string | null; usual: string };

export type GodotRecipe = Pick<BuildRecipe, "steps"> & {
  exports: GodotExport[];
  /** The presets of a project that has none; null where its own are used, which nobody changes. */
  writePresets: string | null;
  /** What is wanted and has no preset. */
  missing: string[];
  forMac: boolean;
};

/** What people play on most: the web, and a computer like this one. */
export function usualTargets(platform = process.platform): GameTarget[] {
  return ["web", platform === "win32" ? "windows" : platform === "darwin" ? "macos" : "linux"];
}

/** Earlier versions of Godot called Linux "Linux/X11". */
const isFor = (preset: Preset, target: GameTarget) => preset.platform.split("/")[0] === PLATFORMS[target].platform;

/**
 * Where a preset puts its export, as a path within the project; null for one that leads out of it or into its hidden folders: a project
 * that came from elsewhere could put a file anywhere.
 */
function ownPlace(exportPath: string): string | null {
  const path = posix.normalize(exportPath.replaceAll("\\", "/")).replace(/^\/+/, "");
  return path.includes("/") && !/:|(?:^|\/)\.|\/$/.test(path) ? path : null;
}

/** What exports a folder's game into `output`, for whoever runs it and whoever is asked before. Only reads. */
export function godotRecipe(dir: string, output: string, targets: readonly GameTarget[] = usualTargets()): GodotRecipe {
  const { name: appName } = appIdentity(dir);
  const own = parsePresets(readText(join(dir, "export_presets.cfg")));
  const writePresets = own.length ? null : godotPresetsFile(targets, appName);
  const presets = writePresets ? parsePresets(writePresets) : own;
  const exported = presets.flatMap((preset, index) => {
    const target = targets.find((wanted) => isFor(preset, wanted));
    if (!target) return [];
    const { name, exportPath: wanted } = preset;
    const place = ownPlace(wanted);
    const file = place ? posix.basename(place) : PLATFORMS[target].file(fileBase(appName));
    const usual = `${EXPORTS}/${fileBase(name).toLowerCase()}/${file}`;
    return [{ name, target, wanted, place, usual, made: join(output, String(index), file) }];
  });
  const step = (name: string, ...args: string[]): RecipeStep => ({
    name,
    command: "godot",
    args: ["--headless", "--path", dir, ...args],
    cwd: dir,
    timeoutMs: TIMEOUT_MS,
  });
  const exports = exported.map(({ name, made }) => step(`Export for ${name}`, "--export-release", name, made));
  return {
    // A project that was never open in Godot's editor has nothing imported yet.
    steps: exports.length ? [step("Import the project's assets", "--import"), ...exports] : [],
    exports: exported,
    writePresets,
    missing: targets
      .filter((target) => !presets.some((preset) => isFor(preset, target)))
      .map((target) => PLATFORMS[target].platform),
    forMac: exported.some(({ target }) => target === "macos"),
  };
}
