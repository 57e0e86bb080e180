import type { Interaction, InteractionFinding } from "../../bridge/runner-records.ts";
import { isRecord } from "../../common/is-record.ts";

/** How much a page shows, to tell whether a press changed anything. */
export type PageSignature = { elements: number; listItems: number; textLength: number; textHash: number };

/** What the script in the page saw when it filled in the main form and pressed its button. */
export type InteractionReport =
  | { found: false; skippedBecause: string }
  | {
      found: true;
      label: string;
      filled: string[];
      before: PageSignature;
      after: PageSignature;
      changed: boolean;
      problems: string[];
      rpcErrors: string[];
      submitBlocked: boolean;
      unstable: boolean;
    };

/** Judges the report. A check that exercised nothing counts as skipped, never as a fault. */
export function interpretInteraction(value: unknown): Interaction {
  if (!isRecord(value)) return { ok: true, skipped: true, findings: [] };
  const report = value as InteractionReport;
  if (!report.found) return { ok: true, skipped: true, reason: report.skippedBecause, findings: [] };

  const { label, filled, changed, rpcErrors, submitBlocked } = report;
  const pressing = `Pressing ${label ? `"${label}"` : "the main button"}${filled.length ? ` after filling in ${filled.join(", ")}` : ""}`;
  const problems = report.problems.filter((problem) => !rpcErrors.includes(problem));
  const findings: InteractionFinding[] = [];
  if (rpcErrors.length) {
    findings.push({ kind: "rpc", text: `${pressing} made a call to the app's backend fail: ${rpcErrors.join(" | ")}` });
  }
  if (problems.length) findings.push({ kind: "error", text: `${pressing} raised errors in the page: ${problems.join(" | ")}` });
  if (!changed && submitBlocked) {
    findings.push({
      kind: "form-blocked",
      text: `${pressing} never reached the form's submit handler: the app preview is sandboxed and blocks form submission, so an onSubmit handler does not run. Handle the button onClick instead (make it type="button") and do not rely on a <form> submitting.`,
    });
  } else if (!changed) {
    findings.push({
      kind: "no-change",
      text: `${pressing} did nothing visible: no new element, no changed text and no changed count. The button is not wired to the code that updates the page (check the click/submit handler and that the state it changes is rendered).`,
    });
  }
  if (report.unstable && !findings.length) {
    const reason = "the page keeps changing on its own, so pressing the button could not be told apart from it";
    return { ok: true, skipped: true, unstable: true, reason, label, findings };
  }
  return { ok: !findings.length, skipped: false, label, changed, findings };
}

export const interactionErrorLines = ({ findings }: Interaction) =>
  findings.map(({ text }) => `Interaction check failed: ${text}`);

/** How many times in a row the agent may try to mend a main button that does not work. */
export function fixRoundsFromEnv(env: NodeJS.ProcessEnv): number {
  const rounds = Number(env.VELMO_VERIFY_FIX_ROUNDS);
  return Number.isInteger(rounds) && rounds >= 1 ? rounds : 2;
}

/** Counts a project's failed main actions in a row. */
export class InteractionRounds {
  readonly maxFixRounds: number;
  failures = 0;

  constructor(maxFixRounds: number) {
    this.maxFixRounds = maxFixRounds;
  }

  /** Notes a check and answers what the agent is told about its remaining rounds. */
  record(interaction: Interaction | undefined): string {
    if (!interaction || interaction.ok || interaction.skipped) {
      this.failures = 0;
      return "";
    }
    this.failures++;
    const used = this.failures - 1;
    if (used < this.maxFixRounds) {
      return `\nFix round ${used + 1} of ${this.maxFixRounds}: fix the cause, then run the preview again.`;
    }
    return `\nThis is failure number ${this.failures} in a row: all ${this.maxFixRounds} fix rounds are used up. Stop changing code. Tell the user exactly what still does not work, quoting the failures above, and do not say the app is ready.`;
  }
}
