import { expect, test } from "vitest";
import { type Count, writersOf } from "./who-wrote.ts";

/** What commands wrote in each twentieth of a second from 1,000 on, in pages. */
const counts = (...pages: (number | null)[]): Count[] =>
  pages.map((all, n) => ({
    after: { from: 950 + n * 50, to: 951 + n * 50 },
    by: { from: 1_000 + n * 50, to: 1_001 + n * 50 },
    written: new Map([["ses_1", all === null ? null : new Map(all > 0 ? [["7", all]] : [])]]),
    isLate: false,
  }));
const file = (at: number, pages: number) => ({ at, least: pages * 4_096, most: pages * 4_096 });

test.each([
  ["all that it wrote lies in changed files", [0, 0, 5, 0, 0], [file(1_070, 2), file(1_080, 3)], ["command", "command"]],
  ["it wrote nothing", [0, 0, 0, 0, 0], [file(1_070, 1)], ["other"]],
  ["it wrote less than that", [0, 0, 2, 0, 0], [file(1_070, 2), file(1_080, 1)], ["either", "either"]],
  ["it also wrote elsewhere", [9, 0, 2, 0, 9], [file(1_070, 2)], ["either"]],
  ["it may have been counted at this look or the next one", [0, 0, 0, 2, 0], [file(1_099, 2)], ["command"]],
  ["the next look is still to come", [0, 0, 0], [file(1_099, 2)], [null]],
  ["it ended", [0, 0, null, 0, 0], [file(1_070, 1)], [null]],
])("who wrote a file when a command was at work: %s", (_, pages, files, writers) => {
  expect(writersOf(files, counts(...pages), "ses_1")).toEqual(writers);
});
