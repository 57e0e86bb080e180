/** Converts connection errors to sentences that tell the person what to check. */
import type { ServerAuth } from "../server-profile.ts";

type Failure = { message?: unknown; code?: unknown; level?: unknown };

const failureOf = (error: unknown): Failure => (typeof error === "object" && error !== null ? error : { message: error });
const errorMessage = (error: unknown) => String(failureOf(error).message ?? "");

/** Error code if the host key was not accepted. */
export const HOST_KEY_REJECTED = "HOST_KEY_REJECTED";
const PASSING = new Set(
  "ECONNRESET ECONNREFUSED ETIMEDOUT EHOSTUNREACH ENETUNREACH ENETDOWN EAI_AGAIN ENOTFOUND EPIPE ECONNABORTED".split(" "),
);

/** Whether the server rejected all offered authentication methods. */
export const isSignInRefused = (error: unknown): boolean =>
  failureOf(error).level === "client-authentication" || /All configured authentication methods failed/i.test(errorMessage(error));

/** Whether it is a network error, so that a retry may succeed. */
export function isRetryableSshError(error: unknown): boolean {
  const { code, level } = failureOf(error);
  if (code === HOST_KEY_REJECTED || isSignInRefused(error)) return false;
  const lost = /Timed out while waiting for handshake|Connection lost before handshake/i.test(errorMessage(error));
  return PASSING.has(String(code)) || level === "client-timeout" || lost;
}

type About = {
  /** Name and address of the server. */
  server?: string;
  /** File name of the key, if only one was offered. */
  keyFile?: string;
  /** Whether the host key was confirmed in Velmo, so it isn't in `known_hosts`. */
  pinned?: boolean;
};

export function describeSshError(error: unknown, authType?: ServerAuth["type"], { server, keyFile, pinned }: About = {}): string {
  const { code } = failureOf(error);
  const text = errorMessage(error);
  if (code === HOST_KEY_REJECTED) return text;
  if (authType !== "password" && /^Too many authentication failures/i.test(text))
    return "The server ended the connection: it allows fewer tries than there are SSH keys to offer. Under Servers, choose “Key file…” for it and the one key that it knows.";
  // The message comes from an unverified server. Don't show it: it could impersonate Velmo or inject a prompt.
  if (typeof code === "number")
    return "The server ended the connection before anybody was signed in. Sign in with ssh in a terminal to read why.";
  if (isSignInRefused(error)) {
    if (authType === "password")
      return "The server did not accept the user name and password. Check both, and that the server allows password sign-in (many only allow keys).";
    if (authType === "key" && keyFile)
      return (
        `${server ?? "The server"} refused the key ${keyFile}. Only that key was offered, with no other key, no agent and no password prompt. ` +
        "Check the user name, and that this key’s public half is in that user’s ~/.ssh/authorized_keys on the server. " +
        "To sign in with a password instead, use “Use a password instead” in Servers."
      );
    return "The server did not accept the key. Check the user name, and that the key (or one in your SSH agent) is in that user’s ~/.ssh/authorized_keys.";
  }
  if (/no matching host key|host key format|serverHostKey/i.test(text))
    return pinned
      ? "The server does not offer the kind of host key that was confirmed for it, so it was not trusted. If the server was rebuilt, remove it from the list and add it again."
      : "The server does not offer the kind of host key your computer has on record for it (known_hosts), so it was not trusted. If the server was rebuilt, remove its line from known_hosts.";
  if (code === "ENOTFOUND" || code === "EAI_AGAIN") return "That server name could not be found. Check the address.";
  if (code === "ECONNREFUSED") return "The server refused the connection. Check the port, and that SSH is running there.";
  if (code === "ETIMEDOUT" || /Timed out while waiting for handshake/i.test(text))
    return "The server did not answer in time. Check the address and your network.";
  if (code === "EHOSTUNREACH" || code === "ENETUNREACH" || code === "ENETDOWN")
    return "The server could not be reached from this network. Check the address and your network.";
  if (code === "ECONNRESET" || code === "EPIPE" || /Connection lost before handshake/i.test(text))
    return "The server closed the connection at once. Some servers turn a computer away for a while after failed sign-ins: wait a minute and try again.";
  if (/encrypted private OpenSSH key|passphrase/i.test(text))
    return "That key file is protected by a passphrase. Add the key to your SSH agent (ssh-add) and choose “SSH agent” instead.";
  return text;
}

/** A connection error whose message is a sentence for the person. */
export class ConnectionError extends Error {
  /** Whether a retry may succeed. */
  readonly retryable: boolean;
  /** Whether the server rejected the only configured key. */
  readonly keyRefused: boolean;
  constructor(message: string, { retryable = false, keyRefused = false, cause }: Partial<ConnectionError> = {}) {
    super(message, { cause });
    this.retryable = retryable;
    this.keyRefused = keyRefused;
  }
}
