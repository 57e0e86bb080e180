/*
 * Checks in which cases `stopWithCall` calls `stop`, and that a rejection from `stop` is ignored.
 */
import { expect, test, vi } from "vitest";
import { stopWithCall } from "./call-context.ts";

test("work ends when its own tool call is stopped, and not with other calls", async () => {
  const endless = new Promise<never>(() => {});
  const stop = vi.fn(() => Promise.reject(new Error("It had ended.")));
  const call = new AbortController();
  stopWithCall(call.signal, endless, stop, { ownsWork: false });
  stopWithCall(null, endless, stop);
  expect(await stopWithCall(call.signal, Promise.resolve("done"), stop)).toBe("done");
  stopWithCall(call.signal, endless, stop);
  call.abort();
  // Only the last registration counts: the first doesn't own its work, the second has no signal,
  // and the third had already settled.
  await vi.waitFor(() => expect(stop).toHaveBeenCalledTimes(1), 10_000);
  // A signal that is already aborted calls `stop` too.
  stopWithCall(call.signal, endless, stop);
  await vi.waitFor(() => expect(stop).toHaveBeenCalledTimes(2), 10_000);
});
