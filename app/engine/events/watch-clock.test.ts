/*
 * Sends message times to the clock watcher and checks when it stops a task and reports an error.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { watchClock } from "./watch-clock.ts";

test.each([
  ["an answer from an hour before the last one", { created: 1_000 }, true],
  ["one from a few seconds before it", { created: 3_595_000 }, false],
  ["news of an earlier answer", { created: 1_000, completed: 2_000 }, false],
])("%s: stops the task only where the engine would ask the same without end", async (_what, time, stops) => {
  const events = new EventEmitter();
  const [stop, tell] = [vi.fn(async () => {}), vi.fn()];
  watchClock({ feed: { on: events.on.bind(events) as never, tell }, stop });
  const say = (role: string, time: object) =>
    events.emit("event", {
      type: "message.updated",
      directory: "/shop",
      properties: { sessionID: "ses_1", info: { role, time } },
    });
  // The latest time becomes 3,600,100, so with 10,000 ms of tolerance only an unfinished answer
  // created at 3,590,100 or earlier stops the task.
  say("user", { created: 3_600_000 });
  say("assistant", { created: 3_600_100 });
  say("assistant", time);
  // The error is told only after the promise of `stop` resolves, so the checks wait one microtask.
  await Promise.resolve();
  expect(stop.mock.calls).toEqual(stops ? [["ses_1", "/shop"]] : []);
  expect(tell).toHaveBeenCalledTimes(stops ? 1 : 0);
});
