/*
 * Checks which encoding is detected from the first bytes of a file, where the last character may
 * be incomplete.
 */
import { expect, test } from "vitest";
import { decodeText } from "./decode-text.ts";

// Each character of an input stands for one byte. The French and German bytes fall through to
// Windows-1252 because their Shift JIS reading has no two kana in a row.
test.each([
  ["UTF-8, truncated inside a character", "Gr\xc3\xb6\xc3", "Grö"],
  ["UTF-16, truncated inside a character", "\xff\xfeG\0r\0\xf6\0\xdf", "Grö"],
  ["Windows-1252", "Gr\xf6", "Grö"],
  [
    "Shift JIS, truncated inside a character",
    "\x8f\xa4\x95i,\x92P\x89\xbf\n\x82\xe8\x82\xf1\x82\xb2,\x87@\x82",
    "商品,単価\nりんご,①",
  ],
  ["Windows-1252 that is also valid Shift JIS (French)", "l\x92\xe9t\xe9 \x96 d\x92ao\xfbt", "l’été – d’août"],
  ["Windows-1252 that is also valid Shift JIS (German)", "\x84Er sagte: \x82\xdcber uns\x91\x93", "„Er sagte: ‚Über uns‘“"],
  ["a binary format", "PK\x03\x04\xf6", undefined],
])("decodes the beginning of a file in %s", (_, bytes, text) =>
  expect(decodeText(Buffer.from(bytes, "latin1"), true)?.text).toBe(text),
);
