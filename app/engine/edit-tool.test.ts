/*
 * Runs the edit tool on a real file in a temporary folder that each test gets anew. The helper
 * `edit` writes the starting text, calls `execute` with a recording `ask`, and returns the
 * resulting text with the patch and line counts. The tests cover how text is matched and indented,
 * which edits are refused, whether Git can apply the patch, and how long large edits take.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import editTool from "./edit-tool.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmo-edit-tool-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Edits a file with this text. `whileAsked` runs while the call waits for permission. */
async function edit(text: string | null, input: object, whileAsked = () => {}) {
  // With `null` no file is written, so the tool meets a path that doesn't exist yet.
  const file = join(folder, "a.txt");
  if (text !== null) writeFileSync(file, text);
  const asked: object[] = [];
  const ask = async (request: object) => {
    asked.push(request);
    whileAsked();
  };
  const { metadata } = await editTool.execute(
    { filePath: "a.txt", oldString: "", newString: "", ...input },
    {
      directory: folder,
      worktree: folder,
      ask,
    },
  );
  // Exactly one request is expected, although `execute` computes the edit twice. The pattern is
  // relative to `worktree`, while `filepath` is absolute.
  expect(asked).toEqual([
    { permission: "edit", patterns: ["a.txt"], always: [], metadata: { filepath: file, diff: expect.any(String) } },
  ]);
  return { text: readFileSync(file, "utf8"), diff: metadata.diff, ...metadata.filediff };
}

// In the tabs case, the file's lines map two spaces to one tab and four to two, so `d()` with four
// spaces gets two tabs. The longest known indentation must win, or two spaces would be left over.
// "$&" must arrive literally, which a plain `String.replace` with a string would not do.
test.each([
  ["an exact text", "a\nb\nc\n", { oldString: "b", newString: "$&" }, "a\n$&\nc\n"],
  ["every occurrence", "b, b\nb", { oldString: "b", newString: "bb", replaceAll: true }, "bb, bb\nbb"],
  ["a new file", null, { newString: "a\r\n" }, "a\r\n"],
  ["CRLF line endings", "\uFEFFa\r\nb\r\nc\r\n", { oldString: "a\nb\n", newString: "x\ny\n" }, "\uFEFFx\r\ny\r\nc\r\n"],
  ["tabs", "\tif (a)  \n\t\tb()\n", { oldString: "  if (a)\n    b()", newString: "  if (c)\n    d()" }, "\tif (c)\n\t\td()\n"],
  [
    "text with less indentation, also with deeper lines",
    "def f():\n    if a:\n        b()\n",
    { oldString: "if a:\n    b()", newString: "if a:\n    for c in d:\n        b()\n\n        e()\nelse:\n    g()" },
    "def f():\n    if a:\n        for c in d:\n            b()\n\n            e()\n    else:\n        g()\n",
  ],
  [
    "a text that differs only in trailing spaces",
    "if a:  \n    b()\n",
    { oldString: "if a:\n    b()", newString: "c()\n  d()" },
    "c()\n  d()\n",
  ],
  ["the middle of a line", "  a  \n  b\n", { oldString: "a\n  b", newString: "c\n\n  d" }, "  c\n\n  d\n"],
])("replaces %s", async (_what, before, input, after) => {
  expect((await edit(before, input)).text).toBe(after);
});

// Three cases have no certain indentation: a new line is less indented than any requested one, one
// requested indentation maps to two in the file, or spaces would follow a tab. The error comes
// from the first `editFile`, before `ask` and before anything is written.
test.each([
  ["a", { oldString: "b", newString: "c" }, "isn't in the file"],
  ["a a", { oldString: "a", newString: "c" }, "occurs 2 times"],
  [" a\n  a\n", { oldString: "\ta\n", newString: "c" }, "occurs 2 times"],
  ["  a\n  b\n", { oldString: "    a\n    b", newString: "    a\n  c" }, "indentation of oldString differs"],
  ["if a:\n    b()\n", { oldString: "if a:\nb()", newString: "if a:\nc()" }, "indentation of oldString differs"],
  ["\ta\n\tb\n", { oldString: "    a\n    b", newString: "    a\n      b" }, "indentation of oldString differs"],
  ["a", { newString: "c" }, "The file exists"],
  [null, { oldString: "a", newString: "c" }, "There is no file"],
])("%j stays as it is with %j", async (before, input, error) => {
  await expect(edit(before, input)).rejects.toThrow(error);
  if (before !== null) expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe(before);
});

test("returns a patch that Git accepts, with the numbers of changed lines", async () => {
  // Rows 0, 9, 18, 27 and 36 are "old", and each becomes two lines: 10 additions, 5 deletions. The
  // 8 unchanged rows between them exceed twice the context of 3, so each change gets its own hunk.
  // The last hunk reaches row 39, which has no line ending.
  const before = Array.from({ length: 40 }, (_, n) => (n % 9 ? `row ${n}` : `old ${n}`)).join("\n");
  const { diff, additions, deletions } = await edit(before, { oldString: "old", newString: "new\nnew", replaceAll: true });
  expect([additions, deletions]).toEqual([10, 5]);
  const { execFileSync } = await import("node:child_process");
  const after = readFileSync(join(folder, "a.txt"), "utf8");
  // Git needs the old text to apply the patch to. The tool returns only hunks, so the file headers
  // are added below.
  writeFileSync(join(folder, "a.txt"), before);
  execFileSync("git", ["apply", "-"], { cwd: folder, input: `--- a/a.txt\n+++ b/a.txt\n${diff}` });
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe(after);
});

// The second `editFile` reads the file after `ask`. Writing the first result instead would give
// "a\nc" and lose the new first line.
test("keeps what was saved while the person was asked", async () => {
  const save = () => writeFileSync(join(folder, "a.txt"), "new first line\na\nb");
  expect((await edit("a\nb", { oldString: "b", newString: "c" }, save)).text).toBe("new first line\na\nc");
});

test("replaces 100,000 indented lines quickly", async () => {
  const [oldString, newString] = ["a\n  b\n", "a\n    c\n"].map((rows) => rows.repeat(50_000)) as [string, string];
  const began = performance.now();
  // The file has two more spaces per line than `oldString`, so no exact match exists and the
  // slower search by trimmed lines runs, followed by `withIndentation`.
  const { text } = await edit(oldString.replace(/^/gm, "  ").trimEnd(), { oldString: oldString.trimEnd(), newString });
  expect(text === newString.replace(/^(?=.)/gm, "  ")).toBe(true);
  expect(performance.now() - began).toBeLessThan(20_000);
});

test("replaces text in 100,000 lines quickly", async () => {
  const text = "Boat,12 EUR\n".repeat(100_000);
  const began = performance.now();
  expect(await edit(text, { oldString: "EUR", newString: "€", replaceAll: true })).toMatchObject({ additions: 100_000 });
  // A comparison of the texts would take minutes.
  expect(performance.now() - began).toBeLessThan(20_000);
});
