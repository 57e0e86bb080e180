import { expect, test } from "vitest";
import { endingOf, reviewOf } from "./person-actions.ts";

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

test("staging ends without a question only when nothing is lost with it", () => {
  const changes = { ok: true as const, ...none };
  const lastDeploy = { backup: "/b/1", files: 1, at: "", more: false, earlier: [] };
  expect(endingOf({ lastDeploy: null }, changes)).toBe("");
  expect(endingOf({ lastDeploy: null }, { ...changes, files: ["a"], left: ["b"] })).toMatch(
    /^2 changed files in .* are not live/,
  );
  expect(endingOf({ lastDeploy }, changes)).toMatch(/^“Undo deploy” ends with it.* in \/b\/1\.tar/);
  expect(endingOf({ lastDeploy: null }, { ok: false, error: "Could not reach shop." })).toContain("Could not reach shop.");
});
