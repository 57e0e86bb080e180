/*
 * Drives the account fallback with a fake command runner that accepts a single account form, so
 * the recorded attempts show both the order of the forms and that trying stops at the first
 * success.
 */
import { expect, test } from "vitest";
import { restrictToCurrentUser } from "./restrict-file.ts";

const SID = "S-1-5-21-1-2-1001";

test.each([
  ["OFFICE\\ada", ["OFFICE\\ada"]],
  ["ada", ["OFFICE\\ada", "ada"]],
  [`*${SID}`, ["OFFICE\\ada", "ada", `*${SID}`]],
  [null, ["OFFICE\\ada", "ada", `*${SID}`]],
])("if Windows knows the account as %s, %j are tried", async (known, asked) => {
  const accounts: string[] = [];
  const run = async (program: string, args: string[]) => {
    if (program === "whoami.exe") return `"office\\ada","${SID}"\r\n`;
    // A mismatch here is caught by the fallback as one more refusal, but the account is then not
    // recorded, so the comparison at the end still fails.
    expect(args.slice(0, 3)).toEqual(["C:\\key", "/inheritance:r", "/grant:r"]);
    const account = String(args[3]).replace(/:F$/, "");
    accounts.push(account);
    if (account !== known) throw new Error(`No mapping for ${account}`);
    return "";
  };
  const locked = restrictToCurrentUser("C:\\key", run, { USERNAME: "ada", USERDOMAIN: "OFFICE" });
  if (known) await locked;
  else await expect(locked).rejects.toThrow(`No mapping for *${SID}`);
  expect(accounts).toEqual(asked);
});
