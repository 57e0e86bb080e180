/*
 * Checks how snapshots and the tracker treat a file that is caught in the middle of a write, or
 * that really was emptied. The first two tests run overlapping commands of two tasks through the
 * tracker, from `begin` to `reject`. The other two alter a real snapshot by hand, so the state in
 * between doesn't depend on timing.
 */
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { compareSnapshots } from "./compare.ts";
import { dir, listed, put, text, tool, tracker } from "./fixture.ts";
import { snapshotFolder } from "./folder-snapshot.ts";
import { takeStableSnapshot } from "./stable-snapshot.ts";

test("a file that is being rewritten never counts as empty", async () => {
  put("report.txt", "old");
  for (const task of ["ses_1", "ses_2"]) await tracker.begin(task, dir);
  await tool(async () => {
    put("report.txt", "");
    // A command of the other task starts and ends in the meantime.
    await tool(() => put("other.txt", "new"), { task: "ses_2" });
    // Keeps the file empty for a while after the inner command has ended, so the empty state
    // outlasts that command.
    await pause(200);
    put("report.txt", "new");
  });
  for (const task of ["ses_1", "ses_2"]) await tracker.finish(task);
  expect(await listed("ses_2")).toEqual(["added other.txt (shared)"]);
  await tracker.reject("ses_1", dir, ["report.txt"]);
  // Getting "old" back shows that the passing empty state was not stored as the content before the
  // task.
  expect(text("report.txt")).toBe("old");
});

test("a file that a task emptied is restored, also while another task's command is running", async () => {
  put("report.txt", "old");
  for (const task of ["ses_1", "ses_2"]) await tracker.begin(task, dir);
  await tool(
    async () => {
      // Here the empty text is the final result, so it has to be listed although the outer command
      // is still running.
      await tool(() => put("report.txt", ""), { paths: ["report.txt"] });
      await tracker.finish("ses_1");
      expect(await listed()).toEqual(["modified report.txt"]);
      await tracker.reject("ses_1", dir, null);
      expect(text("report.txt")).toBe("old");
    },
    { task: "ses_2" },
  );
  await tracker.finish("ses_2");
});

test("an empty file counts as empty only after its time has changed", async () => {
  put("notes.txt", "");
  const seen = await snapshotFolder(dir);
  const empty = seen.items.get("notes.txt")!;
  // What the disk returns between the two steps of emptying a file that was written a while ago.
  const written = { ...empty, size: 5, bytes: Buffer.from("notes"), hash: "other", readAt: empty.ctimeMs + 1_000 };
  // The earlier snapshot claims five bytes, while the file on disk stays empty; only the earlier
  // `ctimeMs` varies.
  const look = async (ctimeMs: number) => {
    const items = new Map(seen.items).set("notes.txt", { ...written, ctimeMs });
    const { now, unsettled } = await takeStableSnapshot(dir, { ...seen, items }, { isAtWork: false });
    return { text: now.items.get("notes.txt")!.bytes!.toString(), unsettled };
  };
  // With equal times the earlier text is kept and reported as unsettled. With a time 1,000 ms
  // older, the empty text is accepted.
  expect(await look(empty.ctimeMs)).toEqual({ text: "notes", unsettled: true });
  expect(await look(empty.ctimeMs - 1_000)).toEqual({ text: "", unsettled: false });
});

test("a change that is made while a scan reads the file has the time of the file, not of its folder", async () => {
  put("src/notes.txt", "old");
  await pause(50);
  put("src/notes.txt", "new");
  const now = await snapshotFolder(dir);
  const file = now.items.get("src/notes.txt")!;
  // What a scan returns if the file is written while it is read: the old text with the new time.
  const early = { ...file, bytes: Buffer.from("old"), hash: "other" };
  // Both snapshots have the same `ctimeMs` for the file, so only `bytes` and `hash` reveal the
  // change.
  const seen = { ...now, items: new Map(now.items).set("src/notes.txt", early) };
  expect(compareSnapshots(seen, now).differences).toMatchObject([{ before: "old", after: "new", at: file.ctimeMs }]);
});
