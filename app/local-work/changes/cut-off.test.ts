/*
 * Checks that file changes made during a command that never finished are still found, undone and
 * cleaned up after a restart. Each test first leaves a tool call open and edits the folder
 * directly, then restarts and compares the listed changes. The files in the `open` folder of the
 * backups show whether a journal is still kept.
 */
import { existsSync, readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { backups, dir, everything, listed, put, remove, restart, tool, tracker, turn } from "./fixture.ts";

const undo = async () => (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok);
const notes = () => readdirSync(join(backups, "open"));

/** Simulates a crash during a command, before the folder is scanned again. */
async function cutOffInCommand(work: () => void) {
  await tracker.begin("ses_1", dir);
  // The tool's own promise never resolves, so awaiting the call would hang. This waits only until
  // its callback has begun.
  await new Promise<void>((began) => {
    void tool(() => new Promise(() => began()), { command: "make a.txt c.txt without b.txt" });
  });
  await tracker.settled();
  work();
}

test.each([
  ["comes back while Velmo runs", ["away", "restart", "back"]],
  ["is there at the start after the next", ["away", "restart", "restart", "back", "restart"]],
])("changes of a command until a crash are found when its folder %s", async (_, steps) => {
  put("a.txt", "old");
  put("b.txt", "old");
  const before = everything();
  await cutOffInCommand(() => {
    put("a.txt", "new");
    remove("b.txt");
    put("c.txt", "new");
  });
  const away = `${dir} away`;
  for (const step of steps) {
    if (step === "away") renameSync(dir, away);
    if (step === "back") renameSync(away, dir);
    // "away" also restarts, so the first case has two starts without the folder, and "back" then
    // returns it without another one.
    if (step !== "back") restart();
    // A turn that starts while the folder is missing must not delete what is known about it.
    if (!existsSync(dir)) await turn(() => {});
  }
  expect(await listed()).toEqual(["modified a.txt", "deleted b.txt", "added c.txt"]);
  // Array elements are evaluated in order, so the undo has finished before `everything()` reads
  // the folder.
  expect([await undo(), everything()]).toEqual([[], before]);
  restart();
  expect(await listed()).toEqual([]);
  expect(notes()).toEqual([]);
});

test("a deleted task's journal is deleted, also if its folder is missing", async () => {
  await cutOffInCommand(() => put("a.txt", "new"));
  renameSync(dir, `${dir} away`);
  restart();
  await listed();
  expect(notes()).toHaveLength(1);
  await tracker.forget("ses_1");
  expect(notes()).toEqual([]);
});

test("after a crash, new commands are attributed as before", async () => {
  await cutOffInCommand(() => put("a.txt", "new"));
  restart();
  await turn(() => put("b.txt", "new"), "ses_2");
  // Without an id, this turn belongs to the interrupted task, so `c.txt` is listed beside `a.txt`.
  await turn(() => put("c.txt", "new"));
  expect([await listed(), await listed("ses_2")]).toEqual([["added a.txt", "added c.txt"], ["added b.txt"]]);
});
