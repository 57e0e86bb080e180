/*
 * Follows engine events through the turns to the run reports that result. The first test compares
 * the tracker's reports directly, with a fixed run ID and clock. The second one sends them over
 * HTTP to a local server, whose answers it controls, and keeps one report file across several
 * watchers to imitate restarts.
 */
import { mkdtempSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { afterFile } from "../../tests/test-cleanup.ts";
import type { EngineEvent } from "../bridge/engine-events.ts";
import { createTurns } from "./events/turns.ts";
import { createCodeRunTracker, type RunReport, watchCodeRuns } from "./run-reports.ts";

const SENTENCE = "Velmo Code hit an error and stopped.";

// An error counts only during a turn: after idle, the run stays completed. A stop before or after
// the error makes it cancelled. With null, no turn began, so not even a start is reported.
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
    // These two steps are calls on the turns, whereas the others arrive as engine events.
    if (step === "stop") turns.stopRequested("ses_a");
    else if (step === "end") turns.engineStopped();
    else if (step.endsWith("Error")) tell("session.error", { error: { name: step, data: { message: "secret" } } });
    else tell("session.status", { status: { type: step } });
  }
  const agent = { agentId: "velmo-code", agentName: "Velmo Code" };
  const start = { phase: "start", runId: "run", ...agent, contextId: "ses_a", startedAt: 7 };
  // A failed run carries this fixed sentence, so the engine's own message, "secret", would fail
  // the comparison.
  const end = { phase: "end", runId: "run", status, ...(status === "failed" && { error: SENTENCE }) };
  expect(reports).toEqual(status ? [start, end] : []);
});

test("an end report that wasn't delivered is sent again before the next one and after a crash, but only for its own account", async () => {
  const received: string[] = [];
  // Read for each answer, so the test can switch refusals on and off between reports.
  let status = 204;
  const server = createServer(async (request, response) => {
    let text = "";
    for await (const chunk of request) text += chunk;
    const report = JSON.parse(text) as RunReport;
    received.push([request.headers.authorization, report.phase, "status" in report ? report.status : report.contextId].join(" "));
    response.writeHead(status).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  afterFile(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const file = join(mkdtempSync(join(tmpdir(), "velmo-runs-")), "reports.json");
  // Each call creates new turns and a new watcher, so only the file carries reports over, as after
  // a restart.
  function start(token: string) {
    const turns = createTurns();
    const reports = watchCodeRuns({ address, token: () => token, file, turns, onError: () => {} });
    reports.sendUnconfirmed();
    return (task: string, type: string) =>
      turns.take({ type: "session.status", directory: null, properties: { sessionID: task, status: { type } } } as EngineEvent);
  }
  const arrived = async (...reports: string[]) => {
    await expect.poll(() => received).toEqual(reports);
    // Emptied so that the next check lists only newer requests.
    received.length = 0;
  };

  const set = start("ada:1");
  set("ses_a", "busy");
  await arrived("Bearer ada:1 start ses_a");
  status = 503;
  // The 503 keeps this end report stored, and nothing retries it until another report is queued.
  set("ses_a", "idle");
  await arrived("Bearer ada:1 end completed");
  status = 204;
  set("ses_b", "busy");
  await arrived("Bearer ada:1 end completed", "Bearer ada:1 start ses_b");

  // Velmo crashes, and is started again by another person first.
  start("grace:1")("ses_c", "busy");
  // The cancelled end stored when ses_b started belongs to ada, so it stays in the file and isn't
  // sent with grace's token.
  await arrived("Bearer grace:1 start ses_c");
  start("ada:2")("ses_d", "busy");
  await arrived("Bearer ada:2 end cancelled", "Bearer ada:2 start ses_d");
});
