/** What `electron-builder` puts into a package, where the project's settings say it in a way that can be read here. */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { dependenciesOf, readManifest } from "../../workspace/project/packages.ts";

export type BuilderSettings = {
  appId: unknown;
  /** Where the app's own package.json lies: some projects keep it in a folder. */
  appDir: string;
  main: unknown;
  /** The folder for icons and the like, which is left out. */
  resources: string;
  /** The folder for packages that are made by hand, if it has one of its own. */
  output: string[];
  /** Null: what is packaged can't be told. */
  files: string[] | null;
};

/** Packages that bring settings of their own. */
const PRESETS = ["react-scripts", "electron-webpack"];

export function readBuilderSettings(dir: string): BuilderSettings {
  const manifest = readManifest(dir) ?? {};
  const written = manifest.build ?? readJson(join(dir, "electron-builder.json"));
  const settings = isRecord(written) ? written : {};
  const directories = isRecord(settings.directories) ? settings.directories : {};
  const inFolder = ["app", "www"].find((name) => existsSync(join(dir, name, "package.json")));
  const appDir = join(dir, typeof directories.app === "string" ? directories.app : (inFolder ?? ""));
  const { files = [] } = settings;
  const own = (isRecord(settings.extraMetadata) && settings.extraMetadata.main) || readManifest(appDir)?.main;
  const isElsewhere = !isRecord(written) && readdirSync(dir).some((name) => name.startsWith("electron-builder."));
  const packages = dependenciesOf(manifest);
  const isPlain =
    !isElsewhere &&
    !settings.extends &&
    !PRESETS.some((name) => Object.hasOwn(packages, name)) &&
    !["win", "mac", "linux"].some((system) => isRecord(settings[system]) && settings[system].files) &&
    Array.isArray(files) &&
    files.every((entry) => typeof entry === "string" && !/[{}()[\]$]/.test(entry));
  return {
    appId: settings.appId,
    appDir,
    main: own,
    resources: tidy(typeof directories.buildResources === "string" ? directories.buildResources : "build"),
    // What stands in braces is only known to the packager.
    output: typeof directories.output === "string" ? [tidy(directories.output.replace(/\$\{.*/, ""))].filter(isInsideFolder) : [],
    files: isPlain ? (files as string[]) : null,
  };
}

const tidy = (path: string) => path.replace(/^\.\//, "").replace(/\/+$/, "");

/** A star stands for a part of a name, two for whole folders. */
function matches(pattern: string, path: string): boolean {
  const expression = pattern
    .replace(/[.+^|\\]/g, "\\$&")
    .replace(/\*\*\/|\*\*|\*|\?/g, (sign) => ({ "**/": "(?:.*/)?", "**": ".*", "*": "[^/]*", "?": "[^/]" })[sign]!);
  return new RegExp(`^${expression}(?:/.*)?$`).test(path);
}

/** Whether the package will hold a file, given by its path in the project. The last entry that fits decides. */
export function packagedByFiles(files: readonly string[], path: string): boolean {
  const isListed = files.some((entry) => !entry.startsWith("!"));
  return files.reduce((isIn, entry) => {
    const pattern = tidy(entry.replace(/^!/, ""));
    return pattern && matches(pattern, path) ? !entry.startsWith("!") : isIn;
  }, !isListed);
}
