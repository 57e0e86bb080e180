/*
 * Tests hooks from end to end: a scripted model binds them, the test approves them, and events of
 * a simulated drive or schedule then call the app. Each test starts with `begin`, queues the
 * model's replies before the message that needs them, and approves the resulting action by its id.
 * What an app has heard is read back through its own `texts` method. Delivery isn't immediate, so
 * most expectations are polled.
 */
import type { RpcStub } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import type { AccountApi, ChatMessage } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { connectDrive, idle, serve, writeApp } from "../testing.ts";

const PLAN = "https://drive.example/documents/spring-launch-plan";
/**
 * `heard` throws on “broken” before it stores anything, so a failed event leaves no text behind.
 * `tick` returns at once the first time, but from the second stored text on it stays unfinished
 * for ten minutes, long enough for a restart to interrupt it. `answer` changes the document that
 * woke it, which is what makes a loop possible. The code reads `env.PLAN`, so the connection must
 * be bound under that name.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  heard({ title, text }) {
    if (text === "broken") throw new Error("I can’t read this.");
    this.ctx.storage.kv.put("texts", [...this.texts(), title + ": " + text]);
  }
  tick() {
    this.heard({ title: "It is", text: "time" });
    if (this.texts().length > 1) return new Promise((done) => setTimeout(done, 600_000));
  }
  answer({ text }) { return this.env.PLAN.replaceText({ text: text + "." }); }
  texts() { return this.ctx.storage.kv.get("texts") ?? []; }
  write(text) { return this.env.PLAN.replaceText({ text }); }
}`;
type App = Record<string, (...values: unknown[]) => Promise<unknown>>;

async function begin() {
  const model = await startModel();
  const server = await serve();
  const { api, token } = await server.signUp();
  const workspace = await api.newBrimlo();
  const app = await writeApp(workspace, "Launch", { "server.js": SERVER });
  // What the agent was told by its latest tool call: the last result in the newest request to the
  // model. Read it only after `idle`, when that request has been made.
  const lastResult = () => model.requests.at(-1)!.results.at(-1);

  /** Lets an agent bind the hook. Returns the chat's id while the hook waits for approval. */
  async function bind(chat: number | null, args: object) {
    // `args` comes last, so a test can replace any default, for example the entrypoint.
    const hook = { name: "setBindingHook", args: { bindingName: "PLAN", event: "changed", entrypoint: "heard", ...args } };
    // Two replies for one turn: the first calls the tool, the second ends the turn once the tool
    // has answered. They are queued before the chat gets its message, because that message starts
    // the turn.
    model.say({ calls: [hook] }, { text: "Done." });
    const id = chat ?? (await workspace.newChat("Tell the app of changes", "velmo/pro"));
    if (chat !== null) await workspace.sendChatMessage(id, "Again", "velmo/pro");
    return id;
  }
  const entryOf = async (chat: number) =>
    (await workspace.getChatHistory(chat)).messages.findLast(
      (entry): entry is Extract<ChatMessage, { type: "action" }> => entry.type === "action",
    )?.actionLog;

  /** Simulates a change in the drive by another app. */
  async function editor(account: RpcStub<AccountApi>, accountId: string) {
    // The editor lives in a workspace of its own. Its writes therefore come from another app than
    // the one under test, which would get no events for its own changes.
    const elsewhere = await account.newBrimlo();
    const other = await writeApp(elsewhere, "Editor", { "server.js": SERVER });
    const connection = (await elsewhere.newGatekeeper(accountId, PLAN))!;
    await other.bindWithSuggestedName(await connection.getId());
    await elsewhere.newChat("Hello", null);
    // The tag is the name of the connection's method. Without this rule, each `write` would wait
    // for somebody to approve it.
    await elsewhere.setAutoApprovedActionKind(await connection.getId(), { tag: "replaceText", label: "" });
    const running = (await other.connectToBrimlo()) as unknown as App;
    return (text: string) => running.write!(text);
  }
  return { model, server, token, api, workspace, app, bind, entryOf, editor, lastResult };
}

test("an event calls the app's method after approval, while the hook is enabled", async () => {
  const { api, workspace, app, bind, entryOf, editor, lastResult } = await begin();
  const account = await connectDrive(api);
  const connection = (await workspace.newGatekeeper(account, PLAN))!;
  const gatekeeperId = await connection.getId();
  await app.bindWithSuggestedName(gatekeeperId);
  const running = (await app.connectToBrimlo()) as unknown as App;
  const write = await editor(api, account);

  // The class has no such method, so the tool fails and the agent reads why.
  const chat = await bind(null, { entrypoint: "nothing" });
  await idle(workspace);
  expect(lastResult()).toContain("no method nothing");
  await bind(chat, {});
  const asked = await vi.waitFor(async () => {
    const action = await entryOf(chat);
    expect(action).toMatchObject({ type: "bindHook", state: "pending", description: { title: "When the document changes" } });
    return action!;
  }, 10_000);
  // Must never be heard. The exact list in `texts("first")` below would fail if this change were
  // delivered late, after the approval.
  await write("before anybody agreed");
  await workspace.approveAction(asked.id);
  await idle(workspace);
  const [hook] = await workspace.listHooks();
  expect(hook).toMatchObject({ brimloId: await app.getId(), gatekeeperId, enabled: true, resourceTitle: "Spring launch plan" });
  expect(await entryOf(chat)).toMatchObject({ state: "approved", hookId: hook!.id, enabled: true });

  await write("first");
  // Compares the whole list in order, so it also proves that nothing else was heard:
  // `texts("first")` expects exactly “Spring launch plan: first”.
  const texts = (...expected: string[]) =>
    vi.waitFor(async () => expect(await running.texts!()).toEqual(expected.map((text) => `Spring launch plan: ${text}`)), 10_000);
  await texts("first");
  // An error in the callback is shown once, and later events are still delivered.
  await write("broken");
  await vi.waitFor(async () => expect((await workspace.listHooks())[0]!.problem).toBe("I can’t read this."), 10_000);
  await workspace.disableHook(hook!.id);
  expect(await entryOf(chat)).toMatchObject({ enabled: false });
  await write("unheard");
  await workspace.enableHook(hook!.id);
  // Proves two things at once: the hook delivers again, and “unheard” isn't made up for after
  // enabling, since the list goes straight from “first” to “second”.
  await write("second");
  await texts("first", "second");
  expect((await workspace.listHooks())[0]!.problem).toBeUndefined();

  // An app gets no events for its own changes.
  await workspace.setAutoApprovedActionKind(gatekeeperId, { tag: "replaceText", label: "" });
  await running.write!("my own");
  // An event that doesn't come can't be waited for. This later change is the marker: once “third”
  // has arrived without “my own” in the list, the app's own change was skipped.
  await write("third");
  await texts("first", "second", "third");

  // Without the connection, the hook is deleted.
  await app.unbind("PLAN");
  expect(await workspace.listHooks()).toEqual([]);
  expect((await entryOf(chat))!.hookId).toBeUndefined();
  await expect(workspace.enableHook(hook!.id)).rejects.toThrow("doesn’t exist any more");
}, 60_000);

test("a hook is deleted with its connection, however that is removed, and can't be bound without it", async () => {
  const { model, api, workspace, app, bind } = await begin();
  const account = await connectDrive(api);
  const gatekeeperId = await (await workspace.newGatekeeper(account, PLAN))!.getId();
  // Accepts all that the chat proposes, up to its last message, and returns the version that this
  // merge created. The undo below needs that number.
  const accept = async (chat: number) => {
    const { messages } = await workspace.getChatHistory(chat);
    await workspace.mergeChanges(chat, messages.at(-1)!.sequence, { acceptConflicts: true });
    const merge = (await workspace.getChatHistory(chat)).messages.findLast(({ type }) => type === "merge");
    return (merge as Extract<ChatMessage, { type: "merge" }>).version;
  };
  // Mirrors the ids of the workspace's actions, which count from 1. Each bound hook asks once, so
  // `agree` must be called exactly once per `bind`, or the ids no longer match.
  let asked = 0;
  async function agree() {
    asked++;
    await vi.waitFor(async () => await workspace.approveAction(asked), 10_000);
    await idle(workspace);
    expect(await workspace.listHooks()).toHaveLength(1);
  }

  const chat = await workspace.newChat("Connect the plan", null);
  // Bound within a chat, the connection is only a proposal until `accept` merges it.
  await app.bindWithSuggestedName(gatekeeperId, chat);
  const version = await accept(chat);
  const agent = await bind(null, {});
  await agree();
  // After an undo, the connection is a proposed change in its chat again. The hook is paused until it is accepted.
  await workspace.restoreCode(version - 1, version);
  expect(await workspace.listHooks()).toMatchObject([{ obstacle: expect.stringContaining("no longer has this connection") }]);
  await accept(chat);
  expect(await workspace.listHooks()).toEqual([expect.not.objectContaining({ obstacle: expect.anything() })]);

  const file = { filename: "connections.json" };
  // The agent empties the app's list of connections by writing the file instead of unbinding. That
  // is a proposal too: the hook outlives the agent's turn and goes only when the chat is accepted.
  model.say(
    { calls: [{ name: "readFile", args: file }] },
    { calls: [{ name: "writeFile", args: { ...file, content: "{}" } }] },
    { text: "Out." },
  );
  const other = await workspace.newChat("Take it out", "velmo/pro");
  await idle(workspace);
  expect(await workspace.listHooks()).toHaveLength(1);
  await accept(other);
  expect(await workspace.listHooks()).toEqual([]);

  // After reconnecting the account, the hook works again.
  await app.bindWithSuggestedName(gatekeeperId);
  await bind(agent, {});
  await agree();
  await api.disconnectAccount(account);
  const gone = expect.stringContaining("its account was disconnected");
  expect(await workspace.listHooks()).toMatchObject([{ gatekeeperId, obstacle: gone }]);
  expect(await app.listBindings()).toMatchObject([{ name: "PLAN", problem: gone, resourceUrl: PLAN }]);
  // `create` in gatekeepers.ts finds the broken connection to the same URL and repairs it under
  // its old id. The binding and the hook, which refer to that id, therefore work again without
  // being made anew.
  const again = (await workspace.newGatekeeper(await connectDrive(api), PLAN))!;
  expect(await app.bindWithSuggestedName(await again.getId(), null, "PLAN")).toBe("PLAN");
  expect((await workspace.listHooks())[0]!.obstacle).toBeUndefined();
  expect(await app.listBindings()).toEqual([expect.not.objectContaining({ problem: gone })]);
  await app.unbind("PLAN");

  await app.bindWithSuggestedName(gatekeeperId);
  await bind(agent, {});
  // This request stays unapproved. It has to exist before the connection is taken away, or the
  // approval below would fail for another reason. Two hooks were agreed to before, so its id is 3.
  await vi.waitFor(async () => expect((await workspace.getChatHistory(agent)).messages.at(-1)!.type).toBe("action"), 10_000);
  await app.unbind("PLAN");
  await expect(workspace.approveAction(asked + 1)).rejects.toThrow("no longer has this connection");
  expect(await workspace.listHooks()).toEqual([]);
}, 60_000);

test("events stop when the account leaves the workspace; a proposed app gets them before it is accepted", async () => {
  const { model, server, workspace, editor } = await begin();
  const { api: noor } = await server.signUp("noor");
  const hers = await connectDrive(noor);
  await workspace.addCollaborator("noor", "build");
  const write = await editor(noor, hers);
  const visit = await noor.openBrimlo((await workspace.getMetadata()).id);
  await visit.newGatekeeper(hers, PLAN);

  const call = (name: string, args: object) => ({ name, args: { brimlo: "Notes", ...args } });
  // The order of the calls matters: the app must exist before it gets its code and connection, and
  // the hook needs both.
  model.say(
    {
      calls: [
        { name: "createBrimlo", args: { title: "Notes" } },
        call("writeFile", { filename: "server.js", content: SERVER }),
        call("setBrimloBinding", { source: "Spring launch plan", name: "PLAN" }),
        call("setBindingHook", { bindingName: "PLAN", event: "changed", entrypoint: "heard" }),
      ],
    },
    { text: "Ready." },
  );
  const chat = await workspace.newChat("Keep every version of the plan", "velmo/pro");
  await vi.waitFor(async () => await workspace.approveAction(1), 10_000);
  await idle(workspace);
  const [hook] = await workspace.listHooks();
  const notes = workspace.getBrimlo(hook!.brimloId);
  const draft = (await notes.connectToBrimlo(chat)) as unknown as App;
  // An open page reads the app after more than a second. Reading must not create data.
  await new Promise((resolve) => setTimeout(resolve, 1_100));
  expect(await draft.texts!()).toEqual([]);
  await write("first");
  await vi.waitFor(async () => expect(await draft.texts!()).toEqual(["Spring launch plan: first"]), 10_000);

  await workspace.removeCollaborator((await noor.whoami()).id, []);
  await write("private");
  // Nothing can be polled for here, as the list should stay the same, so the test waits a fixed
  // time. Noor's own workspace still lets her write, which means that the event is withheld and
  // not the change.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await draft.texts!()).toEqual(["Spring launch plan: first"]);
  // Discarding an app deletes its hooks.
  await workspace.revertChanges(chat, 0);
  expect(await workspace.listHooks()).toEqual([]);
}, 60_000);

test("a schedule calls an app once for all times missed while the server was off, and an interrupted call is reported", async () => {
  const { model, server, token, api, workspace } = await begin();
  await api.provisionAmbientAccount("scheduler");
  const hook = { bindingName: "CLOCK", event: "time", entrypoint: "tick", input: { time: "9:00", days: "" } };
  model.say(
    {
      calls: [
        { name: "setBrimloBinding", args: { source: "Scheduled Tasks", name: "CLOCK" } },
        { name: "setBindingHook", args: hook },
      ],
    },
    { text: "Each morning." },
  );
  const chat = await workspace.newChat("Note every morning", "velmo/pro");
  await vi.waitFor(async () => await workspace.approveAction(1), 10_000);
  await idle(workspace);
  const [bound] = await workspace.listHooks();
  expect(bound!.description.title).toBe("Every day at 09:00");
  const { id } = await workspace.getMetadata();

  // Only the date is faked. Real timers keep running, so `vi.waitFor` still works. Three days
  // ahead, several mornings were missed, yet `hears` expects a single text.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 24 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const reopen = async () => (await server.connect().authenticate(token)).openBrimlo(id);
  const hears = async (...texts: string[]) => {
    const app = (await (await reopen()).getBrimlo(bound!.brimloId).connectToBrimlo(chat)) as unknown as App;
    await vi.waitFor(async () => expect(await app.texts!()).toEqual(texts), 10_000);
  };
  await server.restart();
  await hears("It is: time");

  // The second call stores its text and then, with two texts in the list, doesn't finish. The
  // restart after `hears` cuts it off, which gives the problem expected at the end.
  vi.setSystemTime(Date.now() + 24 * 60 * 60_000);
  await server.restart();
  await hears("It is: time", "It is: time");
  await server.restart();
  expect((await (await reopen()).listHooks())[0]!.problem).toBe("Velmo’s server stopped before the app had finished.");
}, 60_000);

test("apps that trigger each other in an endless loop are stopped", async () => {
  const { model, api, workspace, app, editor } = await begin();
  const account = await connectDrive(api);
  const gatekeeperId = await (await workspace.newGatekeeper(account, PLAN))!.getId();
  const other = await writeApp(workspace, "Other", { "server.js": SERVER });
  for (const each of [app, other]) await each.bindWithSuggestedName(gatekeeperId);
  const hook = { bindingName: "PLAN", event: "changed", entrypoint: "answer" };
  const bind = (brimlo: string) => ({ name: "setBindingHook", args: { ...hook, brimlo } });
  model.say({ calls: [bind("Launch"), bind("Other")] }, { text: "Both answer." });
  await workspace.newChat("Let both answer", "velmo/pro");
  for (const action of [1, 2]) await vi.waitFor(async () => await workspace.approveAction(action), 10_000);
  await idle(workspace);
  // Lets the apps answer without a person. Otherwise the first answer would wait for approval and
  // no loop would arise.
  await workspace.setAutoApprovedActionKind(gatekeeperId, { tag: "replaceText", label: "" });
  // Both apps hear “Hello” and write “Hello.”. Each of these changes wakes the other app, which
  // adds one more full stop, and so on.
  await (await editor(api, account))("Hello");
  await vi.waitFor(async () => {
    const stopped = (await workspace.listHooks()).filter(({ enabled }) => !enabled);
    // Either app may be the one that is switched off, so the test accepts any disabled hook with
    // this message.
    expect(stopped.map(({ problem }) => problem)).toContain("It was switched off: apps woke each other again and again.");
  }, 20_000);
}, 60_000);
