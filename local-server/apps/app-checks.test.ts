/*
 * Runs checks with fake timers and a page played by the test, which gets the request id from the
 * `verifyApp` event and calls `begin` and `answer` itself.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createAppChecks } from "./app-checks.ts";

const REPORT = { ran: true, ok: true, findings: [] };

test("a page that has begun a test is awaited while the workspace is open, others only briefly", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isFollowed = true;
  let requestId = "";
  const checks = createAppChecks({
    isFollowed: () => isFollowed,
    stream(_workspaceId, _chatId, event) {
      if (event.type === "verifyApp") requestId = event.requestId;
    },
    verified() {},
  });
  const ask = () => checks.ask("kiln", 0, 7, new AbortController().signal);

  const silent = ask();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await silent).toMatchObject({ ran: false });

  const slow = ask();
  checks.begin("kiln", 0, requestId);
  // Ten minutes, twenty times the limit for beginning, which no longer applies after `begin`.
  await vi.advanceTimersByTimeAsync(600_000);
  // The page reconnects.
  isFollowed = false;
  // Three seconds of absence stay below the limit of five, and the count starts again once the
  // page is back.
  await vi.advanceTimersByTimeAsync(3_000);
  isFollowed = true;
  await vi.advanceTimersByTimeAsync(3_000);
  checks.answer("kiln", 0, requestId, REPORT);
  expect(await slow).toBe(REPORT);

  const closed = ask();
  checks.begin("kiln", 0, requestId);
  isFollowed = false;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await closed).toBe(null);
});
