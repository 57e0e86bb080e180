/** When the person's agents worked, wherever that was, kept current for the page that lists it. */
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

/** Asked for again and again while the page is seen, more often while an agent works. */
export function useAgentRuns(api: AccountStub) {
  const { look, ...loaded } = useQuery(agentRuns, api);
  const isRunning = loaded.value?.some(({ status }) => status === "running") ?? false;
  useRefetchOnFocus(look, isRunning ? RUNS_POLL_RUNNING_MS : RUNS_POLL_IDLE_MS);
  // A failure is told until the next answer, not until the next question.
  const settled = useRef(loaded);
  if (!loaded.loading) settled.current = loaded;
  return { runs: loaded.value, failed: settled.current.failed, error: settled.current.error };
}

/** How long a run took, as "48s", "6m" or "1h 5m"; empty while it lasts. */
export function runDuration({ startedAt, endedAt }: Pick<AgentRun, "startedAt" | "endedAt">): string {
  if (endedAt === undefined) return "";
  const seconds = Math.max(0, Math.round((endedAt - startedAt) / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
