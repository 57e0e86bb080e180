import { existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { realFolder } from "../common/file-stats.ts";

/** Where projects go when the person has chosen no folder: `Velmo Code` in their home folder, made when missing. No link leads there. */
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

/** The folder that an older version worked in, while it still exists. */
export function legacyCodeFolder(dataFolder: string): string | null {
  try {
    const { dir } = JSON.parse(readFileSync(join(dataFolder, "code-folder.json"), "utf8"));
    return typeof dir === "string" && statSync(dir).isDirectory() ? dir : null;
  } catch {
    return null;
  }
}
