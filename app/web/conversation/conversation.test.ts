/*
 * Checks how chat messages and server events become what the chat shows. The first tests pass
 * handmade messages to functions for labels, timeline rows and turn ends. The later ones work on a
 * `ChatStore`: `follow` connects it to a fake workspace and returns the listener that the store
 * registered, and the test then calls this listener as the server would. Tests that use `follow`
 * replace `requestAnimationFrame` with a function that drops its callback, so what they expect
 * must hold without any frame.
 */
import { expect, test, vi } from "vitest";
import type { ActionRecord, AgentToolCall, ChatListener, ChatMessage, ChatMetadata } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { blockedReason } from "./action-rows.tsx";
import { type ChatEvents, ChatStore } from "./chat-store.ts";
import { discardables } from "./proposed-changes.ts";
import { buildTimeline, nextPromptSuggestions, turnApps, turnEnds } from "./timeline.ts";
import { groupAgentToolCalls, runProgressText, streamingToolCallLabel } from "./tool-call-labels.ts";

/**
 * Shared by the whole file, so each call built by `call` gets its own id unless `more` overrides
 * it.
 */
let calls = 0;
/**
 * `more` is spread last and adds the result: an `error` makes the call a failed one, an `output` a
 * finished one with a value.
 */
const call = (toolName: string, input: Record<string, unknown> = {}, more: Partial<AgentToolCall> = {}): AgentToolCall => ({
  toolCallId: `c${++calls}`,
  toolName,
  input,
  ...more,
});
const read = (filename: string) => call("readFile", { filename });
const failed = { error: "no" };

// The cases fix the wording rules. Calls of one kind are counted, and failures get their own
// phrase. Five edits of one file name the file, but four edits plus one failure are counted as
// edits. A summary replaces "Ran code" only if the code succeeded. Four different kinds are too
// many to spell out, so only the total is shown. `constructor` is a name that every plain object
// inherits, so a careless lookup in a label table would find a function instead of nothing. An
// output that reports a deletion turns a write into a delete.
test.each([
  [[read("a.ts"), read("b.ts")], "Read 2 files"],
  [[read("a.ts"), call("editFile", { filename: "b.ts" }, failed)], "Read 1 file, couldn't edit 1 file"],
  [Array.from({ length: 5 }, () => call("editFile", { filename: "index.html" })), "Edited index.html"],
  [
    [...Array.from({ length: 4 }, () => call("editFile", { filename: "a" })), call("editFile", { filename: "a" }, failed)],
    "Made 4 edits · 1 failed",
  ],
  [[call("executeCode", { code: "print(1)" })], "Ran code"],
  [[call("executeCode", { summary: "Filled in the prices", code: "print(1)" })], "Filled in the prices"],
  [[call("executeCode", { summary: "Filled in the prices", code: "print(1)" }, failed)], "Code failed"],
  [[call("executeCode", {}, failed), call("executeCode", {}, failed)], "Code failed 2 times"],
  [[call("verifyApp", { brimlo: "2" })], "Checked the app"],
  [[read("a.ts"), call("verifyApp", {}, failed)], "Read 1 file, couldn't check the app"],
  [[call("webFetch", { url: "https://example.com:8080/a" })], "Fetched example.com:8080"],
  [["readFile", "writeFile", "webSearch", "executeCode"].map((name) => call(name)), "4 tool calls"],
  [[call("constructor")], "constructor"],
  [[call("writeFile", { filename: "gone.js" }, { output: "Deleted gone.js." })], "Deleted gone.js"],
  [
    [call("writeFile", { filename: "a" }), call("writeFile", { filename: "b" }, { output: "Deleted b." })],
    "Wrote 1 file, deleted 1 file",
  ],
])("tool calls %# have the label %j", (steps, label) => expect(groupAgentToolCalls(steps, [])?.label).toBe(label));

test("the label of running tool calls names their target, or counts several", () => {
  // A call that is still running, with no output yet. `target` stays undefined when it isn't
  // known.
  const running = (toolName: string, target?: string) => ({
    toolCallId: "",
    toolName,
    code: "",
    output: "",
    finished: false,
    target,
  });
  // Two calls of one kind are counted even though both targets are known. A single call names its
  // target, and without one the label falls back to a general word. Further kinds follow in lower
  // case.
  expect(streamingToolCallLabel([running("readFile", "a"), running("readFile", "b")]).label).toBe("Reading 2 files");
  expect(streamingToolCallLabel([running("editFile", "a")]).label).toBe("Editing a");
  expect(streamingToolCallLabel([running("readFile"), running("webSearch")]).label).toBe("Reading file, searching the web");
});

/**
 * Sequence n is sent n seconds after the epoch, so expected durations can be worked out from
 * sequence numbers.
 */
const at = (sequence: number) => ({ chatId: 0, sequence, timestamp: new Date(sequence * 1_000) });
const ada = { type: "user", id: "ada", name: "Ada" } as const;
const agent = (id = "pro") => ({ type: "agent", id, name: id }) as const;
/**
 * `more` can add fields such as `toolCalls`, and its loose type allows any of them without a
 * check.
 */
const said = (sequence: number, message: string, author: ChatMessage["author"] = ada, more: object = {}): ChatMessage => ({
  ...at(sequence),
  type: "message",
  author,
  message,
  ...more,
});

// The first turn covers sequences 0 to 5, with an app created in the middle of it. The second, 6
// and 7, is answered by another model.
test("tool calls are grouped under the answer before them, and created apps are listed at the end of the turn", () => {
  const messages: ChatMessage[] = [
    said(0, "Make it"),
    said(1, "I will.", agent()),
    said(2, "", agent(), { toolCalls: [call("writeFile", { filename: "a" })] }),
    { ...at(3), type: "changes", author: agent(), update: new Uint8Array(), createdBrimlos: [{ brimloId: 7, title: "Board" }] },
    said(4, "", agent(), { toolCalls: [call("writeFile", { filename: "b" })] }),
    said(5, "Done.", agent(), { toolCalls: [call("suggestNext", { suggestions: [{ label: "More", prompt: "Do more" }, 3] })] }),
    said(6, "Thanks"),
    said(7, "Sure.", agent("fast")),
  ];
  const rows = buildTimeline(messages, []);
  // The calls of 2 and 4 have no text of their own, so they are merged into the row of answer 1,
  // across the change at 3: two writes, "Wrote 2 files". Message 5 has text and starts a new row.
  // The author id changes from "pro" to "fast" before 7, which adds the row for the model change.
  expect(rows.map((row) => (row.kind === "message" ? [row.message.sequence, row.work?.label] : row.kind))).toEqual([
    [0, undefined],
    [1, "Wrote 2 files"],
    [5, "Suggested next steps"],
    [6, undefined],
    "modelChange",
    [7, undefined],
  ]);
  // With true, the last turn is still running and has no end yet, so 7 is missing. With false,
  // both turns have ended.
  expect([turnEnds(messages, true), turnEnds(messages, false)]).toEqual([[5], [5, 7]]);
  // The app from sequence 3 is listed at 5, where its turn ends. The turn that ends at 7 created
  // nothing and gets no entry.
  expect([...turnApps(messages, [5, 7])]).toEqual([[5, [{ brimloId: 7, title: "Board" }]]]);
  // The suggestions of message 5 are gone once the person has written again at 6. Cut off before
  // 6, they are returned, without the invalid entry 3.
  expect([nextPromptSuggestions(messages), nextPromptSuggestions(messages.slice(0, 6))]).toEqual([
    [],
    [{ label: "More", prompt: "Do more" }],
  ]);
  // The clock starts at the last question, sequence 6: 71.4 s minus 6 s is 65.4 s, shown as 01:05.
  // One answer has been given since then, so the agent is at step 2.
  expect(runProgressText(messages, 71_400)).toBe("Working · step 2 · 01:05");
});

test("an answer that ends without text is the end of its turn", () => {
  // Something that the agent has read, already approved. It is a message of its own and can be
  // saved before or after the answer that it belongs to.
  const reads = (sequence: number): ChatMessage => ({
    ...at(sequence),
    type: "action",
    author: agent(),
    actionId: sequence,
    actionLog: {
      id: sequence,
      type: "observation",
      state: "approved",
      description: { title: "Read a sheet" },
      createdAt: new Date(0),
    },
  });
  const step = (sequence: number) => said(sequence, "", agent(), { toolCalls: [call("executeCode")] });
  const created = call("createBrimlo", { title: "Board" }, { output: { brimloId: 7 } });
  // The pending change at sequence 1 that gives `discardables` something to place a button for.
  const changed: ChatMessage = { ...at(1), type: "changes", author: agent(), update: new Uint8Array() };
  // Each case has a name, the messages after the question, and the sequence at which the turn must
  // end. In the Stop case the data at 3 comes after the answer at 2, and the end stays at 2.
  const endings: [string, ChatMessage[], number][] = [
    ["the server saves an answer after what it read", [changed, reads(2), said(3, "I'll look.", agent())], 3],
    ["a step without text, too", [changed, said(2, "I'll look.", agent()), reads(3), step(4)], 4],
    ["after a step without text", [changed, reads(2), step(3)], 3],
    ["data that arrives after Stop", [changed, said(2, "I'll look.", agent()), reads(3)], 2],
    ["a step that only created an app", [changed, said(2, "", agent(), { toolCalls: [created] })], 2],
  ];
  for (const [name, entries, end] of endings) {
    const messages = [said(0, "Compare them"), ...entries];
    // Only some kinds of row have `lastSequence`. For the others the expression below gives false,
    // and the comparison fails.
    const last = buildTimeline(messages, []).at(-1);
    const buttons = [...discardables(messages, [changed]).keys()];
    // Three functions find the end of a turn separately: the timeline, `turnEnds` and
    // `discardables`. They must agree, or buttons would belong to a message that isn't the end of
    // a row.
    expect([last && "lastSequence" in last && last.lastSequence, turnEnds(messages, false), buttons], name).toEqual([
      end,
      [end],
      [end],
    ]);
  }
  // No answer was saved at all, only a change and something read. The last row then ends at the
  // read message, 2, and the discard button goes there too.
  const interrupted = [said(0, "Compare them"), changed, reads(2)];
  const buttons = [...discardables(interrupted, [changed]).keys()];
  expect([buildTimeline(interrupted, []).at(-1), buttons]).toMatchObject([{ lastSequence: 2 }, [2]]);
});

test("discarding an app removes its card, and leaves the cards of other apps", () => {
  // One turn of three messages: the question at `sequence`, the change that creates the app, and
  // the answer. `makes(4, 8)` thus takes up 4 to 6. The author of the change can be a person, as
  // when an acceptance is undone.
  const makes = (sequence: number, brimloId: number, author: ChatMessage["author"] = agent()): ChatMessage[] => [
    said(sequence, "Make it"),
    { ...at(sequence + 1), type: "changes", author, update: new Uint8Array(), createdBrimlos: [{ brimloId, title: "App" }] },
    said(sequence + 2, "Done.", agent()),
  ];
  // Accepts the changes up to sequence 1, which includes the app made by `makes(0, …)`.
  const accepted: ChatMessage = { ...at(3), type: "merge", author: ada, mergeThrough: 1, version: 2 };
  // Reverts from 0, so by number alone it covers every change before it.
  const discarded: ChatMessage = { ...at(8), type: "revert", author: ada, revertFrom: 0 };
  const shown = (messages: ChatMessage[]) => [...turnApps(messages, turnEnds(messages, false)).values()].flat();
  const both = [...makes(0, 7), accepted, ...makes(4, 8)];
  expect(shown(both).map(({ brimloId }) => brimloId)).toEqual([7, 8]);
  // App 7 was accepted before the discard and keeps its card although the revert starts at 0. App
  // 8 was still pending and loses it.
  expect(shown([...both, discarded]).map(({ brimloId }) => brimloId)).toEqual([7]);
  // Undoing the acceptance makes the same app pending again. Then it is discarded.
  expect(shown([...makes(0, 7), accepted, ...makes(4, 7, ada), discarded])).toEqual([]);
});

test("requests of the agent are shown below the message that explains them", () => {
  // A request that was already answered. The id is derived from the sequence, so each request is
  // distinct.
  const ask = (sequence: number): ChatMessage => ({
    ...at(sequence),
    type: "connectionRequest",
    author: agent(),
    requestId: `${sequence}`,
    state: "accepted",
    vendorId: "drive",
    vendorName: "Drive",
  });
  const rows = buildTimeline(
    [said(0, "a"), ask(1), said(2, "I need it.", agent()), ask(3), said(4, "This, too.", agent()), ask(5)],
    [],
  );
  // Keys contain the chat id and the sequence. Request 1 moves below message 2, and 3 below 4. No
  // message follows 5, so it stays where it is.
  expect(rows.map(({ key }) => key)).toEqual(["msg-0-0", "msg-0-2", "msg-0-1", "msg-0-4", "msg-0-3", "msg-0-5"]);
});

test("a summary row is placed where the context was compacted", () => {
  const messages = [said(0, "a"), said(1, "b", agent()), said(2, "c"), said(3, "d", agent())];
  // `to` is exclusive: with 2, the messages 0 and 1 are summarized, and the row stands directly
  // before message 2.
  const rows = buildTimeline(messages, [{ to: 2, summary: "They said a and b." }]);
  expect(rows.map(({ key }) => key)).toEqual(["msg-0-0", "msg-0-1", "compacted-2", "msg-0-2", "msg-0-3"]);
});

/**
 * A store whose events go nowhere. Only `code` can be replaced, for the test that watches streamed
 * code.
 */
const unheardStore = (code: ChatEvents["code"] = () => {}) =>
  new ChatStore(() => ({
    deleted() {},
    discarded() {},
    code,
    appsChanged() {},
    appsWorkedOn() {},
    verify() {},
  }));

/**
 * Without `activeAgent`, this metadata says that no agent is working. Tests add the field to start
 * a turn and send the plain object to end it.
 */
const chat = { id: 0, title: "Rolls", lastActive: new Date(0) };
/** Connects the store to a workspace, and returns what the server calls. */
function follow(store: ChatStore, list: Promise<ChatMetadata[]> = Promise.resolve([])): ChatListener {
  let listener: ChatListener;
  const overseer = {
    listChats: () => list,
    // The body of an async function runs at once up to its first `await`, so `listener` is set as
    // soon as the store calls this method.
    async subscribeToChat(told: ChatListener) {
      listener = told;
      return { [Symbol.dispose]() {} };
    },
  };
  store.follow(overseer as unknown as WorkspaceStub);
  // Relies on `store.follow` subscribing before it returns. If it did so later, this would return
  // undefined.
  return listener!;
}

test("an action that was decided elsewhere is no longer pending in the chat", () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  const store = unheardStore();
  const chat = store.chat(0);
  const action = (id: number, state: ActionRecord["state"]): ActionRecord => ({
    id,
    type: "action",
    state,
    description: { title: "Send a mail", awaitDecision: true },
    createdAt: new Date(0),
  });
  const ask = (id: number, state: ActionRecord["state"]): ChatMessage => ({
    ...at(id),
    author: agent(),
    type: "action",
    actionId: id,
    actionLog: action(id, state),
  });
  // Set directly, without a connection. The map is keyed by sequence, as the store expects.
  chat.messages = new Map([ask(0, "pending"), ask(1, "approved")].map((entry) => [entry.sequence, entry]));
  expect(blockedReason(store.messagesOf(chat))).not.toBe("");
  // The message of action 0 still says "pending", but the newer record says it was rejected. The
  // reverse for action 1: an older "pending" record must not reopen an action that its message
  // shows as approved. Nothing blocks afterwards.
  store.showActions([action(0, "rejected"), action(1, "pending")]);
  expect(blockedReason(store.messagesOf(chat))).toBe("");
});

test("messages that this page can't show are skipped", () => {
  const store = unheardStore();
  const chat = store.chat(0);
  // Between two valid messages, each entry breaks one rule: an unknown type, no text, a tool call
  // that is null, no author, and an action without its log.
  const entries = [
    said(0, "Hello"),
    { ...at(1), author: agent(), type: "hologram" },
    { ...at(2), author: agent(), type: "message" },
    { ...at(3), author: agent(), type: "message", message: "", toolCalls: [null] },
    { ...at(4), type: "message", message: "Nobody" },
    { ...at(5), author: agent(), type: "action", actionId: 1 },
    said(6, "Hi", agent()),
  ];
  chat.messages = new Map((entries as ChatMessage[]).map((entry) => [entry.sequence, entry]));
  expect(buildTimeline(store.messagesOf(chat), []).map(({ key }) => key)).toEqual(["msg-0-0", "msg-0-6"]);
});

test("streamed code is cleared when the answer ends or restarts", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const shown: (string | null)[] = [];
  const store = unheardStore((_id, code) => shown.push(code));
  const listener = follow(store);
  // Three events that end the streamed code. The first two leave the turn running, so the next
  // round can stream again; the last one ends the turn.
  const ends: [string, () => unknown][] = [
    ["the model is busy", () => listener.stream(0, { type: "modelBusy", seconds: 2 })],
    ["what it said until then is saved", () => listener.message(said(1, "Stopped", agent()))],
    ["its turn is over", () => listener.metadata(chat)],
  ];
  // Starts the turn. The metadata names the working agent before anything is streamed.
  await listener.metadata({ ...chat, activeAgent: { id: "pro" } });
  for (const [how, end] of ends) {
    await listener.stream(0, { type: "toolCallStarted", toolCallId: how, toolName: "executeCode" });
    await listener.stream(0, { type: "toolCodeDelta", toolCallId: how, delta: how });
    await end();
  }
  // Each piece of code must be followed by null before the next one appears. Ending only with null
  // would not be enough, since old code would stay on screen in between.
  expect(shown).toEqual(ends.flatMap(([how]) => [how, null]));
  store.close();
});

test("each answer of a turn has its own thinking time", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  // Only `Date` is faked, so that the test sets the thinking time itself while timers and promises
  // keep working.
  vi.useFakeTimers({ toFake: ["Date"] });
  const store = unheardStore();
  try {
    const listener = follow(store);
    await listener.metadata({ ...chat, activeAgent: { id: "pro" } });
    for (const [sequence, seconds] of [
      [1, 5],
      [2, 2],
    ] as const) {
      await listener.stream(0, { type: "reasoningDelta", delta: "Flour first" });
      vi.advanceTimersByTime(seconds * 1_000);
      await listener.message({ ...said(sequence, "Flour", agent()), reasoning: "Flour first" } as ChatMessage);
    }
    // Maps the sequence of an answer to its seconds. The second entry is 2 and not 7, so the clock
    // starts again for each answer.
    expect([...store.chat(0).thought]).toEqual([
      [1, 5],
      [2, 2],
    ]);
  } finally {
    // In `finally`, because a faked `Date` left behind by a failed check would affect the tests
    // that follow.
    store.close();
    vi.useRealTimers();
  }
});

test("after a lost connection, only drafts remain that the server still has", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const store = unheardStore();
  // Uses one number as both timestamp and content, so a draft can be recognized by its time alone.
  const edit = (listener: ChatListener, time: number) => listener.draftUpdate(0, new Date(time), ada, new Uint8Array([time]));
  const before = follow(store);
  await before.streamGeneration(1);
  for (const time of [1, 2]) await edit(before, time);
  // Following again with the same store stands for the new connection. The list still contains the
  // chat, so the chat itself remains.
  const after = follow(store, Promise.resolve([chat]));
  const times = () => store.chat(0).drafts.map(({ timestamp }) => timestamp.getTime());
  // The server may have the same generation. Until it has sent all drafts, none is removed.
  void after.streamGeneration(1);
  expect(times()).toEqual([1, 2]);
  // The server sends only draft 2 again. Draft 1 is missing from what it has, so it must go, while
  // 2 must not appear twice.
  void edit(after, 2);
  // The removal doesn't have to happen at once, so the check is repeated until it holds.
  await expect.poll(times).toEqual([2]);
  store.close();
});

test("the files that an agent has written are known until its next turn, also those that no frame has shown", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const store = unheardStore();
  const listener = follow(store);
  await listener.metadata({ ...chat, activeAgent: { id: "pro" } });
  // The second file becomes active before any frame could show the first. Both must be remembered,
  // not just the latest.
  for (const filename of ["client.js", "shop.png"])
    await listener.stream(0, { type: "setActiveFile", file: { workpieceId: 1, filename } });
  // The end of the turn keeps the list of files. Only the start of the next turn, below, empties
  // it.
  await listener.metadata(chat);
  expect([...store.chat(0).writtenFiles]).toEqual(["client.js", "shop.png"]);
  await listener.metadata({ ...chat, activeAgent: { id: "pro" } });
  expect([...store.chat(0).writtenFiles]).toEqual([]);
  store.close();
});

test("a stale chat list response doesn't overwrite newer events", async () => {
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const store = unheardStore();
  // Keeps the response open, so that the test decides when the list arrives: after the event.
  const { promise: list, resolve } = Promise.withResolvers<ChatMetadata[]>();
  const listener = follow(store, list);
  await listener.metadata(chat);
  // For chat 0 the response still names a working agent, which the event has already contradicted.
  // No event has mentioned chat 1, so it is known only from here.
  resolve([
    { ...chat, activeAgent: { id: "pro" } },
    { ...chat, id: 1 },
  ]);
  await vi.waitFor(() => expect(store.listed).toBe(true));
  // Chat 0 keeps the metadata of the event, and chat 1 is added from the list. The late response
  // is thus merged per chat, neither dropped as a whole nor taken as a whole.
  expect([...store.chats.values()].map(({ metadata }) => metadata)).toEqual([chat, { ...chat, id: 1 }]);
  store.close();
});
