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

/** Status icon. It is hidden from screen readers, so put a text label beside it. */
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
  // Filled circle with the symbol cut out.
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

/** Task status in the page header. Screen readers announce changes. */
export function TaskStatusPill({
  status,
  waits,
  stopping,
}: {
  status: TaskStatus;
  /** What the task is waiting for. */
  waits?: "you" | "the connection" | null;
  stopping?: boolean;
}) {
  const label = stopping ? "Stopping…" : waits ? `Waiting for ${waits}` : TASK_STATUS_LABELS[status];
  return (
    <Pill tone={waits ? "warn" : TONES[status]} role="status" aria-live="polite" aria-label={`Task status: ${label}`}>
      <TaskStatusIcon status={waits ? "pending" : status} size={12} />
      {label}
    </Pill>
  );
}
