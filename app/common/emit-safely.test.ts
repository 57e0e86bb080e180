/*
 * Emits two events to a failing, a one-time and a lasting listener, and records who was called.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { emitSafely } from "./emit-safely.ts";

test("each listener is called, also after a failed one, and a listener added with `once` only at the first event", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const events = new EventEmitter<{ started: [run: number] }>();
  const calls: string[] = [];
  // Registered first, because its error would keep a plain `emit` from reaching the others.
  events.on("started", () => {
    throw new Error("broken");
  });
  events.once("started", (run) => calls.push(`once ${run}`));
  events.on("started", (run) => calls.push(`on ${run}`));
  for (const run of [1, 2]) emitSafely(events, "started", run);
  expect(calls).toEqual(["once 1", "on 1", "on 2"]);
  // The failing listener stays registered, so it logs once per event.
  expect(log).toHaveBeenCalledTimes(2);
});
