import { existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { realFolder } from "../common/file-stats.ts";

/**
 * Returns the folder for projects if the person has chosen none: `Velmo Code` in the home folder, created if missing. Symbolic links are
 * resolved.
 */
export function resolveDefaultCodeProject(env: NodeJS.ProcessEnv = process.env, home = homedir()): string {
  const wanted = env.VELMO_CODE_PROJECT?.trim();
  if (wanted && existsSync(wanted)) return realFolder(resolve(wanted));
  const folder = join(home, "Velmo Code");
  try {
    mkdirSync(folder, { recursive: true });
    return realFolder(folder);
  } catch {
    return realFolder(home);
  }
}

/** Returns the folder that an older version worked in, or null if it no longer exists. */
export function legacyCodeFolder(dataFolder: string): string | null {
  try {
    const { dir } = JSON.parse(readFileSync(join(dataFolder, "code-folder.json"), "utf8"));
    return typeof dir === "string" && statSync(dir).isDirectory() ? dir : null;
  } catch {
    return null;
  }
}
