/*
 * Reduces small fake chats to one task status, then checks how that status shapes the plan
 * headline and the plan items. The status depends on creation and completion times as well as on
 * list positions, so the fixtures carry small hand-picked times.
 */
import { expect, test } from "vitest";
import type { EngineMessage } from "../engine/engine-records.ts";
import { deriveTaskStatus, planHeadline, planItemState, type TaskStatus } from "./task-status.ts";

type Info = Partial<EngineMessage["info"]>;
/**
 * `fields` is spread last and replaces `time` as a whole, so a caller that adds `completed` must
 * repeat `created`.
 */
const message = (role: "user" | "assistant", created: number, fields: Info = {}): EngineMessage => ({
  info: { id: `${role}${created}`, role, time: { created }, ...fields },
  parts: [],
});
const asked = message("user", 10);
const answered = message("assistant", 11, { time: { created: 11, completed: 12 }, finish: "stop" });
/**
 * Completed at 13, so this Stop also covers a waiting request created at 12, but not one created
 * at 20.
 */
const aborted = message("assistant", 11, { time: { created: 11, completed: 13 }, error: { name: "MessageAbortedError" } });

/**
 * Must be skipped as a request. If it counted, the aborted answer before it would lack a
 * completion time, and 0 >= 12 would give "pending" instead of "stopped".
 */
const reminder: EngineMessage = {
  ...message("user", 12),
  parts: [{ id: "p", messageID: "user12", type: "text", text: "Write a plan.", synthetic: true }],
};

// In the fourth row the answer comes later in the list, but 5 < 10 makes it older than the
// request.
test.each<[string, EngineMessage[], string | null, TaskStatus]>([
  ["answered", [asked, answered], null, "completed"],
  ["not answered yet", [answered, message("user", 20)], null, "pending"],
  ["not answered for an error", [answered, message("user", 20)], "No model", "failed"],
  ["an older answer further down", [asked, message("assistant", 5, { time: { created: 5, completed: 6 } })], null, "pending"],
  ["stopped by the person", [asked, message("assistant", 11, { error: { name: "MessageAbortedError" } })], "x", "stopped"],
  [
    "stopped after a reminder",
    [asked, message("assistant", 11, { error: { name: "MessageAbortedError" } }), reminder],
    null,
    "stopped",
  ],
  ["stopped with a message that waited", [asked, aborted, message("user", 12)], null, "stopped"],
  ["not answered yet since Stop", [asked, aborted, message("user", 20)], null, "pending"],
  [
    "stopped while the model was out of reach",
    [asked, { ...answered, info: { ...answered.info, finish: undefined } }],
    null,
    "stopped",
  ],
  ["as long as an answer may be", [asked, { ...answered, info: { ...answered.info, finish: "length" } }], null, "stopped"],
  ["broken off", [asked, message("assistant", 11)], null, "stopped"],
  ["failed", [asked, message("assistant", 11, { error: { name: "APIError" } })], null, "failed"],
  ["new", [], null, "pending"],
])("%s", (_, messages, error, status) => {
  expect(deriveTaskStatus({ status: "idle", messages, error })).toBe(status);
  // A status other than "idle" wins over messages and errors, even in an empty chat.
  expect(deriveTaskStatus({ status: "retry", messages, error })).toBe("running");
});

test("the plan headline shows the current step, or how the plan ended", () => {
  const plan = (...statuses: string[]) => statuses.map((status, index) => ({ content: `${index}`, status }));
  // The step in progress is preferred over the earlier pending one, so the headline is "2", not
  // "1".
  const half = plan("completed", "pending", "in_progress");
  expect((["running", "failed", "stopped", "completed"] as const).map((status) => planHeadline(half, status))).toEqual([
    "2",
    "Plan stopped: the task failed",
    "Plan stopped before it finished",
    "2",
  ]);
  expect(planHeadline(plan("completed", "completed"), "failed")).toBe("Plan complete");
  expect(half.map((item) => planItemState(item, "stopped"))).toEqual(["completed", "pending", "stopped"]);
});
