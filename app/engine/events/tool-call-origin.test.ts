/*
 * Checks which task a tool call is attributed to when the engine's events arrive before the call,
 * after it, or for two tasks at once. A bare emitter stands for the feed and a small object for
 * `turns`. Each lookup runs inside `runToolCall` and gives a session ID, or null if the task can't
 * be determined.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { runToolCall } from "../../tools/call-context.ts";
import { createToolCallOrigins } from "./tool-call-origin.ts";

test("a tool call is attributed to its task also if the engine's event arrives late, and for tools that the call runs", async () => {
  const events = new EventEmitter();
  // Two tasks work and `busySessionId` gives null, so only an event can tell which of them made
  // the call.
  const turns = { on() {}, busySessionId: () => null, working: () => ["ses_a", "ses_b"], taskOf: (id: string) => id };
  const taskOf = createToolCallOrigins({ on: events.on.bind(events), turns } as never);
  const args = { url: "https://example.com" };
  const call = { tool: "navigate", args };
  const found = runToolCall(
    new AbortController().signal,
    () => Promise.all([taskOf("navigate", args), taskOf("preview", { host: "shop" })]),
    call,
  );
  // The lookup is already waiting when the event is sent, 600 ms later.
  await new Promise((resolve) => setTimeout(resolve, 600));
  const part = {
    type: "tool",
    tool: "velmo_navigate",
    state: { status: "running", input: args },
    sessionID: "ses_b",
    callID: "1",
  };
  // The event names only `navigate`, yet the lookup for `preview` must give the same task, because
  // it runs within the same call.
  events.emit("event", { type: "message.part.updated", properties: { part } });
  expect(await found).toEqual(["ses_b", "ses_b"]);
  // With an aborted signal and no event for `click`, the lookup ends with null.
  expect(await runToolCall(AbortSignal.abort(), () => taskOf("click", {}), { tool: "click", args: {} })).toBeNull();
});

test("the same call of two tasks is attributed to each of them, unless both start at the same moment", async () => {
  const events = new EventEmitter();
  const turns = { on() {}, busySessionId: () => null, working: () => ["ses_a", "ses_b"], taskOf: (id: string) => id };
  const taskOf = createToolCallOrigins({ on: events.on.bind(events), turns } as never);
  const tell = (sessionID: string, status: string) => {
    const part = { type: "tool", tool: "velmo_read_page", state: { status, input: {} }, sessionID, callID: "1" };
    events.emit("event", { type: "message.part.updated", properties: { part } });
  };
  // Creates the call object at once but starts the lookup only when the returned function runs, so
  // events can be sent in between. The same object can also be looked up twice.
  const startCall = () => {
    const call = { tool: "read_page", args: {} };
    return () => runToolCall(new AbortController().signal, () => taskOf("read_page", {}), call);
  };
  const [first, second] = [startCall(), startCall()];
  tell("ses_a", "running");
  expect(await first()).toBe("ses_a");
  // Repeats an event that the first call has already matched. It must not count as a new call: the
  // second call gets `ses_b`, and the first keeps `ses_a`.
  tell("ses_a", "running");
  tell("ses_b", "running");
  expect([await second(), await first()]).toEqual(["ses_b", "ses_a"]);
  // Both tasks finish and start the same call again before the next lookup. Two events now fit one
  // call, so the answer is null and not a guess.
  for (const status of ["completed", "running"]) for (const task of ["ses_a", "ses_b"]) tell(task, status);
  expect(await startCall()()).toBeNull();
});

test("late events don't swap the same call of two tasks, and a call of the only working task takes its own event", async () => {
  const events = new EventEmitter();
  let working = ["ses_a"];
  // Gives a task only while exactly one is working, so the change of `working` below also changes
  // this answer.
  const busySessionId = () => (working.length === 1 ? working[0] : null);
  const turns = { on() {}, busySessionId, working: () => working, taskOf: (id: string) => id };
  const taskOf = createToolCallOrigins({ on: events.on.bind(events), turns } as never);
  const tell = (sessionID: string, tool: string, status = "running") => {
    const part = { type: "tool", tool: `velmo_${tool}`, state: { status, input: {} }, sessionID, callID: tool };
    events.emit("event", { type: "message.part.updated", properties: { part } });
  };
  const startCall = (tool: string) => runToolCall(new AbortController().signal, () => taskOf(tool, {}), { tool, args: {} });
  // The first event arrives after its call, the second before.
  expect(await startCall("navigate")).toBe("ses_a");
  // The event for `navigate` comes after its lookup has ended, the one for `screenshot` before its
  // lookup starts. Neither may be left over for a later call.
  for (const tool of ["navigate", "screenshot"]) tell("ses_a", tool);
  expect(await startCall("screenshot")).toBe("ses_a");
  working = ["ses_a", "ses_b"];
  for (const tool of ["navigate", "screenshot"]) {
    tell("ses_b", tool);
    // `ses_a` sent an event with the same tool and input earlier, but that one belongs to a past
    // call, so `ses_b` is the answer.
    expect(await startCall(tool)).toBe("ses_b");
  }
  // Two equal calls wait at the same time. The events come 100 ms apart, but nothing ties either
  // to one of the calls, so both get null.
  const calls = [startCall("read_page"), startCall("read_page")];
  tell("ses_a", "read_page");
  await new Promise((resolve) => setTimeout(resolve, 100));
  tell("ses_b", "read_page");
  expect(await Promise.all(calls)).toEqual([null, null]);
});
