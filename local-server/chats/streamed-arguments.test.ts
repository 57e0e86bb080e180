/*
 * Feeds JSON texts to the argument reader in chunks of several sizes and checks that the top-level
 * strings come out complete and in order.
 */
import { expect, test } from "vitest";
import { createArgumentReader } from "./streamed-arguments.ts";

test("strings are emitted as they grow, wherever the JSON is split", () => {
  const record = {
    filename: "a.tsx",
    list: [{ content: "not this" }],
    content: 'Line\n"two" \\ é 😀 {"content": "nor this"}',
    last: "",
  };
  // Some models escape all non-ASCII characters.
  const escaped = JSON.stringify(record).replace(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
  for (const text of [JSON.stringify(record, null, 2), escaped]) {
    for (const size of [1, 2, 7, 1000]) {
      const heard: Record<string, string> = {};
      const whole: string[] = [];
      const push = createArgumentReader((field, piece, done) => {
        // Fails if a piece ends in half of the emoji, which chunks of size 1 split in both texts.
        expect(piece).toBe(piece.toWellFormed());
        heard[field] = (heard[field] ?? "") + piece;
        if (done) whole.push(field);
      });
      for (let start = 0; start < text.length; start += size) push(text.slice(start, start + size));
      // The content inside the list must not appear. The empty string does, because the reader
      // still reports its end.
      expect(heard).toEqual({ filename: record.filename, content: record.content, last: "" });
      expect(whole).toEqual(["filename", "content", "last"]);
    }
  }
});
