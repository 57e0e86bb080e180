/*
 * Checks that `bytesOf` restores exactly what `recordsOf` parsed, including empty names and line
 * breaks.
 */
import { expect, test } from "vitest";
import { bytesOf, recordsOf } from "./nul-records.ts";

test("file names with any bytes survive a round trip", () => {
  // The lone byte e9 isn't valid UTF-8, so it becomes the surrogate dce9, whose low byte `latin1`
  // writes back.
  const names = [[0x63, 0x61, 0x66, 0xe9], [...Buffer.from("café 🙂\n")], [0xc3, 0xa9, 0xff, 0x80], []];
  const bytes = Buffer.from(names.flatMap((name) => [...name, 0]));
  const records = recordsOf(bytes);
  expect([records.length, records[1]]).toEqual([4, "café 🙂\n"]);
  expect(bytesOf(records)).toEqual(bytes);
});
