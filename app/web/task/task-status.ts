/** Status of a task, of its plan items and of its tool calls. */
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

/** Status of the latest request. */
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
    // Stop also applies to messages that were sent while the agent was working.
    return stopped && (answer.time?.completed ?? 0) >= createdAt(asked) ? "stopped" : "pending";
  }
  if (stopped) return "stopped";
  if (answer.error || error) return "failed";
  // Stop during a failed connection to the model leaves an answer without `finish`.
  return isCutOff(answer) || answer.finish === undefined ? "stopped" : "completed";
}

const isUnderWay = (status: TaskStatus) => status === "running" || status === "pending";

/** The current plan item, or how the plan ended. */
export function planHeadline(items: readonly PlanItem[], status: TaskStatus): string {
  const current = items.find((item) => item.status === "in_progress") ?? items.find((item) => item.status === "pending");
  if (current && isUnderWay(status)) return current.content;
  if (items.length && items.every((item) => item.status === "completed")) return "Plan complete";
  if (status === "failed") return "Plan stopped: the task failed";
  if (status === "stopped") return "Plan stopped before it finished";
  return current?.content ?? "Plan complete";
}

/** Plan items stay "in_progress" when the task ends, so the task's status is considered, too. */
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
