import { expect, test } from "vitest";
import { createCodeRunTracker, type RunReport } from "./run-reports.ts";

const SENTENCE = "Velmo Code hit an error and stopped.";

test.each([
  ["busy busy idle", "completed"],
  ["busy retry busy idle idle", "completed"],
  ["busy idle ProviderError", "completed"],
  ["busy ProviderError idle", "failed"],
  ["busy stop MessageAbortedError idle", "cancelled"],
  ["busy ProviderError stop idle", "cancelled"],
  ["busy stop ProviderError idle", "cancelled"],
  ["busy ProviderError MessageAbortedError idle", "cancelled"],
  ["busy end", "cancelled"],
  ["idle ProviderError stop end", null],
])("%s is reported as %s", (story, status) => {
  const reports: RunReport[] = [];
  const runs = createCodeRunTracker(
    (report) => reports.push(report),
    () => "run",
    () => 7,
  );
  for (const step of story.split(" ")) {
    if (step === "stop") runs.stopRequested("ses_a");
    else if (step === "end") runs.endAll();
    else if (step.endsWith("Error"))
      runs.handle({
        type: "session.error",
        properties: { sessionID: "ses_a", error: { name: step, data: { message: "secret" } } },
      });
    else runs.handle({ type: "session.status", properties: { sessionID: "ses_a", status: { type: step } } });
  }
  const agent = { agentId: "velmo-code", agentName: "Velmo Code" };
  const start = { phase: "start", runId: "run", ...agent, contextId: "ses_a", startedAt: 7 };
  const end = { phase: "end", runId: "run", status, ...(status === "failed" && { error: SENTENCE }) };
  expect(reports).toEqual(status ? [start, end] : []);
});
