/** Files the engine's runs with the product server: when a task begins to work, and how that ended. No content of it. */
import { randomUUID } from "node:crypto";
import type { TurnOutcome } from "../bridge/engine-events.ts";
import type { Turns } from "./events/turns.ts";

const REPORT_TIMEOUT_MS = 5_000;

type Outcome = "completed" | "failed" | "cancelled";
export type RunReport =
  | { phase: "start"; runId: string; agentId: string; agentName: string; contextId: string; startedAt: number }
  | { phase: "end"; runId: string; status: Outcome; error?: string };

const STATUS: Record<TurnOutcome, Outcome> = {
  completed: "completed",
  failed: "failed",
  stopped: "cancelled",
  interrupted: "cancelled",
};

/** A run is one turn of a task, its helpers' work included. */
export function createCodeRunTracker(report: (report: RunReport) => void, makeId: () => string = randomUUID, now = Date.now) {
  const runs = new Map<string, string>();
  return {
    began(task: string) {
      const runId = makeId();
      runs.set(task, runId);
      const agent = { agentId: "velmo-code", agentName: "Velmo Code" };
      report({ phase: "start", runId, ...agent, contextId: task, startedAt: now() });
    },
    ended(task: string, outcome: TurnOutcome) {
      const runId = runs.get(task);
      if (!runId) return;
      runs.delete(task);
      const status = STATUS[outcome];
      // The engine's own words may quote the person's work.
      report({ phase: "end", runId, status, ...(status === "failed" && { error: "Velmo Code hit an error and stopped." }) });
    },
  };
}

type Watch = {
  /** Where the product server takes reports. */
  address: string;
  /** The session token of the account that the engine works for now. */
  token: () => string;
  turns: Pick<Turns, "on">;
  onError: (error: Error) => void;
};

/** Reports the engine's runs in all its folders. A report that can't be delivered is told to `onError` and dropped. */
export function watchCodeRuns({ address, token, turns, onError }: Watch) {
  const runs = createCodeRunTracker((report) => {
    fetch(address, {
      method: "POST",
      headers: { authorization: `Bearer ${token()}`, "content-type": "application/json" },
      body: JSON.stringify(report),
      signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
    }).then(async (answer) => {
      if (!answer.ok) onError(new Error(`agent run report refused: ${answer.status}`));
      await answer.body?.cancel();
    }, onError);
  });
  turns.on("began", ({ task }) => runs.began(task));
  turns.on("ended", ({ task, outcome }) => runs.ended(task, outcome));
}
