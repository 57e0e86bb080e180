/**
 * The PATH of the person's terminal. An application opened from a desktop starts with the system's short one, on which neither
 * their package managers nor their agents' tools are found.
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

/** Each folder once, where it comes first. A relative one would let any project's own programs stand in for the real ones. */
export const mergePath = (...lists: string[][]) =>
  [...new Set(lists.flat())].filter((folder) => isAbsolute(folder)).join(delimiter);

/** What the shell printed between the markers; its start-up files may have printed around them. */
export function parseShellPath(output: string): string | null {
  const [, between, after] = output.split(MARKER);
  return after === undefined ? null : between?.trim() || null;
}

function loginShell(): string {
  try {
    return process.env.SHELL || userInfo().shell || "/bin/zsh";
  } catch {
    // An account that the system's user database doesn't know.
    return "/bin/zsh";
  }
}

type Asked = { shell?: string; timeoutMs?: number; signal?: AbortSignal };

/** The PATH that the login shell makes; null when it doesn't say in time. */
export function readLoginShellPath({ shell = loginShell(), timeoutMs = 5_000, signal }: Asked = {}): Promise<string | null> {
  return new Promise((resolve) => {
    // In two pieces: some start-up files print every command, and that must not look like the answer.
    const marker = `'${MARKER.slice(0, 8)}''${MARKER.slice(8)}'`;
    const child = spawn(shell, ["-ilc", `printf '%s%s%s' ${marker} "$PATH" ${marker}`], {
      env: { ...process.env, DISABLE_AUTO_UPDATE: "true" },
      stdio: ["ignore", "pipe", "pipe"],
      // A session of its own: an interactive shell must not take the terminal that the application was started from.
      detached: true,
    });
    let output = "";
    let noise = 0;
    const done = () => resolve(parseShellPath(output));
    /** An interactive shell ignores being asked, and what its start-up files wait for would live on. */
    function giveUp() {
      try {
        if (child.pid && child.exitCode === null && child.signalCode === null) process.kill(-child.pid, "SIGKILL");
      } catch {
        // It has just ended.
      }
      done();
    }
    const timer = setTimeout(giveUp, timeoutMs);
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
    child.on("exit", () => clearTimeout(timer));
  });
}

/** Takes over the login shell's PATH for everything that is started from now on; until it answers, the usual folders are added. */
export async function adoptShellPath(signal?: AbortSignal): Promise<void> {
  if (process.platform === "win32") return;
  const now = () => (process.env.PATH ?? "").split(delimiter);
  process.env.PATH = mergePath(now(), commonBinDirs(homedir()).filter(existsSync));
  const found = await readLoginShellPath({ signal }).catch(() => null);
  if (found) process.env.PATH = mergePath(found.split(delimiter), now());
}
