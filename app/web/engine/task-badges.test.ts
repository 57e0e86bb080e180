/*
 * Drives `createTaskBadges` through fake bridges and checks the mark it gives a task while turns,
 * permission requests and shell questions come and go. Two tests capture the listeners that it
 * registers and call them by hand; the last one answers its requests from a table instead.
 */
import { expect, test, vi } from "vitest";
import type { StudioEvent } from "../../bridge/engine-events.ts";
import type { QuestionCard, QuestionEvent } from "../../bridge/records.ts";
import { createTaskBadges } from "./task-badges.ts";

test("a task's badge follows the events of its turn, and includes requests of subagents", () => {
  // A placeholder until `createTaskBadges` subscribes through `onEvent`; events told before that
  // would be lost.
  let tell = (_event: StudioEvent) => {};
  const bridge = {
    call: async () => ({ ok: true, status: 200, data: {} }),
    onEvent(listener: (event: StudioEvent) => void) {
      tell = listener;
      return () => {};
    },
  };
  let seen = "";
  const news: string[] = [];
  const marks = createTaskBadges({
    bridge,
    // Reads `seen` at each call, so assigning it later in the test changes the answer.
    isSeen: (id) => id === seen,
    onChange: () => {},
    onNews: (_id, mark) => void news.push(mark),
  });
  const after = (type: StudioEvent["type"], properties: object = {}) => {
    tell({ type, directory: null, task: "ses_1", properties } as unknown as StudioEvent);
    return marks.markOf("ses_1");
  };
  expect(after("turn.began")).toBe("working");
  // The request comes from the session `ses_helper`, but the event's `task` is `ses_1`, and that
  // is the badge that must change.
  expect(after("permission.asked", { id: "per_1", sessionID: "ses_helper" })).toBe("asks");
  expect(after("permission.replied", { requestID: "per_1", sessionID: "ses_helper" })).toBe("working");
  // An idle session doesn't yet mean that the turn has ended.
  expect(after("session.idle", { sessionID: "ses_1" })).toBe("working");
  expect(after("turn.ended", { outcome: "completed" })).toBe("new");
  expect(news).toEqual(["asks", "new"]);
  // Both events run in order, and `[1]` keeps the mark after the turn's end, so every outcome
  // starts from a new turn.
  const markOfTurn = (outcome: string) => [after("turn.began"), after("turn.ended", { outcome })][1];
  expect(["stopped", "failed", "interrupted"].map(markOfTurn)).toEqual([null, "failed", "failed"]);
  seen = "ses_1";
  // With the task in view, a completed or failed turn leaves no mark, but an interrupted one still
  // shows "failed".
  expect(["completed", "failed", "interrupted"].map(markOfTurn)).toEqual([null, null, "failed"]);
});

test("a question of the shell, as about a server, marks only the task that it belongs to", () => {
  let tell = (_event: StudioEvent) => {};
  let ask = (_event: QuestionEvent) => {};
  const marks = createTaskBadges({
    bridge: {
      call: async () => ({ ok: true, status: 200, data: {} }),
      onEvent(listener) {
        tell = listener;
        return () => {};
      },
    },
    onQuestion: (listener) => {
      ask = listener;
    },
    isSeen: () => true,
    onChange: () => {},
    onNews: () => {},
  });
  const begin = (task: string) => tell({ type: "turn.began", directory: null, task, properties: {} } as unknown as StudioEvent);
  const show = (id: string, ...buttons: string[]) =>
    ask({ type: "ask", card: { id, buttons, task: "ses_1" } as unknown as QuestionCard });
  const marksNow = () => ["ses_1", "ses_2"].map(marks.markOf);
  begin("ses_1");
  begin("ses_2");
  // A card with the single button "OK" leaves the mark at "working", though it names `ses_1`; the
  // card with two buttons below turns it to "asks".
  show("news", "OK");
  expect(marksNow()).toEqual(["working", "working"]);
  show("edit", "Allow", "Don’t allow");
  expect(marksNow()).toEqual(["asks", "working"]);
  // This event carries only the card's id, so the task has to be found from the card shown
  // earlier.
  ask({ type: "done", id: "edit" });
  expect(marksNow()).toEqual(["working", "working"]);
});

test("after a reload, open requests of subagents are found again", async () => {
  const kept: Record<string, unknown> = {
    "velmo:local-task-marks": { ses_1: "working" },
    "velmo:local-tasks": [{ id: "ses_1", directory: "/shop" }],
  };
  // Must be in place before `createTaskBadges` runs: the "working" expected right after creation
  // comes from these stored marks.
  vi.stubGlobal("window", { localStorage: { getItem: (key: string) => JSON.stringify(kept[key] ?? null), setItem() {} } });
  // The open permission names only `ses_helper`; the `parentID` in that session's record leads to
  // `ses_1`.
  const answers: Record<string, unknown> = {
    "/session/status": { ses_1: { type: "busy" }, ses_helper: { type: "busy" } },
    "/permission": [{ id: "per_1", sessionID: "ses_helper" }],
    "/question": [],
    "/session/ses_helper": { id: "ses_helper", parentID: "ses_1" },
    "/session/ses_1": { id: "ses_1" },
  };
  const marks = createTaskBadges({
    bridge: { call: async (_method, path) => ({ ok: true, status: 200, data: answers[path] }), onEvent: () => () => {} },
    isSeen: () => false,
    onChange: () => {},
    onNews: () => {},
  });
  expect(marks.markOf("ses_1")).toBe("working");
  // Polls because the bridge answers asynchronously, so the stored mark shows first.
  await expect.poll(() => marks.markOf("ses_1")).toBe("asks");
  vi.unstubAllGlobals();
});
