import { expect, test } from "vitest";
import { callWithRetry, setSession } from "./retry-call.ts";
import type { AccountStub } from "./rpc-session.ts";

/** Each session that the call is made over breaks, so many times. */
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

test("a call outlasts lost connections, unless it is itself what ends each of them", async () => {
  expect(await callWithRetry(breaking(3))).toBe("done");
  await expect(callWithRetry(breaking(Number.POSITIVE_INFINITY))).rejects.toThrow("connection was lost");
});
