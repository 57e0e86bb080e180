/**
 * Kills the coding engine and all started programs when the application exits, also after a crash or SIGKILL. Otherwise they would continue
 * to write into the person's folders. Protected processes (`protected-processes.ts`) survive. Works only on Linux. On other systems, the
 * next start of the application kills the leftovers.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { MARKER_PREFIX } from "./process-marker.ts";
import { displaySockets, PROTECTED_PROCESSES } from "./protected-processes.ts";

/**
 * Environment variable that identifies the coding engine's processes. `program.ts` doesn't start the engine, so it has no process marker.
 */
export const runMark = { VELMO_RUN: randomUUID() };

/**
 * Shell script of the guard process. `reviewedVersions` blocks until the application exits, because that closes the pipe. SIGKILL is repeated because
 * dying processes may still start others.
 */
const GUARD = `read -r _
for signal in TERM KILL KILL KILL KILL KILL; do
  others=" $(${PROTECTED_PROCESSES} | tr '\\n' ' ')"
  found=
  for file in $(grep -lsE "VELMO_RUN=$1|^Max file locks +$2" /proc/[0-9]*/environ /proc/[0-9]*/limits); do
    pid=\${file#/proc/}
    pid=\${pid%/*}
    case "$others$found " in *" $pid "*) ;; *) found="$found $pid" ;; esac
  done
  [ -n "$found" ] || exit
  kill -"$signal" $found
  sleep 0.5
done`;

export function killOnExit(env = process.env): ChildProcess | null {
  if (process.platform !== "linux") return null;
  const guard = spawn("sh", ["-c", GUARD, "sh", runMark.VELMO_RUN, MARKER_PREFIX], {
    env: { PATH: env.PATH, SCREENS: displaySockets(env) },
    // Own process group: a signal to the application's group must not kill the guard.
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  guard.on("error", (error) =>
    console.warn("[velmo] can't start the process that kills the engine after a crash:", error.message),
  );
  guard.unref();
  return guard;
}
