import { execFile } from "node:child_process";
import { userInfo } from "node:os";
import { win32 } from "node:path";
import { promisify } from "node:util";
import { SYSTEM32 } from "../../common/commands.ts";

/** Runs one of the system's programs and gives what it printed; rejects when it does not start or does not succeed. */
export type RunProgram = (program: string, args: string[]) => Promise<string>;

const run: RunProgram = async (program, args) =>
  (await promisify(execFile)(win32.join(SYSTEM32, program), args, { windowsHide: true })).stdout;

/** The security identifier of the current Windows account, or null. */
export async function currentUserSid(runProgram = run): Promise<string | null> {
  const printed = await runProgram("whoami.exe", ["/user", "/fo", "csv", "/nh"]).catch(() => "");
  return /S-1-\d+(?:-\d+)*/.exec(printed)?.[0] ?? null;
}

/** Leaves a file to the current Windows account alone; rejects when the system refuses that under every name of the account. */
export async function restrictToCurrentUser(file: string, runProgram = run, env = process.env): Promise<void> {
  const name = env.USERNAME || userInfo().username;
  const grant = (account: string) => runProgram("icacls.exe", [file, "/inheritance:r", "/grant:r", `${account}:F`]);
  const accounts = [
    async () => (env.USERDOMAIN ? `${env.USERDOMAIN}\\${name}` : null),
    async () => name,
    async () => {
      const sid = await currentUserSid(runProgram);
      return sid && `*${sid}`;
    },
  ];
  let refusal: unknown = new Error("No account to grant the file to.");
  for (const account of accounts) {
    const found = await account();
    if (!found) continue;
    try {
      await grant(found);
      return;
    } catch (error) {
      refusal = error;
    }
  }
  throw refusal;
}
