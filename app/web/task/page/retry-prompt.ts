/** Builds the prompt for "Try again". It lists the finished steps of the failed attempt, so that the agent doesn't repeat them. */
import type { ActivityEntry } from "../../../bridge/records.ts";
import type { EngineMessage } from "../../engine/engine-records.ts";
import { isSummary, sentText } from "../timeline.ts";

const MAX_STEPS = 12;
const MAX_STEP_LENGTH = 120;

const READ_ONLY_PROGRAMS = new Set(
  (
    "ls dir cat head tail less more pwd echo printf grep egrep fgrep rg find which where whoami id uname hostname date uptime " +
    "df du free ps top stat file wc sort uniq diff tree env printenv type test true cd readlink realpath basename dirname " +
    "nproc lsb_release"
  ).split(" "),
);
const READ_ONLY_GIT = new Set("status diff log show rev-parse describe ls-files blame".split(" "));
/** Read-only without arguments, but with arguments they write. */
const LISTING_GIT = new Set("branch tag remote config".split(" "));

const WRITES_FILE = /(?<![\d&>])>>?(?!>)\s*(?!&|\/dev\/null)\S/;
/** Command substitution: the inner command may write. */
const COMMAND_SUBSTITUTION = /`|\$\(/;
const ASKS_VERSION = /^\S+\s+(?:-v|-V|--version|version)$/;
const FIND_ACTS = /\s-(?:delete|exec|fprint|ok)/;

/** Returns whether a command line only reads. */
export function isReadOnlyCommand(line: string): boolean {
  const parts = line.split(/&&|\|\|?|[;\n]/).flatMap((part) => part.trim() || []);
  return parts.length > 0 && parts.every(onlyReads);
}

function onlyReads(part: string): boolean {
  if (WRITES_FILE.test(part) || COMMAND_SUBSTITUTION.test(part)) return false;
  if (ASKS_VERSION.test(part)) return true;
  const [command = "", ...args] = (
    part.startsWith("(") ? part.replace(/^\(+/, "") : part.replace(/^(?:(?:sudo|env|\w+=\S*)\s+)+/, "")
  )
    .trim()
    .split(/\s+/);
  const program = command.split(/[\\/]/).at(-1)!.toLowerCase();
  if (program === "find" && FIND_ACTS.test(part)) return false;
  if (program !== "git") return READ_ONLY_PROGRAMS.has(program);
  const [subcommand, ...named] = args.filter((word) => !word.startsWith("-"));
  return subcommand !== undefined && (READ_ONLY_GIT.has(subcommand) || (LISTING_GIT.has(subcommand) && !named.length));
}

const CREDENTIALS = /pass|secret|token|api[_-]?key|authorization|bearer|credential|-----BEGIN| -p\S|:\/\/[^\s/:@]*:[^\s/@]+@/i;

function stepDescription(entry: ActivityEntry): string | null {
  if (entry.kind === "file") {
    if (entry.status !== "done" || entry.op === "read") return null;
    return `${entry.op === "create" ? "created" : entry.op === "delete" ? "deleted" : "edited"} ${entry.path}`;
  }
  if (entry.kind !== "command" || entry.status !== "completed" || entry.exit !== 0) return null;
  const command = entry.command.replace(/\s+/g, " ").trim();
  // Checks the original text, because each line break starts another command.
  if (!command || isReadOnlyCommand(entry.command)) return null;
  return `ran ${CREDENTIALS.test(command) ? "a command with credentials (details hidden)" : command}`;
}

/** Returns the last steps of the latest turn that changed something, oldest first. */
export function finishedSteps(entries: readonly ActivityEntry[]): string[] {
  const start = entries.findLastIndex((entry) => entry.kind === "milestone" && entry.turn);
  if (start < 0) return [];
  const steps = entries.slice(start + 1).flatMap((entry) => {
    const step = stepDescription(entry);
    if (!step) return [];
    const whole = "host" in entry && entry.host ? `${step} on ${entry.host}` : step;
    return whole.length > MAX_STEP_LENGTH ? `${whole.slice(0, MAX_STEP_LENGTH - 1)}…` : whole;
  });
  return steps.filter((step, index) => step !== steps[index - 1]).slice(-MAX_STEPS);
}

/** "Try again" follows an error, "Go on" an interrupted answer. */
export type RetryKind = "Try again" | "Go on";
const REQUESTS: Record<RetryKind, string> = {
  "Try again": "Please try that again.",
  "Go on":
    "Your last answer was cut off when the application or its engine ended. Please go on from where it broke off, without repeating what you had written.",
};

/** Maximum number of characters of the interrupted answer that are sent back to the agent. */
const MAX_ANSWER_LENGTH = 20_000;

/**
 * Returns the end of an answer that failed, because the engine leaves it out of the agent's context. Empty if the last answer didn't fail.
 */
export function interruptedAnswer(messages: readonly EngineMessage[]): string {
  const last = messages.findLast(({ info }) => info.role === "assistant");
  return last?.info.error && !isSummary(last) ? sentText(last.parts).slice(-MAX_ANSWER_LENGTH).toWellFormed() : "";
}

/** Builds the prompt. `written` is the end of the failed answer. */
export function retryRequestText(again: RetryKind, entries: readonly ActivityEntry[], written = ""): string {
  const steps = finishedSteps(entries);
  return [
    REQUESTS[again],
    ...(steps.length
      ? [
          "These steps already finished in the failed attempt. Do not repeat them: check the current state first and carry on from where it stopped.",
          ...steps.map((step) => `- ${step}`),
        ]
      : []),
    ...(written
      ? [
          "Your answer broke off after the words below, and the person still sees them. Go on from there without repeating them.",
          written,
        ]
      : []),
  ].join("\n");
}
