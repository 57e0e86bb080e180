/*
 * Runs JsonFile on real temporary folders to check when damaged content is backed up and reported,
 * and when `save` may write. Each new JsonFile on the same path acts as another start of the
 * application. The list of damaged files and the listeners belong to the module and outlast a
 * test, so the second test filters by its own path.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { isRecord } from "./is-record.ts";
import { type DamagedFile, JsonFile, onDamagedFile } from "./json-file.ts";

const understand = (value: unknown) => (isRecord(value) ? value : null);

test("a damaged file is backed up and reported once, also if it stays damaged for several starts", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-json-"));
  const file = join(folder, "servers.json");
  const start = (disposable = false) => new JsonFile(file, { what: "the servers", understand, disposable });
  const early: DamagedFile[] = [];
  const late: DamagedFile[] = [];
  onDamagedFile((damaged) => early.push(damaged));

  writeFileSync(file, "[1");
  start(true).load();
  expect(readdirSync(folder)).toEqual(["servers.json"]);
  // The second start finds a backup with the same bytes, so it neither copies nor reports.
  expect([start().load(), start().load()]).toEqual([null, null]);
  const first = { what: "the servers", kept: `${file}.old` };
  expect(early).toEqual([first]);
  onDamagedFile((damaged) => late.push(damaged));
  expect(late).toEqual(early);

  // "[1" already occupies `servers.json.old`, so this content goes to a name with a timestamp.
  writeFileSync(file, "[2");
  const again = start();
  again.load();
  expect(early).toEqual([first, { what: "the servers", kept: expect.stringMatching(/servers\.json\.\d+\.old$/) }]);
  expect(again.save({ a: 1 })).toBe(true);
  expect([start().load(), early.length]).toEqual([{ a: 1 }, 2]);
  expect(early.map(({ kept }) => readFileSync(kept, "utf8"))).toEqual(["[1", "[2"]);
});

test("a file that can't be read is reported, and never overwritten", () => {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-json-")), "servers.json");
  // A folder at this path makes reading and the backup fail. `kept` is then the path itself, and
  // `save` returns false.
  mkdirSync(file);
  const reported: DamagedFile[] = [];
  onDamagedFile((damaged) => damaged.kept === file && reported.push(damaged));
  const unreadable = new JsonFile(file, { what: "the servers", understand });
  expect([unreadable.load(), unreadable.load(), unreadable.save({})]).toEqual([null, null, false]);
  expect(reported).toHaveLength(1);
});
