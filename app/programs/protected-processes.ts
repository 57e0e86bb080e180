/**
 * Protected processes: programs with a window on the person's screen, and terminal multiplexers (tmux, screen, zellij). Velmo never kills
 * them, even if a task started them, because the person may have unsaved work there.
 */
import { resolve } from "node:path";
import { POWERSHELL } from "../common/commands.ts";
import { systemOutput } from "./processes.ts";

/**
 * Shell script for Linux that prints the PIDs of protected processes and their descendants. Also used by `kill-on-exit.ts`, after the
 * application has exited. A program has a window if it's connected to the socket of the X11 or Wayland server. Without a display, the slow
 * `ss` call is skipped. Wrapper processes (oosplash, bwrap) are protected too, because killing them kills the program.
 */
export const PROTECTED_PROCESSES = `{ ps -A -o pid=,ppid=,comm=; [ -z "$SCREENS" ] || ss -xpH; } 2>/dev/null | awk -v screens="$SCREENS" '
  BEGIN { for (n = split(screens, list, "\\n"); n; n--) if (list[n] != "") isScreen[list[n]] }
  $1 ~ /^[0-9]+$/ { parent[$1] = $2; name[$1] = $3; if ($3 ~ /^(tmux:|screen|zellij)$/) persons[$1]; next }
  { sub(/^@/, "", $5); users[$6] = $0; if ($5 in isScreen) client[$8] }
  END {
    for (socket in client) for (n = split(users[socket], list, /pid=/); n > 1; n--) persons[list[n] + 0]
    for (pid in persons) for (at = parent[pid]; name[at] ~ /^(oosplash|bwrap)$/; at = parent[at]) holders[at]
    for (pid in parent) for (at = pid; at > 1; at = parent[at]) if (at in persons || at in holders) { print pid; break }
  }'`;

/** Socket paths of the person's display, one per line. Displays that a test started for itself aren't included. */
export function displaySockets({ DISPLAY = "", WAYLAND_DISPLAY, XDG_RUNTIME_DIR = "" }: NodeJS.ProcessEnv): string {
  const number = /^(?:unix)?:(\d+)/.exec(DISPLAY)?.[1];
  return [number && `/tmp/.X11-unix/X${number}`, WAYLAND_DISPLAY && resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY)]
    .filter(Boolean)
    .join("\n");
}

const WINDOWS_QUERY = "(Get-Process | Where-Object { $_.MainWindowHandle -ne 0 }).Id";

const numbers = (text: string, pattern: RegExp) => new Set([...text.matchAll(pattern)].map(([, pid]) => Number(pid)));

export async function protectedProcesses(env = process.env): Promise<ReadonlySet<number>> {
  if (process.platform === "win32") {
    return numbers(await systemOutput(POWERSHELL, ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_QUERY]), /^(\d+)/gm);
  }
  if (process.platform === "darwin") {
    return numbers(await systemOutput("lsappinfo", ["list"]), /\bpid = (\d+) type="Foreground"/g);
  }
  return numbers(await systemOutput("sh", ["-c", `SCREENS=$1; ${PROTECTED_PROCESSES}`, "sh", displaySockets(env)]), /^(\d+)$/gm);
}
