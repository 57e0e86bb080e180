/** Runs Windows system programs by their full path, so that a program with the same name elsewhere in PATH can't be run instead. */
import { execFile } from "node:child_process";
import { win32 } from "node:path";
import { promisify } from "node:util";
import { envForWindowsTools, SYSTEM32 } from "../common/commands.ts";

/** Runs a program from System32 and resolves with its output. Rejects if it can't start or exits with an error. */
export type RunProgram = (program: string, args: string[], env?: Record<string, string>) => Promise<string>;

const TIMEOUT_MS = 60_000;

export const runWindowsProgram: RunProgram = async (program, args, env = {}) => {
  const options = { windowsHide: true, timeout: TIMEOUT_MS, env: { ...envForWindowsTools(), ...env } };
  return (await promisify(execFile)(win32.join(SYSTEM32, program), args, options)).stdout;
};

export async function currentUserSid(runProgram = runWindowsProgram): Promise<string | null> {
  const printed = await runProgram("whoami.exe", ["/user", "/fo", "csv", "/nh"]).catch(() => "");
  return /S-1-\d+(?:-\d+)*/.exec(printed)?.[0] ?? null;
}
