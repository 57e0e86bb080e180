import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";

export const OPENCODE_EXE = process.platform === "win32" ? "opencode.exe" : "opencode";

type Places = {
  /** Path of a program for development. Only its folder is used. */
  override?: string;
  /** The application's folder, or its resources folder when installed. */
  shipped: string;
  home?: string;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
};

/** Returns the folders that may contain the engine's program, in order of preference. */
export function opencodeSearchDirs({
  override,
  shipped,
  home = homedir(),
  env = process.env,
  platform = process.platform,
}: Places) {
  const local = env.LOCALAPPDATA;
  const windows = local ? [join(local, "opencode", "bin"), join(local, "Programs", "opencode", "bin")] : [];
  return [
    ...(override ? [dirname(override)] : []),
    join(shipped, "bin"),
    join(home, ".opencode", "bin"),
    ...(platform === "win32" ? windows : ["/opt/homebrew/bin", "/usr/local/bin"]),
  ];
}

/** Returns the folder of the engine's program, or null if it isn't found. */
export function engineFolder(places: Places): string | null {
  return opencodeSearchDirs(places).find((folder) => existsSync(join(folder, OPENCODE_EXE))) ?? null;
}
