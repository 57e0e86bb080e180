/** Reads the signed-in GitHub account from `gh auth status`. */
import { isRecord } from "../common/is-record.ts";
import type { RunCommand } from "./gh.ts";
import { GITHUB } from "./links.ts";

export type GhAccount = {
  signedIn: boolean;
  user: string | null;
  /** `gh` has an account that it couldn't use. Its output is the same for a revoked token and for a missing connection. */
  unsure: boolean;
};

const SIGNED_OUT: GhAccount = { signedIn: false, user: null, unsure: false };

/** Returns null if the text isn't the JSON that `gh` prints. */
export function parseAuthJson(text: string): GhAccount | null {
  let said: unknown;
  try {
    said = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isRecord(said) || !isRecord(said.hosts)) return null;
  const listed = said.hosts[GITHUB];
  const accounts = Array.isArray(listed) ? listed.filter(isRecord) : [];
  const usable = accounts.filter(({ state, login }) => state === "success" && typeof login === "string" && login);
  const account = usable.find(({ active }) => active) ?? usable[0];
  return account
    ? { signedIn: true, user: String(account.login), unsure: false }
    : { ...SIGNED_OUT, unsure: accounts.length > 0 };
}

export function parseAuthText(text: string): GhAccount {
  const refused = /The token in .* is invalid|authentication failed|Failed to log in to github\.com|no longer valid/i.test(text);
  const [, user] = /Logged in to github\.com (?:account|as) (\S+)/i.exec(text) ?? [];
  if (user && !refused) return { signedIn: true, user: user.replace(/[()]/g, ""), unsure: false };
  // Empty output: `gh` was killed by the timeout.
  return { ...SIGNED_OUT, unsure: refused || !text.trim() };
}

/** Returns null if `gh` isn't installed. */
export async function readGhAccount(run: RunCommand): Promise<GhAccount | null> {
  const version = await run("gh", ["--version"]);
  if (version.missing || version.code !== 0) return null;
  const status = ["auth", "status", "--hostname", GITHUB];
  const json = parseAuthJson((await run("gh", [...status, "--json", "hosts"])).stdout);
  if (json) return json;
  // Older versions of `gh` have no `--json`.
  const { stdout, stderr } = await run("gh", status);
  return parseAuthText(`${stdout}\n${stderr}`);
}
