/** Creates the record of a failure: the end of the output, the cause as one sentence for the person, and advice for the agent. */
import type { PageCheck, RunFailure, RunStage } from "../../bridge/runner-records.ts";
import { redact, stripAnsi } from "../../common/redact.ts";
import { folderCause, namedCause } from "./error-cause.ts";
import { classifyFailure } from "./failures.ts";
import { pageFailure } from "./page-failure.ts";

/** `printed`: all output of the dev server. */
type Where = { dir: string; printed: string };

const maskedLines = (text: string) => stripAnsi(text).split(/\r?\n/).map(redact);

export function runFailure(stage: RunStage, text: string, where: Where, extra: Partial<RunFailure> = {}): RunFailure {
  const failure = classifyFailure(text);
  // Mask secrets before truncating the text: half a secret wouldn't be recognised.
  const lines = maskedLines(text).filter((line) => line.trim());
  const told: RunFailure = {
    ...failure,
    summary: namedCause(stage, failure.category, lines.join("\n"), extra.startable) ?? failure.summary,
    stage,
    excerpt: lines.slice(-25).join("\n"),
    ...extra,
  };
  return stage === "install" ? told : { ...told, ...folderCause(told, where.dir, text, `${where.printed}\n${text}`) };
}

/** Describes a page that was loaded but failed its check. */
export function checkFailure(result: PageCheck, text: string, where: Where, advice: string): RunFailure {
  const failure = pageFailure(result, text);
  return {
    ...failure,
    stage: "verify",
    excerpt: maskedLines(text).join("\n").slice(0, 4_000),
    ...(advice ? { advice } : {}),
    ...folderCause(failure, where.dir, text, `${where.printed}\n${text}`),
  };
}
