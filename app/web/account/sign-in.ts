import { isConnectionError } from "../foundation/errors.ts";
import { getBrowserKey } from "../foundation/session/browser-key.ts";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { legacyPasswordHash, prehashPassword } from "./password-hash.ts";

type Hashes = {
  prehashPassword: typeof prehashPassword;
  legacyPasswordHash: (loginId: string, password: string) => Promise<Uint8Array>;
};

/** Signs in with a username or e-mail address. Returns null if the server rejects the credentials. */
export async function loginWithPassword(
  root: RootStub,
  typed: string,
  password: string,
  hashes: Hashes = { prehashPassword, legacyPasswordHash },
): Promise<string | null> {
  const loginId = await root.resolvePasswordLoginId(typed);
  if (!loginId) return null;
  const hash = await hashes.prehashPassword(loginId, password);
  const token = await root.login(loginId, hash, getBrowserKey());
  if (token) return token;

  // Migrates old accounts: their hash depends on the case of the username. Signs in with the old hash, then replaces it.
  const name = typed.trim();
  if (name === loginId || name.toLowerCase() !== loginId) return null;
  const oldHash = await hashes.legacyPasswordHash(name, password);
  const oldToken = await root.login(loginId, oldHash, getBrowserKey());
  if (!oldToken) return null;
  try {
    const account = (await root.authenticate(oldToken)) as unknown as AccountStub;
    try {
      await account.changePassword(oldHash, hash);
    } finally {
      account[Symbol.dispose]();
    }
  } catch {
    // The next sign-in retries the migration.
  }
  return oldToken;
}

/** Changes the password of the signed-in account. */
export async function changePassword(api: AccountStub, username: string, current: string, next: string): Promise<void> {
  const old = await prehashPassword(username, current);
  await api.changePassword(old, await prehashPassword(username, next));
}

/** Usernames whose sign-up request got no response. The account may exist, so a retry tries to sign in to it. */
const unanswered = new Set<string>();

/** Creates an account. Returns null if the username is taken. */
export async function signUp(
  root: RootStub,
  { username, email, password }: { username: string; email: string; password: string },
  hash = prehashPassword,
): Promise<string | null> {
  const name = username.toLowerCase();
  const secret = await hash(username, password);
  const wasLost = unanswered.has(name);
  unanswered.add(name);
  try {
    const token = await root.createAccount(username, username, secret, email);
    unanswered.delete(name);
    return token || (wasLost ? await root.login(name, secret) : null);
  } catch (error) {
    if (!isConnectionError(error)) unanswered.delete(name);
    throw error;
  }
}

/**
 * Sets a new password with the token of an e-mailed link. Returns null if the token is invalid. The hash must be salted with the account's
 * username. If the person typed something else, such as their e-mail address, the hash is replaced immediately, because they couldn't sign
 * in with it.
 */
export async function resetWithLink(
  root: RootStub,
  { linkToken, username, password }: { linkToken: string; username: string; password: string },
  hash = prehashPassword,
): Promise<string | null> {
  const given = await hash(username, password);
  const token = await root.resetPassword(linkToken, given);
  if (!token) return null;
  const account = (await root.authenticate(token)) as unknown as AccountStub;
  try {
    const own = (await account.whoami()).username;
    if (own && own.toLowerCase() !== username.toLowerCase()) await account.changePassword(given, await hash(own, password));
  } finally {
    account[Symbol.dispose]();
  }
  return token;
}

export const SIGN_IN_CONNECTION_DROPPED_MESSAGE =
  "The connection to Velmo dropped. Wait a moment and try again; what you typed is kept.";
export const PASSWORD_OUT_OF_MEMORY_MESSAGE =
  "This device ran out of memory preparing your password. Close other tabs or apps and try again.";

/** Beginnings of server messages that are meant for the person. All others are for developers. */
const READABLE = new RegExp(
  `^(${[
    "Invalid ",
    "Verify your email",
    "Too many ",
    "Reset code ",
    "Password ",
    "An account with this email",
    "Username already",
    "New signups are currently disabled",
    "This deployment requires Cloudflare Access",
    "Email (delivery|verification) is not ",
    "Failed to send email",
    "No email on this account",
    "Email is already verified",
  ].join("|")})`,
  "i",
);
const OUT_OF_MEMORY = /out of memory|could not allocate|\bMemory\(\)|RangeError: .*memory/i;

/** Returns the message for a failed sign-in, sign-up or password reset: the server's message if it is meant for the person. */
export function authErrorMessage(error: unknown, fallback: string): string {
  const name = error instanceof Error ? error.name : "Error";
  const message = (error instanceof Error ? error.message : typeof error === "string" ? error : "").trim();
  if (!message) return fallback;
  if (READABLE.test(message) && message.length < 180 && !/[\r\n]/.test(message)) return message;
  if (isConnectionError(error)) return SIGN_IN_CONNECTION_DROPPED_MESSAGE;
  if (OUT_OF_MEMORY.test(`${name}: ${message}`)) return PASSWORD_OUT_OF_MEMORY_MESSAGE;
  console.warn(`${fallback}:`, error);
  return fallback;
}
