import { isDiskFull } from "../app/common/disk-full.ts";
import type { WorkspaceErrorCode } from "../server-api/index.ts";

/** An error whose message is shown to the person. All other errors are logged and replaced by a general message. */
export class PublicError extends Error {}

/** The quota of AI tokens is used up, of an account, team or startup. */
export class UsageLimit extends PublicError {}

/** Why a workspace or an app can't be opened. The page chooses what it shows by `code`. */
export class WorkspaceAccessError extends PublicError {
  readonly code: WorkspaceErrorCode;
  constructor(message: string, code: WorkspaceErrorCode) {
    super(message);
    this.code = code;
  }
}

/**
 * Converts an error for the page: removes the stack, and replaces messages that weren't written for people. Keeps the RPC library's "is not
 * a function" message: the page recognises by it that this server is older.
 */
export function toPageError(error: Error): Error {
  const isTold = error instanceof PublicError || (error instanceof TypeError && /^'[^']*' is not a function/.test(error.message));
  if (!isTold) console.error("a call failed:", error);
  const failure = isDiskFull(error)
    ? "The server’s disk is full. Free some space there, then try again."
    : "Something went wrong on the server. Try again.";
  const told = isTold ? error : new Error(failure);
  delete told.stack;
  return told;
}
