import { expect, test } from "vitest";
import { reviewOf } from "./person-actions.ts";

const none = { files: [], deleted: [], left: [], stats: {}, more: false };

test("what a deploy would do is read with the deletions first, and never longer than a person reads", () => {
  const stats = { "a.php": { added: 3, removed: 1 }, "b.php": { new: true as const } };
  expect(reviewOf({ ...none, files: ["a.php", "b.php"], deleted: ["c.php"], stats })).toBe(
    "1 file will be deleted.\nc.php  (deleted)\na.php  (+3 −1)\nb.php  (new)",
  );
  const files = Array.from({ length: 44 }, (_, at) => `${at}.txt`);
  const lines = reviewOf({ ...none, files, deleted: ["last"] }).split("\n");
  expect([lines[1], lines.length, lines.at(-1)]).toEqual(["last  (deleted)", 42, "… and more (45 files)"]);
  expect(reviewOf({ ...none, files, more: true })).toContain("… and more (over 44 files)");
  expect(reviewOf({ ...none, left: ["orders.json"] })).toContain("left as they are there: orders.json.");
});
