/** List of agent runs: in the cloud, as coworkers, and on the person's computers. */
import { useRef } from "react";
import type { AgentRun } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";

const RUNS_POLL_RUNNING_MS = 5_000;
const RUNS_POLL_IDLE_MS = 20_000;

const agentRuns = defineQuery((api: AccountStub): PromiseLike<AgentRun[]> => api.listAgentRuns(), {
  what: "agent runs",
  freshFor: 0,
});

/** Polls the list while the page is visible, more often while an agent is running. */
export function useAgentRuns(api: AccountStub) {
  const { look, ...loaded } = useQuery(agentRuns, api);
  const isRunning = loaded.value?.some(({ status }) => status === "running") ?? false;
  useRefetchOnFocus(look, isRunning ? RUNS_POLL_RUNNING_MS : RUNS_POLL_IDLE_MS);
  // Keep showing an error while the next request is running.
  const settled = useRef(loaded);
  if (!loaded.loading) settled.current = loaded;
  return { runs: loaded.value, failed: settled.current.failed, error: settled.current.error };
}

/** Formats the duration of a run: "48s", "6m" or "1h 5m". Empty while the run isn't finished. */
export function runDuration({ startedAt, endedAt }: Pick<AgentRun, "startedAt" | "endedAt">): string {
  if (endedAt === undefined) return "";
  const seconds = Math.max(0, Math.round((endedAt - startedAt) / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
