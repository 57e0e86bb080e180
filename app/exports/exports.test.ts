/*
 * Tests how an export gets its file name and how it reaches the disk. The naming tests touch no
 * files: a function passed in answers whether a path exists, so paths under /home/me are plain
 * text. The writing tests need a real temporary folder, made before each test and deleted after
 * it, to observe links, permissions and leftover files.
 */
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { exportTarget, readExtension, sanitizeFileName, uniquePath, withExtension } from "./file-names.ts";
import { describeWriteError, removeLeftoverPartials, toBuffer, writeFileAtomically } from "./write-export.ts";

// Forbidden characters are replaced before the edges are trimmed, so "../../etc/passwd" becomes
// "..-..-etc-passwd" and then "etc-passwd". The 85 three-byte characters shrink to 66, because 198
// bytes fit the limit of 200 and 201 don't. An extension that `readExtension` refuses, such as
// ".tar.gz", adds nothing.
test.each([
  ["Q3 report: final?.PDF", ".pdf", "Q3 report- final.pdf"],
  ["../../etc/passwd", ".txt", "etc-passwd.txt"],
  ["con", ".txt", "con-file.txt"],
  ["LPT¹", "", "LPT¹-file"],
  ["console", "", "console"],
  ["Übersicht 売上.xlsx", ".xlsx", "Übersicht 売上.xlsx"],
  ["", ".pdf", "export.pdf"],
  [undefined, ".pdf", "export.pdf"],
  [" . - … - .", ".pdf", "….pdf"],
  [" .-- . ", ".pdf", "export.pdf"],
  ["x".repeat(200), ".pdf", `${"x".repeat(150)}.pdf`],
  [`${"x".repeat(149)}😀`, "", "x".repeat(149)],
  ["報".repeat(85), ".pdf", `${"報".repeat(66)}.pdf`],
  ["report", ".tar.gz", "report"],
  ["report", "pdf", "report"],
])("%j with the extension %j is saved as %j", (name, extension, expected) => {
  expect(withExtension(sanitizeFileName(name), readExtension(extension))).toBe(expected);
});

test("suggests the first free name", () => {
  // A name without a number counts as 0, so -1 leaves every name free, and 1 takes "report.pdf"
  // and "report (1).pdf".
  const taken = (last: number) => (path: string) => {
    const number = /^report(?: \((\d+)\))?\.pdf$/.exec(basename(path))?.[1] ?? "0";
    return Number(number) <= last;
  };
  // 998 and 999 give the same name, because the search ends at 999 and returns that path even if
  // it is taken.
  const names = [-1, 1, 998, 999].map((last) => basename(uniquePath("/home/me", "report.pdf", taken(last))));
  expect(names).toEqual(["report.pdf", "report (2).pdf", "report (999).pdf", "report (999).pdf"]);
});

// The last column is true where the chosen path is used unchanged. Once the name is altered, the
// person hasn't agreed to replace what is there, so a free name is searched. The long name takes
// 198 bytes plus 4 for " (1)", and stays whole only because `exportTarget` allows six extra for a
// number.
test.each([
  ["a file that the person agreed to replace, however it is written", "Report.PDF", "Report.PDF", true],
  ["also one with a name that would be put differently", "my  report.pdf", "my  report.pdf", true],
  ["a new name", "new.pdf", "new.pdf", true],
  ["a name that gets its ending, where a file has it already", "notes", "notes (1).pdf", false],
  ["another file's name with an ending of its own", "notes.txt", "notes.txt.pdf", false],
  ["a new name that no computer takes", "a*b.pdf", "a-b (1).pdf", false],
  ["a long name with the number that it was proposed with", `${"報".repeat(66)} (1).pdf`, `${"報".repeat(66)} (1).pdf`, true],
])("saves to %s", (_what, chosen, name, overwrite) => {
  const there = ["Report.PDF", "my  report.pdf", "notes.pdf", "notes.txt", "a-b.pdf"].map((item) => join("/home/me", item));
  const wanted = { suggested: "report.pdf", extension: ".pdf", exists: (path: string) => there.includes(path) };
  expect(exportTarget(join("/home/me", chosen), wanted)).toEqual({ target: join("/home/me", name), overwrite });
});

test("an error message names the operating system", () => {
  const said = (code: string, platform: NodeJS.Platform) => describeWriteError({ code }, "/home/me/a.pdf", platform);
  expect(said("EACCES", "win32")).toMatch(/^Windows did not allow writing "a.pdf"/);
  expect(said("EACCES", "linux")).toMatch(/^The computer did not allow writing "a.pdf"/);
  expect(said("ENAMETOOLONG", "darwin")).toMatch(/too long for this computer/);
});

describe("writing a file", () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "velmo-exports-"));
  });
  afterEach(() => rmSync(folder, { recursive: true, force: true }));

  test("preserves links and file permissions", async () => {
    const target = join(folder, "report.pdf");
    writeFileSync(target, "before");
    // 0o600 differs from the 0o666 requested for a new file, so the last check can tell whether
    // the old mode was carried over.
    chmodSync(target, 0o600);
    symlinkSync(target, join(folder, "linked.pdf"));
    await writeFileAtomically(join(folder, "linked.pdf"), Buffer.from("through"));
    expect([readFileSync(target, "utf8"), lstatSync(join(folder, "linked.pdf")).isSymbolicLink()]).toEqual(["through", true]);
    expect(statSync(target).mode & 0o777).toBe(0o600);
  });

  test("replaces a file atomically, and leaves no temporary files", async () => {
    const target = join(folder, "report.pdf");
    writeFileSync(target, "before");
    // The string is refused before a temporary file is even named. The old content must survive
    // both this and the refused overwrite.
    await expect(writeFileAtomically(target, "text")).rejects.toThrow("did not arrive as file data");
    await expect(writeFileAtomically(target, Buffer.from("new"), { overwrite: false })).rejects.toThrow('"report.pdf"');
    expect(readFileSync(target, "utf8")).toBe("before");
    expect(await writeFileAtomically(target, new TextEncoder().encode("after").buffer)).toBe(5);
    expect(readFileSync(target, "utf8")).toBe("after");
    expect(readdirSync(folder)).toEqual(["report.pdf"]);
    const gone = join(folder, "gone");
    await expect(writeFileAtomically(join(gone, "a.pdf"), Buffer.from("x"))).rejects.toThrow(
      `The folder ${gone} no longer exists.`,
    );
    // A file can't take the place of a folder, so this save fails with the general message and
    // must still remove its temporary file.
    mkdirSync(join(folder, "taken.pdf"));
    await expect(writeFileAtomically(join(folder, "taken.pdf"), Buffer.from("x"))).rejects.toThrow(
      '"taken.pdf" could not be written',
    );
    expect(readdirSync(folder)).toEqual(["report.pdf", "taken.pdf"]);
  });

  test("deletes temporary files of interrupted saves, but not of running ones", async () => {
    writeFileSync(join(folder, "old.pdf.0123abcd.velmo-partial"), "half");
    // Not awaited, because the clean-up has to run while this save is still in progress.
    const writing = writeFileAtomically(join(folder, "new.pdf"), Buffer.alloc(8_000_000, 1));
    // The temporary name starts with the target's name, so a match shows that the save has begun
    // on disk. Each round yields to the event loop, without which the save couldn't advance.
    while (!readdirSync(folder).some((name) => name.startsWith("new.pdf"))) await new Promise((resolve) => setImmediate(resolve));
    expect(await removeLeftoverPartials(folder)).toEqual(["old.pdf.0123abcd.velmo-partial"]);
    expect(await writing).toBe(8_000_000);
    expect(readdirSync(folder)).toEqual(["new.pdf"]);
  });

  test.each([
    [new Uint8Array(), "The export came back empty (0 bytes), so nothing was saved."],
    [[1, 2], "The export did not arrive as file data, so nothing was saved."],
  ])("rejects %j", (bytes, message) => {
    expect(() => toBuffer(bytes)).toThrow(message);
  });
});
