/*
 * Merges an edit of the first line with one of the last and checks that the line endings survive.
 */
import { expect, test } from "vitest";
import { mergeTexts } from "./merge-texts.ts";

const LINES = "a\nb\nc\nd\ne\n";
const onWindows = (text: string) => text.replaceAll("\n", "\r\n");
/**
 * Only `c` ends with CRLF, so `mergeTexts` splits at `\n` and carries the `\r` as part of that
 * line.
 */
const MIXED = LINES.replace("c", "c\r");

test.each([
  ["a text with CRLF", [LINES, onWindows(LINES.replace("a", "ours")), LINES], onWindows],
  ["a text with CRLF in a single line", [MIXED, MIXED.replace("a", "ours"), MIXED], (text: string) => text.replace("c", "c\r")],
])("a merged text keeps its line endings: %s", (_, [first, ours, last], ended) => {
  expect(mergeTexts(first!, ours!, last!.replace("e", "theirs"))).toBe(ended("ours\nb\nc\nd\ntheirs\n"));
});
