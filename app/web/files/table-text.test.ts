import { expect, test } from "vitest";
import { decodeTable, readTable } from "./table-text.ts";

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
])("%j is read as the table that it is", (text, rows) => expect(readTable(text)).toEqual(rows));

test.each([
  ["UTF-8, cut in the middle of a letter", "Gr\xc3\xb6\xc3", "Grö"],
  ["UTF-16", "\xff\xfeG\0r\0\xf6\0", "Grö"],
  ["the letters of Western Europe", "Gr\xf6", "Grö"],
])("a table in %s is read", (_, bytes, text) =>
  expect(decodeTable(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)))).toBe(text),
);
