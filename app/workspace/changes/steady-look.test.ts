/*
 * Checks that a look at the folder in the middle of a write does not record the momentary
 * emptiness as what a task changed.
 */
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { dir, listed, put, text, tool, tracker } from "./fixture.ts";

test("a file that is just being written anew is never taken to be empty", async () => {
  put("report.txt", "old");
  for (const task of ["ses_1", "ses_2"]) await tracker.begin(task, dir);
  await tool(async () => {
    // Emptying and filling are split here, which holds open for 200 ms the gap that an ordinary
    // rewrite also has.
    put("report.txt", "");
    // The other task's command begins and ends meanwhile.
    await tool(() => put("other.txt", "new"), { task: "ses_2" });
    await pause(200);
    put("report.txt", "new");
  });
  for (const task of ["ses_1", "ses_2"]) await tracker.finish(task);
  expect(await listed("ses_2")).toEqual(["added other.txt (shared)"]);
  await tracker.reject("ses_1", dir, ["report.txt"]);
  expect(text("report.txt")).toBe("old");
});
