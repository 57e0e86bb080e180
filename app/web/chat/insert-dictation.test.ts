/*
 * Tests that a dictation rewrites only its own words in the draft while the person types around
 * them, and that words already corrected or sent aren't inserted again.
 */
import { expect, test } from "vitest";
import { createDictationWriter } from "./insert-dictation.ts";
import { type Draft, EMPTY_DRAFT, reconcileEdit } from "./tokens.ts";

/** An edit that the person typed. */
const typed = (draft: Draft, text: string) => reconcileEdit(draft, text, null).draft;

test("dictated text replaces only its own range, whatever is typed around it", () => {
  const write = createDictationWriter();
  // An empty transcript leaves the draft as it is, without a space after "Hello.".
  let draft = write(typed(EMPTY_DRAFT, "Hello."), "");
  expect(draft.text).toBe("Hello.");
  draft = write(draft, "add a");
  draft = typed(draft, "Oh, hello. add a");
  draft = typed(draft, "Oh, hello. add a Thanks.");
  draft = write(draft, "Add a dark mode.");
  expect(draft.text).toBe("Oh, hello. Add a dark mode. Thanks.");
  // A second dictation is appended at the end.
  expect(createDictationWriter()(draft, "Bye.").text).toBe("Oh, hello. Add a dark mode. Thanks. Bye.");
});

test.each([
  ["corrected", "Add a bark mode", "Add a dark mode", "Add a dark mode to settings"],
  ["sent", "Add a bark mode", "", "to settings"],
])("text that was %s during the dictation doesn’t come back", (_how, heard, left, now) => {
  const write = createDictationWriter();
  // This edit removes the writer's range. The next call therefore skips the 15 characters heard so
  // far and appends only "to settings".
  const draft = typed(write(EMPTY_DRAFT, heard), left);
  expect(write(draft, `${heard} to settings`).text).toBe(now);
});
