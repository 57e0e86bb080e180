import { expect, test } from "vitest";
import { authorOf, isNamed, strayChanges, type Writing } from "./writing.ts";

const command = (more: Partial<Writing> = {}): Writing => ({
  task: "ses_1",
  dir: "/shop",
  start: 1_000,
  end: 9_000,
  paths: null,
  command: "npm run build",
  isProcess: true,
  ...more,
});

test("what changes while a command only waits is not its work, even a file that it names", () => {
  const change = { path: "notes.txt", since: 5_000, at: 5_000, unseenAt: 4_000, seenBy: 9_100 };
  const writer = command({ command: "touch notes.txt; sleep 5" });
  expect(authorOf("/shop", change, [writer], () => true)).toBe(null);
  expect(authorOf("/shop", change, [writer], () => null)).toEqual({ writers: [writer], sure: true });
  // A command in a folder that has nothing to do with this one is nobody's author here.
  expect(authorOf("/shop", change, [command({ dir: "/shop-2" })], () => null)).toBe(null);
});

test("a moment's work far from all that a command did may be another program's", () => {
  const at = (...times: number[]) => times.map((time) => ({ at: time, sure: false }));
  const stray = (changes: { at: number; sure: boolean }[]) => strayChanges(command(), changes).map((change) => change.at);
  expect(stray(at(1_200, 1_400, 1_650, 1_900, 4_000, 4_100, 8_900))).toEqual([4_000, 4_100]);
  expect(
    stray([
      { at: 4_000, sure: false },
      { at: 4_200, sure: true },
    ]),
  ).toEqual([]);
});

test.each([
  ["src/app.js", "sed -i s/a/b/ src/*", true],
  ["src/app.js", "prettier --write '**/*.js'", true],
  [".env", "mv .env settings.txt", true],
  ["a.txt", "cat data.txt", false],
  ["notes.txt", "npm test", false],
])("%s in %j", (path, text, named) => expect(isNamed(path, text)).toBe(named));
