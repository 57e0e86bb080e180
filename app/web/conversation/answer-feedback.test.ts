/*
 * Checks when the feedback prompt is due, with a map in place of local storage and explicit times
 * in place of the clock. The storage is emptied and stubbed before each test, and the function
 * returned from `beforeEach` removes the stub afterwards.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { endFeedback, shouldAskForFeedback } from "./answer-feedback.ts";

const MINUTE = 60_000;
const kept = new Map<string, string>();
beforeEach(() => {
  kept.clear();
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  vi.stubGlobal("window", { localStorage });
  return () => vi.unstubAllGlobals();
});

test("prompts after every third answer, at most every 20 minutes, and never twice for one answer", () => {
  // Stored text that can't be parsed must not throw; counting starts from zero.
  kept.set("velmo:answer-feedback", "not json");
  const at = (minute: number, answer: number) => shouldAskForFeedback(`1:${answer}`, Date.UTC(2026, 0, 1) + minute * MINUTE);
  expect([at(0, 1), at(0, 2), at(0, 3)]).toEqual([false, false, true]);
  // Within the 20 minutes no answer triggers a prompt. The next answer after them does.
  expect([at(5, 4), at(6, 5), at(10, 6), at(19, 7), at(20, 8)]).toEqual([false, false, false, false, true]);
  for (let answer = 0; answer < 60; answer++) endFeedback(`2:${answer}`);
  expect(JSON.parse(kept.get("velmo:answer-feedback")!).handled).toHaveLength(50);
  at(60, 9);
  at(60, 10);
  endFeedback("1:11");
  // Answer 11 is the third since the prompt at minute 20, but it has already been handled, so the
  // prompt moves on to answer 12.
  expect([at(60, 11), at(60, 12)]).toEqual([false, true]);
});
