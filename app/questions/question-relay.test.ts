/*
 * Drives the question relay and its queue together, without Electron: sent events land in an
 * array, and the native dialog is a promise that the test resolves itself. A test attaches chats
 * by number, asks through the queue, and then answers, detaches or aborts. Because the queue
 * starts its work asynchronously, `settled` must be awaited between asking and looking at the
 * card. It lets all pending promise callbacks run first.
 */
import { setImmediate as settled } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { QuestionCard, QuestionEvent } from "../bridge/records.ts";
import { runToolCall } from "../tools/call-context.ts";
import { createQuestionOrder, createQuestionRelay, type QuestionAnswer, type QuestionOptions } from "./question-relay.ts";

const question: QuestionOptions = {
  type: "warning",
  message: "Run this?",
  detail: "rm notes.txt",
  buttons: ["Run it", "Don’t run"],
  defaultId: 1,
  cancelId: 1,
  noLink: true,
};
/**
 * Matches `cancelId` of `question`. A question without a `cancelId` gets a different result.
 */
const cancelled = { response: 1, checkboxChecked: false };

function open() {
  const sent: QuestionEvent[] = [];
  /** Results of the native dialog, in the order of its calls. */
  const dialogs: ((answer: QuestionAnswer) => void)[] = [];
  // Stays pending until the test calls the matching entry of `dialogs`, so a test can check the
  // state while the dialog is open.
  const fallback = vi.fn(
    (..._asked: [QuestionOptions, AbortSignal?]) => new Promise<QuestionAnswer>((done) => dialogs.push(done)),
  );
  // The fixed clock makes ids predictable: the time in base 36 is `loyw3v28`, so the first card is
  // `q` + `loyw3v28` + `1`.
  const relay = createQuestionRelay({ deliver: (event) => sent.push(event), fallback, now: () => 1_700_000_000_000 });
  // Takes the newest card that was sent, even if its question is closed by now. Tests use that to
  // answer a closed card.
  const card = () => (sent.findLast(({ type }) => type === "ask") as { card: QuestionCard }).card;
  return { relay, sent, dialogs, fallback, card, ...createQuestionOrder(relay, async () => null) };
}

test("a card accepts one answer, from the first window that sends one", async () => {
  const { relay, askOneAtATime, sent, card } = open();
  relay.attach(1);
  relay.attach(2);
  const asked = askOneAtATime({ ...question, checkboxLabel: "Always" });
  await settled();
  expect(sent).toEqual([
    {
      type: "ask",
      card: {
        id: "qloyw3v281",
        tone: "warning",
        message: "Run this?",
        detail: "rm notes.txt",
        buttons: ["Run it", "Don’t run"],
        defaultId: 1,
        cancelId: 1,
        checkboxLabel: "Always",
        checkboxChecked: false,
      },
    },
  ]);
  const { id } = card();
  // The card has buttons 0 and 1, so 2 is just out of range. A refused answer must leave the
  // question open, which the next `attach` shows by returning the card.
  for (const response of [1.5, -1, 2, Number.NaN]) expect(relay.answer(id, response, false)).toBe(false);
  expect(relay.attach(3)).toEqual([card()]);
  expect([relay.answer(id, 0, true), relay.answer(id, 1, false)]).toEqual([true, false]);
  expect(await asked).toEqual({ response: 0, checkboxChecked: true });
  expect(sent.at(-1)).toEqual({ type: "done", id });
});

test("questions are queued, and a failed one doesn't block the next", async () => {
  const { relay, askOneAtATime, inOrder, sent, card } = open();
  relay.attach(1);
  const first = askOneAtATime(question);
  const failed = inOrder(async () => {
    throw new Error("no window");
  });
  const last = askOneAtATime({ message: "Second" });
  // Gives the rejection a handler at once, so that it can't be reported as unhandled before the
  // test expects it.
  failed.catch(() => {});
  await settled();
  expect(sent).toHaveLength(1);
  relay.answer(card().id, 0, false);
  await expect(failed).rejects.toThrow("no window");
  await settled();
  // Without `buttons`, the card gets a single OK button, and `cancelId` falls back to the last
  // index, here 0.
  expect(card()).toMatchObject({ message: "Second", tone: "question", buttons: ["OK"], defaultId: 0, cancelId: 0 });
  relay.answer(card().id, 0, false);
  await Promise.all([first, last]);
});

test("a stopped tool call cancels its question, also in the queue", async () => {
  const { relay, askOneAtATime, sent, card } = open();
  relay.attach(1);
  const call = new AbortController();
  // `askOneAtATime` reads the signal of the current tool call when it's called, so both questions
  // depend on `call`, though neither receives a signal as an argument.
  const shown = runToolCall(call.signal, () => askOneAtATime(question));
  const waiting = runToolCall(call.signal, () => askOneAtATime({ message: "Never seen" }));
  await settled();
  call.abort();
  expect(await shown).toEqual(cancelled);
  // This question never reached the relay, so no card supplied a default `cancelId`: the result is
  // -1, not 0.
  expect(await waiting).toEqual({ response: -1, checkboxChecked: false });
  expect(sent.map(({ type }) => type)).toEqual(["ask", "done"]);
  expect(relay.answer(card().id, 0, false)).toBe(false);
});

test("after the last chat closes, its question moves to the native dialog", async () => {
  const { relay, askOneAtATime, sent, card, dialogs, fallback } = open();
  relay.attach(1);
  relay.attach(2);
  const asked = askOneAtATime(question);
  await settled();
  relay.detach(1);
  expect(fallback).not.toHaveBeenCalled();
  relay.detach(2);
  // No wait is needed after `detach`: the card is closed and the dialog is called before the first
  // `await`.
  expect(sent.at(-1)).toEqual({ type: "done", id: card().id });
  expect(fallback.mock.lastCall?.[0]).toEqual(question);
  // A question that moved to a dialog stays there. A returning chat doesn't get it back, and its
  // old card can't answer it.
  expect(relay.attach(2)).toEqual([]);
  expect(relay.answer(card().id, 0, false)).toBe(false);
  dialogs[0]?.({ response: 0, checkboxChecked: false });
  expect(await asked).toEqual({ response: 0, checkboxChecked: false });
  // One "ask" and one "done": the dialog's answer must not close the card a second time.
  expect(sent).toHaveLength(2);
});

test("notices with one button end when the last chat closes", async () => {
  const { relay, askOneAtATime, sent, card, fallback } = open();
  relay.attach(1);
  const told = askOneAtATime({ message: "2 changes are live", buttons: ["OK"] });
  await settled();
  relay.detach(1);
  // 0 is the index of the only button, which is also the cancel button here.
  expect(await told).toEqual({ response: 0, checkboxChecked: false });
  expect(sent.at(-1)).toEqual({ type: "done", id: card().id });
  expect([relay.attach(1), fallback.mock.calls]).toEqual([[], []]);
});

test("a failed dialog counts as cancelled", async () => {
  const { relay, askOneAtATime, fallback } = open();
  relay.attach(1);
  const asked = askOneAtATime(question);
  await settled();
  // Set after the card is open, so that the failure hits the move to the dialog.
  fallback.mockRejectedValueOnce(new Error("no display"));
  relay.detach(1);
  expect(await asked).toEqual(cancelled);
});

test("a long detail is truncated on the card, a view never", () => {
  const { relay, card, fallback } = open();
  // Without an open chat, the native dialog asks.
  void relay.ask(question);
  expect(fallback).toHaveBeenCalledOnce();
  relay.attach(1);
  // The text has 5 + 7,000 + 14 = 7,019 characters. Cut at 6,000, the detail loses the `rm`
  // command at its end, while the view still shows it.
  const long = `echo ${"x".repeat(7_000)}; rm -rf notes`;
  const view = { agreed: [{ kind: "commands" as const, commands: [{ text: long }] }] };
  void relay.ask({ ...question, detail: long, view });
  expect([card().detail.length, card().view]).toEqual([6_000, view]);
});
