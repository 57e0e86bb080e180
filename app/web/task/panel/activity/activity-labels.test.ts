/*
 * Checks the texts of the activity feed with tables of inputs and expected labels, then the two
 * functions that cut up command output. Phrases that come as a pair of words and code are joined
 * with a space, so an empty second part leaves a space at the end of the expected text. The output
 * tests use pieces that break in the middle of a line, because output can arrive split anywhere.
 */
import { expect, test } from "vitest";
import type { CommandEntry } from "../../../../bridge/records.ts";
import {
  answerText,
  commandFooter,
  commandStatus,
  formatDuration,
  outputTail,
  questionText,
  toolTitle,
} from "./activity-labels.ts";
import { outputBlocks } from "./output-blocks.ts";

/**
 * A fixed time keeps running durations predictable: a start at NOW - 75,000 reads "1m 15s".
 */
const NOW = 1_000_000;
/**
 * 61,240 ms shows the two roundings apart: the status line says "61 s", the footer "61.2 s".
 */
const ended = { status: "failed", exit: null, durationMs: 61_240 };

// The rows depend on the order of the checks. A timeout wins over an error text, and "completed"
// with neither exit code nor signal reads as stopped unless `goesOn` is set. With status
// "stopped", the status line gives only the time, because the card shows the error text.
test.each([
  [{ status: "running", startedAt: NOW - 75_000, timeoutBudgetMs: 120_000 }, "running… · 1m 15s / 2m 00s", "running…"],
  [{ status: "running", awaitingApproval: true, startedAt: null }, "waiting for your approval", "running…"],
  [{ ...ended, status: "completed", exit: 0 }, "exit 0 · 61 s", "exit 0 · 61.2 s"],
  [{ ...ended, signal: "SIGTERM" }, "exit SIGTERM · 61 s", "exit SIGTERM · 61.2 s"],
  [{ ...ended, durationMs: undefined }, "exit ?", "exit ?"],
  [{ ...ended, timedOut: true, error: "Too slow." }, "timed out · 61 s", "timed out after 61.2 s"],
  [{ ...ended, status: "completed" }, "stopped · 61 s", "stopped · 61.2 s"],
  [{ ...ended, status: "completed", goesOn: true }, "goes on in the background · 61 s", "goes on in the background"],
  [{ ...ended, status: "stopped", error: "Stopped" }, "61 s", "Stopped · 61.2 s"],
  [{ ...ended, error: "No shell." }, "could not run · 61 s", "could not run: No shell."],
])("%j reads %s", (entry, status, footer) => {
  const command = { streams: "combined", ...entry } as CommandEntry;
  expect(commandStatus(command, NOW)).toBe(status);
  expect(commandFooter(command)).toBe(`${footer} · stdout and stderr combined`);
});

// The preview permission has no phrase in `ASKED`, so its "*" pattern is dropped and the words
// come from `toolPhrase`. A reply without an entry in `ANSWERS`, such as "once", counts as
// allowed.
test.each([
  [{ permission: "bash", patterns: ["npm publish"] }, "You didn't allow this command: npm publish"],
  [{ permission: "edit", patterns: ["a.txt", "b.txt"] }, "You didn't allow changing a.txt, b.txt"],
  [{ permission: "velmo_preview_run", patterns: ["*"] }, "You didn't allow running the preview "],
  [{ reply: "once", permission: "bash", patterns: ["make"] }, "You allowed this command: make"],
  [{ reply: "stopped", permission: "bash", patterns: ["make"] }, "You stopped the task before allowing this command: make"],
])("an answer to %j reads %s", (answer, text) => expect(answerText({ reply: "reject", ...answer }).join(" ")).toBe(text));

// For bash, the words "this command:" are left out because the command itself follows.
test.each([
  ["bash", ["make"], "Asked your permission: make"],
  ["edit", ["a.txt"], "Asked your permission: changing a.txt"],
  ["velmo_preview_run", ["*"], "Asked your permission: running the preview "],
])("a question about %s %j reads %s", (permission, patterns, text) =>
  expect(questionText({ permission, patterns }).join(" ")).toBe(text),
);

// A label that starts with the tool's name and a space keeps only the rest after the verb. Any
// other label that differs from the tool's name is shown as it is, except for "invalid". Hover
// matches no pattern in `IN_BROWSER` and gets the general browser phrase.
test.each([
  ["velmo_browser_tabs_create", "velmo_browser_tabs_create http://a.test", "done", "Opened a page: http://a.test"],
  ["velmo_browser_screenshot", "velmo_browser_screenshot", "failed", "Taking a picture of a page"],
  ["velmo_browser_hover", "velmo_browser_hover", "done", "Used the browser"],
  ["webfetch", "https://a.test (text/html)", "done", "https://a.test (text/html)"],
  ["question", "question", "stopped", "Asked you a question"],
  ["invalid", "Invalid Tool", "done", "Tried a step that isn’t possible"],
] as const)("a step with %s, labelled %s and %s, reads %s", (tool, label, status, text) =>
  expect(toolTitle({ tool, label, status })).toBe(text),
);

// The limit is tested before rounding: 9,999 is still below 10,000 and becomes "10.0 s", while
// 10,400 becomes "10 s". Negative durations are raised to 0.
test.each([
  [-3, "0 ms"],
  [999.4, "999 ms"],
  [1_000, "1.0 s"],
  [9_999, "10.0 s"],
  [10_400, "10 s"],
  [Number.NaN, ""],
  [null, ""],
])("%s ms is %j", (ms, text) => expect(formatDuration(ms)).toBe(text));

test("the tail of an output is its last three lines, however the output was split", () => {
  const piece = (text: string) => ({ seq: 1, stream: "combined" as const, text });
  // "three" is spread over both pieces, so they must be joined before the text is split into
  // lines. The blank lines at the end don't count towards the three.
  expect(outputTail([piece("one\r\ntwo\r\nth"), piece("ree\r\nfour\r\n\r\n")])).toEqual(["two", "three", "four"]);
  expect(outputTail([piece("\r\n ")])).toEqual([]);
});

test("a long output is split at line ends without losing text", () => {
  const text = Array.from({ length: 3_000 }, (_, at) => `line ${at}\n`).join("");
  // Chunks that end in the middle of a line, from both streams.
  const pieces = text.match(/[\s\S]{1,777}/g)!.map((part, at) => ({
    seq: at + 1,
    text: part,
    stream: at % 2 ? ("stderr" as const) : ("stdout" as const),
  }));
  const blocks = outputBlocks([...pieces, { seq: 999, stream: "stdout", text: "unfinished" }]);
  const texts = blocks.map((block) => block.texts.map((part) => part.text).join(""));
  expect(texts.join("")).toBe(`${text}unfinished`);
  expect(texts.length).toBeGreaterThan(5);
  // The last block is exempt, since it ends with "unfinished" and no line break.
  expect(texts.slice(0, -1).every((block) => block.endsWith("\n") && block.length < 5_000)).toBe(true);
  // The count equals the number of line breaks, so the unfinished line adds nothing.
  expect(blocks.reduce((sum, { lines }) => sum + lines, 0)).toBe(3_000);
});
