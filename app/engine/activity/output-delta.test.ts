/*
 * Feeds growing command output through `outputDelta` and checks what a reader would see in the
 * end. `reported` imitates the engine's truncation, so a long run moves from reports that simply
 * grow to reports that overlap only in part.
 */
import { expect, test } from "vitest";
import { LEFT_OUT, outputDelta } from "./output-delta.ts";

/** Returns the output that the engine reports for a running command: the last 30,000 characters. */
const reported = (printed: string) => (printed.length > 30_000 ? `...\n\n${printed.slice(-30_000)}` : printed);
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}\n`);

// A step of 97 lines prints about 1,000 characters, far less than the 30,000 in a report.
// Successive reports therefore overlap, and `LEFT_OUT` must not appear.
test.each([
  ["many lines", numbered(20_000), 97],
  ["the same character", Array.from({ length: 2_000 }, (_, at) => (at % 50 ? "." : `${at}`).repeat(40)), 3],
])("sends the output of %s once, however much was printed", (_name, pieces, step) => {
  let printed = "";
  let seen = "";
  let shown = "";
  for (let at = 0; at < pieces.length; at += step) {
    printed += pieces.slice(at, at + step).join("");
    const now = reported(printed);
    const added = outputDelta(seen, now);
    shown += added?.text ?? "";
    seen = now;
  }
  expect(shown).toBe(printed);
});

test("keeps output that was already shown, also when the engine reports less of it", () => {
  const [long, longer] = [9_000, 90_000].map((count) => reported(numbered(count).join(""))) as [string, string];
  expect(outputDelta("one\ntwo\nthree\n", "three\n")).toBeNull();
  expect(outputDelta("one\n", "")).toBeNull();
  expect(outputDelta(long, longer)).toEqual({ text: LEFT_OUT + longer.slice("...\n\n".length) });
});
