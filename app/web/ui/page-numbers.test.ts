/*
 * Checks which pages are listed near the start, middle and end, and when a gap replaces hidden
 * numbers.
 */
import { expect, test } from "vitest";
import { pageNumberList } from "./page-numbers.ts";

test.each([
  [1, 1, "1"],
  [2, 3, "1 2 3"],
  [1, 10, "1 2 gap 10"],
  [4, 10, "1 2 3 4 5 gap 10"],
  [5, 10, "1 gap 4 5 6 gap 10"],
  [7, 10, "1 gap 6 7 8 9 10"],
])("page %d of %d shows %s", (page, pageCount, list) => expect(pageNumberList(page, pageCount).join(" ")).toBe(list));
