/*
 * Checks the rows that a folder tree shows for folders in different states of loading.
 */
import { expect, test } from "vitest";
import { treeRows } from "./tree-rows.ts";

const entry = (path: string, type = "directory") => ({ name: path, path, type });

test("an expanded folder shows a note while it is loading or if it can't be read", () => {
  const listings = {
    "": [entry("large"), entry("locked"), entry("empty"), entry("shut"), entry("a.txt", "file")],
    locked: null,
    empty: [],
  };
  // "large" and "shut" both have no listing, but only "large" is expanded, so only it gets the
  // note about reading.
  const rows = treeRows(listings, new Set(["", "large", "locked", "empty"]));
  expect(rows.map((row) => ("note" in row ? [row.depth, row.note] : row.path))).toEqual([
    "large",
    [1, "Reading…"],
    "locked",
    [1, "This folder can’t be read."],
    "empty",
    "shut",
    "a.txt",
  ]);
  expect(treeRows({}, new Set([""]))).toMatchObject([{ note: "Reading…" }]);
});
