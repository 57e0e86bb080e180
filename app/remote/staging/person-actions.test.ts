/*
 * Checks the texts that a person reads before a deploy or the end of staging. Both come from the
 * same kind of change list, so the cases vary one base object, `none`, and look at order,
 * shortening and counts.
 */
import { expect, test } from "vitest";
import { endingOf, reviewOf } from "./person-actions.ts";

const none = { files: [], deleted: [], left: [], kept: [], stats: {} };

test("what a deploy would do is read with the deletions first, and never longer than a person reads", () => {
  const stats = { "a.php": { added: 3, removed: 1 }, "b.php": { new: true as const } };
  const parts = reviewOf({ ...none, files: ["a.php", "b.php"], deleted: ["c.php"], stats }, "/shop").split("\n\n");
  expect([parts[0], parts.at(-1)]).toEqual(["1 file will be deleted.", "c.php  (deleted)\na.php  (+3 −1)\nb.php  (new)"]);
  const files = Array.from({ length: 44 }, (_, at) => `${at}.txt`);
  const lines = reviewOf({ ...none, files, deleted: ["two\nlines"] }, "/shop")
    .split("\n")
    .slice(4);
  expect([lines[0], lines.length, lines.at(-1)]).toEqual(["two lines  (deleted)", 41, "… and more (45 files)"]);
});

test("what stays behind is read before all that goes live", () => {
  const left = Array.from({ length: 12 }, (_, at) => `${at}.php`);
  const lines = reviewOf({ ...none, files: ["a.php"], left, kept: ["inc.php"] }, "/shop").split("\n");
  // Here the remainder is given: of 12 names, ten are listed and 2 are left.
  expect(lines[1]).toMatch(/left as they are there: 0\.php, .*9\.php, 2 more\.$/);
  expect(lines[2]).toMatch(/kept on the live site, .*: inc\.php\.$/);
});

test("staging ends without a question only when nothing is lost with it", () => {
  const changes = { ok: true as const, ...none };
  const lastDeploy = { backup: "/b/1", files: 1, at: "" };
  expect(endingOf({ lastDeploy: null }, changes)).toBe("");
  // The count includes files left behind: one changed and one left make 2.
  expect(endingOf({ lastDeploy: null }, { ...changes, files: ["a"], left: ["b"] })).toMatch(
    /^2 changed files in .* are not live/,
  );
  // Even without changes, a past deploy needs a question, because its undo is lost.
  expect(endingOf({ lastDeploy }, changes)).toMatch(/^“Undo deploy” ends with it.* in \/b\/1\.tar/);
  expect(endingOf({ lastDeploy: null }, { ok: false, error: "Could not reach shop." })).toContain("Could not reach shop.");
});
