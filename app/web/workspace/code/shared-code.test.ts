/*
 * Tests how local edits, chat drafts and the server's code stay consistent when calls are slow,
 * fail or overlap. Most tests connect SharedCode clients to a simulated server, edit the Yjs
 * documents on either side and wait until they agree. The tests of the outbox alone pass it a send
 * function and, for timing, use fake timers. Module state such as the map of outboxes outlives a
 * single test, so workspace ids matter.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import * as Y from "yjs";
import type { CodeListener } from "../../../../server-api/index.ts";
import { NO_CHAT_CODE } from "../../conversation/chat-code.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { fileOperations } from "./file-operations.ts";
import { FileChanges, fileDiffers, filesIn } from "./files.ts";
import { Outbox } from "./outbox.ts";
import { SharedCode } from "./shared-code.ts";

// Frames become timers. Both stubs belong together, because clearTimeout needs the handle that
// setTimeout returned.
vi.stubGlobal("requestAnimationFrame", (work: () => void) => setTimeout(work));
vi.stubGlobal("cancelAnimationFrame", clearTimeout);
// The outbox logs each failed send, and several tests cause such failures on purpose.
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** A simulated server with one document for all clients. */
class Peer {
  document = new Y.Doc();
  /**
   * Edits of chats are only recorded here. They change neither the document nor what listeners
   * receive.
   */
  drafts: { chatId: number; update: Uint8Array }[] = [];
  /** Thrown by calls that send edits. */
  failure: Error | null = null;
  #version = 1;
  #listeners = new Set<CodeListener>();
  constructor(files: Record<string, string>) {
    for (const [name, text] of Object.entries(files)) filesIn(this.document, "1").set(name, new Y.Text(text));
  }
  edit(work: (files: Y.Map<Y.Text>) => void) {
    // The state vector from before the work limits the reported update to what the work added.
    const before = Y.encodeStateVector(this.document);
    work(filesIn(this.document, "1"));
    this.#tell(Y.encodeStateAsUpdate(this.document, before));
  }
  #tell(update: Uint8Array) {
    this.#version++;
    for (const listener of this.#listeners) void listener.update({ update, version: this.#version });
  }
  object() {
    return {
      subscribeToCode: async (listener: CodeListener) => {
        // Subscribing fails as well, which lets a test open a workspace in the phase "failed".
        if (this.failure) throw this.failure;
        // The listener gets the full document and ready() before it is registered, so no single
        // edit can reach it earlier.
        await listener.update({ update: Y.encodeStateAsUpdate(this.document), version: this.#version });
        await listener.ready();
        this.#listeners.add(listener);
        return { [Symbol.dispose]: () => void this.#listeners.delete(listener) };
      },
      updateCode: async (update: Uint8Array, chatId?: number) => {
        // The failure is read one microtask later, so a call never changes the document
        // synchronously. Tests rely on this to make concurrent edits.
        await Promise.resolve();
        if (this.failure) throw this.failure;
        // Compares with undefined, because 0 is a valid chat id in these tests.
        if (chatId !== undefined) return void this.drafts.push({ chatId, update });
        Y.applyUpdate(this.document, update);
        // The sender hears its own edit too, as the confirmation that it has arrived. Applying it
        // again changes nothing in Yjs.
        this.#tell(update);
      },
    } as unknown as WorkspaceStub;
  }
}

let workspaces = 0;
/**
 * Each call gets a new id by default, so that clients don't share an outbox. Passing the same id
 * twice simulates returning to a workspace.
 */
async function open(peer: Peer, id = `workspace ${++workspaces}`) {
  const code = new SharedCode(id, () => {});
  code.follow(peer.object());
  await vi.waitFor(() => expect(code.get().phase).not.toBe("loading"));
  return code;
}
/**
 * Null means that there is no document, undefined that the file is missing.
 */
const textIn = (document: Y.Doc | null, name: string) => document && filesIn(document, "1").get(name)?.toString();

test("edits are sent in order and merged per chat, failed ones are retried, refused ones don't block the queue", async () => {
  const document = new Y.Doc();
  const made: Uint8Array[] = [];
  document.on("update", (update: Uint8Array) => void made.push(update));
  // Makes seven updates of one letter each. Each builds on the one before, so a skipped or
  // reordered update would show in the server's text.
  for (const letter of "abcdefg") document.getText("all").insert(document.getText("all").length, letter);
  const calls: { text: string; chatId: number | null }[] = [];
  const server = new Y.Doc();
  let failure: Error | null = new Error("WebSocket closed");
  const outbox = new Outbox();
  outbox.connect(async (update, chatId) => {
    if (failure) throw failure;
    Y.applyUpdate(server, update);
    calls.push({ text: server.getText("all").toString(), chatId });
  });
  // The first call tries to send "a" before the others are queued. Its failure keeps it at the
  // head, so the next attempt merges "a" with "b", then "c" with "d" for chat 4, and sends "e"
  // alone.
  for (const [at, chatId] of [null, null, 4, 4, null].entries()) void outbox.sendCodeUpdates(made[at]!, chatId);
  await vi.waitFor(() => expect(outbox.connectionIssue).toBe(true));
  failure = null;
  // Sends now instead of waiting for the retry timer.
  await outbox.sendCodeUpdates();
  expect(calls).toEqual([
    { text: "ab", chatId: null },
    { text: "abcd", chatId: 4 },
    { text: "abcde", chatId: null },
  ]);
  expect(outbox.connectionIssue).toBe(false);

  failure = new Error("There is no such chat.");
  await outbox.sendCodeUpdates(made[5]!, 4);
  expect(outbox.refusals).toEqual(new Map([[4, "There is no such chat."]]));
  failure = null;
  // The refused "f" is sent again together with "g". Without it, Yjs would hold "g" back and the
  // text would stay "abcde".
  await outbox.sendCodeUpdates(made[6]!, 4);
  expect([calls.at(-1), outbox.refusals.size, outbox.isEmpty]).toEqual([{ text: "abcdefg", chatId: 4 }, 0, true]);
});

test("a hanging server is reported within seconds, and a slow one doesn't make the status flicker", async () => {
  vi.useFakeTimers();
  try {
    const outbox = new Outbox();
    const told: boolean[] = [];
    // An update without content is enough, because only the timing matters here.
    const edit = Y.encodeStateAsUpdate(new Y.Doc());
    // Four seconds is below the limit of seven after which a response counts as late.
    let answerAfter = 4_000;
    const send = () => new Promise((resolve) => setTimeout(resolve, answerAfter));
    outbox.connect(send, () => told.push(outbox.connectionIssue));
    // Queues one edit per second, so that edits are usually waiting when a response arrives.
    const write = async (seconds: number) => {
      for (let second = 0; second < seconds; second++) {
        void outbox.sendCodeUpdates(edit);
        await vi.advanceTimersByTimeAsync(1_000);
      }
    };
    await write(20);
    expect(told).toEqual([]);
    // Lets the queue drain, so that the next edit is sent at once and its delay counts from the
    // start of the slow phase.
    await vi.advanceTimersByTimeAsync(10_000);
    answerAfter = 9_000;
    // The first of these edits becomes late after 7 of the 8 seconds, before its response at 9.
    await write(8);
    expect(told).toEqual([true]);
    // Responses arrive in between, but more edits are queued each time, so the issue stays set and
    // isn't reported again.
    await write(30);
    expect(told).toEqual([true]);
    await vi.advanceTimersByTimeAsync(20_000);
    // The issue ends only with the response that leaves the queue empty.
    expect([told, outbox.isEmpty]).toEqual([[true, false], true]);
  } finally {
    // Runs after a failed expectation too, so that later tests don't inherit the fake timers.
    vi.useRealTimers();
  }
});

test("an edit stays in the chat where it was made, and survives concurrent edits of collaborators", async () => {
  const peer = new Peer({ "a.js": "one\n" });
  const code = await open(peer);
  code.showChat({ ...NO_CHAT_CODE, chatId: 0 });
  const draft = code.get().draft!;
  const text = filesIn(draft, "1").get("a.js")!;
  text.insert(0, "mine ");
  // The server's text is still "one\n", without "mine ", so position 4 is its end.
  peer.edit((files) => files.get("a.js")!.insert(4, "theirs\n"));
  await vi.waitFor(() => expect(peer.drafts.length).toBe(1));
  // The server has accepted the edit, but hasn't reported it yet.
  peer.edit((files) => files.get("a.js")!.insert(0, "more "));
  // The document must stay the same object, because an open editor's text belongs to it.
  expect(code.get().draft).toBe(draft);
  expect(text.toString()).toContain("mine ");
  expect(fileDiffers(filesIn(code.base, "1"), filesIn(draft, "1"), "a.js")).toBe(true);

  code.showChat({ ...NO_CHAT_CODE, chatId: 7 });
  // This text still belongs to the draft of chat 0, although chat 7 is shown. The edit must go to
  // chat 0.
  text.insert(0, "late ");
  await vi.waitFor(() => expect(peer.drafts.map(({ chatId }) => chatId)).toEqual([0, 0]));
  expect(textIn(code.get().draft, "a.js")).toBe("more one\ntheirs\n");
  expect(textIn(peer.document, "a.js")).toBe("more one\ntheirs\n");
});

test("a draft contains exactly its updates, also after one was replaced, saved or discarded", async () => {
  const peer = new Peer({ "a.js": "base" });
  const code = await open(peer);
  // Returns an update that inserts the word into a copy of the server's code. The updates don't
  // contain each other, so a draft can hold either one alone.
  const entry = (word: string) => {
    const document = new Y.Doc();
    Y.applyUpdate(document, Y.encodeStateAsUpdate(peer.document));
    const before = Y.encodeStateVector(document);
    filesIn(document, "1").get("a.js")!.insert(0, word);
    return Y.encodeStateAsUpdate(document, before);
  };
  const [first, other] = [entry("first "), entry("other ")];
  const chat = { ...NO_CHAT_CODE, chatId: 3 };
  const shown = () => textIn(code.get().draft, "a.js");
  code.showChat({ ...chat, drafts: [first] });
  expect(shown()).toBe("first base");
  const living = code.get().draft;
  // The copy has equal bytes in another array, and has moved from drafts to proposed. Neither may
  // cause a new document.
  code.showChat({ ...chat, proposed: [first.slice()] });
  expect(code.get().draft).toBe(living);
  // Yjs can't take back an applied update, so "first " disappears only if the draft is built anew.
  code.showChat({ ...chat, drafts: [other] });
  expect(shown()).toBe("other base");
  // The streaming document has only its own update on top of the base, not the draft's "other ".
  code.showChat({ ...chat, drafts: [other], streaming: [first] });
  expect([shown(), textIn(code.get().streaming, "a.js")]).toEqual(["other base", "first base"]);
  code.showChat(chat);
  expect([shown(), code.get().streaming]).toEqual(["base", null]);
});

test("unsent edits are persisted until they are sent", async () => {
  vi.useFakeTimers();
  const kept: number[] = [];
  // push returns the new length, which is above 0, so each attempt to persist counts as
  // successful.
  const outbox = new Outbox((waiting) => kept.push(waiting.length) > 0);
  const edit = Y.encodeStateAsUpdate(new Y.Doc());
  void outbox.sendCodeUpdates(edit);
  void outbox.sendCodeUpdates(edit);
  await vi.advanceTimersByTimeAsync(5_000);
  outbox.connect(async () => {});
  await outbox.sendCodeUpdates();
  await vi.advanceTimersByTimeAsync(5_000);
  // Both edits share one delayed write, hence 2. After sending, another write with an empty list
  // clears the stored edits.
  expect(kept).toEqual([2, 0]);
  vi.useRealTimers();
});

test("a new file that is replaced by a collaborator's file of the same name gets a free name", async () => {
  const peer = new Peer({ "a.js": "" });
  // With ids 1 and 2, the collaborator's file wins the name.
  const code = await open(peer);
  // Yjs keeps the value of the client with the higher id.
  [code.base.clientID, peer.document.clientID] = [1, 2];
  code.create(filesIn(code.base, "1"), "utils.ts", "mine");
  const mine = filesIn(code.base, "1").get("utils.ts")!;
  // The server hasn't applied the new file yet, so both sides set the same key concurrently.
  peer.edit((files) => files.set("utils.ts", new Y.Text("theirs")));
  const files = { "a.js": "", "utils.ts": "theirs", "utils-2.ts": "mine" };
  await vi.waitFor(() => expect(filesIn(peer.document, "1").toJSON()).toEqual(files));
  expect(filesIn(code.base, "1").toJSON()).toEqual(files);
  // The replaced text object must still lead to the file's new name, as an open editor may hold
  // it.
  expect(code.renamedTo(mine, filesIn(code.base, "1"))).toBe("utils-2.ts");
});

test("a file keeps its id when it is renamed, also by two people at the same time", async () => {
  const peer = new Peer({ "a.js": "", "b.js": "" });
  const people = await Promise.all([open(peer), open(peer)]);
  const operations = people.map((code) => fileOperations(code, filesIn(code.base, "1")));
  const opened = people.map((code) => filesIn(code.base, "1").get("a.js")!);
  operations[0]!.rename("a.js", "c.js");
  // Two renames in a row check that the id is passed on each time, not just once.
  operations[0]!.rename("c.js", "d.js");
  filesIn(people[0]!.base, "1").get("d.js")!.insert(0, "words");
  await vi.waitFor(() => expect(people[1]!.renamedTo(opened[1]!, filesIn(people[1]!.base, "1"))).toBe("d.js"));

  operations[0]!.rename("d.js", "one.js");
  // Runs before the other rename can arrive, so both start from "d.js". Everyone must end up with
  // one file instead of two copies.
  operations[1]!.rename("d.js", "two.js");
  for (const { base } of [...people.map(({ base }) => ({ base })), { base: peer.document }])
    await vi.waitFor(() => expect(filesIn(base, "1").toJSON()).toEqual({ "b.js": "", "one.js": "words" }));
});

test("edits that a lost connection held back are sent by the next page that opens the workspace", async () => {
  const peer = new Peer({ "a.js": "" });
  const code = await open(peer, "left");
  peer.failure = new Error("WebSocket closed");
  filesIn(code.base, "1").get("a.js")!.insert(0, "kept");
  await vi.waitFor(() => expect(code.get().connectionIssue).toBe(true));
  // Closing leaves the unsent edit in the outbox, which is kept by workspace id.
  code.close();
  // The server still fails, so this opens without code. The edit has to wait until the retry
  // succeeds.
  const failed = await open(peer, "left");
  expect(failed.get().phase).toBe("failed");
  peer.failure = null;
  failed.retry();
  await vi.waitFor(() => expect(textIn(peer.document, "a.js")).toBe("kept"));
  expect([textIn(failed.base, "a.js"), failed.get().connectionIssue]).toEqual(["kept", false]);
});

test("only Yjs texts are listed as files", () => {
  const document = new Y.Doc();
  const files = filesIn(document, "1");
  files.set("a.js", new Y.Text("a"));
  // The cast gets a number past the type of the map, as its content isn't checked at runtime.
  (files as Y.Map<unknown>).set("b.js", 42);
  // The same map serves as both sides, so the remaining file is "unchanged".
  expect(new FileChanges(files, files).get()).toEqual({ names: ["a.js"], fileChangeStatuses: new Map([["a.js", "unchanged"]]) });
});
