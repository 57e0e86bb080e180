/*
 * Checks how folder names are built from message text and how a name that is taken gets a numbered
 * suffix.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { newTaskFolderPath, taskFolderSlug } from "./new-task-folder.ts";

// Whole words are kept up to 32 characters: six number words make 27, and `-seven` would make 33.
// A first word that is too long leaves nothing, hence `task`.
test.each([
  ["Build this as a mobile-first app designed for phones: A habit tracker, with streaks", "a-habit-tracker-with-streaks"],
  ["Crème brûlée: une café-page", "creme-brulee-une-cafe-page"],
  ["One two three four five six seven eight", "one-two-three-four-five-six"],
  ["Donaudampfschifffahrtsgesellschaftskapitän", "task"],
  ["?! …", "task"],
])("%s: folder %s", (text, name) => expect(taskFolderSlug(text)).toBe(name));

test("tasks started in the same minute get separate folders", () => {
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
