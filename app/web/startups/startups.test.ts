import { expect, test, vi } from "vitest";
import type { StartupRegistration } from "../../../server-api/index.ts";
import {
  type ApplyDraft,
  besideStored,
  EMPTY_APPLICATION_FORM,
  readApplyDraft,
  shownValues,
  submitErrorMessage,
  withShownValues,
  writeApplyDraft,
} from "./application.ts";
import { supportMail } from "./support-draft.ts";

test("a draft is there for whoever wrote it, and for nobody who signs in after them", () => {
  const kept = new Map<string, string>();
  const sessionStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  vi.stubGlobal("window", { sessionStorage });
  const values = { ...EMPTY_APPLICATION_FORM, problem: "Nobody leaves their desk", acceptedTerms: true };
  const draft = { began: 5, values, older: EMPTY_APPLICATION_FORM, showsOlder: true };
  writeApplyDraft("meera", draft);
  expect(readApplyDraft("ravi")).toBeNull();
  expect(readApplyDraft("meera")).toEqual(draft);
  vi.unstubAllGlobals();
});

test("an old draft never stands in place of newer answers, and neither of the two is lost", () => {
  const answers = (problem: string) => ({ ...EMPTY_APPLICATION_FORM, problem });
  const stored = (updatedAt: number, problem: string) => ({ ...answers(problem), updatedAt }) as unknown as StartupRegistration;
  const draft: ApplyDraft = { began: 1, values: answers("Draft") };
  expect(besideStored(draft, stored(1, "First"))).toBe(draft);
  // What was sent, and its answer got lost.
  expect(besideStored(draft, stored(2, "Draft"))).toEqual({ began: 2, values: answers("Draft") });

  const both = withShownValues(besideStored(draft, stored(2, "Newer")), answers("Newer, and edited"));
  expect(shownValues(both).problem).toBe("Newer, and edited");
  expect(shownValues({ ...both, showsOlder: true }).problem).toBe("Draft");
});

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

test("a request for support keeps its lines and its characters on the way into an e-mail", () => {
  const draft = { topic: "API", subject: " ", message: " 50 % & more?\nThanks " };
  const { searchParams, pathname } = new URL(supportMail("hello@velmo.example", draft, "Kettle & Co"));
  expect([pathname, searchParams.get("subject"), searchParams.get("body")]).toEqual([
    "hello@velmo.example",
    "[Velmo for Startups · API] Question",
    "50 % & more?\r\nThanks\r\n\r\n— Kettle & Co",
  ]);
});
