/*
 * Checks that edited text gets its original line endings back, including mixed ones.
 */
import { expect, test } from "vitest";
import { lineEndOf, restoreLineEndings } from "./line-endings.ts";

// Each row holds the original, the edit and the result. In the last, "\r" comes first, so the
// added ending is "\r".
test.each([
  ["a\nb\n", "a\nnew\nb\n", "a\nnew\nb\n"],
  ["a\r\nb\r\n", "a\nnew\nb\n", "a\r\nnew\r\nb\r\n"],
  ["a\r\nb\nc\r\nd\ne", "a\nB\nc\nd\ne", "a\r\nB\nc\r\nd\ne"],
  ["a\r\nb\nc\r\nd\ne", "a\nb\nnew\nnew\nc\nd\ne", "a\r\nb\nnew\r\nnew\r\nc\r\nd\ne"],
  ["a\r\nb\nc\r\nd\ne", "a\nd\ne", "a\r\nd\ne"],
  ["10%\r20%\r\ndone", "10%\n20%\ndone\n", "10%\r20%\r\ndone\r"],
])("%j, edited as %j", (before, edited, text) => expect(restoreLineEndings(before, edited, lineEndOf(before))).toBe(text));
