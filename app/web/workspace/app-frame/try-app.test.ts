import { expect, test } from "vitest";
import { toVerificationReport } from "./try-app.ts";

const pressed = { found: true, errors: [], label: "Add expense", filled: ["amount"], changed: true, settled: true };
test.each([
  [pressed, [], { ok: true, findings: [] }],
  [
    { ...pressed, changed: false },
    [],
    { ok: true, findings: [expect.stringMatching(/^Pressing "Add expense" after filling in amount changed nothing/)] },
  ],
  [
    { ...pressed, changed: false, missing: "I agree" },
    [],
    { ok: true, findings: [expect.stringContaining("“I agree” still lacks a value")] },
  ],
  [
    { ...pressed, errors: ["no sum"] },
    ["add: no sum"],
    { ok: false, findings: [expect.stringContaining("call to the app's backend fail: add: no sum")] },
  ],
  [
    { ...pressed, changed: false, errors: ["“send” isn’t done while the app is being tried out."] },
    ["remind: “send” isn’t done while the app is being tried out."],
    { ok: true, findings: [expect.stringContaining("tried without what would change something outside: remind")] },
  ],
  [{ ...pressed, settled: false }, [], { ok: true, skipped: true }],
  [
    { ...pressed, changed: undefined, hangs: true },
    [],
    { ran: false, reason: expect.stringMatching(/^Pressing "Add expense" .* left it without an answer for 7 seconds/) },
  ],
  [{ found: false, errors: [], skippedBecause: "no button" }, [], { ok: true, skipped: true, findings: [] }],
  [null, [], { ran: false, ok: false }],
])("what was tried reads %#", (tried, calls, report) => expect(toVerificationReport(tried, calls)).toMatchObject(report));
