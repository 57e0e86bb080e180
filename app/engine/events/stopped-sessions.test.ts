/*
 * Follows one task through its engine events to see when it counts as stopped, checks which
 * requests are read as a stop, and checks when aborting a tool call ends the work it began. The
 * tracker keeps state between events, so the order of the steps in the first test matters.
 */
import { expect, test, vi } from "vitest";
import { abortedSessionOf, createStopTracker, stopWithCall } from "./stopped-sessions.ts";

test("a task is stopped until the person starts a new turn in it", () => {
  const tasks = createStopTracker();
  const status = (type: string) => tasks.note("session.status", { sessionID: "ses_a", status: { type } });
  const stopped = () => tasks.isStopped("ses_a");
  const fail = (name: string) => tasks.note("session.error", { sessionID: "ses_a", error: { name } });
  status("busy");
  fail("ProviderAuthError");
  expect(stopped()).toBe(false);
  tasks.request("ses_a");
  // Busy after a retry continues the same turn, so the request to stop still holds. Only busy
  // after idle clears it, as below.
  status("retry");
  status("busy");
  expect(stopped()).toBe(true);
  status("idle");
  expect(stopped()).toBe(true);
  status("busy");
  expect(stopped()).toBe(false);
  fail("MessageAbortedError");
  expect(stopped()).toBe(true);
  tasks.note("session.deleted", { sessionID: "ses_a" });
  expect(stopped()).toBe(false);
});

test.each([
  ["post", "/session/ses_a-1/abort", "ses_a-1"],
  ["GET", "/session/ses_a/abort", null],
  ["POST", "/session/ses_a/abort/x", null],
  ["POST", "/session/abc/abort", null],
])("%s %s stops %s", (method, path, id) => expect(abortedSessionOf(method, path)).toBe(id));

test("work ends with the tool call that began it, and with no other", async () => {
  const endless = new Promise<never>(() => {});
  // Rejects to show that a failing `stop` goes unnoticed by the caller.
  const stop = vi.fn(() => Promise.reject(new Error("It had ended.")));
  const call = new AbortController();
  stopWithCall(call.signal, endless, stop, { ownsWork: false });
  stopWithCall(null, endless, stop);
  // Settled work removes its abort listener, so the later abort calls `stop` once, for the endless
  // work alone.
  expect(await stopWithCall(call.signal, Promise.resolve("done"), stop)).toBe("done");
  stopWithCall(call.signal, endless, stop);
  call.abort();
  await vi.waitFor(() => expect(stop).toHaveBeenCalledTimes(1), 10_000);
  // The signal is already aborted here and would fire no further event, so `stop` must be called
  // right away.
  stopWithCall(call.signal, endless, stop);
  await vi.waitFor(() => expect(stop).toHaveBeenCalledTimes(2), 10_000);
});
