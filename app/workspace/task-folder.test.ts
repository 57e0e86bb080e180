/*
 * Checks how a new task folder is named and how a session's folder is learnt from events. The path
 * test passes in its own existence check, so no disk is read, and the last test feeds one
 * `TaskFolders` a series of events whose order matters, since each expectation rests on what was
 * recorded before it.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { newTaskFolderPath, TaskFolders, taskFolderSlug } from "./task-folder.ts";

// Whole words are kept up to 32 characters: six words make 27, and "-seven" would make 33. A first
// word that is too long by itself leaves nothing, hence "task".
test.each([
  ["Build this as a mobile-first app designed for phones: A habit tracker, with streaks", "a-habit-tracker-with-streaks"],
  ["Crème brûlée: une café-page", "creme-brulee-une-cafe-page"],
  ["One two three four five six seven eight", "one-two-three-four-five-six"],
  ["Donaudampfschifffahrtsgesellschaftskapitän", "task"],
  ["?! …", "task"],
])("%s is made in %s", (text, name) => expect(taskFolderSlug(text)).toBe(name));

test("tasks of the same minute get folders of their own", () => {
  const taken = new Set<unknown>();
  const make = () => {
    const path = newTaskFolderPath("/work", "A shop", { now: new Date(2026, 0, 5, 7, 9), exists: (dir) => taken.has(dir) });
    taken.add(path);
    return path;
  };
  const first = join("/work", "a-shop-2026-01-05-0709");
  expect([make(), make(), make()]).toEqual([first, `${first}-2`, `${first}-3`]);
  expect(() => newTaskFolderPath("/work", "", { exists: () => true })).toThrow("Could not find a free folder name");
});

test("a task's folder is what its own record says, whatever folder an event came from", () => {
  const folders = new TaskFolders();
  const hear = (directory: string, type: string, properties: object) =>
    folders.note({ directory, payload: { type, properties } });
  hear("global", "session.status", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a")).toBeNull();
  hear("/one", "session.status", { sessionID: "ses_a" });
  // A plain event only fills a gap, so "/one" stays; the `session.updated` below carries the
  // session's own record and replaces it.
  hear("/two", "session.status", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a", "/two")).toBe("/one");
  hear("/one", "session.updated", { info: { id: "ses_a", directory: "/three/../four" } });
  hear("/one", "session.idle", { sessionID: "ses_a" });
  expect(folders.folderOf("ses_a")).toBe("/four");
  expect(folders.folderOf("ses_b", "/five")).toBe("/five");
  expect(folders.known()).toEqual(["/four"]);
});
