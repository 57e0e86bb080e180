/** What a project tells `electron-builder`, as far as a build of ours has to know. What is packaged, the package itself says. */
import { join } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { readManifest } from "../../local-work/project/packages.ts";

export type BuilderSettings = {
  appId: unknown;
  /** The folder for packages that are made by hand, if it has one of its own. */
  output: string[];
};

export function readBuilderSettings(dir: string): BuilderSettings {
  const written = readManifest(dir)?.build ?? readJson(join(dir, "electron-builder.json"));
  const { appId, directories } = isRecord(written) ? written : {};
  const output = isRecord(directories) && typeof directories.output === "string" ? directories.output : "";
  // What stands in braces is only known to the packager.
  const folder = output
    .replace(/\$\{.*/, "")
    .replace(/^\.\//, "")
    .replace(/\/+$/, "");
  return { appId, output: [folder].filter((path) => path && isInsideFolder(path)) };
}
