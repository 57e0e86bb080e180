/*
 * Checks which line of a failed script's output the person gets to read, and how it is worded.
 */
import { expect, test } from "vitest";
import { scriptErrorText } from "./staging.ts";

// The last line without a program prefix wins; only if all have one, as with "mkdir: ", is it cut
// off the last line.
test.each([
  [
    "tar: /a/b.new: Wrote only 2048 of 10240 bytes\ntar: Error is not recoverable\nNothing was changed.",
    "Nothing was changed. The server’s disk is full.",
  ],
  ["mkdir: cannot create directory ‘/a’: Permission denied", "cannot create directory ‘/a’: Permission denied."],
  ["environment: line 84: x: No such file\nThe copy is gone.\n", "The copy is gone."],
  ["", "it ended early."],
])("%j becomes the message %s", (error, words) => expect(scriptErrorText({ error, text: "", code: 1 })).toBe(words));
