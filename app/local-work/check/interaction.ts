import type { Interaction, InteractionFinding } from "../../bridge/runner-records.ts";
import { isRecord } from "../../common/is-record.ts";

/** Result of the script in the page, before it clicks the main button. */
export type Prepared =
  | { found: false; skippedBecause: string }
  | {
      found: true;
      label: string;
      /** Whether a pointer can click the button. */
      isPressable: boolean;
      filled: string[];
      /** A field was filled with text although it may expect a number. */
      guessed: boolean;
      restless: boolean;
      answersTyping: boolean;
    };

/** Result of filling in the page's main form and clicking its button. */
export type InteractionReport =
  | { found: false; skippedBecause: string }
  | {
      found: true;
      label: string;
      filled: string[];
      /** Everything that the person would notice, in a few words each. */
      noticed: string[];
      /** Errors in the page's console. */
      problems: string[];
      /** Requests to the app's backend that failed. */
      rpcErrors: string[];
      /** No request that the click caused was blocked. */
      isAnswered: boolean;
      /** The page keeps changing by itself. */
      restless: boolean;
    };

/** Errors of backend calls that aren't plain HTTP requests. */
const BACKEND = /\brpc\b|durable object|capnweb|cap'n web|websocket/i;

/**
 * Evaluates the report. Errors caused by the click are faults. If nothing seems to happen, that is only a doubt, since a check can't see
 * everything. A check that clicked nothing counts as skipped.
 */
export function interpretInteraction(value: unknown): Interaction {
  if (!isRecord(value)) return { ok: true, skipped: true, findings: [] };
  const report = value as InteractionReport;
  if (!report.found) return { ok: true, skipped: true, reason: report.skippedBecause, findings: [] };

  const { label, filled, noticed, isAnswered, restless } = report;
  const pressing = `Pressing ${label ? `"${label}"` : "the main button"}${filled.length ? ` after filling in ${filled.join(", ")}` : ""}`;
  const failedCalls = [...report.rpcErrors, ...report.problems.filter((problem) => BACKEND.test(problem))];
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

/** Returns how many times in a row the agent may try to fix a main button that doesn't work. */
export function fixRoundsFromEnv(env: NodeJS.ProcessEnv): number {
  const rounds = Number(env.VELMO_VERIFY_FIX_ROUNDS);
  return Number.isInteger(rounds) && rounds >= 1 ? rounds : 2;
}

/** Counts how often in a row a project's main action failed. Only a failure after a new edit counts as another round. */
export class InteractionRounds {
  readonly maxFixRounds: number;
  failures = 0;
  #isEdited = false;

  constructor(maxFixRounds: number) {
    this.maxFixRounds = maxFixRounds;
  }

  /** Records an edit: the next failure is a new round. Repeated checks of the same code aren't. */
  noteEdit() {
    this.#isEdited = true;
  }

  /** Records a check. Returns the message for the agent about its remaining rounds. */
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
