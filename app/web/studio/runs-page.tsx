/*
 * Lists agent runs with their status, place and duration, and filters them by runtime through
 * tabs. The runs come from the API, while titles and links of local runs also depend on the tasks
 * stored on this computer, so the page joins both by the run's context id. From that join it
 * derives whether a local run belongs to another computer. Each row receives the result and passes
 * on whether its task is here, which decides if the row becomes a link.
 */
import { Link, Navigate } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import type { AgentRun } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { localTaskTitle } from "../../common/local-task-title.ts";
import { hasLocalBridge } from "../engine/engine-client.ts";
import { type LocalTask, readDeletedTasks, useAllLocalTasks } from "../engine/task-list.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { isMissingMethodError, NOT_AVAILABLE_YET_MESSAGE } from "../foundation/errors.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Activity, Bot, Cloud, EmptyState, type Icon, Laptop, Tab, TabList, TabPanel, Tabs } from "../ui/index.ts";
import { runDuration, useAgentRuns } from "./agent-runs.ts";
import { thisComputer } from "./home/task-place.ts";
import { PageBody, PageHead } from "./page-head.tsx";

type Runtime = AgentRun["runtime"];
/**
 * The Record type demands an icon for each runtime. The order of the keys matters too: it is the
 * order of the tabs, through RUNTIMES.
 */
const SIGNS: Record<Runtime, Icon> = { cloud: Cloud, coworker: Bot, local: Laptop };
/**
 * A function and not a constant, so that thisComputer() is evaluated when a label is needed and
 * not once when the module loads.
 */
const runtimeLabel = (runtime: Runtime) => ({ cloud: "Cloud", coworker: "Coworkers", local: thisComputer() })[runtime];
const RUNTIMES = Object.keys(SIGNS) as Runtime[];

/**
 * A row destructures the entry of its status directly, so each status needs one. The Record type
 * makes the compiler insist on it.
 */
const RUN_STATUSES: Record<AgentRun["status"], { label: string; dot: string; text: string }> = {
  running: { label: "Running", dot: "bg-live ring-3 ring-live-tint motion-safe:animate-pulse", text: "text-ink" },
  completed: { label: "Done", dot: "bg-good", text: "text-ink-soft" },
  failed: { label: "Failed", dot: "bg-bad", text: "text-bad" },
  cancelled: { label: "Stopped", dot: "bg-line-strong", text: "text-ink-soft" },
};

/** Page of the route `/activity`: agent runs in the cloud, as coworkers, and on this computer. */
export function AgentRunsPage() {
  return isDesktop() ? <AgentRuns /> : <Navigate to="/" replace />;
}

function AgentRuns() {
  useDocumentTitle("Activity");
  const { authenticatedApi } = useAuthenticatedApi();
  const { runs, failed, error } = useAgentRuns(authenticatedApi);
  const [filter, setFilter] = useState<Runtime | "all">("all");
  // While runs is undefined this is an empty list, so the markup has to look at runs itself to
  // tell loading from having nothing to show.
  const shown = runs?.filter(({ runtime }) => filter === "all" || runtime === filter) ?? [];
  // Looks at all runs and not at the filtered ones, so changing the tab doesn't change this
  // argument.
  const { tasks, loading } = useAllLocalTasks(runs?.some(({ runtime }) => runtime === "local") ?? false);
  const taskOf = new Map(tasks.map((task) => [task.id, task]));
  const deleted = readDeletedTasks();
  // A local run counts as elsewhere only once the local tasks have loaded; without that condition,
  // runs of this computer would be labelled as foreign in the meantime. A task deleted here is
  // missing from the list as well, so its id is checked separately. A run without a context id
  // can't be matched and keeps this computer's label.
  const isElsewhere = ({ runtime, contextId: id }: AgentRun) =>
    runtime === "local" && id !== undefined && !loading && !taskOf.has(id) && !deleted.has(id);
  const nothing = !failed
    ? "No agent runs yet"
    : isMissingMethodError(error)
      ? NOT_AVAILABLE_YET_MESSAGE
      : "Activity could not be loaded.";
  // Runs that are present are shown even if failed is set; the error text appears only when there
  // is no row to show. One panel serves all tabs: its value follows the filter, so it is always
  // the selected one. The list key includes the runtime, so equal run ids from two runtimes don't
  // collide.
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Activity" />
      <Tabs value={filter} onValueChange={(next) => setFilter(next as typeof filter)} className="contents">
        <TabList aria-label="Where agents worked" className="page-tabs">
          <Tab value="all">All</Tab>
          {RUNTIMES.map((runtime) => (
            <Tab key={runtime} value={runtime}>
              {runtimeLabel(runtime)}
            </Tab>
          ))}
        </TabList>
        <TabPanel value={filter} asChild>
          <PageBody>
            {shown.length > 0 ? (
              <ul aria-label="Agent runs" className="overflow-hidden rounded-card border border-line bg-surface">
                {shown.map((run) => (
                  <li key={`${run.runtime}:${run.runId}`} className="border-line not-first:border-t">
                    <AgentRunRow run={run} task={taskOf.get(run.contextId ?? "")} isElsewhere={isElsewhere(run)} />
                  </li>
                ))}
              </ul>
            ) : !runs && !failed ? (
              <p role="status" className="text-ink-faint">
                Loading…
              </p>
            ) : (
              <EmptyState
                icon={<Activity />}
                title={nothing}
                description="Tasks, coworkers and Code each show up here as they run."
              />
            )}
          </PageBody>
        </TabPanel>
      </Tabs>
    </div>
  );
}

/** `task` is the task of a local run, if it exists on this computer. */
function AgentRunRow({ run, task, isElsewhere }: { run: AgentRun; task: LocalTask | undefined; isElsewhere: boolean }) {
  const { runtime, agentName, status, error, startedAt } = run;
  const Sign = SIGNS[runtime];
  const { label, dot, text } = RUN_STATUSES[status];
  // The title sent with the run wins. The local task's title is only a fallback, and with neither
  // the row shows the agent's name alone.
  const title = run.contextTitle || (task && localTaskTitle(task.title));
  const place = isElsewhere ? "Another computer" : runtimeLabel(runtime);
  return (
    <RunLink run={run} isHere={task !== undefined}>
      <span className="grid size-8 flex-none place-content-center rounded-control bg-sunken text-ink-soft">
        <Sign />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate" dir="auto">
          <b className="font-semibold">{agentName}</b>
          {title && <span className="text-ink-soft"> · {title}</span>}
        </span>
        <span className="block truncate text-small text-ink-soft" title={error}>
          {place}
          {status === "failed" && error && (
            <>
              {" · "}
              <span className="text-ink">{error}</span>
            </>
          )}
        </span>
      </span>
      <span className={`flex w-24 flex-none items-center gap-2 self-start pt-2.5 ${text}`}>
        <span className={`size-1.75 flex-none rounded-full ${dot}`} aria-hidden="true" />
        {label}
      </span>
      <span className="w-18 flex-none self-start pt-2.5 text-right text-ink-soft tabular-nums">
        {formatTimeAgo(new Date(startedAt))}
        <span className="block text-small">{runDuration(run)}</span>
      </span>
    </RunLink>
  );
}

/** Links the row to the run's chat or task, if that can be opened here. */
function RunLink({ run: { runtime, contextId: id }, isHere, children }: { run: AgentRun; isHere: boolean; children: ReactNode }) {
  const look = "flex min-h-14 w-full items-center gap-3 pr-5 pl-3";
  const link = `${look} text-inherit no-underline hover:bg-tint focus-visible:-outline-offset-2`;
  // Comes before the check for an id, because this link needs none: a coworker run without a
  // context id still leads to the agent page.
  if (runtime === "coworker") {
    return (
      <Link to="/agent" className={link}>
        {children}
      </Link>
    );
  }
  // A plain row with the same layout but no hover style. A local run needs its id, its task on
  // this computer and the local bridge; if one is missing, there is nothing to open. A cloud run
  // needs only its id.
  if (!id || (runtime === "local" && !(isHere && hasLocalBridge()))) return <div className={look}>{children}</div>;
  return (
    <Link to={runtime === "cloud" ? "/workspace/$id" : "/local/$id"} params={{ id }} className={link}>
      {children}
    </Link>
  );
}
