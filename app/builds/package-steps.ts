import { existsSync } from "node:fs";
import { join } from "node:path";
import { modifiedAt } from "../common/on-disk.ts";
import { detectPackageManager, installEnv } from "../local-work/project/packages.ts";
import type { RecipeStep } from "./types.ts";

/** What package managers write with every install. */
const MARKERS = [".package-lock.json", ".modules.yaml", ".yarn-integrity", ".yarn-state.yml"];

/** Whether a build has to install the project's packages first: they are missing, or package.json has changed since. */
function packagesStale(dir: string): boolean {
  const packages = join(dir, "node_modules");
  if (!existsSync(packages)) return true;
  const installed = Math.max(...MARKERS.map((name) => modifiedAt(join(packages, name))));
  return installed > 0 && modifiedAt(join(dir, "package.json")) > installed;
}

/** The step that installs a project's packages, when there is a need. */
export function installStep(dir: string): RecipeStep[] {
  if (!packagesStale(dir)) return [];
  const { name } = detectPackageManager(dir);
  const env = installEnv(name, process.env) as Record<string, string>;
  return [{ name: `Install packages (${name})`, command: name, args: ["install"], cwd: dir, env }];
}

/** The step that runs one of the project's own scripts, which builds its pages. */
export const scriptStep = (dir: string, name: string, script: string): RecipeStep => ({
  name,
  command: detectPackageManager(dir).name,
  args: ["run", script],
  cwd: dir,
  ownFault: `The project's ${script} script failed; see the output.`,
});
