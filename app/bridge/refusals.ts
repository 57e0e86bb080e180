/** How the engine reports a call that did not run, in the words of a person. */

/** Begins what the agent reads when the person said no. */
export const PERSON_SAID_NO = "The person said no to this.";

const REJECTED = /^The user rejected permission to use this specific tool call(?: with the following feedback: |\.?$)/;

/** Why a call failed, as the person reads it. */
export function failureInWords(error: string): string {
  const reason = error.replace(REJECTED, "");
  if (reason === error) return error;
  return !reason || reason.startsWith(PERSON_SAID_NO) ? "Not run: you said no" : `Not run: ${reason}`;
}

export const wasRefused = (error: unknown) => typeof error === "string" && REJECTED.test(error);
