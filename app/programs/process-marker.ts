/**
 * Marks processes so that they can be found after they leave their process group, parent and environment (`setsid env -i …`). The marker is
 * a number in the resource limit for file locks (RLIMIT_LOCKS): every child process inherits it, and Linux itself ignores it. Other systems
 * have no equivalent.
 */
import { spawnSync } from "node:child_process";
import { randomInt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";

let setter: string | null | undefined;
/** Path of `prlimit`. Null if it's missing or not permitted. */
function findPrlimit(): string | null {
  const works = (tool: string) => existsSync(tool) && spawnSync(tool, ["--locks=1:", "--", tool, "--version"]).status === 0;
  if (setter === undefined) setter = (process.platform === "linux" && ["/usr/bin/prlimit", "/bin/prlimit"].find(works)) || null;
  return setter;
}
export const supportsMarkers = () => findPrlimit() !== null;

const nineDigits = () => String(randomInt(100_000_000, 1_000_000_000));

/** Common prefix of all markers set by this application process. */
export const MARKER_PREFIX = nineDigits();
export const newMark = () => MARKER_PREFIX + nineDigits();

/** Wraps the command in `prlimit`, which sets the marker. */
export function withMark(mark: string, bin: string, args: string[], { dir, env }: { dir: string; env: NodeJS.ProcessEnv }) {
  const places = bin.includes("/") ? [dir] : (env.PATH ?? "").split(":").map((folder) => resolve(dir, folder));
  // Don't wrap a missing program: the error must name that program, not `prlimit`.
  const tool = findPrlimit();
  if (!tool || !places.some((folder) => existsSync(bin.startsWith("/") ? bin : join(folder, bin)))) return { bin, args };
  return { bin: tool, args: [`--locks=${mark}:`, "--", bin, ...args] };
}

export function hasMark(pid: number, mark: string): boolean {
  try {
    return new RegExp(`^Max file locks +${mark} `, "m").test(readFileSync(`/proc/${pid}/limits`, "latin1"));
  } catch {
    return false;
  }
}
