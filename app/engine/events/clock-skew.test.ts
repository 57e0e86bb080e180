/*
 * Runs the watcher on a fake feed with a clock that the test sets, so no engine is needed. Each
 * case sends a question and an answer from hour one, then its own news, and compares the calls of
 * `stop` and `tell` with the expected outcome.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { watchClockSkew } from "./clock-skew.ts";

const HOUR = 3_600_000;
const asked = { at: HOUR, role: "user", time: { created: HOUR } };
const answer = { at: HOUR + 100, role: "assistant", time: { created: HOUR + 100 } };

// An answer that begins at 1,000 stops the task, because the latest timestamp, 3,600,100, is above
// 1,000 + 10,000. For one that begins at 3,595,000 the limit is 3,605,000, so the task goes on.
test.each([
  ["an answer that begins an hour before the last one", [{ ...answer, at: 1_000, time: { created: 1_000 } }], true],
  ["one that begins a few seconds before it", [{ ...answer, at: HOUR - 5_000, time: { created: HOUR - 5_000 } }], false],
  ["the end of the one that the clock was set back under", [{ ...answer, at: 1_000 }], false],
  [
    "a long step that the person wrote into",
    [
      { at: HOUR + 60_000, role: "user", time: { created: HOUR + 60_000 } },
      { ...answer, at: HOUR + 90_000 },
    ],
    false,
  ],
])("%s: stops the task only if the engine would repeat its last step forever", async (_what, news, stops) => {
  const events = new EventEmitter();
  const [stop, tell] = [vi.fn(async () => {}), vi.fn()];
  let clock = 0;
  watchClockSkew({ feed: { on: events.on.bind(events) as never, tell }, stop, now: () => clock });
  for (const { at, ...info } of [asked, answer, ...news]) {
    clock = at;
    events.emit("event", { type: "message.updated", directory: "/shop", properties: { sessionID: "ses_1", info } });
  }
  // `tell` is called in a `then` callback after `stop`, so that microtask must run before the
  // checks.
  await Promise.resolve();
  expect(stop.mock.calls).toEqual(stops ? [["ses_1", "/shop"]] : []);
  expect(tell).toHaveBeenCalledTimes(stops ? 1 : 0);
});
