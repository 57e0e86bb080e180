/*
 * Checks the small text helpers that the web app uses: amounts, ages, agent colours, mentions of
 * formats, kinds of errors, installer detection, the length limit and private keys. The tables
 * with `test.each` pass the function or its input along with the expected result, so a new case is
 * one more row.
 */
import { expect, test } from "vitest";
import { formatRupees, formatTimeAgo } from "../../common/amounts.ts";
import { containsPrivateKey } from "../../common/private-keys.ts";
import { agentGradient, nameHue } from "../ui/agent-colors.ts";
import { detectDesktopDownload } from "./downloads.ts";
import { isConnectionError, isInvalidSessionError, isMissingMethodError } from "./errors.ts";
import { messageTooLongError } from "./limits.ts";
import { formatMentionPositions } from "./output-formats.ts";

// Amounts are given in hundredths of a rupee. 59,900 is shown without decimals, 59,950 keeps two,
// and 12,345,600 becomes 1,23,456 with Indian grouping.
test.each([
  [formatRupees, 59_900, "₹599"],
  [formatRupees, 59_950, "₹599.50"],
  [formatRupees, 12_345_600, "₹1,23,456"],
])("%o(%d) is %s", (format, value, text) => expect(format(value)).toBe(text));

test("formatTimeAgo uses the largest whole unit", () => {
  // Ages in seconds on both sides of a unit's limit. -5 is a time in the future, as with a clock
  // that runs ahead, and 86,399 is one second short of a day, so it stays at 23 hours.
  const ages = [-5, 59, 60, 61 * 60, 86_399, 30 * 86_400].map((seconds) => formatTimeAgo(new Date(Date.now() - seconds * 1000)));
  expect(ages).toEqual(["just now", "just now", "1m ago", "1h ago", "23h ago", "30d ago"]);
});

test("an agent's colours are derived from its name", () => {
  expect([nameHue("a"), nameHue("")]).toEqual([97, 0]);
  expect(agentGradient("")).toEqual({ from: "oklch(52% 0.16 0)", to: "oklch(38% 0.13 40)" });
});

test("a format is found as a whole word, in typing order", () => {
  const doc = { id: "document", noun: "Doc", plural: "Docs", icon: "fileText" } as const;
  const sheet = { id: "spreadsheet", noun: "Sheet", plural: "Sheets", icon: "gridNine" } as const;
  const places = (text: string, formats = [doc, sheet]) => formatMentionPositions(text, formats).map(({ position }) => position);
  // "Docs" at 0, the lower-case "doc" at 5 and the "Doc" after "é" at 10 don't count, which leaves
  // 14 and 24.
  expect(places("Docs doc éDoc Doc and a Sheet")).toEqual([14, 24]);
  // "Sheet" at 2 isn't reported here, although the text has it before "Doc" at 16.
  expect(places("a Sheet, then a Doc")).toEqual([16]);
});

// A plain object with a message is no connection error, while a bare string can be a session
// error, whatever its case. A missing method is recognised with its name in quotes, not from the
// words "is not a function" alone.
test.each([
  [isConnectionError, new TypeError("Failed to fetch"), true],
  [isConnectionError, new Error("the stub was disposed"), true],
  [isConnectionError, { message: "WebSocket" }, false],
  [isInvalidSessionError, new Error("Invalid session token"), true],
  [isInvalidSessionError, "SESSION EXPIRED", true],
  [isInvalidSessionError, new Error("connection lost"), false],
  [isMissingMethodError, new Error("'getBlueprint' is not a function."), true],
  [isMissingMethodError, new Error("x is not a function"), false],
])("%o of %s is %s", (judge, error, answer) => expect(judge(error)).toBe(answer));

// iPads can send the user agent of a Mac, so touch points decide: the same text gives "mac" with 0
// and no installer with 5. On Windows, touch points don't matter.
test.each([
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)", 0, "mac"],
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)", 5, undefined],
  ["Mozilla/5.0 (Windows NT 10.0; Win64; x64)", 10, "windows"],
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)", 5, undefined],
  ["Mozilla/5.0 (X11; Linux x86_64)", 0, undefined],
])("%s with %d touch points gets the installer for %s", (agent, touches, platform) => {
  expect(detectDesktopDownload(agent, touches)?.platform).toBe(platform);
});

test("the error for a message that is too long contains its length and a suggestion", () => {
  // The limit is inclusive: 200,000 characters pass and one more gives the error.
  expect(messageTooLongError("a".repeat(200_000))).toBe(null);
  expect(messageTooLongError("a".repeat(200_001))).toMatch(/^This message is too long to send: 200,001 characters, .* 200,000\./);
});

const marker = (edge: string) => `-----${edge} OPENSSH PRIVATE KEY-----`;
// In the title, `%s` takes the name of the case and `%#` its index, so the key texts stay out of
// the test report.
test.each([
  ["a BEGIN line", `${marker("BEGIN")}\nabc\n${marker("END")}`, true],
  ["a PuTTY file", "PuTTY-User-Key-File-3: ssh-ed25519", true],
  ["a key without BEGIN and END lines", `b3BlbnNzaC1rZXktdjEA${"A".repeat(120)}`, true],
  ["the words", "Where do I put my PRIVATE KEY?", false],
])("private key detection in a text with %s: %#", (_name, text, answer) => expect(containsPrivateKey(text)).toBe(answer));
