import { join, posix } from "node:path";
import { readText } from "../../common/read-text.ts";
import { appIdentity, fileBase } from "../identity.ts";
import type { BuildRecipe, GameTarget, RecipeStep } from "../types.ts";
import { GODOT_PRESETS, godotPresetsFile, type Preset, parsePresets } from "./presets.ts";

/** Default folder for exports. All files in it were exported and may be overwritten. */
export const EXPORTS = "dist/game";

/**
 * `made`: temporary output path. `wanted`: path in the preset. `place`: the same path if it's allowed, else null. `usual`: default path.
 */
export type GodotExport = { name: string; made: string; wanted: string; place: string | null; usual: string };

export type GodotRecipe = Pick<BuildRecipe, "steps"> & {
  exports: GodotExport[];
  /** Content for `export_presets.cfg` if the project has no presets. Null if it has some: they are never changed. */
  writePresets: string | null;
  /** Requested platforms without a preset. */
  missing: string[];
  forMac: boolean;
};

/** Default targets: the web and the current operating system. */
export function defaultTargets(platform = process.platform): GameTarget[] {
  return ["web", platform === "win32" ? "windows" : platform === "darwin" ? "macos" : "linux"];
}

/** Older versions of Godot call the Linux platform "Linux/X11". */
const isFor = (preset: Preset, target: GameTarget) => preset.platform.split("/")[0] === GODOT_PRESETS[target].platform;

/**
 * Returns the preset's export path inside the project. Null for paths outside the project or in hidden folders: a downloaded project could
 * otherwise overwrite any file (path traversal).
 */
function safeExportPath(exportPath: string): string | null {
  const path = posix.normalize(exportPath.replaceAll("\\", "/")).replace(/^\/+/, "");
  return path.includes("/") && !/:|(?:^|\/)\.|\/$/.test(path) ? path : null;
}

/** Lists the steps that export a game to `output`. Also used for the plan in the approval prompt, so it changes no file. */
export function godotRecipe(dir: string, output: string, targets: readonly GameTarget[] = defaultTargets()): GodotRecipe {
  const { name: appName } = appIdentity(dir);
  const own = parsePresets(readText(join(dir, "export_presets.cfg")));
  const writePresets = own.length ? null : godotPresetsFile(targets, appName);
  const presets = writePresets ? parsePresets(writePresets) : own;
  const exported = presets.flatMap((preset, index) => {
    const target = targets.find((wanted) => isFor(preset, wanted));
    if (!target) return [];
    const { name, exportPath: wanted } = preset;
    const place = safeExportPath(wanted);
    const file = place ? posix.basename(place) : GODOT_PRESETS[target].file(fileBase(appName));
    const usual = `${EXPORTS}/${fileBase(name).toLowerCase()}/${file}`;
    return [{ name, target, wanted, place, usual, made: join(output, String(index), file) }];
  });
  const step = (name: string, ...args: string[]): RecipeStep => ({
    name,
    command: "godot",
    args: ["--headless", "--path", dir, ...args],
    cwd: dir,
  });
  const exports = exported.map(({ name, made }) => step(`Export for ${name}`, "--export-release", name, made));
  return {
    // Godot's editor normally imports assets. Without this step, a project that was never opened there can't be exported.
    steps: exports.length ? [step("Import the project's assets", "--import"), ...exports] : [],
    exports: exported,
    writePresets,
    missing: targets
      .filter((target) => !presets.some((preset) => isFor(preset, target)))
      .map((target) => GODOT_PRESETS[target].platform),
    forMac: exported.some(({ target }) => target === "macos"),
  };
}
