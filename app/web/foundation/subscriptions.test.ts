/*
 * Checks which failures `holdSubscription` reports and what it disposes of. Three subscriptions
 * share one log of disposals and one list of failures.
 */
import { expect, test } from "vitest";
import { holdSubscription } from "./subscriptions.ts";

test("reports a rejected subscription but no lost connection, and disposes of results that arrive too late", async () => {
  const released: string[] = [];
  const disposable = (name: string): Disposable => ({ [Symbol.dispose]: () => void released.push(name) });
  const failures: unknown[] = [];
  const hold = (subscription: Promise<Disposable>) =>
    holdSubscription({ listener: disposable("listener"), subscription }, (error) => failures.push(error));
  const refused = new Error("Not allowed.");
  hold(Promise.reject(new Error("RPC session was shut down by disposing the main stub")));
  hold(Promise.reject(refused));
  // `leave` runs before the promise's callback, so the listener is released at once and the stub
  // as soon as it arrives.
  const leave = hold(Promise.resolve(disposable("late")));
  leave();
  // Lets the pending promise callbacks run before the checks.
  await new Promise((resolve) => setTimeout(resolve));
  expect(failures).toEqual([refused]);
  expect(released).toEqual(["listener", "late"]);
});
