import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { dir, put } from "./fixture.ts";
import { contentOf } from "./snapshot.ts";
import { lookSteadily } from "./steady-look.ts";

test("a file that is just being written anew is never taken to be empty", async () => {
  for (let n = 0; n < 400; n++) put(`${n}.txt`, "old");
  const { now: seen } = await lookSteadily(dir, null, {});
  put("0.txt", "");
  const looking = lookSteadily(dir, seen, {});
  await pause(10);
  put("0.txt", "new");
  expect(["old", "new"]).toContain(contentOf((await looking).now.items.get("0.txt")!));
});
