/** Reads and writes `export_presets.cfg`, Godot's list of export targets. */
import { fileBase } from "../identity.ts";
import type { GameTarget } from "../types.ts";

/**
 * Values as they stand in the file, empty if absent. `exportPath` may point outside the project
 * until `safeExportPath` has checked it.
 */
export type Preset = { name: string; platform: string; exportPath: string };

type Platform = {
  platform: string;
  folder: string;
  file: (base: string) => string;
  options: (base: string) => string[];
};

/**
 * Embedding the game data in the executable leaves a single file to move and share.
 */
const ONE_FILE = ["binary_format/embed_pck=true", 'binary_format/architecture="x86_64"'];

export const GODOT_PRESETS: Readonly<Record<GameTarget, Platform>> = {
  web: {
    platform: "Web",
    folder: "web",
    // The fixed name lets a web server open the game at the folder's address.
    file: () => "index.html",
    options: () => ["variant/extensions_support=false", "variant/thread_support=false", "html/export_icon=true"],
  },
  windows: {
    platform: "Windows Desktop",
    folder: "windows",
    file: (base) => `${base}.exe`,
    options: () => ONE_FILE,
  },
  macos: {
    platform: "macOS",
    folder: "macos",
    file: (base) => `${base}.zip`,
    // The identifier drops hyphens and capitals: `Tide-Clock` becomes `com.velmo.tideclock`.
    options: (base) => [
      'binary_format/architecture="universal"',
      "codesign/codesign=0",
      `application/bundle_identifier="com.velmo.${base.toLowerCase().replaceAll("-", "")}"`,
    ],
  },
  linux: {
    platform: "Linux",
    folder: "linux",
    file: (base) => `${base}.x86_64`,
    options: () => ONE_FILE,
  },
};

/** Content of `export_presets.cfg` for a project without one. */
export function godotPresetsFile(targets: readonly GameTarget[], appName: string): string {
  // `fileBase` leaves only letters, digits and hyphens, so the name can't break the quoted values
  // below. Without targets the result is an empty string, which `godotRecipe` treats as nothing to
  // write.
  const base = fileBase(appName);
  const blocks = targets.map((target, index) => {
    const { platform, folder, file, options } = GODOT_PRESETS[target];
    return [
      `[preset.${index}]`,
      "",
      `name="${platform}"`,
      `platform="${platform}"`,
      "runnable=true",
      "dedicated_server=false",
      'custom_features=""',
      'export_filter="all_resources"',
      'include_filter=""',
      'exclude_filter="dist/*"',
      `export_path="dist/game/${folder}/${file(base)}"`,
      "",
      `[preset.${index}.options]`,
      "",
      ...options(base),
      "",
    ].join("\n");
  });
  return blocks.join("\n");
}

export function parsePresets(text: string): Preset[] {
  // The text before the first header is dropped. `[preset.0.options]` doesn't match, so the
  // options stay in their preset's block, after the fields that are read here.
  const [, ...blocks] = text.split(/^\[preset\.\d+\][ \t\r]*$/m);
  return blocks.map((block) => {
    const field = (name: string) => new RegExp(`^${name}="([^"]*)"`, "m").exec(block)?.[1] ?? "";
    return { name: field("name"), platform: field("platform"), exportPath: field("export_path") };
  });
}
