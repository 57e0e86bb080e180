import { detectPackageManager, installEnv, needsInstall } from "../local-work/project/packages.ts";
import type { RecipeStep } from "./types.ts";

/** Returns the step that installs the project's packages, or no step if they are installed. */
export function installStep(dir: string): RecipeStep[] {
  if (!needsInstall(dir)) return [];
  const { name } = detectPackageManager(dir);
  const env = installEnv(name, process.env) as Record<string, string>;
  return [{ name: `Install packages (${name})`, command: name, args: ["install"], cwd: dir, env, installs: true }];
}

/** Returns the step that runs a script from `package.json`, which builds the web pages. */
export const scriptStep = (dir: string, name: string, script: string): RecipeStep => ({
  name,
  command: detectPackageManager(dir).name,
  args: ["run", script],
  cwd: dir,
  ownFault: `The project's ${script} script failed; see the output.`,
});
