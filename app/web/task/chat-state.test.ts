/*
 * Tests the reducer that turns engine events into chat state, and the sentences shown for engine
 * failures and quiet tasks. A recorded turn supplies the events and the messages expected at the
 * end; it is replayed whole, and then from many combinations of loaded state and held events. The
 * smaller tests build single events by hand and often continue from a shared state with one
 * finished tool call. Several of them compare object identity, since an event that changes nothing
 * must return the same object.
 */
import { describe, expect, test } from "vitest";
import type { StudioEvent } from "../../bridge/records.ts";
import { REPEATED } from "../../bridge/tool-call-errors.ts";
import { engineErrorText, quietTaskNotice } from "../engine/engine-errors.ts";
import turn from "./captured-turn.json" with { type: "json" };
import { applyHeldEvents, EMPTY_CHAT, type LocalChatState, openRequests, reduceEngineEvent } from "./chat-state.ts";

const { task, record } = turn;
const events = turn.events as unknown as StudioEvent[];
/**
 * Folds the events in order, as events of the recorded task.
 */
const reduce = (state: LocalChatState, list: StudioEvent[]) =>
  list.reduce((chat, event) => reduceEngineEvent(chat, task, event), state);
/**
 * The session defaults to the recorded task. Because `properties` is spread last, a test can name
 * another session.
 */
const event = (type: StudioEvent["type"], properties: object) =>
  ({ type, directory: null, properties: { sessionID: task, ...properties } }) as unknown as StudioEvent;

test("the events of a recorded turn produce the chat that the engine stores", () => {
  const chat = reduce(EMPTY_CHAT, events);
  expect(chat.messages).toEqual(record);
  expect(chat).toMatchObject({ status: "idle", permissions: [], error: null, title: "A scripted task" });
  expect(chat.todos).toEqual([{ content: "Write it", status: "in_progress", priority: "high" }]);
});

test("events that arrive while the chat is loaded are neither lost nor applied twice", () => {
  // Tries each state that the engine may have responded with, combined with each moment at which the page may have subscribed.
  let read = EMPTY_CHAT;
  // `answered` is the number of events already contained in `read`, starting with none.
  for (const [answered, next] of events.entries()) {
    // The page may subscribe before the answer, never after it: a later start would leave a gap.
    // With three events this tries 1 + 2 + 3 = 6 combinations.
    for (let heard = 0; heard <= answered; heard++) {
      // The events between `heard` and `answered` are in both the loaded chat and the held list.
      // If the loaded text ends in "Hello" and the held deltas are "lo" and " you", the first is
      // skipped and the second applied.
      const chat = applyHeldEvents(read, task, events.slice(heard));
      expect(chat.messages, `answered after ${answered} events, heard from ${heard}`).toEqual(record);
    }
    // Advances only after the inner loop, so `read` matches `answered` during the checks.
    read = reduceEngineEvent(read, task, next);
  }
});

describe("late events, early events and events of other tasks", () => {
  const part = { id: "p", messageID: "m", type: "tool", tool: "bash", state: { status: "completed" } };
  // No message "m" exists yet, so this state also holds a placeholder message.
  const done = reduce(EMPTY_CHAT, [event("message.part.updated", { part })]);

  test("a part that arrives before its message is stored until the message arrives", () => {
    expect(done.messages).toEqual([{ info: { id: "m", role: "assistant" }, parts: [part] }]);
    const info = { id: "m", role: "assistant", time: { created: 5 } };
    // The real info replaces the placeholder's, and the part that came early is kept.
    expect(reduce(done, [event("message.updated", { info })]).messages).toEqual([{ info, parts: [part] }]);
  });
  test("a finished tool call stays finished, a new message is sorted by time", () => {
    // Has the same part id as the finished call, as if an older update had been overtaken.
    const late = event("message.part.updated", { part: { ...part, state: { status: "running" } } });
    expect(reduce(done, [late]).messages).toEqual(done.messages);
    const said = (id: string, created: number) => event("message.updated", { info: { id, role: "user", time: { created } } });
    const chat = reduce(EMPTY_CHAT, [said("c", 2), said("b", 2), said("z", 1)]);
    // "z" was created first. "b" and "c" have the same time, so their ids decide, not their order
    // of arrival.
    expect(chat.messages.map(({ info }) => info.id)).toEqual(["z", "b", "c"]);
  });
  test("text deltas for unknown parts change no message", () => {
    const delta = { partID: "other", field: "text", delta: "x" };
    // The message exists but the part doesn't. `toBe` checks that the same array is returned, not
    // an equal copy.
    expect(reduce(done, [event("message.part.delta", { messageID: "m", ...delta })]).messages).toBe(done.messages);
    // Here the message is unknown too, and no empty placeholder may be added for it.
    expect(reduce(done, [event("message.part.delta", { messageID: "n", ...delta })]).messages).toBe(done.messages);
  });
  test("events of other tasks change nothing, a rename changes the title", () => {
    expect(reduce(done, [event("session.idle", { sessionID: "ses_other" })])).toBe(done);
    const renamed = event("session.updated", { info: { id: task, title: "Shop" } });
    expect(reduce(done, [renamed]).title).toBe("Shop");
  });
  test("requests of a subagent belong to the task, requests of other sessions don't", () => {
    // Hides the outer `task` inside this test; the helpers still use the recorded id. The running
    // call's `sessionId` is what links "helper" to the task.
    const task = { type: "tool", tool: "task", state: { status: "running", metadata: { sessionId: "helper" } } };
    const working = { ...EMPTY_CHAT, messages: [{ info: { id: "m" }, parts: [task] }] } as unknown as LocalChatState;
    const asked = reduce(
      working,
      ["helper", "stranger"].map((sessionID) => event("permission.asked", { id: sessionID, sessionID })),
    );
    // "stranger" matches neither the task nor a running call, so its request never enters the
    // state.
    expect(asked.permissions.map(({ id }) => id)).toEqual(["helper"]);
  });
  test("requests of a stopped tool call are dropped, even if the engine still lists them", () => {
    const call = { id: "q", messageID: "m", callID: "call_1", type: "tool", tool: "question" };
    const asking = reduce(EMPTY_CHAT, [
      event("message.part.updated", { part: { ...call, state: { status: "running" } } }),
      event("question.asked", { id: "que_1", questions: [], tool: { messageID: "m", callID: "call_1" } }),
    ]);
    expect(asking.questions).toHaveLength(1);
    const stopped = reduce(asking, [event("message.part.updated", { part: { ...call, state: { status: "error" } } })]);
    expect(stopped.questions).toEqual([]);
    // Passes the old list, which still contains the question, as an engine that keeps listing it
    // would. The finished call in `messages` filters it out.
    expect(openRequests(task, stopped.messages, asking.questions)).toEqual([]);
  });
  test("Stop is not reported as an error", () => {
    const failed = reduce(done, [event("session.error", { error: { name: "Bad", data: { message: "No model." } } })]);
    expect(failed.error).toBe("No model.");
    // Starts from a state with an error, so this also proves that stopping clears the earlier
    // message.
    expect(reduce(failed, [event("session.error", { error: { name: "MessageAbortedError" } })]).error).toBeNull();
  });
});

// Pairs an engine error with the sentence expected for it. The rows cover a detail taken from a
// JSON response body, a body that isn't JSON, status 429 with and without a message about credits,
// and a message whose stack trace is cut off.
test.each<[unknown, string | null]>([
  [undefined, null],
  [
    { name: "APIError", data: { statusCode: 401, message: "Unauthorized", responseBody: '{"error":{"message":" Expired. "}}' } },
    "Velmo did not accept the sign-in for this request (Expired.). Sign out and in again, then press Try again.",
  ],
  [
    { data: { statusCode: 403 } },
    "Velmo did not accept the sign-in for this request. Sign out and in again, then press Try again.",
  ],
  [{ data: { statusCode: 402 } }, "Your Velmo credits are used up for now."],
  [{ data: { statusCode: 429, message: "You are Out of Credits" } }, "You are Out of Credits"],
  [{ data: { statusCode: 429 } }, "The model service is busy right now. Wait a moment, then press Try again."],
  [
    { data: { statusCode: 503, responseBody: "<html>" } },
    "The model service had a problem (status 503). Press Try again in a moment.",
  ],
  [
    { name: "UnknownError", data: { message: "Error" } },
    "The model did not answer: the connection to Velmo was cut or timed out. Press Try again.",
  ],
  [{ data: { message: "No such folder: /a\n    at run (/b.js:1:2) {\n  [cause]: Error\n}" } }, "No such folder: /a"],
  [
    { data: { message: `The user rejected permission to use this specific tool call with the following feedback: ${REPEATED}` } },
    "Velmo took the same step again and again, so this ended here. Say what it should do instead, or press Try again.",
  ],
  [{ name: "ContextOverflow" }, "The model stopped with an error (ContextOverflow). Press Try again."],
])("the failure %j reads as a sentence", (error, sentence) => expect(engineErrorText(error)).toBe(sentence));

test("a task without events shows a notice after three minutes, unless it waits for the person", () => {
  // Reduces the notice to its number of minutes; no notice gives undefined.
  const minutes = (quietFor: number) => quietTaskNotice("busy", quietFor, false)?.match(/\d+ minutes/)?.[0];
  // The limit is 180,000 ms inclusive, and minutes are rounded down: 239,999 ms still reads as 3.
  expect([179_999, 180_000, 239_999, 240_000].map(minutes)).toEqual([undefined, "3 minutes", "3 minutes", "4 minutes"]);
  // Fifteen quiet minutes are far past the limit, so the null comes from the last argument here,
  // and from the idle status in the next check.
  expect(quietTaskNotice("busy", 900_000, true)).toBeNull();
  expect(quietTaskNotice("idle", 900_000, false)).toBeNull();
});
