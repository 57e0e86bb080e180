import { expect, test } from "vitest";
import { decodeText } from "./decode-text.ts";

test.each([
  ["UTF-8, cut within a letter", "Gr\xc3\xb6\xc3", "Grö"],
  ["UTF-16, cut within a letter", "\xff\xfeG\0r\0\xf6\0\xdf", "Grö"],
  ["the letters of Western Europe", "Gr\xf6", "Grö"],
  ["no letters", "PK\x03\x04\xf6", undefined],
])("the beginning of a file in %s is read", (_, bytes, text) =>
  expect(decodeText(Buffer.from(bytes, "latin1"), true)?.text).toBe(text),
);
