import { expect, test } from "vitest";
import { newOutput } from "./new-output.ts";

/** The engine's report of a running command: its latest 30,000 characters. */
const reported = (printed: string) => (printed.length > 30_000 ? `...\n\n${printed.slice(-30_000)}` : printed);
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}\n`);

test.each([
  ["many lines", numbered(20_000), 97],
  ["the same character", Array.from({ length: 2_000 }, (_, at) => (at % 50 ? "." : `${at}`).repeat(40)), 3],
])("%s reach the page once, however much was printed", (_name, pieces, step) => {
  let printed = "";
  let seen = "";
  let shown = "";
  for (let at = 0; at < pieces.length; at += step) {
    printed += pieces.slice(at, at + step).join("");
    const now = reported(printed);
    const added = newOutput(seen, now);
    expect(added?.reset).toBeUndefined();
    shown += added?.text ?? "";
    seen = now;
  }
  expect(shown).toBe(printed);
});

test.each([
  ["a shorter output", "one\ntwo\nthree\n", "three\n"],
  ["an emptied one", "one\n", ""],
  ["one that lost what came between", reported(numbered(9_000).join("")), reported(numbered(90_000).join(""))],
])("%s takes the place of what was shown", (_name, before, now) => {
  expect(newOutput(before, now)).toEqual({ text: now, reset: true });
});
