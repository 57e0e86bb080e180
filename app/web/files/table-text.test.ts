/*
 * Checks that `readTable` takes the delimiter from the first line outside quotes, and how it
 * handles quoted cells, blank lines, an unclosed quote and empty text.
 */
import { expect, test } from "vitest";
import { readTable } from "./table-text.ts";

test.each([
  [
    "Item;Price\r\nPlate;18,00 €\r\n",
    [
      ["Item", "Price"],
      ["Plate", "18,00 €"],
    ],
  ],
  [
    'a,b\n"x, ""y""\nz",\n\n,2',
    [
      ["a", "b"],
      ['x, "y"\nz', ""],
      ["", "2"],
    ],
  ],
  [
    '"a;b;c",d\n1,2',
    [
      ["a;b;c", "d"],
      ["1", "2"],
    ],
  ],
  [
    'a\tb\n1\t"open',
    [
      ["a", "b"],
      ["1", '"open'],
    ],
  ],
  ["", []],
])("parses %j", (text, rows) => expect(readTable(text)).toEqual(rows));
