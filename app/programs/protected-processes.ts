/**
 * Programs that are the person's, whoever opened them: nobody ends a letter that they are writing. These are the ones with a window
 * on their screen, and the servers that keep their terminal sessions.
 */
import { resolve } from "node:path";
import { POWERSHELL } from "../common/commands.ts";
import { systemOutput } from "./processes.ts";

/**
 * Prints their process numbers on Linux, with all that runs below them; `kill-on-exit.ts` asks it when this process is gone. A window
 * is known by its program's connection to the screen, which nobody looks for where there is none: it takes long. What only holds a
 * program, and takes it along when it ends, goes with it.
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

/** What the system calls this person's screen: one that a test made for itself is another. */
export function screensOf({ DISPLAY = "", WAYLAND_DISPLAY, XDG_RUNTIME_DIR = "" }: NodeJS.ProcessEnv): string {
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
  return numbers(await systemOutput("sh", ["-c", `SCREENS=$1; ${PROTECTED_PROCESSES}`, "sh", screensOf(env)]), /^(\d+)$/gm);
}
