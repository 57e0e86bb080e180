import { isDiskFull } from "../app/common/disk-full.ts";
import type { WorkspaceErrorCode } from "../server-api/index.ts";

/** A failure whose message is a sentence for the person. Anything else that goes wrong stays in the server's log. */
export class PublicError extends Error {}

/** The account has nothing left to pay a model with. */
export class UsageLimit extends PublicError {}

/** Why a workspace or an app could not be opened, with the code by which the page chooses what it shows. */
export class WorkspaceRefusal extends PublicError {
  readonly code: WorkspaceErrorCode;
  constructor(message: string, code: WorkspaceErrorCode) {
    super(message);
    this.code = code;
  }
}

/**
 * What a session tells the page of a failure: the sentence, and nothing of this computer. The page itself recognises a method that
 * this server doesn't have.
 */
export function forThePage(error: Error): Error {
  const isTold = error instanceof PublicError || (error instanceof TypeError && /^'[^']*' is not a function/.test(error.message));
  if (!isTold) console.error("a call failed:", error);
  const failure = isDiskFull(error)
    ? "The server’s disk is full. Free some space there, then try again."
    : "Something went wrong on the server. Try again.";
  const told = isTold ? error : new Error(failure);
  delete told.stack;
  return told;
}
