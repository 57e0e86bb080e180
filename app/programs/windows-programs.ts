/** Windows' own programs, by their full paths: one that lies elsewhere under the same name is never run. */
import { execFile } from "node:child_process";
import { win32 } from "node:path";
import { promisify } from "node:util";
import { envForWindowsTools, SYSTEM32 } from "../common/commands.ts";

/** Runs one of the programs below System32 and gives what it printed; rejects when it does not start or does not succeed. */
export type RunProgram = (program: string, args: string[], env?: Record<string, string>) => Promise<string>;

const TIMEOUT_MS = 60_000;

export const runWindowsProgram: RunProgram = async (program, args, env = {}) => {
  const options = { windowsHide: true, timeout: TIMEOUT_MS, env: { ...envForWindowsTools(), ...env } };
  return (await promisify(execFile)(win32.join(SYSTEM32, program), args, options)).stdout;
};

/** The security identifier of the current Windows account, or null. */
export async function currentUserSid(runProgram = runWindowsProgram): Promise<string | null> {
  const printed = await runProgram("whoami.exe", ["/user", "/fo", "csv", "/nh"]).catch(() => "");
  return /S-1-\d+(?:-\d+)*/.exec(printed)?.[0] ?? null;
}
