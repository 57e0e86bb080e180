import { expect, test } from "vitest";
import type { EngineEvent } from "../bridge/engine-events.ts";
import { createTurns } from "./events/turns.ts";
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
  const turns = createTurns();
  turns.on("began", ({ task }) => runs.began(task));
  turns.on("ended", ({ task, outcome }) => runs.ended(task, outcome));
  const tell = (type: EngineEvent["type"], properties: object) =>
    turns.take({ type, directory: null, properties: { sessionID: "ses_a", ...properties } } as EngineEvent);
  for (const step of story.split(" ")) {
    if (step === "stop") turns.stopRequested("ses_a");
    else if (step === "end") turns.engineStopped();
    else if (step.endsWith("Error")) tell("session.error", { error: { name: step, data: { message: "secret" } } });
    else tell("session.status", { status: { type: step } });
  }
  const agent = { agentId: "velmo-code", agentName: "Velmo Code" };
  const start = { phase: "start", runId: "run", ...agent, contextId: "ses_a", startedAt: 7 };
  const end = { phase: "end", runId: "run", status, ...(status === "failed" && { error: SENTENCE }) };
  expect(reports).toEqual(status ? [start, end] : []);
});
