import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "libsql";
import { expect, onTestFinished, test } from "vitest";
import { createAppData } from "./app-data.ts";

test.each([
  [
    "got a column with a default",
    "insert into items values ('Ben', null)",
    "alter table items add done integer default 0",
    "Ben",
  ],
  ["got an empty column", "insert into items values ('Ben', null)", "alter table items add done integer", "Ben"],
  ["stayed as it was while a value changed its column", "update items set name = null, place = name", "", null],
])("a chat's entries take the place of the accepted ones where that version %s", (_, entered, changed, last) => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-app-data-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const data = createAppData(folder);
  function within<Result>(chatId: number | null, work: (database: Database.Database) => Result): Result {
    const place = join(data.begin("workspace", 1, chatId), "app");
    mkdirSync(place, { recursive: true });
    const database = new Database(join(place, "app.sqlite"));
    try {
      return work(database);
    } finally {
      database.close();
    }
  }
  within(null, (database) => database.exec("create table items (name, place); insert into items values ('Ann', null)"));
  within(2, (database) => database.exec(entered));
  within(null, (database) => database.exec(changed));
  expect(data.wouldLose("workspace", 1, 2)).toBe(false);
  data.takeOver("workspace", 1, 2);
  expect(within(null, (database) => database.prepare("select name from items").raw().all().at(-1))).toEqual([last]);
});
