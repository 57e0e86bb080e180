import { accessSync, closeSync, constants, openSync, readSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "../common/file-stats.ts";

/** What to hand to `spawn` or `execFile`. */
export type Invocation = { command: string; args: string[]; shell: boolean };

const WINDOWS_ENDINGS = [".exe", ".com", ".bat", ".cmd"];
const hasFolder = (command: string) => /[\\/]/.test(command);

/** Where Apple's developer tools may lie. */
const APPLE_TOOLS = [
  "/var/db/xcode_select_link",
  "/Library/Developer/CommandLineTools",
  "/Applications/Xcode.app/Contents/Developer",
];
/** Without them, macOS has something in the place of each that only asks the person to install them all, at every call. */
const isStandIn = (file: string) =>
  process.platform === "darwin" && file === "/usr/bin/git" && !APPLE_TOOLS.some((home) => isFile(join(home, file)));

/** Where a program lies that is called by its bare name; null when PATH has none. Windows finds .exe alone by itself. */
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
 * How a program is started so that it gets its arguments and its environment whole: Windows' batch files need their shell, and
 * the plain sh of some systems drops variables with dots in their names, which bash hands on.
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

function isShScript(file: string) {
  const start = Buffer.alloc(64);
  try {
    const handle = openSync(file, "r");
    try {
      readSync(handle, start);
    } finally {
      closeSync(handle);
    }
  } catch {
    return false;
  }
  return /^#!\s*(?:\/usr)?\/bin\/(?:env\s+)?sh\s/.test(start.toString("latin1"));
}

const quoted = (word: string) => (!word || /[\s"&|<>^(),;=]/.test(word) ? `"${word.replaceAll('"', '""')}"` : word);

/** Batch files run only through the command interpreter, which would split a path with a space in it. */
export function windowsInvocation(command: string, args: string[], platform = process.platform): Invocation {
  if (platform !== "win32" || !/\.(?:bat|cmd)$/i.test(command)) return { command, args, shell: false };
  return { command: quoted(command), args: args.map(quoted), shell: true };
}
