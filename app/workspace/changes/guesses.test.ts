import { expect, test } from "vitest";
import { type Guess, strayChanges } from "./guesses.ts";

const COMMAND = { start: 1_000, end: 9_000 };

const guess = (path: string, at: number, more: Partial<Guess> = {}): Guess => ({
  path,
  at,
  sure: false,
  deed: "changed",
  ...more,
});

test("a moment's work far from all that a command did may be another program's", () => {
  const times = [1_200, 1_400, 1_650, 1_900, 4_000, 4_100, 8_900];
  const kindOf = (at: number) => (at > 3_000 && at < 5_000 ? "jpg" : "txt");
  const changes = times.map((at) => guess(`${"x".repeat(at / 50)}.${kindOf(at)}`, at, { deed: "made" }));
  expect(strayChanges(COMMAND, changes).map(({ at }) => at)).toEqual([4_000, 4_100]);
  expect(strayChanges(COMMAND, [guess("a.txt", 4_000, { sure: true })])).toEqual([]);
});

test("while a command keeps writing, what is unlike its other work may be the person's", () => {
  const ticks = Array.from({ length: 75 }, (_, n) => 1_100 + n * 100);
  const saved = guess("notes.txt", 4_050);
  const stray = (own: Guess[]) => strayChanges(COMMAND, [...own, saved]).map(({ path }) => path);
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
  expect(strayChanges({ ...COMMAND, end: 1_600 + count * each }, changes)).toEqual([]);
  const made = changes.map((change) => ({ ...change, path: `print/${change.path}`, deed: "made" as const }));
  expect(strayChanges({ ...COMMAND, end: 1_600 + count * each }, made)).toEqual([]);
});

test("what a command is known not to have written is not its work, however alike", () => {
  const days = [0, 1, 3, 5, 7].map((n) => guess(`day${n}.md`, 1_000 + n * 1_000));
  const saved = guess("day2.md", 3_500, { by: "other" });
  expect(strayChanges(COMMAND, [...days, saved])).toEqual([saved]);
  // Where a command is known to have written one, its others are like that.
  const pages = [guess("a.html", 4_000, { by: "command" }), guess("b.html", 5_000), guess("c.txt", 6_000)];
  expect(strayChanges(COMMAND, pages).map(({ path }) => path)).toEqual(["c.txt"]);
  // A program that only runs a script is named with it.
  const script = guess("server.js", 3_500, { sure: true, by: "other" });
  expect(strayChanges(COMMAND, [script])).toEqual([script]);
});
