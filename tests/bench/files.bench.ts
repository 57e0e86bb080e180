/*
 * Compares the search and the snapshot of a local folder with plain ways to read the same files.
 * All rounds share one temporary folder, which is filled and added to a Git index before the
 * tests. The measured calls also check their results, so that work that stopped early can't pass
 * as fast.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { snapshotFolder } from "../../app/local-work/changes/folder-snapshot.ts";
import { searchFiles } from "../../app/local-work/files/local-files.ts";
import { compare } from "../benchmark.ts";

const dir = mkdtempSync(join(tmpdir(), "velmo-bench-"));
/**
 * 200 folders with 30 files each; number 201 is "part-1/201.ts".
 */
const files = Array.from({ length: 6_000 }, (_, n) => join(dir, `part-${n % 200}`, `${n}.ts`));

beforeAll(() => {
  const line = "const value = compute(index, total); // the next step follows here\n";
  for (const [n, file] of files.entries()) {
    mkdirSync(join(file, ".."), { recursive: true });
    // Files have 20 to 169 lines. Every hundredth has one match at its end, which makes the 60
    // matches that the search has to find.
    writeFileSync(file, line.repeat(20 + (n % 150)) + (n % 100 === 0 ? "// a Needle\n" : ""));
  }
  execFileSync("git", ["init", "-q"], { cwd: dir });
  // `git grep` looks only at tracked files, so they have to be in the index.
  execFileSync("git", ["add", "-A"], { cwd: dir });
});
afterAll(() => rmSync(dir, { recursive: true, force: true }));

async function time(work: () => unknown): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}

test("a search in the folder's files", () =>
  compare({
    name: "A search over 6,000 files, against `git grep` over the same files",
    limit: 3,
    // The files say "Needle", so the baseline has to ignore case.
    bare: () => time(() => execFileSync("git", ["grep", "-n", "-i", "-I", "needle"], { cwd: dir })),
    ours: () => time(async () => expect(await searchFiles(dir, "needle")).toMatchObject({ ok: true, matches: { length: 60 } })),
  }));

test("a snapshot of the folder", () =>
  compare({
    name: "A snapshot of 5,000 files, against reading as many once without holding the event loop",
    limit: 2,
    bare: () => time(() => Promise.all(files.slice(0, 5_000).map((file) => readFile(file)))),
    ours: () => time(async () => expect((await snapshotFolder(dir)).items.size).toBeGreaterThan(4_900)),
  }));
