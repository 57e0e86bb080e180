import { expect, test } from "vitest";
import { type Count, type Writer, writersOf } from "./who-wrote.ts";

/** What commands and other programs wrote in each twentieth of a second from 1,000 on, in pages. */
const counts = (...pages: [commands: number | null, others: number][]): Count[] =>
  pages.map(([commands, others], n) => ({
    after: { from: 950 + n * 50, to: 951 + n * 50 },
    by: { from: 1_000 + n * 50, to: 1_001 + n * 50 },
    written: [
      { session: "ses_1", folder: "/home/ada/shop", pages: commands ?? 0 },
      { session: "ses_2", folder: "/home/ada/bakery", pages: 99 },
      { session: undefined, folder: "/", pages: others },
    ],
    cutOff: new Set(commands === null ? ["ses_1"] : []),
    isLate: false,
  }));

const file = (at: number, pages: number, kind = ".js") => ({ at, least: pages * 4_096, kind });

test.each<[string, ReturnType<typeof file>[], [commands: number | null, others: number][], (Writer | null)[]]>([
  [
    "only the command wrote",
    [file(1_070, 2)],
    [
      [0, 9],
      [0, 0],
      [5, 0],
      [0, 0],
    ],
    ["command"],
  ],
  [
    "only others did",
    [file(1_070, 2)],
    [
      [9, 0],
      [0, 0],
      [0, 5],
      [0, 0],
    ],
    ["other"],
  ],
  [
    "both did",
    [file(1_070, 2)],
    [
      [0, 0],
      [0, 0],
      [5, 5],
      [0, 0],
    ],
    ["either"],
  ],
  [
    "the others wrote less than that",
    [file(1_070, 5)],
    [
      [0, 0],
      [0, 0],
      [9, 2],
      [0, 0],
    ],
    ["command"],
  ],
  [
    "the command wrote less than that",
    [file(1_070, 5)],
    [
      [0, 0],
      [0, 0],
      [2, 9],
      [0, 0],
    ],
    ["other"],
  ],
  [
    "the others wrote less than all of one kind",
    [file(1_060, 1), file(1_070, 1), file(1_080, 1), file(1_080, 1, ".md")],
    [
      [0, 0],
      [0, 0],
      [5, 2],
      [0, 0],
    ],
    ["command", "command", "command", "either"],
  ],
  [
    "it may have been counted at this look or the next one",
    [file(1_099, 2)],
    [
      [0, 0],
      [0, 0],
      [5, 0],
      [0, 5],
      [0, 0],
    ],
    ["either"],
  ],
  [
    "the next look is still to come",
    [file(1_099, 2)],
    [
      [0, 0],
      [0, 0],
      [5, 0],
    ],
    [null],
  ],
  [
    "the command ended",
    [file(1_070, 2)],
    [
      [0, 0],
      [0, 0],
      [null, 0],
      [0, 0],
    ],
    ["command"],
  ],
  [
    "the command ended, and others wrote, too",
    [file(1_070, 2)],
    [
      [0, 0],
      [0, 0],
      [null, 2],
      [0, 0],
    ],
    ["either"],
  ],
])("who wrote a file while a command was at work: %s", (_, files, written, writers) => {
  expect(writersOf(files, counts(...written), "ses_1", "/home/ada/shop")).toEqual(writers);
});
