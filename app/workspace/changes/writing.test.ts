import { expect, test } from "vitest";
import { authorOf, type Guess, isNamed, strayChanges, type Writing } from "./writing.ts";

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

const guess = (path: string, at: number, more: Partial<Guess> = {}): Guess => ({
  path,
  at,
  sure: false,
  deed: "changed",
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

test("while two tasks' commands are at work, what changes may be either's, whatever they name", () => {
  const change = { path: "src/app.js", since: 5_000, at: 5_000, unseenAt: 4_000, seenBy: 9_100 };
  const writers = [command({ command: "node src/app.js" }), command({ task: "ses_2", command: "./format.sh" })];
  expect(authorOf("/shop", change, writers, () => null)).toEqual({ writers, sure: false });
});

test("a moment's work far from all that a command did may be another program's", () => {
  const times = [1_200, 1_400, 1_650, 1_900, 4_000, 4_100, 8_900];
  const kindOf = (at: number) => (at > 3_000 && at < 5_000 ? "jpg" : "txt");
  const changes = times.map((at) => guess(`${"x".repeat(at / 50)}.${kindOf(at)}`, at, { deed: "made" }));
  expect(strayChanges(command(), changes).map(({ at }) => at)).toEqual([4_000, 4_100]);
  expect(strayChanges(command(), [guess("a.txt", 4_000, { sure: true })])).toEqual([]);
});

test("while a command keeps writing, what is unlike its other work may be the person's", () => {
  const ticks = Array.from({ length: 75 }, (_, n) => 1_100 + n * 100);
  const saved = guess("notes.txt", 4_050);
  const stray = (own: Guess[]) => strayChanges(command(), [...own, saved]).map(({ path }) => path);
  expect(stray(ticks.map((at) => guess("server.log", at)))).toEqual(["notes.txt"]);
  expect(stray(ticks.map((at, n) => guess(`out-${n}.txt`, at, { deed: "made" })))).toEqual(["notes.txt"]);
  expect(stray(ticks.map((at, n) => guess(`src/${"abc"[n % 3]}/${n}.js`, at)))).toEqual(["notes.txt"]);
  // Photos that somebody moves into the folder look the same as what a program makes at one go.
  const photos = [1, 2, 3, 4].map((n) => guess(`photos/IMG_${n}.jpg`, 4_000 + n, { deed: "made" }));
  expect(stray(photos)).toEqual([...photos.map(({ path }) => path), "notes.txt"]);
});

test.each([
  ["a formatter", "ts", 150, 20],
  ["a script that takes long for each letter", "txt", 12, 600],
])("all that %s changes or makes is its work", (_, kind, count, each) => {
  const nameOf = (n: number) => `${String.fromCharCode(97 + (n % 26))}${"x".repeat(n / 26)}.${kind}`;
  const changes = Array.from({ length: count }, (_, n) => guess(nameOf(n), 1_500 + n * each));
  expect(strayChanges(command({ end: 1_600 + count * each }), changes)).toEqual([]);
  const made = changes.map((change) => ({ ...change, path: `print/${change.path}`, deed: "made" as const }));
  expect(strayChanges(command({ end: 1_600 + count * each }), made)).toEqual([]);
});

test("what a command is known not to have written is not its work, however alike", () => {
  const days = [0, 1, 3, 5, 7].map((n) => guess(`day${n}.md`, 1_000 + n * 1_000));
  const saved = guess("day2.md", 3_500, { by: "other" });
  expect(strayChanges(command(), [...days, saved])).toEqual([saved]);
  // Where a command is known to have written one, its others are like that.
  const pages = [guess("a.html", 4_000, { by: "command" }), guess("b.html", 5_000), guess("c.txt", 6_000)];
  expect(strayChanges(command(), pages).map(({ path }) => path)).toEqual(["c.txt"]);
  // A program that only runs a script is named with it.
  const script = guess("server.js", 3_500, { sure: true, by: "other" });
  expect(strayChanges(command({ command: "node --watch server.js" }), [script])).toEqual([script]);
});

test.each([
  ["src/app.js", "cd src && npm test", false],
  ["src/app.js", "sed -i s/a/b/ src/app.js", true],
  [".env", "mv .env settings.txt", true],
  ["IMG 1.jpg", "rm IMG\\ 1.jpg", true],
  ["a.txt", "cat data.txt", false],
  ["notes.txt", "npm test", false],
])("%s in %j", (path, text, named) => expect(isNamed(path, text)).toBe(named));
