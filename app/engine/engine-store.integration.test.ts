/*
 * Fills a real database through the engine's own program, then compares the file's size before and
 * after compaction, first with nothing deleted and then with half of the rows gone.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { compactStore } from "./engine-store.ts";
import { OPENCODE_EXE } from "./find-engine.ts";

test.skipIf(process.platform === "win32")("after large deletions, the database of the tasks becomes smaller", async () => {
  const store = mkdtempSync(join(tmpdir(), "velmo-store-"));
  const program = resolve(`node_modules/opencode-${process.platform}-${process.arch}/bin`, OPENCODE_EXE);
  // Both folders point to the temporary store, so the program creates its database where
  // `compactStore` looks for it.
  const env = { PATH: process.env.PATH, HOME: store, XDG_DATA_HOME: store, OPENCODE_DISABLE_MODELS_FETCH: "1" };
  const query = (sql: string) =>
    execFileSync(program, ["db", sql], { env, stdio: ["ignore", "pipe", "ignore"], encoding: "utf8" });
  const size = () => statSync(join(store, "opencode", "opencode.db")).size;
  const compact = () => compactStore(store, program, env, new AbortController().signal);
  query("create table notes (text blob)");
  query(
    "with recursive n(i) as (select 1 union all select i + 1 from n where i < 400) insert into notes select randomblob(100000) from n",
  );
  const before = size();
  await compact();
  expect(size()).toBe(before);
  query("delete from notes where rowid > 200");
  // SQLite keeps the pages of deleted rows in the file for reuse, so deleting alone frees no disk
  // space.
  expect(size()).toBe(before);
  await compact();
  // 200 of 400 equal rows remain, about 20 of 40 MB, and 0.55 leaves a margin for overhead.
  expect(size()).toBeLessThan(before * 0.55);
  expect(query("select count(*) from notes")).toContain("200");
});
