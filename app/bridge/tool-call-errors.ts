/** Translates the coding engine's errors for cancelled and rejected tool calls into messages for the person. */

/** Start of the message to the agent after the person declined. */
export const PERSON_SAID_NO = "The person said no to this.";
/** Message to the agent if the person stopped the task before answering. */
export const PERSON_STOPPED = "The person stopped this task.";

/** Start of the reason when the coding engine ends a turn because the agent repeats itself. */
export const REPEATED = "This very call was made three times in a row.";

/** Start of the results of tools that prompt the person themselves, if the person declined. */
export const SAID_NO_TO = {
  build: "The user did not approve this build",
  tools: "The user chose not to install",
  file: "The user does not want to copy",
};
const saidNoToTool = (error: string) => Object.values(SAID_NO_TO).some((start) => error.startsWith(start));

/** The coding engine's error for a question that the person skipped. */
const SKIPPED = "The user dismissed this question";

const REJECTED = /^The user rejected permission to use this specific tool call(?: with the following feedback: |\.?$)/;
const rejectedWith = (reason: string) =>
  `The user rejected permission to use this specific tool call with the following feedback: ${reason}`;

/** The coding engine's errors for tool calls and subagents that were running when the task was stopped. */
const STOPPED = /^(?:Tool execution aborted|Task cancelled)\.?$/;

/** The report of a failed run is written for the agent. This line contains the sentence for the person. */
const FAILED_RUN = /^status: failed\n[\s\S]*?^failed at: \w+ \([\w-]+\) - (.+)/m;

/** Returns why a call failed, for the person. */
export function toolCallErrorText(error: string): string {
  const [, runError] = FAILED_RUN.exec(error) ?? [];
  if (runError) return runError;
  if (wasStopped(error)) return "Stopped";
  if (saidNoToTool(error)) return "Not run: you said no";
  if (error.startsWith(SKIPPED)) return "You skipped this question";
  const reason = error.replace(REJECTED, "");
  if (reason === error) return error;
  if (reason === PERSON_STOPPED) return "Not run: you stopped the task";
  return !reason || reason.startsWith(PERSON_SAID_NO) ? "Not run: you said no" : `Not run: ${reason}`;
}

/** Like `toolCallErrorText`, for a call that never started. */
export const whyNotRun = (error: string) => toolCallErrorText(wasStopped(error) ? rejectedWith(PERSON_STOPPED) : error);

export const wasRefused = (error: unknown) =>
  typeof error === "string" && (REJECTED.test(error) || saidNoToTool(error) || error.startsWith(SKIPPED));
export const wasStopped = (error: unknown) => typeof error === "string" && STOPPED.test(error);
