/*
 * Runs `createTurnTaking` on fake timers: `begin` registers a command of "shop/1", then `wait` is
 * timed for another session.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTurnTaking } from "./taking-turns.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** "shop/1": the first task in that folder. */
const turns = () => createTurnTaking((task) => ({ task, folder: `/home/ada/${task.split("/")[0]}` }));

test.each([
  ["another task in its folder", "shop/2", 1_000, 1_120],
  ["another task in its folder, while it takes long", "shop/2", 60_000, 5_020],
  ["the same task", "shop/1", 1_000, 0],
  ["a task elsewhere", "bakery/1", 1_000, 0],
])("while a command is at work, this one waits for it: %s", async (_, session, lasts, most) => {
  const { begin, wait } = turns();
  begin("shop/1", new Promise((resolve) => setTimeout(resolve, lasts)));
  const start = Date.now();
  let waited = -1;
  void wait(session, new AbortController().signal).then(() => {
    waited = Date.now() - start;
  });
  // Polling every 20 ms gives a range: a command of 1,000 ms blocks until 1,100, so the wait ends
  // by 1,120. The command of 60,000 ms is still running here.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(waited).toBeGreaterThanOrEqual(Math.max(0, most - 20));
  expect(waited).toBeLessThanOrEqual(most);
});
