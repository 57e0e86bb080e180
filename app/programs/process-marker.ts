/**
 * How a program stays known that leaves its group, its parent and its environment (`setsid env -i …`). Linux hands each process's
 * limits on to whatever it starts, and one of them, on file locks, means nothing to it any more: a number there is a mark that
 * nobody loses. Other systems have nothing like it.
 */
import { spawnSync } from "node:child_process";
import { randomInt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";

let setter: string | null | undefined;
/** The system's tool that sets a limit; null where there is none, or where it may not. */
function findSetter(): string | null {
  const works = (tool: string) => existsSync(tool) && spawnSync(tool, ["--locks=1:", "--", tool, "--version"]).status === 0;
  if (setter === undefined) setter = (process.platform === "linux" && ["/usr/bin/prlimit", "/bin/prlimit"].find(works)) || null;
  return setter;
}
export const hasMarks = () => findSetter() !== null;

const nineDigits = () => String(randomInt(100_000_000, 1_000_000_000));

/** What the marks of all programs begin with that this run of the application started. */
export const OWN_MARKS = nineDigits();
export const newMark = () => OWN_MARKS + nineDigits();

/** The same command, with the mark on it. */
export function withMark(mark: string, bin: string, args: string[], { dir, env }: { dir: string; env: NodeJS.ProcessEnv }) {
  const places = bin.includes("/") ? [dir] : (env.PATH ?? "").split(":").map((folder) => resolve(dir, folder));
  // One that isn't there has to fail by its own name.
  const tool = findSetter();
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
