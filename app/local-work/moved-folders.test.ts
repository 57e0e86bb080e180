import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { findMovedFolders } from "./moved-folders.ts";

const KNOWN = [
  ...["ann/work/shop", "ann/work/bakery/site", "ann/notes", "ann/gone", "ann/linked", "annex/shop", "eve/shop"],
  ...["clients/anna/website", "clients/anna/shop", "clients/anna/blog", "clients/berta/website", "clients/berta/shop"],
];

const BERTA = ["clients/berta/website", "clients/berta/shop", "clients/berta/blog"];

test.each([
  // A new computer with another user name.
  ["ann/work/shop", "bob/work/shop", ["ann/work/shop", "ann/work/bakery/site", "ann/notes"]],
  // Only this folder was renamed.
  ["ann/work/shop", "bob/work/bakery", ["ann/work/shop"]],
  // The parent still exists, so it wasn't moved.
  ["eve/shop", "bob/shop", ["eve/shop"]],
  // Another project that is already known doesn't get the data of a folder with the same name.
  ["clients/anna/website", "clients/berta/website", ["clients/anna/website", "clients/anna/blog"]],
])("after %s was moved to %s, these folders have moved, too: %j", (from, to, expected) => {
  const base = realpathSync(mkdtempSync(join(tmpdir(), "velmo-moved-")));
  const at = (path: string) => join(base, path);
  for (const path of ["eve/private", "bob/work/shop", "bob/work/bakery/site", "bob/notes", "bob/shop", ...BERTA]) {
    mkdirSync(at(path), { recursive: true });
  }
  symlinkSync(at("eve/private"), at("bob/linked"));
  const moved = findMovedFolders(at(from), at(to), KNOWN.map(at));
  expect(moved.map((folder) => folder.from)).toEqual(expected.map(at));
  expect(moved[0]).toEqual({ from: at(from), to: at(to) });
});
