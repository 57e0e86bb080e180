/*
 * Tests that lastingCall repeats a call on the next session after a lost connection, and rejects
 * in the end if every try fails.
 */
import { expect, test } from "vitest";
import { lastingCall, setSession } from "./lasting-call.ts";
import type { AccountStub } from "./rpc-session.ts";

/** Each session that the call is made over breaks, so many times. */
function breaking(times: number) {
  let tries = 0;
  const begin = () => setSession({} as AccountStub);
  begin();
  return async () => {
    // With 3, the tries numbered 0 to 2 throw and the fourth succeeds. Infinity is never reached.
    if (tries++ === times) return "done";
    setTimeout(begin);
    throw new Error("The connection was lost.");
  };
}

test("a call outlasts lost connections, unless it is itself what ends each of them", async () => {
  expect(await lastingCall(breaking(3))).toBe("done");
  await expect(lastingCall(breaking(Number.POSITIVE_INFINITY))).rejects.toThrow("connection was lost");
});
