/*
 * Feeds hand-made engine events to the turn tracking and checks what it announces. Each turn test
 * gets its own tracker from `follow`, sends events one by one through `tell` or `status`, and
 * compares the collected notes, so the order of the events is part of the case. The last two tests
 * call `statusCorrections` and `TaskFolders` directly, without a tracker.
 */
import { expect, test } from "vitest";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import { statusCorrections } from "./feed.ts";
import { TaskFolders } from "./task-folders.ts";
import { createTurns, type SessionStatus } from "./turns.ts";

/** Creates turns that get their events from the test. */
function follow() {
  const turns = createTurns();
  const notes: string[] = [];
  turns.on("began", ({ task, folder }) => notes.push(`${task} began in ${folder}`));
  turns.on("stopped", (task) => notes.push(`${task} stopped`));
  turns.on("ended", ({ task, outcome }) => notes.push(`${task} ended: ${outcome}`));
  const tell = (type: EngineEvent["type"], sessionID: string, more: object = {}) =>
    turns.take({ type, directory: "/shop", properties: { sessionID, ...more } } as unknown as EngineEvent);
  const status = (id: string, type: string) => tell("session.status", id, { status: { type } });
  return { turns, notes, tell, status };
}

test("a task's turn lasts while any of its subagents works", () => {
  const { turns, notes, tell, status } = follow();
  status("ses_1", "busy");
  tell("session.created", "ses_2", { info: { id: "ses_2", parentID: "ses_1", directory: "/shop" } });
  // The parent is itself a subagent, so `taskOf` has to climb two steps to reach ses_1.
  tell("session.created", "ses_3", { info: { id: "ses_3", parentID: "ses_2", directory: "/shop" } });
  status("ses_3", "busy");
  // A subagent's error doesn't mark the turn as failed, so the outcome below is still "completed".
  tell("session.error", "ses_3", { error: { name: "ProviderError" } });
  status("ses_1", "idle");
  expect([turns.taskOf("ses_3"), turns.busySessionId()]).toEqual(["ses_1", "ses_1"]);
  expect(notes).toEqual(["ses_1 began in /shop"]);
  status("ses_3", "idle");
  expect(notes.slice(1)).toEqual(["ses_1 ended: completed"]);
});

test("a task stays stopped until the person starts a new turn in it", () => {
  const { turns, notes, tell, status } = follow();
  status("ses_1", "busy");
  tell("session.error", "ses_1", { error: { name: "ProviderAuthError" } });
  turns.stopRequested("ses_1");
  // The second request finds the task already stopped and adds no note.
  turns.stopRequested("ses_1");
  // A retry counts as work, so the running turn goes on and keeps its stop mark.
  status("ses_1", "retry");
  status("ses_1", "busy");
  expect(turns.isStopped("ses_1")).toBe(true);
  status("ses_1", "idle");
  expect(turns.isStopped("ses_1")).toBe(true);
  // The turn ended with the idle status, so this begins a new one, which clears the mark.
  status("ses_1", "busy");
  expect(turns.isStopped("ses_1")).toBe(false);
  tell("session.error", "ses_1", { error: { name: "MessageAbortedError" } });
  // Deleting ends the running turn first, while the abort's mark still makes its outcome
  // "stopped", and only then drops the mark.
  tell("session.deleted", "ses_1", { info: { id: "ses_1" } });
  expect(turns.isStopped("ses_1")).toBe(false);
  const turn = ["ses_1 began in /shop", "ses_1 stopped", "ses_1 ended: stopped"];
  expect(notes).toEqual([...turn, ...turn]);
});

test("the engine's status list corrects missed events, and an invalid response changes nothing", () => {
  const known = new Map<string, SessionStatus>([
    ["done", { type: "busy" }],
    ["same", { type: "busy" }],
    ["idle", { type: "idle" }],
  ]);
  const retry = { type: "retry", attempt: 2, message: "Overloaded" };
  // "done" is missing from the response and becomes idle, "same" agrees, and "idle" needs no
  // correction.
  expect(statusCorrections(known, { same: { type: "busy" }, new: retry })).toEqual([
    { sessionID: "done", status: { type: "idle" } },
    { sessionID: "new", status: retry },
  ]);
  // Read as an empty list, such a response would turn both busy sessions idle.
  for (const strange of [null, "busy", [{ type: "busy" }]]) expect(statusCorrections(known, strange)).toEqual([]);
});

test("a task's folder comes from its own record, not from the folder of an event", () => {
  const folders = new TaskFolders();
  const hear = (directory: string, type: string, properties: object) =>
    folders.note({ type, directory, properties } as unknown as EngineEvent);
  hear("global", "session.status", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a")).toBeNull();
  hear("/one", "session.status", { sessionID: "ses_a" });
  hear("/two", "session.status", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a", "/two")).toBe("/one");
  // The task's own record replaces the first folder heard, and its path is normalized to /four.
  hear("/one", "session.updated", { info: { id: "ses_a", directory: "/three/../four" } });
  hear("/one", "session.idle", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a")).toBe("/four");
  // The fallback answers for an unknown task but isn't remembered, as the next check shows.
  expect(folders.folderOf("ses_b", "/five")).toBe("/five");
  expect(folders.known()).toEqual(["/four"]);
});
