/** How the engine reports a call that did not run, or not to its end, in the words of a person. */

/** Begins what the agent reads when the person said no. */
export const PERSON_SAID_NO = "The person said no to this.";
/** What it reads when the person stopped the task before they answered. */
export const PERSON_STOPPED = "The person stopped this task.";

/** Begins why the engine ends a turn in which the agent gets no further. */
export const REPEATED = "This very call was made three times in a row.";

/** How the answer of a tool begins that asks by itself, when the person said no. */
export const SAID_NO_TO = {
  build: "The user did not approve this build",
  tools: "The user chose not to install",
  file: "The user does not want to copy",
};
const saidNoToTool = (error: string) => Object.values(SAID_NO_TO).some((start) => error.startsWith(start));

/** How the engine ends a question of the agent that the person skipped. */
const SKIPPED = "The user dismissed this question";

const REJECTED = /^The user rejected permission to use this specific tool call(?: with the following feedback: |\.?$)/;
const rejectedWith = (reason: string) =>
  `The user rejected permission to use this specific tool call with the following feedback: ${reason}`;

/** How the engine ends the calls, and the helpers, that run when a task is stopped. */
const STOPPED = /^(?:Tool execution aborted|Task cancelled)\.?$/;

/** Why a call failed, as the person reads it. */
export function toolCallErrorText(error: string): string {
  if (wasStopped(error)) return "Stopped";
  if (saidNoToTool(error)) return "Not run: you said no";
  if (error.startsWith(SKIPPED)) return "You skipped this question";
  const reason = error.replace(REJECTED, "");
  if (reason === error) return error;
  if (reason === PERSON_STOPPED) return "Not run: you stopped the task";
  return !reason || reason.startsWith(PERSON_SAID_NO) ? "Not run: you said no" : `Not run: ${reason}`;
}

/** The same of a call that never ran. */
export const whyNotRun = (error: string) => toolCallErrorText(wasStopped(error) ? rejectedWith(PERSON_STOPPED) : error);

export const wasRefused = (error: unknown) =>
  typeof error === "string" && (REJECTED.test(error) || saidNoToTool(error) || error.startsWith(SKIPPED));
export const wasStopped = (error: unknown) => typeof error === "string" && STOPPED.test(error);
