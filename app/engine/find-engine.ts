import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";

export const OPENCODE_EXE = process.platform === "win32" ? "opencode.exe" : "opencode";

type Places = {
  /** A program named for development; only its folder counts. */
  override?: string;
  /** The application's own folder, or its resources once installed. */
  shipped: string;
  home?: string;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
};

/** Where the engine's program may be, the best place first. */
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

/** The folder that holds the engine's program; null when it is nowhere. */
export function engineFolder(places: Places): string | null {
  return opencodeSearchDirs(places).find((folder) => existsSync(join(folder, OPENCODE_EXE))) ?? null;
}
