/*
 * Pins down which workspace targets and prompts a connector's app may pass, including the exact
 * limits.
 */
import { expect, test } from "vitest";
import { parseGatekeeperAppTarget, validateGatekeeperAppPrompt } from "./gatekeeper-app-requests.ts";

const id = "0a".repeat(32);
// The extra brackets are needed because `test.each` spreads each row, and `args` must arrive as
// one array.
test.each([[[id]], [[id, 0]]])("%j may be opened", (args) => {
  const [workspaceId, brimloId] = args as [string, number?];
  expect(parseGatekeeperAppTarget(workspaceId, brimloId)).toEqual(
    brimloId === undefined ? { workspaceId } : { workspaceId, brimloId },
  );
});
// The newline row fails because `$` without the `m` flag matches only at the very end. `null` does
// not count as an omitted app id, and 2 ** 53 is the first integer above the safe range.
test.each([
  [id.toUpperCase()],
  [id.slice(1)],
  [`${id}\n`],
  ["../profile"],
  [7],
  [id, -1],
  [id, 1.5],
  [id, "1"],
  [id, 2 ** 53],
  [id, null],
])("%j %j may not", (...args) =>
  expect(() => parseGatekeeperAppTarget(...(args as [unknown, unknown]))).toThrow("Invalid gatekeeper app workspace target."),
);

// Strings are expected results and errors are expected throws.
test.each([
  ["\n Plan it ", "Plan it"],
  ["x".repeat(4_000), "x".repeat(4_000)],
  ["x".repeat(4_001), new RangeError("Gatekeeper app prompt is too long.")],
  ["  ", new TypeError("Gatekeeper app prompt cannot be empty.")],
  [1, new TypeError("Gatekeeper app prompt must be text.")],
])("a prompt is text of a sensible length", (value, expected) => {
  if (typeof expected === "string") expect(validateGatekeeperAppPrompt(value)).toBe(expected);
  else expect(() => validateGatekeeperAppPrompt(value)).toThrow(expected);
});
