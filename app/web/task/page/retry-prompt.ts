/** "Try again" tells the agent what the failed attempt had already done, so that it isn't done twice. */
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
/** These list without an argument, and change something with one. */
const LISTING_GIT = new Set("branch tag remote config".split(" "));

const WRITES_FILE = /(?<![\d&>])>>?(?!>)\s*(?!&|\/dev\/null)\S/;
/** A command inside of another one. */
const RUNS_INSIDE = /`|\$\(/;
const ASKS_VERSION = /^\S+\s+(?:-v|-V|--version|version)$/;
const FIND_ACTS = /\s-(?:delete|exec|fprint|ok)/;

/** Whether a command line only looks at things. */
export function isReadOnlyCommand(line: string): boolean {
  const parts = line.split(/&&|\|\|?|[;\n]/).flatMap((part) => part.trim() || []);
  return parts.length > 0 && parts.every(onlyReads);
}

function onlyReads(part: string): boolean {
  if (WRITES_FILE.test(part) || RUNS_INSIDE.test(part)) return false;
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

function stepOf(entry: ActivityEntry): string | null {
  if (entry.kind === "file") {
    if (entry.status !== "done" || entry.op === "read") return null;
    return `${entry.op === "create" ? "created" : entry.op === "delete" ? "deleted" : "edited"} ${entry.path}`;
  }
  if (entry.kind !== "command" || entry.status !== "completed" || entry.exit) return null;
  const command = entry.command.replace(/\s+/g, " ").trim();
  // Lines are commands of their own, so the line breaks count here.
  if (!command || isReadOnlyCommand(entry.command)) return null;
  return `ran ${CREDENTIALS.test(command) ? "a command with credentials (details hidden)" : command}`;
}

/** What the latest turn changed, oldest first: the last few steps. */
export function finishedSteps(entries: readonly ActivityEntry[]): string[] {
  const start = entries.findLastIndex((entry) => entry.kind === "milestone" && entry.turn);
  if (start < 0) return [];
  const steps = entries.slice(start + 1).flatMap((entry) => {
    const step = stepOf(entry);
    if (!step) return [];
    const whole = "host" in entry && entry.host ? `${step} on ${entry.host}` : step;
    return whole.length > MAX_STEP_LENGTH ? `${whole.slice(0, MAX_STEP_LENGTH - 1)}…` : whole;
  });
  return steps.filter((step, index) => step !== steps[index - 1]).slice(-MAX_STEPS);
}

/** What the person asks for after a failure, and after an answer that broke off. */
export type Again = "Try again" | "Go on";
const REQUESTS: Record<Again, string> = {
  "Try again": "Please try that again.",
  "Go on":
    "Your last answer was cut off when the application or its engine ended. Please go on from where it broke off, without repeating what you had written.",
};

/** So much of a broken-off answer tells where to go on. */
const MAX_WORDS = 20_000;

/** The engine leaves an answer that failed out of what it tells the agent. These are its last words; empty for any other. */
export function wordsBeforeFailure(messages: readonly EngineMessage[]): string {
  const last = messages.findLast(({ info }) => info.role === "assistant");
  return last?.info.error && !isSummary(last) ? sentText(last.parts).slice(-MAX_WORDS).toWellFormed() : "";
}

/** What the agent is told beside those words. `written` is the end of the answer that failed. */
export function retryRequestText(again: Again, entries: readonly ActivityEntry[], written = ""): string {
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
