/*
 * Runs the real turn tracking and the real cancellation against stubs that answer at once, and
 * follows one task through message, stop, refusal and release.
 */
import { expect, test } from "vitest";
import { createTurns } from "./events/turns.ts";
import { createTaskCancellation } from "./task-cancellation.ts";

test("only a message from the person continues a stopped task and counts as written by them", async () => {
  const turns = createTurns();
  const written: string[] = [];
  turns.on("written", (task) => written.push(task));
  // The client's null answer counts as an empty status list, so no session seems to work and
  // `stop` returns after one abort.
  const stops = createTaskCancellation({
    client: { call: async () => null },
    turns,
    requests: { refuseAll: async () => {} },
    commands: { end: async () => {}, leave: () => {} },
    feed: { on: () => {}, isResponding: () => true } as never,
    restart: async () => {},
  });
  await stops.readyFor("ses_1", "/shop", { fromPerson: false });
  await stops.stop("ses_1", "/shop");
  await expect(stops.readyFor("ses_1", "/shop", { fromPerson: false })).rejects.toThrow("stopped");
  expect([written, turns.isHeld("ses_1")]).toEqual([[], true]);
  await stops.readyFor("ses_1", "/shop", { fromPerson: true });
  expect([written, turns.isHeld("ses_1")]).toEqual([["ses_1"], false]);
});
