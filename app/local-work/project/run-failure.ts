/** The record of a failure: the end of what was said, its cause in one sentence for people, and what the agent needs to know. */
import type { PageCheck, RunFailure, RunStage } from "../../bridge/runner-records.ts";
import { redact, stripAnsi } from "../../common/redact.ts";
import { folderCause, namedCause } from "./error-cause.ts";
import { classifyFailure } from "./failures.ts";
import { pageFailure } from "./page-failure.ts";

/** `printed` is all that the dev server has said. */
type Where = { dir: string; printed: string };

const maskedLines = (text: string) => stripAnsi(text).split(/\r?\n/).map(redact);

export function runFailure(stage: RunStage, text: string, where: Where, extra: Partial<RunFailure> = {}): RunFailure {
  const failure = classifyFailure(text);
  // Masked before anything is cut: nobody would know half a secret for one.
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

/** For a page that was loaded and did not pass its check. */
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
