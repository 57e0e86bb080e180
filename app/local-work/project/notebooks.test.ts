/*
 * Checks the validation of notebook files and the search for them in a project folder, including
 * its cache. The first tests pass JSON text straight to the validator, while the later ones create
 * real folders and set their modification times, on which the cache depends.
 */
import { rmSync, utimesSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { folderWith } from "./fixture.ts";
import { describeNotebooks, validateNotebook } from "./notebooks.ts";

const notebook = (...cells: unknown[]) => ({ nbformat: 4, nbformat_minor: 5, metadata: {}, cells });
/**
 * A valid cell, which rows spread and change in one field, so that each reports just that one
 * error.
 */
const code = { cell_type: "code", metadata: {}, source: "1", execution_count: 3, outputs: [] };

test.each<[string, unknown, string[], number]>([
  ["no object", [], ["The top level must be a JSON object."], 0],
  [
    "an empty object",
    {},
    [
      '"nbformat" must be 4 (found undefined).',
      '"nbformat_minor" must be an integer, e.g. 5.',
      '"metadata" must be an object (with a "kernelspec" and "language_info").',
      '"cells" must be an array of cells.',
    ],
    0,
  ],
  ["a version as text", { ...notebook(code), nbformat: "4" }, ['"nbformat" must be 4 (found "4").'], 1],
  ["no cells", notebook(), ["The notebook has no cells."], 0],
  ["an unknown cell", notebook({ cell_type: "text" }), ['cells[0].cell_type must be "code", "markdown" or "raw".'], 1],
  ["a count as text", notebook({ ...code, execution_count: "3" }), ["cells[0].execution_count must be null or an integer."], 1],
  [
    "a number as source",
    notebook({ ...code, source: ["a", 1] }),
    ["cells[0].source must be a string or an array of strings."],
    1,
  ],
  ["Markdown without outputs", notebook({ cell_type: "markdown", metadata: {}, source: [] }, code), [], 2],
])("%s", (_name, value, errors, cells) =>
  expect(validateNotebook(JSON.stringify(value))).toEqual({ ok: !errors.length, errors, cells }),
);

test("reports at most ten errors, or the parser's message", () => {
  // Twelve strings instead of cell objects give at least twelve errors. The list stops at ten, but
  // `cells` still counts all twelve.
  const many = validateNotebook(JSON.stringify(notebook(...Array(12).fill("x"))));
  expect([many.ok, many.errors.length, many.cells]).toEqual([false, 10, 12]);
  expect(validateNotebook("{").errors[0]).toMatch(/^Not valid JSON: ./);
});

test("finds notebooks in a folder and its subfolders", () => {
  const good = notebook(code);
  const dir = folderWith({
    "a.ipynb": good,
    "b/c.ipynb": "{",
    "b/d/deep.ipynb": good,
    ".hidden/e.ipynb": good,
    "node_modules/f.ipynb": good,
    "G.IPYNB": good,
  });
  const lines = describeNotebooks(dir).map(({ line }) => line);
  // Four of the six files must be missing: the one two folders down, those in .hidden and
  // node_modules, and the one with the extension in capitals.
  expect(lines).toHaveLength(2);
  expect(lines).toContain("a.ipynb: valid nbformat 4 notebook, 1 cell.");
  expect(lines.join()).toMatch(/c\.ipynb: NOT a valid notebook -- Not valid JSON/);
});

test("finds new notebooks despite the cache, and no deleted ones", () => {
  const dir = folderWith({ "work/notes.txt": "" });
  const work = join(dir, "work");
  const names = () => describeNotebooks(dir).map(({ name }) => basename(name));
  // Old times, so that the folders' contents are cached.
  for (const folder of [dir, work]) utimesSync(folder, 1_000, 1_000);
  expect(names()).toEqual([]);
  // Creating the file renews the modification time of `work` but not of its parent, so the search
  // must check each folder's own time.
  writeFileSync(join(work, "a.ipynb"), "[]");
  expect(names()).toEqual(["a.ipynb"]);
  // An old time again lets the list that includes the file be cached, so that the deletion below
  // tests a filled cache.
  utimesSync(work, 2_000, 2_000);
  expect(names()).toEqual(["a.ipynb"]);
  rmSync(join(work, "a.ipynb"));
  expect(names()).toEqual([]);
});
