import type { Interaction, InteractionFinding } from "../../bridge/runner-records.ts";
import { isRecord } from "../../common/is-record.ts";

/** What the script in the page found before it pressed anything. */
export type Prepared =
  | { found: false; skippedBecause: string }
  | {
      found: true;
      label: string;
      /** Whether a pointer reaches it. */
      isPressable: boolean;
      filled: string[];
      /** A field got words, and may want a number. */
      guessed: boolean;
      restless: boolean;
      answersTyping: boolean;
    };

/** What came of filling in the page's main form and pressing its button. */
export type InteractionReport =
  | { found: false; skippedBecause: string }
  | {
      found: true;
      label: string;
      filled: string[];
      /** Whatever somebody would have noticed, in a few words each. */
      noticed: string[];
      /** What the page's console called a fault. */
      problems: string[];
      /** Calls to the app's backend that were answered with a failure. */
      failedCalls: string[];
      /** Nothing that the press would have sent was refused. */
      isAnswered: boolean;
      /** The page never stopped changing by itself. */
      restless: boolean;
    };

/** How a call that is no plain request speaks of itself. */
const BACKEND = /\brpc\b|durable object|capnweb|cap'n web|websocket/i;

/**
 * Judges the report. Errors that a press raises are faults; that nothing was seen to happen is only told, since a button may do
 * what no check can see. A check that exercised nothing counts as skipped.
 */
export function interpretInteraction(value: unknown): Interaction {
  if (!isRecord(value)) return { ok: true, skipped: true, findings: [] };
  const report = value as InteractionReport;
  if (!report.found) return { ok: true, skipped: true, reason: report.skippedBecause, findings: [] };

  const { label, filled, noticed, isAnswered, restless } = report;
  const pressing = `Pressing ${label ? `"${label}"` : "the main button"}${filled.length ? ` after filling in ${filled.join(", ")}` : ""}`;
  const failedCalls = [...report.failedCalls, ...report.problems.filter((problem) => BACKEND.test(problem))];
  const problems = report.problems.filter((problem) => !BACKEND.test(problem));
  const findings: InteractionFinding[] = [];
  if (failedCalls.length) {
    findings.push({ kind: "rpc", text: `${pressing} made a call to the app's backend fail: ${failedCalls.join(" | ")}` });
  }
  const isSeen = problems.every((problem) => problem.startsWith("The page shows "));
  const wrong = isSeen ? "went wrong" : "raised errors in the page";
  if (problems.length) findings.push({ kind: "error", text: `${pressing} ${wrong}: ${problems.join(" | ")}` });
  const changed = noticed.length > 0;
  if (findings.length) return { ok: false, skipped: false, label, changed, findings };
  if (!changed && restless) {
    const reason = "the page keeps changing on its own, so pressing the button could not be told apart from it";
    return { ok: true, skipped: true, unstable: true, reason, label, findings };
  }
  const unseen = `${pressing} changed nothing that the check could see. Look whether the button does what it says.`;
  const unsent = `what comes of p${pressing.slice(1)}, since a check sends nothing that could change data`;
  const open = !isAnswered ? { unchecked: unsent } : changed ? {} : { doubt: unseen };
  return { ok: true, skipped: false, label, changed, findings, ...open };
}

export const interactionErrorLines = ({ findings }: Interaction) =>
  findings.map(({ text }) => `Interaction check failed: ${text}`);

/** How many times in a row the agent may try to mend a main button that does not work. */
export function fixRoundsFromEnv(env: NodeJS.ProcessEnv): number {
  const rounds = Number(env.VELMO_VERIFY_FIX_ROUNDS);
  return Number.isInteger(rounds) && rounds >= 1 ? rounds : 2;
}

/** Counts how often a project's main action failed in a row, each time after another edit of the agent's. */
export class InteractionRounds {
  readonly maxFixRounds: number;
  failures = 0;
  #isEdited = false;

  constructor(maxFixRounds: number) {
    this.maxFixRounds = maxFixRounds;
  }

  /** What fails from here on was tried anew: another look at the same code is no further round. */
  noteEdit() {
    this.#isEdited = true;
  }

  /** Notes a check and answers what the agent is told about its remaining rounds. */
  record(interaction: Interaction | undefined): string {
    if (!interaction || interaction.ok || interaction.skipped) {
      this.failures = 0;
      return "";
    }
    if (!this.failures || this.#isEdited) this.failures++;
    this.#isEdited = false;
    const used = this.failures - 1;
    if (used < this.maxFixRounds) {
      return `Fix round ${used + 1} of ${this.maxFixRounds}: fix the cause, then run the preview again.`;
    }
    return `This is failure number ${this.failures} in a row: all ${this.maxFixRounds} fix rounds are used up. Stop changing code. Tell the user exactly what still does not work, quoting the failures above, and do not say the app is ready.`;
  }
}
