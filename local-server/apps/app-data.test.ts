/*
 * Exercises stored app data on real files in temporary folders. The first three tests go through
 * `createAppData` with a `reserve` that does nothing, and judge the result by the folders left on
 * disk. The two about backups mock the clock, because `keepVisit` takes a backup's name and age
 * from `Date.now`. The last calls the database functions directly, on files left by a killed child
 * process.
 */
import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "libsql";
import { expect, onTestFinished, test, vi } from "vitest";
import { createAppData } from "./app-data.ts";
import { addedSince, copyStored } from "./copy-databases.ts";

test("moves that a crash interrupted are completed without overwriting newer data", () => {
  const folder = mkdtempSync(join(tmpdir(), "app-data-"));
  const data = createAppData(folder, () => {});
  const app = { workspaceId: "shop", brimloId: 1 };
  const root = join(folder, "shop/1");
  const own = data.nameOf({ chatId: 7 });
  mkdirSync(join(root, own), { recursive: true });
  writeFileSync(join(root, own, "entries"), "Ann");

  // The app is accepted for the first time, so there is no accepted data yet.
  const accepted = data.nameOf({ chatId: null });
  // `move` leaves out the first pair, as its source is missing. If it were stored, the second run
  // below would rename the new accepted data to the backup of version 2.
  data.move(app, 2, "ada", [
    [accepted, data.keptAs(2)],
    [own, accepted],
  ]);
  // `finishMoves` deletes the list at its end, so a saved copy is put back to replay the same
  // renames.
  cpSync(join(root, "moves.json"), join(folder, "noted"));
  data.finishMoves(app);
  cpSync(join(folder, "noted"), join(root, "moves.json"));
  data.finishMoves(app);
  expect(readFileSync(join(root, accepted, "entries"), "utf8")).toBe("Ann");
  expect(existsSync(join(root, data.keptAs(2)))).toBe(false);
});

test("of a year's backups before people's changes, a dozen remain, spread from the newest to the oldest", () => {
  const folder = mkdtempSync(join(tmpdir(), "app-data-"));
  const data = createAppData(folder, () => {});
  const app = { workspaceId: "shop", brimloId: 1 };
  const now = vi.spyOn(Date, "now");
  onTestFinished(() => now.mockRestore());
  const DAY = 86_400_000;
  for (let day = 1; day <= 365; day++) {
    now.mockReturnValue(day * DAY);
    const name = data.next();
    mkdirSync(join(folder, "shop/1", name, "app"), { recursive: true });
    // This also prunes, so from day 13 on each new backup costs one older one: 353 separate
    // deletions.
    data.keepVisit(app, name, "Lena");
  }
  // The name holds the negated time, `kept--86400000` for day 1, so cutting off both hyphens
  // leaves a positive number.
  const days = readdirSync(join(folder, "shop/1")).map((name) => Number(name.slice("kept--".length)) / DAY);
  const ages = days.map((day) => 365 - day).sort((one, other) => one - other);
  expect([ages.length, ages[0], ages.at(-1)]).toEqual([12, 0, 364]);
  // For 30, for example, a backup older than 10 and at most 30 days must remain.
  for (const most of [2, 7, 30, 120]) expect(ages.some((age) => age > most / 3 && age <= most)).toBe(true);
});

test.each([
  ["words", "'Ann'", "''"],
  ["numbers", "8), (9", "8"],
])("frequent automatic backups don't displace the one from before %s were deleted", async (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), "app-data-"));
  const data = createAppData(folder, () => {});
  const app = { workspaceId: "shop", brimloId: 1 };
  const now = vi.spyOn(Date, "now");
  onTestFinished(() => now.mockRestore());
  for (let time = 1; time <= 40; time++) {
    now.mockReturnValue(time);
    const name = data.next();
    mkdirSync(join(folder, "shop/1", name, "app"), { recursive: true });
    const stored = new Database(join(folder, "shop/1", name, "app/app.sqlite"));
    // From time 11 on, the text Ann or the row with 9 is gone, so backup 10 isn't marked with
    // `WORDS_STAYED`. The changing number in `ticks` doesn't prevent the mark.
    stored.exec(
      `create table ticks as select ${time} as time; create table kept (value); insert into kept values (${time <= 10 ? before : after})`,
    );
    stored.close();
    data.keepVisit(app, name, "Lena");
    await data.compareVisits(app);
  }
  const times = readdirSync(join(folder, "shop/1")).map((name) => Number(name.slice("kept--".length)));
  // Four marked backups remain, plus 10, and 40, which has no successor yet.
  expect([times.length, times.includes(10)]).toEqual([6, true]);
});

test.each(["wal", "delete"])(
  "what an app stored until it was killed is read whole, and free at once for its next start: %s",
  async (mode) => {
    const folder = mkdtempSync(join(tmpdir(), "app-data-"));
    const [from, to] = [join(folder, "from"), join(folder, "to")];
    mkdirSync(from);
    // An absolute path, because `require` in code passed with `-e` resolves from the working
    // directory.
    const library = createRequire(import.meta.url).resolve("libsql");
    const app = (code: string) =>
      spawnSync(
        process.execPath,
        ["-e", `const app = new (require(${JSON.stringify(library)}))(${JSON.stringify(join(from, "app.sqlite"))}); ${code}`],
        { encoding: "utf8" },
      );
    // With a cache of one page, the open transaction of about 2 MB spills to disk before the kill.
    // Only Ann is committed.
    app(`app.exec("pragma journal_mode = ${mode}; pragma cache_size = 1; create table names (name); insert into names values ('Ann')");
    app.exec("begin; insert into names with recursive n(i) as (select 1 union all select i + 1 from n where i < 999) select hex(randomblob(999)) from n");
    process.kill(process.pid, "SIGKILL")`);
    await copyStored(from, to);
    // The compared folder doesn't exist, so all committed texts count as added. An uncommitted one
    // would make the array longer and fail.
    expect(await addedSince(from, join(folder, "nothing"))).toMatchObject({ texts: ["Ann"], isMore: true });
    expect(await addedSince(from, to)).toMatchObject({ texts: [], isMore: false });
    // The journal mode can only be changed if no other process has the database open.
    expect(app(`app.exec("pragma journal_mode = ${mode === "wal" ? "delete" : "wal"}"); console.log("changed")`)).toMatchObject({
      stdout: "changed\n",
    });
  },
);
