import { expect, test } from "vitest";
import { callWithRetry, setSession } from "./retry-call.ts";
import type { AccountStub } from "./rpc-session.ts";

/** Returns a call that fails `times` times with a lost connection. Each failure is followed by a new session. */
function breaking(times: number) {
  let tries = 0;
  const begin = () => setSession({} as AccountStub);
  begin();
  return async () => {
    if (tries++ === times) return "done";
    setTimeout(begin);
    throw new Error("The connection was lost.");
  };
}

test("a call is retried after lost connections, but not forever, and not after its maximum waiting time", async () => {
  expect(await callWithRetry(breaking(3))).toBe("done");
  await expect(callWithRetry(breaking(Number.POSITIVE_INFINITY))).rejects.toThrow("connection was lost");
  await expect(callWithRetry(breaking(1), -1)).rejects.toThrow("for too long");
});
