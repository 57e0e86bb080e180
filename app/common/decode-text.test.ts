import { expect, test } from "vitest";
import { decodeText } from "./decode-text.ts";

test.each([
  ["UTF-8, cut within a letter", "Gr\xc3\xb6\xc3", "Grö"],
  ["UTF-16, cut within a letter", "\xff\xfeG\0r\0\xf6\0\xdf", "Grö"],
  ["the letters of Western Europe", "Gr\xf6", "Grö"],
  [
    "a Japanese CSV file, cut within a letter",
    "\x8f\xa4\x95i,\x92P\x89\xbf\n\x82\xe8\x82\xf1\x82\xb2,\x87@\x82",
    "商品,単価\nりんご,①",
  ],
  ["French, whose letters could be Japanese ones", "l\x92\xe9t\xe9 \x96 d\x92ao\xfbt", "l’été – d’août"],
  ["German, whose quotes could be, too", "\x84Er sagte: \x82\xdcber uns\x91\x93", "„Er sagte: ‚Über uns‘“"],
  ["no letters", "PK\x03\x04\xf6", undefined],
])("the beginning of a file in %s is read", (_, bytes, text) =>
  expect(decodeText(Buffer.from(bytes, "latin1"), true)?.text).toBe(text),
);
