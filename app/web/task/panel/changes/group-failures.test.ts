/*
 * Checks `groupFailures` with one input that mixes a very large group, a single file and a group
 * just above the limit.
 */
import { expect, test } from "vitest";
import { groupFailures } from "./group-failures.ts";

test("a few failed files are listed one by one, many files are grouped by reason", () => {
  // More than 999 files, so that the expected text also covers the thousands separator.
  const full = Array.from({ length: 1_161 }, (_, n) => ({
    path: `src/f${n}.txt`,
    ok: false,
    error: "It could not be put back. The disk is full.",
  }));
  // Four is the smallest number that shares a line, since up to 3 are listed one by one.
  const changed = ["a", "b", "c", "d"].map((path) => ({ path, ok: false, error: "You changed this file." }));
  const [one] = [{ path: "e", ok: false, error: "It is not there any more." }];
  expect(groupFailures([...full, one, ...changed])).toEqual([
    { text: "1,161 files could not be put back. The disk is full.", paths: full.map(({ path }) => path) },
    { text: "e: It is not there any more.", paths: [] },
    { text: "4 files: You changed this file.", paths: ["a", "b", "c", "d"] },
  ]);
});
