import { expect, test } from "vitest";
import { type Count, type Writer, writersOf } from "./who-wrote.ts";

/** The pages that a command and other programs wrote in each twentieth of a second from 1,000 on, as in "5+2"; "?": it ended. */
const counts = (written: string): Count[] =>
  written.split(" ").map((pair, n) => {
    const [own, others] = pair.split("+");
    return {
      after: { from: 950 + n * 50, to: 951 + n * 50 },
      by: { from: 1_000 + n * 50, to: 1_001 + n * 50 },
      written: [
        { session: "ses_1", folder: "/home/ada/shop", pages: Number(own) || 0 },
        { session: "ses_2", folder: "/home/ada/bakery", pages: 99 },
        { session: undefined, folder: "/", pages: Number(others) },
      ],
      cutOff: new Set(own === "?" ? ["ses_1"] : []),
      isLate: false,
    };
  });
const file = (at: number, pages: number, kind = ".js") => ({ at, least: pages * 4_096, kind });
const SCRIPTS = [file(1_060, 1), file(1_070, 1), file(1_080, 1)];

test.each<[string, string, ReturnType<typeof file>[], (Writer | null)[]]>([
  ["only the command wrote", "0+9 0+0 5+0 0+0", [file(1_070, 2)], ["command"]],
  ["only others did", "9+0 0+0 0+5 0+0", [file(1_070, 2)], ["other"]],
  ["both did", "0+0 0+0 5+5 0+0", [file(1_070, 2)], ["either"]],
  ["the others wrote less than that", "0+0 0+0 9+2 0+0", [file(1_070, 5)], ["command"]],
  ["the command wrote less than that", "0+0 0+0 2+9 0+0", [file(1_070, 5)], ["other"]],
  [
    "the others wrote less than all of one kind",
    "0+0 0+0 5+2 0+0",
    [...SCRIPTS, file(1_080, 1, ".md")],
    ["command", "command", "command", "either"],
  ],
  ["it may have been counted at this look or the next one", "0+0 0+0 5+0 0+5 0+0", [file(1_099, 2)], ["either"]],
  ["the next look is still to come", "0+0 0+0 5+0", [file(1_099, 2)], [null]],
  ["the command ended", "0+0 0+0 ?+0 0+0", [file(1_070, 2)], ["command"]],
  ["the command ended, and others wrote, too", "0+0 0+0 ?+2 0+0", [file(1_070, 2)], ["either"]],
])("who wrote a file while a command was at work: %s", (_, written, files, writers) => {
  expect(writersOf(files, counts(written), "ses_1", "/home/ada/shop")).toEqual(writers);
});
