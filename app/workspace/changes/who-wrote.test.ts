/*
 * Checks whom `writersOf` names as the writer of a file: the command, others, either of them, or
 * null while that is still open. `counts` turns a short string into a row of looks 50 apart, and
 * each test sets a file's times and least size against that row. The tests share no state, so a
 * row can be added or changed alone.
 */
import { expect, test } from "vitest";
import { type Count, type Writer, writersOf } from "./who-wrote.ts";

/** The pages that a command and other programs wrote in each twentieth of a second from 1,000 on, as in "5+2"; "?": it ended; "b": the others are a browser. */
const counts = (written: string): Count[] =>
  written.split(" ").map((pair, n) => {
    // "?" is not a number, so it gives 0 pages and puts ses_1 in `cutOff`. `parseInt` reads "5b"
    // as 5, where `Number` would give NaN.
    const [own, others] = pair.split("+");
    return {
      after: { from: 950 + n * 50, to: 951 + n * 50 },
      by: { from: 1_000 + n * 50, to: 1_001 + n * 50 },
      written: [
        { session: "ses_1", folder: "/home/ada/shop", pages: Number(own) || 0, savesOnly: false },
        { session: "ses_2", folder: "/home/ada/bakery", pages: 99, savesOnly: false },
        { session: undefined, folder: "/", pages: Number.parseInt(others!, 10), savesOnly: others!.endsWith("b") },
      ],
      cutOff: new Set(own === "?" ? ["ses_1"] : []),
      isLate: false,
    };
  });

// A time of 1,070 falls to the third pair, which spans 1,050 to 1,100. 1,099 is so close to that
// look that the fourth pair counts, too.
test.each<[string, string, { from: number; at?: number; pages: number; isNew?: boolean }, Writer | null]>([
  ["only the command wrote", "0+9 0+0 5+0 0+0", { from: 1_070, pages: 2 }, "command"],
  ["only others did", "9+0 0+0 0+5 0+0", { from: 1_070, pages: 2 }, "other"],
  ["both did", "0+0 0+0 3+5 0+0", { from: 1_070, pages: 2 }, "either"],
  ["the others wrote less than that", "0+0 0+0 9+2 0+0", { from: 1_070, pages: 5 }, "command"],
  ["the command wrote less than that", "0+0 0+0 2+9 0+0", { from: 1_070, pages: 5 }, "other"],
  ["a browser wrote, too", "0+0 0+0 3+5b 0+0", { from: 1_070, pages: 2 }, "command"],
  ["it may be a download", "0+0 0+0 3+5b 0+0", { from: 1_070, pages: 2, isNew: true }, "either"],
  ["others began it", "0+0 1+2 3+0 0+0", { from: 1_030, at: 1_070, pages: 1 }, "either"],
  ["something was only added to it", "0+0 0+0 1+0 0+0", { from: 1_070, pages: 0 }, "either"],
  ["it may have been counted at this look or the next one", "0+0 0+0 3+0 0+5 0+0", { from: 1_099, pages: 2 }, "either"],
  ["the next look is still to come", "0+0 0+0 5+0", { from: 1_099, pages: 2 }, null],
  ["the command ended", "0+0 0+0 ?+0 0+0", { from: 1_070, pages: 2 }, "command"],
  ["the command ended, and others wrote, too", "0+0 0+0 ?+2 0+0", { from: 1_070, pages: 2 }, "either"],
])("who wrote a file while a command was at work: %s", (_, written, { from, at = from, pages, isNew = false }, writer) => {
  // `least` is in bytes: 2 pages make 8,192.
  const files = [{ from, at, least: pages * 4_096, isNew }];
  expect(writersOf(files, counts(written), { session: "ses_1", dir: "/home/ada/shop", rivals: [] })[0]).toBe(writer);
});

// ses_2 has its own count in each look, for another folder, so its 99 pages raise no doubt. ses_3
// has none.
test("of two commands, one that began or ended just then may have written the file", () => {
  const files = [{ from: 1_070, at: 1_070, least: 4_096, isNew: false }];
  const seen = counts("0+0 0+0 5+0 0+0");
  const asked = { session: "ses_1", dir: "/home/ada/shop" };
  expect(writersOf(files, seen, { ...asked, rivals: ["ses_2"] })).toEqual(["command"]);
  expect(writersOf(files, seen, { ...asked, rivals: ["ses_3"] })).toEqual(["either"]);
});
