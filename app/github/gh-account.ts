/** Who is signed in to GitHub, as `gh` tells it. */
import { isRecord } from "../common/is-record.ts";
import type { RunCommand } from "./gh.ts";
import { GITHUB } from "./links.ts";

export type GhAccount = {
  signedIn: boolean;
  user: string | null;
  /** `gh` holds an account that it could not use. It says the same whether GitHub refused it or wasn't there to be asked. */
  unsure: boolean;
};

const NOBODY: GhAccount = { signedIn: false, user: null, unsure: false };

/** Null for what is no answer in this form. */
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
  return account ? { signedIn: true, user: String(account.login), unsure: false } : { ...NOBODY, unsure: accounts.length > 0 };
}

export function parseAuthText(text: string): GhAccount {
  const refused = /The token in .* is invalid|authentication failed|Failed to log in to github\.com|no longer valid/i.test(text);
  const [, user] = /Logged in to github\.com (?:account|as) (\S+)/i.exec(text) ?? [];
  if (user && !refused) return { signedIn: true, user: user.replace(/[()]/g, ""), unsure: false };
  // Also when it was ended before it had said anything.
  return { ...NOBODY, unsure: refused || !text.trim() };
}

/** Null when `gh` isn't installed. */
export async function readGhAccount(run: RunCommand): Promise<GhAccount | null> {
  const version = await run("gh", ["--version"]);
  if (version.missing || version.code !== 0) return null;
  const status = ["auth", "status", "--hostname", GITHUB];
  const json = parseAuthJson((await run("gh", [...status, "--json", "hosts"])).stdout);
  if (json) return json;
  // Older ones know only this form.
  const { stdout, stderr } = await run("gh", status);
  return parseAuthText(`${stdout}\n${stderr}`);
}
