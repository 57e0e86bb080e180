/** Files the engine's runs with the product server: when a task begins to work, and how that ended. No content of it. */
import { randomUUID } from "node:crypto";

const REPORT_TIMEOUT_MS = 5_000;

type Outcome = "completed" | "failed" | "cancelled";
export type RunReport =
  | { phase: "start"; runId: string; agentId: string; agentName: string; contextId: string; startedAt: number }
  | { phase: "end"; runId: string; status: Outcome; error?: string };

type Event = { type?: unknown; properties?: unknown };
type Properties = { sessionID?: unknown; status?: { type?: unknown }; error?: { name?: unknown } };

/** Turns the engine's events into reports. A run lasts from a task's first work until it is idle again. */
export function createCodeRunTracker(report: (report: RunReport) => void, makeId: () => string = randomUUID, now = Date.now) {
  const runs = new Map<string, { runId: string; outcome: Outcome }>();

  function begin(sessionId: string) {
    if (runs.has(sessionId)) return;
    const runId = makeId();
    runs.set(sessionId, { runId, outcome: "completed" });
    const agent = { agentId: "velmo-code", agentName: "Velmo Code" };
    report({ phase: "start", runId, ...agent, contextId: sessionId, startedAt: now() });
  }

  /** A run that the person stopped stays "cancelled", whatever errors follow. */
  function mark(sessionId: string, outcome: Outcome) {
    const run = runs.get(sessionId);
    if (run && run.outcome !== "cancelled") run.outcome = outcome;
  }

  function end(sessionId: string) {
    const run = runs.get(sessionId);
    if (!run) return;
    runs.delete(sessionId);
    const { runId, outcome: status } = run;
    // The engine's own words may quote the person's work.
    report({ phase: "end", runId, status, ...(status === "failed" && { error: "Velmo Code hit an error and stopped." }) });
  }

  return {
    handle({ type, properties }: Event) {
      const { sessionID: id, status, error } = (properties ?? {}) as Properties;
      if (typeof id !== "string") return;
      if (type === "session.status" && status?.type === "busy") begin(id);
      else if (type === "session.idle" || (type === "session.status" && status?.type === "idle")) end(id);
      else if (type === "session.error") mark(id, error?.name === "MessageAbortedError" ? "cancelled" : "failed");
    },
    stopRequested: (sessionId: string) => mark(sessionId, "cancelled"),
    endAll(outcome: Outcome = "cancelled") {
      for (const [id, run] of [...runs]) {
        run.outcome = outcome;
        end(id);
      }
    },
  };
}

type Watch = {
  /** Where the product server takes reports. */
  address: string;
  token: string;
  onError: (error: Error) => void;
};

/** Reports the runs of one engine, in all its folders. A report that can't be delivered is told to `onError` and dropped. */
export function watchCodeRuns({ address, token, onError }: Watch) {
  return createCodeRunTracker((report) => {
    fetch(address, {
      method: "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: JSON.stringify(report),
      signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
    }).then(async (answer) => {
      if (!answer.ok) onError(new Error(`agent run report refused: ${answer.status}`));
      await answer.body?.cancel();
    }, onError);
  });
}
