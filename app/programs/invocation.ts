import { accessSync, constants } from "node:fs";
import { join } from "node:path";
import { isFile, readStart } from "../common/file-stats.ts";

/** Arguments for `spawn` or `execFile`. */
export type Invocation = { command: string; args: string[]; shell: boolean };

const WINDOWS_ENDINGS = [".exe", ".com", ".bat", ".cmd"];
const hasFolder = (command: string) => /[\\/]/.test(command);

/** Paths that exist if Apple's developer tools are installed. */
const APPLE_TOOLS = [
  "/var/db/xcode_select_link",
  "/Library/Developer/CommandLineTools",
  "/Applications/Xcode.app/Contents/Developer",
];
/** Without the developer tools, `/usr/bin/git` on macOS is a stub: each call only opens Apple's installation dialog. */
const isStandIn = (file: string) =>
  process.platform === "darwin" && file === "/usr/bin/git" && !APPLE_TOOLS.some((home) => isFile(join(home, file)));

/** Finds a program in PATH. Returns null if it's missing. On Windows, also finds `.bat` and `.cmd` files, which `spawn` doesn't. */
export function findProgram(name: string, env: NodeJS.ProcessEnv, platform: NodeJS.Platform = process.platform): string | null {
  const windows = platform === "win32";
  const path = Object.entries(env).find(([key]) => (windows ? key.toUpperCase() : key) === "PATH")?.[1] ?? "";
  const endings = !windows || WINDOWS_ENDINGS.some((ending) => name.toLowerCase().endsWith(ending)) ? [""] : WINDOWS_ENDINGS;
  for (const folder of path.split(windows ? ";" : ":")) {
    for (const ending of endings) {
      const file = join(folder, name + ending);
      if (folder && isFile(file) && (windows || mayRun(file)) && !isStandIn(file)) return file;
    }
  }
  return null;
}

function mayRun(file: string) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * Returns how to start a program so that all arguments and environment variables arrive. Windows batch files need `cmd.exe`. On Linux, `sh`
 * scripts run in bash: dash, the `sh` of Debian, drops environment variables with dots in their names.
 */
export function invocation(
  command: string,
  args: string[],
  { env, platform = process.platform }: { env: NodeJS.ProcessEnv; platform?: NodeJS.Platform },
): Invocation {
  const file = hasFolder(command) ? command : findProgram(command, env, platform);
  if (platform === "win32") return windowsInvocation(file ?? command, args, platform);
  const bash = platform === "linux" && file && isShScript(file) ? findProgram("bash", env, platform) : null;
  return bash ? { command: bash, args: [file!, ...args], shell: false } : { command, args, shell: false };
}

const isShScript = (file: string) => /^#!\s*(?:\/usr)?\/bin\/(?:env\s+)?sh\s/.test(readStart(file, 64)?.toString("latin1") ?? "");

const quoted = (word: string) => (!word || /[\s"&|<>^(),;=]/.test(word) ? `"${word.replaceAll('"', '""')}"` : word);

/** Batch files run only in `cmd.exe`, which needs quotes around paths and arguments with spaces or special characters. */
export function windowsInvocation(command: string, args: string[], platform = process.platform): Invocation {
  if (platform !== "win32" || !/\.(?:bat|cmd)$/i.test(command)) return { command, args, shell: false };
  return { command: quoted(command), args: args.map(quoted), shell: true };
}
