/** The project's `electron-builder` settings that Velmo needs. */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { readText } from "../../common/read-text.ts";
import { readManifest } from "../../local-work/project/packages.ts";

export type BuilderSettings = {
  appId: unknown;
  /** Output folder for the person's own builds: one path inside the project, or none. */
  output: string[];
};

export function readBuilderSettings(dir: string): BuilderSettings {
  const written = readManifest(dir)?.build ?? readJson(join(dir, "electron-builder.json"));
  const { appId, directories } = isRecord(written) ? written : {};
  const output = isRecord(directories) && typeof directories.output === "string" ? directories.output : "";
  // Drop placeholders such as `${version}`, which only `electron-builder` can resolve.
  const folder = output
    .replace(/\$\{.*/, "")
    .replace(/^\.\//, "")
    .replace(/\/+$/, "");
  return { appId, output: [folder].filter((path) => path && isInsideFolder(path)) };
}

/** Returns all of the settings as text. The file may be JSON, YAML, TOML or a script. */
export function builderSettingsText(dir: string): string {
  const files = readdirSync(dir).filter((name) => /^electron-builder\.\w+$/.test(name));
  return [JSON.stringify(readManifest(dir)?.build), ...files.map((name) => readText(join(dir, name)))].join("\n");
}
