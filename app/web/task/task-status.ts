/** A task's status, its plan's and its steps', as the person sees them. */
import type { PlanItem } from "../../bridge/records.ts";
import { isCutOff, type ToolState } from "../engine/engine-records.ts";
import type { LocalChatState } from "./chat-state.ts";
import { isReminder } from "./timeline.ts";

export const TASK_STATUS_LABELS = {
  pending: "Pending",
  running: "Running",
  completed: "Completed",
  failed: "Failed",
  stopped: "Stopped",
} as const;
export type TaskStatus = keyof typeof TASK_STATUS_LABELS;

/** How the latest request goes, or how it ended. */
export function deriveTaskStatus({ status, messages, error }: Pick<LocalChatState, "status" | "messages" | "error">): TaskStatus {
  if (status !== "idle") return "running";
  const asked = messages.findLastIndex((message) => message.info.role === "user" && !isReminder(message));
  if (asked < 0) return "pending";
  const answered = messages.findLastIndex(({ info }) => info.role === "assistant");
  const createdAt = (at: number) => messages[at]?.info.time?.created ?? 0;
  const answer = messages[answered]?.info;
  const stopped = answer?.error?.name === "MessageAbortedError";
  if (!answer || answered < asked || createdAt(answered) < createdAt(asked)) {
    if (error) return "failed";
    // Messages that were written while the agent worked are stopped with it.
    return stopped && (answer.time?.completed ?? 0) >= createdAt(asked) ? "stopped" : "pending";
  }
  if (stopped) return "stopped";
  if (answer.error || error) return "failed";
  // Stop while the model could not be reached leaves an answer without a reason for its end.
  return isCutOff(answer) || answer.finish === undefined ? "stopped" : "completed";
}

const isUnderWay = (status: TaskStatus) => status === "running" || status === "pending";

/** The plan in one line: the step at work, or how the plan ended. */
export function planHeadline(items: readonly PlanItem[], status: TaskStatus): string {
  const current = items.find((item) => item.status === "in_progress") ?? items.find((item) => item.status === "pending");
  if (current && isUnderWay(status)) return current.content;
  if (items.length && items.every((item) => item.status === "completed")) return "Plan complete";
  if (status === "failed") return "Plan stopped: the task failed";
  if (status === "stopped") return "Plan stopped before it finished";
  return current?.content ?? "Plan complete";
}

/** A step of the plan keeps saying "in progress" after the task has ended; it isn't. */
export function planItemState(item: Pick<PlanItem, "status">, status: TaskStatus): TaskStatus {
  if (item.status === "completed") return "completed";
  if (item.status === "cancelled") return "stopped";
  if (item.status !== "in_progress") return "pending";
  if (isUnderWay(status)) return "running";
  return status === "failed" ? "failed" : "stopped";
}

export function toolCallState(call: ToolState["status"] | undefined, status: TaskStatus): TaskStatus {
  if (call === "completed") return "completed";
  if (call === "error") return "failed";
  if (status === "running") return call === "running" ? "running" : "pending";
  return status === "failed" ? "failed" : "stopped";
}
