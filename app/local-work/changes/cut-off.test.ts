import { existsSync, readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { backups, dir, everything, listed, put, remove, restart, tool, tracker, turn } from "./fixture.ts";

const undo = async () => (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok);
const notes = () => readdirSync(join(backups, "open"));

/** A command works, and the run ends before it looks at the folder again. */
async function cutOffInCommand(work: () => void) {
  await tracker.begin("ses_1", dir);
  await new Promise<void>((began) => {
    void tool(() => new Promise(() => began()), { command: "make a.txt c.txt without b.txt" });
  });
  await tracker.settled();
  work();
}

test.each([
  ["comes back while Velmo runs", ["away", "restart", "back"]],
  ["is there at the start after the next", ["away", "restart", "restart", "back", "restart"]],
])("what a command did until a crash is found when its folder %s", async (_, steps) => {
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
    if (step !== "back") restart();
    // A turn that begins there meanwhile knows nothing of the folder, and takes nothing from what is known.
    if (!existsSync(dir)) await turn(() => {});
  }
  expect(await listed()).toEqual(["modified a.txt", "deleted b.txt", "added c.txt"]);
  expect([await undo(), everything()]).toEqual([[], before]);
  restart();
  expect(await listed()).toEqual([]);
  expect(notes()).toEqual([]);
});

test("of a deleted task whose folder is away, no notes are kept", async () => {
  await cutOffInCommand(() => put("a.txt", "new"));
  renameSync(dir, `${dir} away`);
  restart();
  await listed();
  expect(notes()).toHaveLength(1);
  await tracker.forget("ses_1");
  expect(notes()).toEqual([]);
});

test("what commands do after a crash is as surely theirs as before", async () => {
  await cutOffInCommand(() => put("a.txt", "new"));
  restart();
  await turn(() => put("b.txt", "new"), "ses_2");
  await turn(() => put("c.txt", "new"));
  expect([await listed(), await listed("ses_2")]).toEqual([["added a.txt", "added c.txt"], ["added b.txt"]]);
});
