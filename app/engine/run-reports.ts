/**
 * Reports the engine's runs to the product server: when a task starts working, and how that ended. Reports contain nothing of the task's
 * content.
 */
import { randomUUID } from "node:crypto";
import type { TurnOutcome } from "../bridge/engine-events.ts";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { accountKey } from "./engine-store.ts";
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

type EndReport = Extract<RunReport, { phase: "end" }>;
type Unconfirmed = Record<string, EndReport & { account: string }>;

/** Maximum number of stored end reports. Above it, the oldest are dropped. */
const MAX_UNCONFIRMED = 100;
/** HTTP statuses below 500 with which the server may accept the same report later. */
const TEMPORARY_REFUSALS = [401, 403, 408, 429];

type Watch = {
  /** URL for reports on the product server. */
  address: string;
  /** Returns the session token of the account that the engine works for. */
  token: () => string;
  /** Path of the file for end reports that the server hasn't confirmed. */
  file: string;
  turns: Pick<Turns, "on">;
  onError: (error: Error) => void;
};

/**
 * Reports the engine's runs in all folders. Errors are passed to `onError`. An end report that wasn't delivered is stored and sent again
 * before the next report, because the server would show its run as running forever.
 */
export function watchCodeRuns({ address, token, file, turns, onError }: Watch) {
  const storage = new JsonFile<Unconfirmed>(file, {
    what: "the unconfirmed run reports",
    understand: (stored) =>
      isRecord(stored) ? (Object.fromEntries(Object.entries(stored).filter(([, end]) => isRecord(end))) as Unconfirmed) : null,
    disposable: true,
  });
  /** By run ID. Also contains the runs in progress, as cancelled: after a crash, that is how they ended. */
  let unconfirmed: Map<string, Unconfirmed[string]> | null = null;
  const stored = () => (unconfirmed ??= new Map(Object.entries(storage.load() ?? {})));
  const save = () => void storage.save(Object.fromEntries([...stored()].slice(-MAX_UNCONFIRMED)));
  const inProgress = new Set<string>();
  let queue = Promise.resolve();

  /** Returns false if the report should be sent again. */
  async function send(report: RunReport, authorization: string): Promise<boolean> {
    try {
      const answer = await fetch(address, {
        method: "POST",
        headers: { authorization: `Bearer ${authorization}`, "content-type": "application/json" },
        body: JSON.stringify(report),
        signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
      });
      await answer.body?.cancel();
      if (!answer.ok) onError(new Error(`agent run report refused: ${answer.status}`));
      return answer.status < 500 && !TEMPORARY_REFUSALS.includes(answer.status);
    } catch (error) {
      onError(error as Error);
      return false;
    }
  }

  async function sendEnds(authorization: string) {
    const own = accountKey(authorization);
    const due = [...stored()].filter(([runId, { account }]) => account === own && !inProgress.has(runId));
    for (const [runId, { account: _stored, ...report }] of due) {
      if (!(await send(report, authorization))) break;
      stored().delete(runId);
    }
    if (due.length) save();
  }

  const runs = createCodeRunTracker((report) => {
    const { runId } = report;
    // The account may change while the report waits in the queue.
    const authorization = token();
    const account = accountKey(authorization);
    if (report.phase === "end") {
      inProgress.delete(runId);
      stored().set(runId, { ...report, account });
    } else {
      inProgress.add(runId);
      stored().set(runId, { phase: "end", runId, status: "cancelled", account });
    }
    save();
    queue = queue.then(async () => {
      await sendEnds(authorization);
      if (report.phase === "start") await send(report, authorization);
    });
  });
  turns.on("began", ({ task }) => runs.began(task));
  turns.on("ended", ({ task, outcome }) => runs.ended(task, outcome));

  return {
    /** Sends the end reports of earlier runs. Call this when the engine has started. */
    sendUnconfirmed() {
      const authorization = token();
      queue = queue.then(() => sendEnds(authorization));
    },
  };
}
