/*
 * Runs a short command over an open SSH session and, if that yields no user, tries SFTP before it
 * reports an error.
 */
import { maskSecretValues } from "../../common/secret-masks.ts";
import type { SshSession } from "./ssh-session.ts";

const COMMAND = "whoami; uname -sr";
const LIMIT_MS = 20_000;
const LONGEST_ANSWER = 500;

export type ServerTest = { exitCode: number | null; user: string; system: string; error?: string };

/** Tests an account and returns the signed-in user. An SFTP-only account runs no commands, but counts as working. */
export async function testServer(session: SshSession, username: string): Promise<ServerTest> {
  const { code: exitCode, stdout, stderr, timedOut } = await session.exec(COMMAND, { timeoutMs: LIMIT_MS });
  // The output has one line per command, so "ada" and then "Linux 6.1" fill `user` and `system`.
  const [user = "", system = ""] = stdout.trim().split("\n");
  if (exitCode === 0 && user) return { exitCode, user, system };
  const files = await session.sftp().catch(() => null);
  files?.end();
  if (files) return { exitCode, user: username, system: "file transfer only (SFTP)" };
  // Masking comes before the cut, since a secret cut in half might no longer be recognised.
  const said = maskSecretValues(stderr.trim() || stdout.trim()).slice(0, LONGEST_ANSWER);
  const why = timedOut ? "The server did not answer in time." : "The server ended the test without a word.";
  return { exitCode, user, system, error: said || why };
}
