/*
 * Shows the steps of a plan with a headline, a count and a progress bar. Each step's icon and
 * label come from its own status combined with that of the task, while the text style and the
 * count use the step's status alone.
 */
import type { PlanItem } from "../../../bridge/records.ts";
import { Progress } from "../../ui/index.ts";
import { planHeadline, planItemState, TASK_STATUS_LABELS, type TaskStatus } from "../task-status.ts";
import { TaskStatusIcon } from "../task-status-mark.tsx";

export type PlanTabProps = { todos: readonly PlanItem[]; task: TaskStatus };

/** The agent's plan and its progress. */
export function PlanTab({ todos, task }: PlanTabProps) {
  // With 2 of 5 steps completed, the header shows "2 / 5" and the bar gets 0.4. An empty plan
  // gives the bar 0, because 0 / 0 would be NaN.
  const done = todos.filter(({ status }) => status === "completed").length;
  return (
    <section className="ui-scroll h-full px-4 py-3" aria-label="Plan">
      <header className="flex items-baseline gap-3">
        <h3 className="min-w-0 flex-1 wrap-anywhere">{planHeadline(todos, task)}</h3>
        <span className="text-small text-ink-faint tabular-nums">
          {done} / {todos.length}
        </span>
      </header>
      <Progress className="mt-2.5 mb-2" label="Steps done" value={todos.length ? done / todos.length : 0} />
      <ol>
        {todos.map((item, at) => {
          // Depends on the task too, so it can change without any change to the plan.
          const state = planItemState(item, task);
          return (
            // Plan items have no id, and the agent replaces the whole plan each time.
            <li key={at} className="flex gap-2.5 border-b border-line py-2 last:border-0">
              <span className="grid h-5 place-items-center">
                <TaskStatusIcon status={state} size={14} />
              </span>
              <span className={`min-w-0 flex-1 wrap-anywhere ${LOOKS[item.status] ?? ""}`}>{item.content}</span>
              <span className="text-small leading-5 text-ink-faint">{TASK_STATUS_LABELS[state]}</span>
            </li>
          );
        })}
      </ol>
    </section>
  );
}

/**
 * A status without an entry gets no extra classes.
 */
const LOOKS: Readonly<Record<string, string>> = {
  completed: "text-ink-faint line-through",
  in_progress: "font-medium",
};
