/*
 * Drives the host questions with fake timers, so that collecting hosts takes no real time. `ask`
 * records a copy of each list and leaves its promise open until the test calls the stored
 * resolver, which shows what happens to requests made while a question waits.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHostQuestions } from "./host-questions.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("one question lists all hosts of a page; hosts requested meanwhile are in the next one; a refusal lasts until a reload", async () => {
  const asked: (readonly string[])[] = [];
  const answers: ((mayReach: boolean) => void)[] = [];
  const { mayReach, forgetRefusals } = createHostQuestions({
    isAllowed: (host) => host === "fonts.example",
    ask(hosts) {
      asked.push([...hosts]);
      return new Promise((resolve) => answers.push(resolve));
    },
  });
  const first = ["fonts.example", "a.example", "b.example", "a.example"].map(mayReach);
  await vi.advanceTimersByTimeAsync(1_000);
  // `b.example` shares the open question's answer; `c.example` starts the next list.
  const second = ["b.example", "c.example"].map(mayReach);
  await vi.advanceTimersByTimeAsync(1_000);
  // The second question waits for the first answer even after its collecting time, so `d.example`
  // still joins `c.example`.
  const third = mayReach("d.example");
  await vi.advanceTimersByTimeAsync(1_000);
  expect(asked).toEqual([["a.example", "b.example"]]);
  answers[0]!(true);
  expect(await Promise.all(first)).toEqual([true, true, true, true]);
  await vi.advanceTimersByTimeAsync(0);
  expect(asked[1]).toEqual(["c.example", "d.example"]);
  answers[1]!(false);
  expect(await Promise.all([...second, third, mayReach("c.example")])).toEqual([true, false, false, false]);
  forgetRefusals();
  void mayReach("c.example");
  await vi.advanceTimersByTimeAsync(1_000);
  expect(asked[2]).toEqual(["c.example"]);
});
