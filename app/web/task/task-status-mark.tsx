import { CircleCheck, CircleDashed, CircleStop, CircleX, Pill, Spinner, type Tone } from "../ui/index.ts";
import { TASK_STATUS_LABELS, type TaskStatus } from "./task-status.ts";

const MARKS = { completed: CircleCheck, failed: CircleX, stopped: CircleStop, pending: CircleDashed };
const COLORS: Record<TaskStatus, string> = {
  running: "text-live",
  completed: "text-good",
  failed: "text-bad",
  stopped: "text-ink-faint",
  pending: "text-ink-faint",
};
const TONES: Partial<Record<TaskStatus, Tone>> = { running: "live", completed: "good", failed: "bad" };

/** The sign of a status. Give words beside it: the sign says nothing to a screen reader. */
export function TaskStatusIcon({ status, size = 13, muted }: { status: TaskStatus; size?: number; muted?: boolean }) {
  const style = { width: size, height: size };
  if (status === "running") {
    return (
      <span className="inline-grid flex-none text-live" style={style}>
        <Spinner className="size-full!" />
      </span>
    );
  }
  const Mark = MARKS[status];
  // The disc is filled, and the sign in it is cut out.
  const filled = "[&>circle]:fill-current [&>:not(circle)]:stroke-ground [&>:not(circle)]:[stroke-width:2.4]";
  const look = status === "completed" || status === "failed" ? filled : "";
  return (
    <Mark
      aria-hidden="true"
      className={`${look} ${muted && status === "completed" ? "text-ink-faint" : COLORS[status]}`}
      style={style}
    />
  );
}

/** A task's status in its page's head. A change is read out. */
export function TaskStatusPill({
  status,
  waits,
}: {
  status: TaskStatus;
  /** What it can't go on without. */
  waits?: "you" | "the connection" | null;
}) {
  const label = waits ? `Waiting for ${waits}` : TASK_STATUS_LABELS[status];
  return (
    <Pill tone={waits ? "warn" : TONES[status]} role="status" aria-live="polite" aria-label={`Task status: ${label}`}>
      <TaskStatusIcon status={waits ? "pending" : status} size={12} />
      {label}
    </Pill>
  );
}
