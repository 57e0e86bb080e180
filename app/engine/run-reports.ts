/**
 * Reports the engine's runs to the product server: when a task starts working, and how that ended. Reports contain nothing of the task's
 * content.
 */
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

/** Creates a tracker for runs. A run is one turn of a task, including its subagents. */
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
      // Don't send the engine's error text: it may quote the person's work.
      report({ phase: "end", runId, status, ...(status === "failed" && { error: "Velmo Code hit an error and stopped." }) });
    },
  };
}

type Watch = {
  /** URL for reports on the product server. */
  address: string;
  /** Returns the session token of the account that the engine works for. */
  token: () => string;
  turns: Pick<Turns, "on">;
  onError: (error: Error) => void;
};

/** Reports the engine's runs in all folders. A report that can't be delivered is passed to `onError` and dropped. */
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
