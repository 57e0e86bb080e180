/*
 * Follows one task's changes through two renames of its folder, then undoes them all and expects
 * the exact state from before the task.
 */
import { mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { base, dir, everything, listed, put, remove, restart, tool, tracker } from "./fixture.ts";

test("a task's changes move with its renamed folder, also back again, but stay if the old folder still exists", async () => {
  const [renamed, other] = [join(base, "renamed"), join(base, "other")];
  mkdirSync(other);
  put("a.txt", "old");
  put("gone.txt", "only copy");
  put("cat.png", Buffer.from("only copy\0"));
  const before = everything();
  await tracker.begin("ses_1", dir);
  await tracker.keepFirst("ses_1", { command: "sh change.sh" });
  await tool(() => {
    put("a.txt", "new");
    put("cat.png", "x");
    remove("gone.txt");
  });
  await tracker.finish("ses_1");
  const rows = ["modified a.txt", "modified cat.png", "deleted gone.txt"];
  // `dir` still exists, so nothing moves: the list for `other` is empty and the rows stay with
  // `dir`.
  await tracker.moveTask("ses_1", dir, other);
  expect([await listed("ses_1", other), await listed()]).toEqual([[], rows]);

  const move = async (from: string, to: string) => {
    // The rename on the disk has to come first, because changes stay with a folder that still
    // exists.
    renameSync(from, to);
    await tracker.moveTask("ses_1", from, to);
    expect(await listed("ses_1", to)).toEqual(rows);
    restart();
    expect([await listed("ses_1", to), await listed("ses_1", from)]).toEqual([rows, []]);
  };
  await move(dir, renamed);
  await move(renamed, dir);
  // This works only if the first copies of the deleted text and the replaced picture are still
  // found after both moves.
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toEqual(before);
});
