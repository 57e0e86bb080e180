/*
 * Checks how a command's timeout is chosen, where an explicit 0 or NaN counts as not given, and
 * how long output is shortened.
 */
import { expect, test } from "vitest";
import { boundOutput } from "./bound-output.ts";
import { commandTimeout } from "./commands.ts";

test.each([
  ["npm ci", undefined, 600_000],
  ["jest --ci", undefined, 600_000],
  ["gradle test", undefined, 2_400_000],
  ["node server", undefined, 120_000],
  ["npm run build", 5_000, 5_000],
  ["node server", 0, 120_000],
  ["node server", Number.NaN, 120_000],
])("the timeout of %s with explicit limit %s is %i ms", (command, explicit, expected) =>
  expect(commandTimeout(command, explicit)).toBe(expected),
);

test("truncates long output in the middle, between characters, and reports the original size", () => {
  const exact = "a".repeat(200_000);
  expect(boundOutput(exact)).toMatchObject({ text: exact, truncated: false });
  // The limits fall inside three-byte characters.
  const text = `${"a".repeat(79_999)}€\n${"€".repeat(60_000)}`;
  // 79,999 + 3 + 1 + 180,000 bytes make 260,003.
  const { text: cut, truncated, bytes, lines } = boundOutput(text);
  expect({ truncated, bytes, lines }).toEqual({ truncated: true, bytes: 260_003, lines: 2 });
  // The head stops before the first euro sign, which takes the three bytes after 79,999. The tail
  // is exactly 40,000 euro signs.
  expect(cut).toContain("Original output: 260003 bytes / 2 lines\nPreserved: first 79999 bytes + last 120000 bytes\n");
  // A character cut in half would be decoded to this replacement character.
  expect(cut).not.toContain("\ufffd");
});
