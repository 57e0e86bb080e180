/*
 * Tests that objectionsIn splits an error message into its objections by their prefixes, and
 * returns null for other errors.
 */
import { expect, test } from "vitest";
import { objectionsIn } from "./server-errors.ts";

/**
 * Contains “doesn’t start” within the sentence, which must not be taken for the prefix of broken.
 */
const clash = "These files were changed elsewhere: a.ts of “Book”. With both edits, this doesn’t start. “Book”: no page";
/**
 * Spans two lines, so the match must cross line breaks.
 */
const broken = "“Book”: no page\n“Shop”: no server";
const lost = "“Book” was used both here and there.";
const none = { clash: null, broken: null, lost: null };

test.each([
  [`Merge conflict: ${clash}`, { ...none, clash }],
  [`Merge conflict: ${clash} Entries lost: ${lost}`, { ...none, clash, lost }],
  [`Doesn’t start: ${broken} Entries lost: ${lost}`, { ...none, broken, lost }],
  [`Entries lost: ${lost}`, { ...none, lost }],
  ["The chat was deleted.", null],
])("%s", (said, objections) => expect(objectionsIn(new Error(said))).toEqual(objections));
