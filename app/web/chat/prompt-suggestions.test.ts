/*
 * Checks the prompt catalog and the functions that match it with typed text. Ranking is tested
 * with a small catalog passed to `matchCatalog`, so changes to the real prompts don't affect it.
 * The completion test reads the real catalog and depends on the wording of its `build-app` entry.
 */
import { expect, test } from "vitest";
import { PROMPT_SUGGESTION_CATALOG } from "./prompt-catalog.ts";
import { inlineCompletion, matchCatalog, suggestionQuery } from "./prompt-suggestions.ts";

test("prompts have a suitable length and are unique", () => {
  // Lengths from 100 to 181 pass, both ends included. Comparing the filtered list with an empty
  // one makes a failure show the offending entries.
  expect(PROMPT_SUGGESTION_CATALOG.filter(({ prompt }) => prompt.length < 100 || prompt.length > 181)).toEqual([]);
  // A set drops repeated ids, so a repeat among the 35 entries would give 34. Adding or removing a
  // prompt means changing this number.
  expect(new Set(PROMPT_SUGGESTION_CATALOG.map(({ id }) => id)).size).toBe(35);
});

test("matches at the start of the prompt come first, then at the start of a word, then by keyword", () => {
  // The entries are deliberately not in ranking order, so the expected results need the sort.
  // "Rebuild it" has the query in the middle of a word and must not match.
  const catalog = [
    { id: "keyword", prompt: "Make a plan", keywords: ["Build order"] },
    { id: "word", prompt: "Now (build it" },
    { id: "inside", prompt: "Rebuild it" },
    { id: "prefix", prompt: "Build it" },
    { id: "words", prompt: "Build other things now" },
  ];
  // An undefined `limit` selects the default of four results.
  const ids = (query: string, limit?: number) => matchCatalog(query, limit, catalog).map(({ id }) => id);
  // `prefix` and `words` have the same rank and keep their catalog order, because the sort is
  // stable. The opening parenthesis in "Now (build it" counts as the start of a word.
  expect(ids("build")).toEqual(["prefix", "words", "word", "keyword"]);
  // The phrase occurs nowhere, but each token starts a word: "thi" fits "things" and "bui" fits
  // "Build". The order of the tokens doesn't matter.
  expect(ids("thi bui")).toEqual(["words"]);
  // Two characters are below the minimum of three. The limit applies after sorting, so `prefix`
  // wins although it is fourth in the catalog.
  expect([ids("bu"), ids("build", 1)]).toEqual([[], ["prefix"]]);
});

// In the first case two leading spaces give start 2, and seven characters give end 9. The caret at
// 10 is in the trailing space, which still counts as the end. The others fail because of a caret
// inside the text, a leading slash and a line break.
test.each([
  ["  build a ", 10, { text: "build a", start: 2, end: 9 }],
  ["build a", 3, null],
  ["/build", 6, null],
  ["one\ntwo", 7, null],
])("in %j at %d the query is %j", (text, caret, query) => expect(suggestionQuery(text, caret)).toEqual(query));

// "build an" leaves more than 48 characters of the `build-app` prompt, so the completion is cut
// before a space, and the remainder must begin with that space. "tracker" occurs inside a prompt
// but doesn't start one, so there is nothing to append.
test("a completion ends at a word boundary", () => {
  const completion = inlineCompletion("build an");
  expect(completion.length).toBeLessThanOrEqual(48);
  const { prompt } = PROMPT_SUGGESTION_CATALOG.find(({ id }) => id === "build-app") as { prompt: string };
  expect(prompt.slice("build an".length + completion.length)).toMatch(/^ /);
  expect(inlineCompletion("tracker")).toBe("");
});
