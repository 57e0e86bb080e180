/**
 * The engine and every program that was started here end with the application, also where that is killed and can't see to it: they
 * would go on writing into the person's folders. Only Linux tells what belongs to it; elsewhere the next start ends them.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { OWN_MARKS } from "./mark.ts";

/** In the environment of the engine, which is not started from here. */
export const runMark = { VELMO_RUN: randomUUID() };

/** The pipe closes with the application. While processes are ended, they may still be starting others. */
const GUARD = `read -r _
for round in 1 2 3 4 5 6 7 8 9 10; do
  found=$(grep -lsE "VELMO_RUN=$1|^Max file locks +$2" /proc/[0-9]*/environ /proc/[0-9]*/limits)
  [ -n "$found" ] || exit
  for file in $found; do pid=\${file#/proc/}; kill -9 "\${pid%/*}"; done
  sleep 0.1
done`;

export function endWithUs(): ChildProcess | null {
  if (process.platform !== "linux") return null;
  const guard = spawn("sh", ["-c", GUARD, "sh", runMark.VELMO_RUN, OWN_MARKS], {
    env: { PATH: process.env.PATH },
    // What ends the application's process group must leave this one.
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  guard.on("error", (error) => console.warn("[velmo] the engine would outlive a crash:", error.message));
  guard.unref();
  return guard;
}
