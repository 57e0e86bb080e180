import { userInfo } from "node:os";
import { currentUserSid, runWindowsProgram } from "../../programs/windows-programs.ts";

/** Restricts a file to the current Windows account. Tries several forms of the account name, and rejects if all fail. */
export async function restrictToCurrentUser(file: string, runProgram = runWindowsProgram, env = process.env): Promise<void> {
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
