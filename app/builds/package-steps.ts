import { detectPackageManager, installEnv, needsInstall } from "../local-work/project/packages.ts";
import type { RecipeStep } from "./types.ts";

/** The step that installs a project's packages, when there is a need. */
export function installStep(dir: string): RecipeStep[] {
  if (!needsInstall(dir)) return [];
  const { name } = detectPackageManager(dir);
  const env = installEnv(name, process.env) as Record<string, string>;
  return [{ name: `Install packages (${name})`, command: name, args: ["install"], cwd: dir, env, installs: true }];
}

/** The step that runs one of the project's own scripts, which builds its pages. */
export const scriptStep = (dir: string, name: string, script: string): RecipeStep => ({
  name,
  command: detectPackageManager(dir).name,
  args: ["run", script],
  cwd: dir,
  ownFault: `The project's ${script} script failed; see the output.`,
});
