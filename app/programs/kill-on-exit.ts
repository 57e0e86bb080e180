/**
 * The engine and every program that was started here end with the application, also where that is killed and can't see to it: they
 * would go on writing into the person's folders. What is the person's stays. Only Linux tells what belongs to it; elsewhere the next
 * start ends them.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { OWN_MARKS } from "./process-marker.ts";
import { PROTECTED_PROCESSES, screensOf } from "./protected-processes.ts";

/** In the environment of the engine, which is not started from here. */
export const runMark = { VELMO_RUN: randomUUID() };

/** The pipe closes with the application. While processes are ended, they may still be starting others. */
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
  const guard = spawn("sh", ["-c", GUARD, "sh", runMark.VELMO_RUN, OWN_MARKS], {
    env: { PATH: env.PATH, SCREENS: screensOf(env) },
    // What ends the application's process group must leave this one.
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  guard.on("error", (error) => console.warn("[velmo] the engine would outlive a crash:", error.message));
  guard.unref();
  return guard;
}
