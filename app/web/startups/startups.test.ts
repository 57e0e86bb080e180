/*
 * Checks the logic behind the application form and the support request without rendering anything:
 * storing and merging drafts, wording submit errors and building the mail link. The draft test
 * passes the same objects to several calls in a row, so it also relies on these functions leaving
 * their input unchanged.
 */
import { expect, test, vi } from "vitest";
import type { StartupRegistration } from "../../../server-api/index.ts";
import {
  type ApplyDraft,
  discardShownChanges,
  EMPTY_APPLICATION_FORM,
  mergeWithStored,
  readApplyDraft,
  shownValues,
  submitErrorMessage,
  versionsOf,
  withShownValues,
  writeApplyDraft,
} from "./application.ts";
import { supportMail } from "./support-draft.ts";

test("a draft is restored for its author, but not for the next account that signs in", () => {
  const kept = new Map<string, string>();
  // Imitates the browser's storage on top of a map. A missing key has to give null, as it does in
  // the browser, rather than the map's undefined.
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  vi.stubGlobal("window", { localStorage });
  const values = { ...EMPTY_APPLICATION_FORM, problem: "Nobody leaves their desk", acceptedTerms: true };
  // Holds two versions and shows the older one, so the round trip must preserve more than the
  // newest answers.
  const draft = { typed: { 0: values, 5: EMPTY_APPLICATION_FORM }, newest: 5, shown: 0 };
  writeApplyDraft("meera", draft);
  // The other account reads first on purpose: the next line then also proves that this read didn't
  // remove the author's draft.
  expect(readApplyDraft("ravi")).toBeNull();
  expect(readApplyDraft("meera")).toEqual(draft);
  // Takes the imitation window away again, so that later tests don't see it.
  vi.unstubAllGlobals();
});

test("newer answers are shown first, and no draft is lost, however often they change", () => {
  const answers = (problem: string) => ({ ...EMPTY_APPLICATION_FORM, problem });
  const stored = (updatedAt: number, problem: string) => ({ ...answers(problem), updatedAt }) as unknown as StartupRegistration;
  // Shows each version in turn and collects its problem text, which makes the order of versions
  // easy to compare.
  const told = (draft: ApplyDraft, now: StartupRegistration) =>
    versionsOf(draft).map((shown) => shownValues({ ...draft, shown }, now).problem);
  const [first, second, third] = [stored(1, "First"), stored(2, "Second"), stored(3, "Third")];
  const draft = withShownValues(mergeWithStored(null, first), answers("Draft"));
  // Compares identity, not content: merging a stored version that is already known must return the
  // very same draft.
  expect(mergeWithStored(draft, first)).toBe(draft);
  // The submission succeeded, but its response was lost.
  expect(told(mergeWithStored(draft, stored(2, "Draft")), stored(2, "Draft"))).toEqual(["Draft"]);

  const beside = mergeWithStored(draft, second);
  expect(shownValues(beside, second).problem).toBe("Second");
  // An older version was opened and left unchanged.
  expect(told(mergeWithStored({ ...beside, shown: 1 }, third), third)).toEqual(["Third", "Draft"]);
  // Editing the version that arrived second makes it a draft of its own, so a third stored version
  // leaves three texts to choose from.
  const changed = withShownValues(beside, answers("Second, and edited"));
  expect(told(mergeWithStored(changed, third), third)).toEqual(["Third", "Second, and edited", "Draft"]);
  // Discarding drops the edit of the shown version, and the stored text "Second" appears again.
  // The older draft stays.
  expect(told(discardShownChanges(changed), second)).toEqual(["Second", "Draft"]);
  expect(told(discardShownChanges({ ...changed, shown: 1 }), second)).toEqual(["Second, and edited", "Draft"]);
});

// The cases cover a rejected field, whose technical prefix is replaced, a message that is passed
// on unchanged, a lost connection and an internal error, whose text is kept from the founder.
test.each([
  ["Invalid application (website): Enter a valid website address", "Please check your answers: Enter a valid website address"],
  [
    "This application has already been accepted, so it can’t be changed.",
    "This application has already been accepted, so it can’t be changed.",
  ],
  [
    "WebSocket connection failed.",
    "The connection to Velmo dropped. Your answers are still here: press Submit application again.",
  ],
  ["SQLITE_BUSY", "Could not submit your application. Your answers are still here: try again in a moment."],
])("%s is told as %s", (said, told) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(submitErrorMessage(new Error(said))).toBe(told);
});

test("a support request keeps its line breaks and special characters in the mailto URL", () => {
  const draft = { topic: "API", subject: " ", message: " 50 % & more?\nThanks " };
  // Parsing the link decodes it again. An unescaped ampersand would cut the body short at "50 %",
  // and the comparison would fail. The blank subject becomes "Question", the message is trimmed,
  // and its line breaks turn into the CRLF pairs used in mail links.
  const { searchParams, pathname } = new URL(supportMail("hello@velmo.example", draft, "Kettle & Co"));
  expect([pathname, searchParams.get("subject"), searchParams.get("body")]).toEqual([
    "hello@velmo.example",
    "[Velmo for Startups · API] Question",
    "50 % & more?\r\nThanks\r\n\r\n— Kettle & Co",
  ]);
});
