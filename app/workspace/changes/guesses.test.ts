/*
 * Feeds made-up guesses to strayChanges and checks whose paths stay in doubt. The gaps in
 * milliseconds between them decide whether a change joins the command's work by a brief burst or a
 * series.
 */
import { expect, test } from "vitest";
import { type Guess, strayChanges } from "./guesses.ts";

const guess = (path: string, at: number, more: Partial<Guess> = {}): Guess => ({
  path,
  at,
  sure: false,
  deed: "changed",
  by: null,
  ...more,
});
const OWN = { by: "command" } as const;
const MADE = { deed: "made" } as const;
const REMOVED = { deed: "removed" } as const;
const strayPaths = (...changes: Guess[]) => strayChanges(changes).map(({ path }) => path);

test("a moment's work far from all that a command surely did may be another program's, unless the command names it", () => {
  // The first four span 300 ms, so the command's own one at 1,200 claims them; the pictures come
  // 2,500 ms later.
  const times = [1_200, 1_300, 1_400, 1_500, 4_000, 4_100];
  const changes = times.map((at) => guess(`${at}.${at > 3_000 ? "jpg" : "txt"}`, at, at === 1_200 ? { ...MADE, ...OWN } : MADE));
  expect(strayPaths(...changes)).toEqual(["4000.jpg", "4100.jpg"]);
  expect(strayPaths(guess("a.txt", 4_000, { sure: true }))).toEqual([]);
});

test("while a command keeps writing, what is unlike its other work may be the person's", () => {
  // These run to 8,500, a burst too long to claim notes.txt at 4,050, so only the series passes
  // ownership on.
  const ticks = Array.from({ length: 75 }, (_, n) => 1_100 + n * 100);
  const saved = guess("notes.txt", 4_050);
  const stray = (more: (n: number) => Guess) =>
    strayPaths(...ticks.map((at, n) => ({ ...more(n), at, ...(n === 0 && OWN) })), saved);
  expect(stray(() => guess("server.log", 0))).toEqual(["notes.txt"]);
  expect(stray((n) => guess(`out-${n}.txt`, 0, MADE))).toEqual(["notes.txt"]);
  // Changed files form a series by extension alone, so three folders still make one.
  expect(stray((n) => guess(`src/${"abc"[n % 3]}/${n}.js`, 0))).toEqual(["notes.txt"]);
});

test.each([
  ["a formatter", "ts", 150, 20],
  ["a script that takes long for each letter", "txt", 12, 600],
])("all that %s changes or makes is its work", (_, kind, count, each) => {
  // Only file 0 is known to be the command's. 150 files span 2,980 ms, too long for a burst, and
  // gaps of 600 ms split one, but both stay within a series' 1,000 ms.
  const changes = Array.from({ length: count }, (_, n) => guess(`${n}.${kind}`, 1_500 + n * each, n === 0 ? OWN : {}));
  expect(strayPaths(...changes)).toEqual([]);
  expect(strayPaths(...changes.map((change) => ({ ...change, path: `print/${change.path}`, ...MADE })))).toEqual([]);
});

// A gap of 2,400 ms ends a series; at 10 ms it is "other" that keeps the change in doubt.
test.each([
  ["mends a file that the command had changed", guess("README.md", 100, OWN), guess("README.md", 2_500, { by: "either" })],
  ["mends one that the command named", guess("README.md", 100, { sure: true }), guess("README.md", 2_500, { sure: true })],
  [
    "removes the neighbour of one that it removed",
    guess("old/1.txt", 100, { ...REMOVED, ...OWN }),
    guess("old/2.txt", 2_500, REMOVED),
  ],
  ["saves one of the same kind", guess("a.md", 100, OWN), guess("b.md", 2_500, { by: "either" })],
  ["surely saves one at the same time", guess("a.md", 100, OWN), guess("b.md", 110, { by: "other" })],
  ["saves a script that the command runs", guess("a.md", 100, OWN), guess("server.js", 110, { sure: true, by: "other" })],
])("what somebody may have done is in doubt who %s meanwhile", (_, own, theirs) => {
  expect(strayPaths(own, theirs)).toContain(theirs.path);
});
