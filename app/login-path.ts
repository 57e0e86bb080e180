/**
 * Reads the PATH of the person's terminal. An application that was opened from the desktop gets only the system's short PATH, without
 * package managers and the tools of agents.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir, userInfo } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";

const MARKER = "__VELMO_PATH__";
const MAX_OUTPUT = 1024 * 1024;

export const commonBinDirs = (home: string) => [
  "/opt/homebrew/bin",
  "/opt/homebrew/sbin",
  "/usr/local/bin",
  ...[".local/bin", ".volta/bin", ".bun/bin", ".local/share/fnm/aliases/default/bin", "Library/pnpm", ".cargo/bin"].map(
    (folder) => join(home, folder),
  ),
];

/**
 * Joins lists of folders without duplicates. Relative folders are removed: a project's own programs could replace the real ones (PATH
 * hijacking).
 */
export const mergePath = (...lists: string[][]) =>
  [...new Set(lists.flat())].filter((folder) => isAbsolute(folder)).join(delimiter);

/** Returns the text between the markers, or null. Start-up files of the shell may print before and after it. */
export function parseShellPath(output: string): string | null {
  const [, between, after] = output.split(MARKER);
  return after === undefined ? null : between?.trim() || null;
}

function loginShell(): string {
  try {
    return process.env.SHELL || userInfo().shell || "/bin/zsh";
  } catch {
    // The account isn't in the system's user database.
    return "/bin/zsh";
  }
}

type Asked = { shell?: string; signal?: AbortSignal };

/**
 * Returns the PATH of the login shell, or null if the shell prints none before it ends or the signal aborts. No timeout: start-up files
 * may take long, and nothing waits for them.
 */
export function readLoginShellPath({ shell = loginShell(), signal }: Asked = {}): Promise<string | null> {
  return new Promise((resolve) => {
    // Split the marker: some start-up files print every command, which must not look like the result.
    const marker = `'${MARKER.slice(0, 8)}''${MARKER.slice(8)}'`;
    const child = spawn(shell, ["-ilc", `printf '%s%s%s' ${marker} "$PATH" ${marker}`], {
      env: { ...process.env, DISABLE_AUTO_UPDATE: "true" },
      stdio: ["ignore", "pipe", "pipe"],
      // Use a new session: an interactive shell must not take over the terminal that started the application.
      detached: true,
    });
    let output = "";
    let noise = 0;
    const done = () => resolve(parseShellPath(output));
    /** SIGKILL for the whole process group: interactive shells ignore SIGTERM, and their start-up files may have started children. */
    function giveUp() {
      try {
        if (child.pid && child.exitCode === null && child.signalCode === null) process.kill(-child.pid, "SIGKILL");
      } catch {
        // The process has just ended.
      }
      done();
    }
    signal?.addEventListener("abort", giveUp, { once: true });
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      output += text;
      if (output.length > MAX_OUTPUT) giveUp();
      else if (parseShellPath(output)) done();
    });
    child.stderr.on("data", (chunk: Buffer) => {
      noise += chunk.length;
      if (noise > MAX_OUTPUT) giveUp();
    });
    child.on("error", done);
    child.on("close", done);
  });
}

/** Uses the login shell's PATH for all processes that are started from now on. Until the shell responds, the usual folders are added. */
export async function adoptShellPath(signal?: AbortSignal): Promise<void> {
  if (process.platform === "win32") return;
  const now = () => (process.env.PATH ?? "").split(delimiter);
  process.env.PATH = mergePath(now(), commonBinDirs(homedir()).filter(existsSync));
  const found = await readLoginShellPath({ signal }).catch(() => null);
  if (found) process.env.PATH = mergePath(found.split(delimiter), now());
}
