import type { PlanItem } from "../../../bridge/records.ts";
import { planItemState, TASK_STATUS_LABELS, type TaskStatus } from "../task-status.ts";
import { TaskStatusIcon } from "../task-status-mark.tsx";

function PlanStepMark({ status }: { status: TaskStatus }) {
  if (status !== "running" && status !== "pending") return <TaskStatusIcon status={status} muted />;
  const look = status === "running" ? "border-solid border-live bg-live-tint" : "border-dashed border-ink-faint";
  return <span aria-hidden="true" className={`size-[11px] rounded-full border-[1.5px] ${look}`} />;
}

/** The agent's plan and its progress, shown during a turn. */
export function PlanCard({ todos, status }: { todos: readonly PlanItem[]; status: TaskStatus }) {
  return (
    <section aria-label="Plan" className="rounded-card border border-line px-3.5 pt-2.5 pb-3">
      <h3 className="mb-1.5 text-small font-medium text-ink-faint">Plan</h3>
      <ol className="grid gap-1">
        {todos.map((item, index) => {
          const state = planItemState(item, status);
          const color = state === "running" ? "font-medium text-ink" : state === "completed" ? "text-ink-faint" : "text-ink-soft";
          return (
            <li key={index} className={`flex items-start gap-2 ${color}`}>
              <span className="grid h-5 w-3.5 flex-none place-content-center">
                <PlanStepMark status={state} />
              </span>
              <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{item.content}</span>
              <span className={state === "failed" || state === "stopped" ? "text-small leading-5" : "sr-only"}>
                {TASK_STATUS_LABELS[state]}
              </span>
            </li>
          );
        })}
      </ol>
    </section>
  );
}
