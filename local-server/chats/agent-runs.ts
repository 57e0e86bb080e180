/*
 * Keeps a history of agent runs per account in a database table and lists it by start time, newest
 * first. A run is written at its start and again at its end. Both writes meet in one row through
 * the key of account, runtime and run id, so whichever comes first creates it. Reports from a
 * person's computer are checked first and then take the same two paths as cloud runs. Each write
 * ends by trimming the account's rows.
 */
import type { AgentRun } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

type Row = {
  run_id: string;
  runtime: AgentRun["runtime"];
  agent_name: string;
  context_title: string | null;
  context_id: string | null;
  status: AgentRun["status"];
  error: string | null;
  started: number;
  ended: number | null;
};
export type AgentRuns = ReturnType<typeof createAgentRuns>;

const MAX_LISTED = 200;
/** Maximum runs stored for an account. More than listed, so that a long run is still there when it ends. */
const MAX_STORED = 1_000;
const OUTCOMES = ["completed", "failed", "cancelled"];
/**
 * Anything but a string becomes null, and a string is cut to 500 characters, because report fields
 * arrive with unknown types.
 */
const optional = (value: unknown) => (typeof value === "string" ? value.slice(0, 500) : null);

/** History of agent runs, in the cloud and on people's computers. */
export function createAgentRuns(store: Store) {
  store.define(`create table if not exists agent_runs (
    account_id text not null references accounts(id) on delete cascade,
    run_id text not null,
    runtime text not null,
    agent_name text not null,
    context_title text,
    context_id text,
    status text not null,
    error text,
    started integer not null,
    ended integer,
    primary key (account_id, runtime, run_id)
  )`);
  // Runs that were active when the server stopped have ended with it.
  store.run("update agent_runs set status = 'cancelled', ended = ? where status = 'running'", Date.now());

  type Start = { runId: string; runtime: AgentRun["runtime"]; agentName: string; contextId: string | null; startedAt: number };
  type End = { runId: string; runtime: AgentRun["runtime"]; status: string; error?: string | null };

  /** Deletes the account's oldest runs above the limit. */
  function trim(accountId: string) {
    // The subquery finds the 1,001st newest row by insertion order; that row and older ones go.
    // With 1,000 rows or fewer it yields null, so the comparison matches nothing and no row is
    // deleted.
    store.run(
      `delete from agent_runs where account_id = ?1 and rowid <=
         (select rowid from agent_runs where account_id = ?1 order by rowid desc limit 1 offset ?2)`,
      accountId,
      MAX_STORED,
    );
  }
  /** Stores the start of a run. The reports of its start and end may arrive in either order, so this never changes the status. */
  function start(accountId: string, { runId, runtime, agentName, contextId, startedAt }: Start, title: string | null = null) {
    store.run(
      `insert into agent_runs (account_id, run_id, runtime, agent_name, context_id, context_title, status, started)
       values (?, ?, ?, ?, ?, ?, 'running', ?)
       on conflict do update set agent_name = excluded.agent_name, context_id = excluded.context_id, started = excluded.started`,
      accountId,
      runId,
      runtime,
      agentName,
      contextId,
      title,
      startedAt,
    );
    trim(accountId);
  }
  function end(accountId: string, { runId, runtime, status, error = null }: End) {
    const now = Date.now();
    // If the end arrives first, the new row gets an empty agent name and the current time as its
    // start, since both columns are `not null`. A later `start` replaces them. If the row exists,
    // its name and start time stay.
    store.run(
      `insert into agent_runs (account_id, run_id, runtime, agent_name, status, error, started, ended) values (?, ?, ?, '', ?, ?, ?, ?)
       on conflict do update set status = excluded.status, error = excluded.error, ended = excluded.ended`,
      accountId,
      runId,
      runtime,
      status,
      error,
      now,
      now,
    );
    trim(accountId);
  }

  return {
    start,
    end,
    /** Stores a report from the person's computer. */
    report(accountId: string, report: Record<string, unknown>) {
      const runId = optional(report.runId);
      if (!runId) throw new PublicError("The report names no run.");
      if (report.phase === "start") {
        // Only a finite number is accepted as the start time. A numeric string, NaN or a missing
        // value gives the current time.
        const startedAt = Number.isFinite(report.startedAt) ? Number(report.startedAt) : Date.now();
        const agentName = optional(report.agentName) ?? "Agent";
        return start(accountId, { runId, runtime: "local", agentName, contextId: optional(report.contextId), startedAt });
      }
      if (report.phase !== "end" || !OUTCOMES.includes(String(report.status)))
        throw new PublicError("The report was not understood.");
      // The runtime is part of the key, so a report with the id of a cloud run gets its own row
      // and leaves the cloud run alone.
      end(accountId, { runId, runtime: "local", status: String(report.status), error: optional(report.error) });
    },
    list(accountId: string): AgentRun[] {
      const rows = store.all<Row>(
        "select * from agent_runs where account_id = ? order by started desc limit ?",
        accountId,
        MAX_LISTED,
      );
      // Null columns leave their key out of the result, so a run that is still active has no
      // `endedAt`.
      return rows.map((row) => ({
        runId: row.run_id,
        runtime: row.runtime,
        agentName: row.agent_name,
        status: row.status,
        startedAt: row.started,
        ...(row.context_title && { contextTitle: row.context_title }),
        ...(row.context_id && { contextId: row.context_id }),
        ...(row.error && { error: row.error }),
        ...(row.ended && { endedAt: row.ended }),
      }));
    },
  };
}
