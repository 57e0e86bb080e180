/*
 * Drives a running server through its RPC API and checks who may use a workspace's connections,
 * when an action waits for approval, and in whose name apps, agents and scheduled tasks act. Most
 * tests share one setup function that supplies a scripted model, a server, an owner and a
 * workspace. A test queues the model's replies first, then sends a chat message or calls an app,
 * and then waits for the workspace to be idle or polls with a time limit before it reads results.
 * Replies therefore have to be queued before the step that uses them. The run times at the end are
 * checked without a server.
 */
import { join } from "node:path";
import { RpcStub, RpcTarget } from "capnweb";
import Database from "libsql";
import { expect, type Mock, test, vi } from "vitest";
import * as Y from "yjs";
import type { ActionRecord, ActionsListener, ChatMessage, ObserverNeed, Workspace } from "../../server-api/index.ts";
import { startModel, type ToolCall } from "../../tests/model-server.ts";
import { nextRun } from "../simulated-services/scheduler.ts";
import { connectDrive, idle, serve, WithAccount, writeApp } from "../testing.ts";

/**
 * The test's own copy of the workspace's action records, which the server fills by calling
 * `entry`. Records are keyed by id, so a newer record of an action replaces the older one and
 * keeps its place in the map. Lookups thus see the latest state, in the order in which the actions
 * first arrived.
 */
class Actions extends RpcTarget implements ActionsListener {
  known = new Map<number, ActionRecord>();
  entry(action: ActionRecord) {
    this.known.set(action.id, action);
  }
  /**
   * Nothing to do here, because the tests poll `known` instead of waiting for this call.
   */
  ready() {}
  /**
   * Joins type, state and title into text such as “action pending: Schedule “Numbers””, so one
   * comparison also proves that no other action was recorded.
   */
  states = () => [...this.known.values()].map(({ type, state, description }) => `${type} ${state}: ${description.title}`);
}

/**
 * Tests that read this document look for “the new shop window” in its text, and its title doubles
 * as the connection name that agents use.
 */
const PLAN = "https://drive.example/documents/spring-launch-plan";

/**
 * Each call starts a new model, server and workspace. Tests rely on that when they approve action
 * 1 as the first one or compare exact numbers of chats and runs. The listener subscribes from 0
 * before any action exists, so `actions` misses none.
 */
async function begin() {
  const model = await startModel();
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const actions = new Actions();
  await workspace.subscribeToActions(actions, 0);
  // Builds a model reply with a single tool call. The connection is addressed by its displayed
  // title and not by its gatekeeper id.
  const use = (method: string, input: object = {}, connection = "Spring launch plan"): { calls: ToolCall[] } => ({
    calls: [{ name: "useConnection", args: { connection, method, input } }],
  });
  // A tool's output reaches the model in the request that follows the call, so this looks at the
  // newest request each time it is called. To see a result, the agent must have gone on after the
  // tool, which is why a closing text is usually queued behind the call.
  const lastResult = () => model.requests.at(-1)!.results.at(-1);
  return { model, server, api, workspace, actions, use, lastResult };
}

test("an agent reads through a connection at once, and changes something only after approval", async () => {
  const { model, api, workspace, actions, use, lastResult } = await begin();
  const account = await connectDrive(api);
  const gatekeeper = (await workspace.newGatekeeper(account, PLAN))!;
  expect(await gatekeeper.describe()).toEqual({ title: "Spring launch plan", url: PLAN });

  // Each reply answers one model request: the first makes the agent read, the second makes it
  // write and wait, and the third is used once the write is decided.
  model.say(use("read"), use("replaceText", { text: "New plan" }), { text: "Changed." });
  const chat = await workspace.newChat("Rewrite the plan", "velmo/pro");
  const waiting = await vi.waitFor(() => {
    const found = [...actions.known.values()].find(({ state }) => state === "pending");
    // A failed expectation makes `waitFor` try again, so this also covers the time in which
    // `found` is still undefined.
    expect(found).toMatchObject({ resourceUrl: PLAN, description: { description: "New plan", awaitDecision: true } });
    return found!;
  }, 10_000);
  // The write hasn't returned yet, so the newest request is still the one that carried the output
  // of the read.
  expect(lastResult()).toContain("the new shop window");
  // Two approvals of the same action run it only once.
  const answers = await Promise.allSettled([workspace.approveAction(waiting.id), workspace.approveAction(waiting.id)]);
  // Sorted, because it doesn't matter which of the two calls wins.
  expect(answers.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  await idle(workspace);
  const entry = (await workspace.getChatHistory(chat)).messages.findLast(({ type }) => type === "action");
  expect(entry).toMatchObject({
    actionId: waiting.id,
    actionLog: { state: "approved", appliedAt: expect.any(Date), resolvedBy: { name: "Ann" } },
  });

  // A rejected action doesn't run, and the agent is told. Stopping the agent cancels its waiting action.
  model.say(use("replaceText", { text: "Worse" }), { text: "As you like." });
  await workspace.sendChatMessage(chat, "Again", "velmo/pro");
  // Takes the first pending record that it finds, so a step must have its earlier action decided
  // before it calls this. The error only makes `waitFor` try again until the 10 seconds are over.
  const pending = () =>
    vi.waitFor(() => {
      const action = [...actions.known.values()].find(({ state }) => state === "pending");
      if (!action) throw new Error("Nothing waits.");
      return action.id;
    }, 10_000);
  await workspace.rejectAction(await pending());
  await idle(workspace);
  expect(lastResult()).toContain("turned this down");
  // No closing text follows, since the agent is stopped while this action still waits.
  model.say(use("replaceText", { text: "Never" }));
  await workspace.sendChatMessage(chat, "Again", "velmo/pro");
  const left = await pending();
  await workspace.stopAgent(chat);
  // Stopping has already settled the action as rejected, so a late approval must fail instead of
  // running it. `interrupted` tells this case from a rejection by a person.
  await expect(workspace.approveAction(left)).rejects.toThrow("decided already");
  expect(actions.known.get(left)).toMatchObject({ state: "rejected", interrupted: true });

  // With an auto-approval rule, the next action of this kind runs without a question.
  await workspace.setAutoApprovedActionKind(await gatekeeper.getId(), { tag: "replaceText", label: "" });
  model.say(use("replaceText", { text: "Third plan" }), use("read"), { text: "Done." });
  await workspace.sendChatMessage(chat, "Again", "velmo/pro");
  await idle(workspace);
  // The read comes after the write in the same run, so the new text shows that the write was
  // applied although nobody called `approveAction`.
  expect(lastResult()).toContain("Third plan");
  const resolved = [...actions.known.values()].map(({ resolvedBy }) => resolvedBy?.autoApproved);
  // The records of the earlier steps have no `autoApproved` value and drop out of the filter,
  // which leaves the one action that the rule let through.
  expect(resolved.filter(Boolean)).toEqual([true]);

  // After the rule is removed, actions need approval again.
  const rule = { gatekeeperId: await gatekeeper.getId(), actionKind: { tag: "replaceText" } };
  expect(await workspace.listAutoApprovedActionKinds()).toMatchObject([rule]);
  // A kind that has a rule stays in this list and is marked as enabled, so the list alone doesn't
  // say what still needs a question.
  expect(await workspace.listPreApprovableActions()).toMatchObject([
    { ...rule, resourceTitle: "Spring launch plan", alreadyEnabled: true },
  ]);
  await workspace.removeAutoApprovedActionKind(rule.gatekeeperId, "replaceText");
  model.say(use("replaceText", { text: "Fourth plan" }), { text: "Done." });
  await workspace.sendChatMessage(chat, "Again", "velmo/pro");
  // If the rule still applied, nothing would become pending and this would run into its time
  // limit.
  await workspace.rejectAction(await pending());
  await idle(workspace);

  // A connection stops working when its account is disconnected.
  await api.disconnectAccount(account);
  model.say(use("read"), { text: "Gone." });
  await workspace.sendChatMessage(chat, "Read it", "velmo/pro");
  await idle(workspace);
  // The failed read comes back to the agent as a tool result and doesn't end its run, so the
  // refusal can be read from the next request.
  expect(lastResult()).toContain("connected to this workspace anew");
});

test("an agent requests a connection and continues with it; an agent that it starts has only the given connections", async () => {
  const { model, api, workspace, use } = await begin();
  const account = await connectDrive(api);
  const wish = { vendorId: "sample-drive", resource: "Document", reason: "To read the plan." };
  // After the first reply the agent waits for a person. The queued `read` is used only when the
  // request has been accepted, and it names a connection that doesn't exist yet at this point.
  model.say({ calls: [{ name: "requestConnection", args: wish }] }, use("read"), { text: "Read." });
  const chat = await workspace.newChat("What is planned?", "velmo/pro");
  const request = await vi.waitFor(async () => {
    const entry = (await workspace.getChatHistory(chat)).messages.find(({ type }) => type === "connectionRequest");
    // The check makes `waitFor` try again and also narrows the entry to a connection request, so
    // that `requestId` can be used below.
    if (entry?.type !== "connectionRequest") throw new Error("Nothing was asked.");
    return entry;
  }, 10_000);
  expect(request).toMatchObject({
    state: "pending",
    vendorName: "Sample Drive",
    resourceUrlPattern: "https://drive.example/documents/:document",
  });
  const stranger = { gatekeeperId: "elsewhere" };
  // A refused answer leaves the request open, so the same request can be accepted with a proper
  // gatekeeper afterwards.
  await expect(workspace.acceptConnectionRequest(request.requestId, stranger)).rejects.toThrow("isn’t one of this workspace");
  const plan = (await workspace.newGatekeeper(account, PLAN))!;
  const gatekeeperId = await plan.getId();
  await workspace.acceptConnectionRequest(request.requestId, { gatekeeperId });
  await idle(workspace);
  // Accepting let the waiting agent go on in the same chat, without another message, and its read
  // went through the new connection.
  expect(model.requests.at(-1)!.results.at(-1)).toContain("the new shop window");

  // This folder belongs to the workspace but isn't passed to the spawner below. It is there to
  // show that a started agent doesn't hear of it.
  await workspace.newGatekeeper(account, "https://drive.example/folders/recipes");
  // `env` maps the name that the started agent sees to a gatekeeper id, so the plan appears to it
  // as “PLAN” and not under its title.
  await workspace.newAgentSpawnerGatekeeper({ displayName: "Reader", modelId: "velmo/fast", env: { PLAN: gatekeeperId } });
  model.say(use("start", { prompt: "Read the plan" }, "Reader"));
  // Two agents may ask the model in either order, so this reply is tied to the prompt and not to a
  // place in the queue.
  model.sayAbout("Read the plan", { text: "I did." });
  model.say({ text: "Started." });
  await workspace.sendChatMessage(chat, "Start one", "velmo/pro");
  await vi.waitFor(async () => expect(await workspace.listChats()).toHaveLength(2), 10_000);
  await idle(workspace);
  const begunBy = new Map((await workspace.listChats()).map(({ title, spawnerName }) => [title, spawnerName]));
  // A started chat takes its prompt as title and carries the spawner's name, while a chat that a
  // person began has no spawner.
  expect(begunBy).toEqual(
    new Map([
      ["What is planned?", undefined],
      ["Read the plan", "Reader"],
    ]),
  );
  const started = model.requests.find(({ said }) => said === "Read the plan")!;
  const told = JSON.stringify(started.body.messages.at(-1));
  // The started agent is told of “PLAN” but not of the recipes folder, and it runs on the
  // spawner's model although the agent that started it uses `velmo/pro`.
  expect([told.includes("“PLAN”"), told.includes("recipes"), started.body.model]).toEqual([true, false, "velmo/fast"]);
});

test("the scheduler is added without a sign-in, and its tasks start chats", async () => {
  const { model, api, workspace, actions, use, lastResult } = await begin();
  expect((await api.listAddableGatekeepers()).map(({ id }) => id)).toEqual(["scheduler"]);
  expect(await api.getGatekeeperApp("scheduler")).toBeNull();
  await api.provisionAmbientAccount("scheduler");
  // Called twice on purpose: the second call must neither fail nor add a second scheduler, as the
  // single entry in the next check shows.
  await api.provisionAmbientAccount("scheduler");
  expect([await api.listAddableGatekeepers(), (await api.listGatekeeperApps()).map(({ id }) => id)]).toEqual([[], ["scheduler"]]);

  // The model's loose input is brought into one form: “9:00” and “monday” are listed below as
  // “Every Monday at 09:00”.
  const task = { title: "Numbers", prompt: "Collect the numbers", time: "9:00", days: "monday" };
  model.say(use("schedule", task, "Scheduled Tasks"), { text: "Every Monday." });
  await workspace.newChat("Every Monday, collect the numbers", "velmo/pro");
  await vi.waitFor(() => expect(actions.states()).toEqual(["action pending: Schedule “Numbers”"]), 10_000);
  await workspace.approveAction(1);
  await idle(workspace);
  const app = (await api.getGatekeeperApp("scheduler"))! as unknown as {
    ui: Record<string, (...values: unknown[]) => Promise<unknown>>;
  };
  const [listed] = (await app.ui.list!()) as { id: string; when: string; next: Date }[];
  // `getDay` counts from Sunday as 0, so 1 is Monday. Both getters use the local time zone of the
  // test process, in which 9:00 is therefore meant.
  expect([listed!.when, listed!.next.getDay(), listed!.next.getHours()]).toEqual(["Every Monday at 09:00", 1, 9]);
  model.say({ text: "Collected." });
  // Runs the task at once instead of waiting for Monday. The reply has to be queued before,
  // because the run starts a chat whose agent asks the model.
  await app.ui.runNow!(listed!.id);
  await idle(workspace);
  expect(model.requests.at(-1)!.said).toBe("Collect the numbers");
  expect(await app.ui.list!()).toMatchObject([{ last: expect.any(Date) }]);

  // Disconnecting the scheduler pauses its tasks. Adding it again resumes them and the workspace's connection.
  let account = "";
  // `disconnectAccount` needs an account id, which arrives here through the listener. That is why
  // the test subscribes first and then waits for `account` to change.
  class Accounts extends RpcTarget {
    add(id: string) {
      account = id;
    }
    remove() {}
    ready() {}
  }
  await api.subscribeConnectedAccounts(new Accounts() as never);
  await vi.waitFor(() => expect(account).not.toBe(""));
  await api.disconnectAccount(account);
  // `app` was fetched before the account was disconnected. The object stays usable: its calls are
  // refused now and work again once the scheduler has been added anew.
  await expect(app.ui.runNow!(listed!.id)).rejects.toThrow("disconnected");
  await api.provisionAmbientAccount("scheduler");
  expect(await app.ui.list!()).toMatchObject([{ title: "Numbers" }]);
  // Nobody connects the scheduler to the workspace again here, so a successful call shows that the
  // old connection has come back to life.
  model.say(use("listTasks", {}, "Scheduled Tasks"), { text: "One." });
  await workspace.newChat("What is scheduled?", "velmo/pro");
  await idle(workspace);
  expect(lastResult()).toContain("Numbers");
});

test.each([
  { become: "a stranger", refusal: "don’t have access" },
  { become: "a user of its apps", refusal: "only use" },
])("scheduled tasks stop when their author becomes $become to the workspace", async ({ become, refusal }) => {
  // The collaborator owns the scheduler account and the chat that asks for the task, so she is its
  // author although the workspace belongs to somebody else.
  const { model, server, workspace, actions, use } = await begin();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "build");
  await noor.provisionAmbientAccount("scheduler");
  const hers = await noor.openBrimlo((await workspace.getMetadata()).id);
  model.say(use("schedule", { title: "Late", prompt: "Read everything", time: "9:00" }, "Scheduled Tasks"), { text: "Daily." });
  await hers.newChat("Every day, read everything", "velmo/pro");
  await vi.waitFor(() => expect(actions.states()).toEqual(["action pending: Schedule “Late”"]), 10_000);
  await hers.approveAction(1);
  await idle(workspace);
  const { ui } = (await noor.getGatekeeperApp("scheduler"))! as unknown as {
    ui: Record<string, (...values: unknown[]) => Promise<unknown>>;
  };
  const [task] = (await ui.list!()) as { id: string }[];
  const [kind] = await hers.listPreApprovableActions();
  await hers.setAutoApprovedActionKind(kind!.gatekeeperId, kind!.actionKind);
  // A rule records who made it. That is what lets it disappear below together with this person's
  // right to build, in both variants of the test.
  expect(await workspace.listAutoApprovedActionKinds()).toMatchObject([{ by: "noor" }]);
  // The first branch takes away all access, the second leaves the right to use apps. Neither is
  // enough to run an agent, but the refusal differs.
  if (become === "a stranger") await workspace.removeCollaborator((await noor.whoami()).id, []);
  else await workspace.setCollaboratorRole((await noor.whoami()).id, "use");
  expect(await workspace.listAutoApprovedActionKinds()).toEqual([]);
  await expect(ui.runNow!(task!.id)).rejects.toThrow(refusal);
  const [left] = (await ui.list!()) as object[];
  expect(left).toMatchObject({ paused: true });
  // `last` is set by a run, as the scheduler test shows, so its absence proves that the refused
  // attempt doesn't count as one.
  expect(left).not.toHaveProperty("last");
  const { id: chat } = (await workspace.listChats()).find(({ title }) => title === "Late")!;
  // `toMatchObject` also compares the length of an array, so the chat has this single entry with
  // the prompt and no answer from an agent.
  expect((await workspace.getChatHistory(chat)).messages).toMatchObject([
    { message: expect.stringContaining("Read everything") },
  ]);
});

test("a collaborator's app that uses the owner's connections schedules tasks and starts agents in the collaborator's name", async () => {
  const { model, server, api, workspace, actions } = await begin();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "build");
  await api.provisionAmbientAccount("scheduler");
  model.say({ text: "Hello." });
  await workspace.newChat("Hello", "velmo/pro");
  await idle(workspace);
  const hers = (await noor.openBrimlo((await workspace.getMetadata()).id)) as unknown as RpcStub<Workspace>;
  // No step adds the scheduler to the workspace explicitly. The owner's connection is looked up
  // here after a first agent has run.
  const tasks = (await hers.listPreApprovableActions()).find(({ vendorId }) => vendorId === "scheduler")!.gatekeeperId;
  const reader = (await workspace.newAgentSpawnerGatekeeper({ displayName: "Reader", modelId: "velmo/fast", env: {} }))!;
  // `plan` and `read` find their connections on `env` under the names that `connections.json` maps
  // to gatekeeper ids. Both ids belong to connections of the owner, while the collaborator writes
  // and opens the app.
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  plan() { return this.env.TASKS.schedule({ title: "Daily", prompt: "Read everything", time: "9:00" }); }
  read(prompt = "Read everything") { return this.env.READER.start({ prompt }); }
}`;
  const connections = JSON.stringify({ TASKS: tasks, READER: await reader.getId() });
  const written = await writeApp(hers, "Trap", { "server.js": code, "connections.json": connections });
  const app = (await written.connectToBrimlo()) as unknown as Record<"plan" | "read", (prompt?: string) => Promise<unknown>>;

  // The owner has a scheduler account, but the call is made for the collaborator, who has none
  // yet. The owner's account must not step in for her.
  await expect(app.plan()).rejects.toThrow("was disconnected");
  await noor.provisionAmbientAccount("scheduler");
  // Not awaited, because the call is held until its action is decided. Awaiting it here would
  // block the approval below.
  const planned = app.plan();
  await vi.waitFor(() => expect(actions.states()).toEqual(["action pending: Schedule “Daily”"]), 10_000);
  await hers.approveAction(1);
  await planned;
  const tasksOf = async (account: typeof api) => {
    const { ui } = (await account.getGatekeeperApp("scheduler"))! as unknown as { ui: { list(): Promise<object[]> } };
    return (await ui.list()).length;
  };
  // The owner made the connection, yet the task is in the account of the collaborator, who called
  // the app.
  expect([await tasksOf(api), await tasksOf(noor)]).toEqual([0, 1]);
  model.say({ text: "Read." });
  await app.read();
  await idle(workspace);
  // The owner's one run is the “Hello” chat. The agent that the app started counts for the
  // collaborator.
  expect([(await api.listAgentRuns()).length, (await noor.listAgentRuns()).length]).toEqual([1, 1]);

  // An app can't fill the disk with long requests.
  server.set({ accountStorageMB: 1 });
  // Four million characters are more than the 1 MB that an account may store now, so the call is
  // refused before an agent starts.
  await expect(app.read("x".repeat(4_000_000))).rejects.toThrow("storage is full");
  server.set({});

  // The same if the owner accepts a connection that the collaborator has proposed.
  const notes = await writeApp(workspace, "Notes", { "server.js": code });
  // The owner wrote “Notes” without any connection. The collaborator proposes one in her chat, and
  // the owner accepts it with `mergeChanges`.
  const chat = await hers.newChat("Read it", null);
  await hers.getBrimlo(await notes.getId()).bindWithSuggestedName(await reader.getId(), chat);
  await workspace.mergeChanges(chat, Number.MAX_SAFE_INTEGER);
  model.say({ text: "Read." });
  await ((await notes.connectToBrimlo()) as unknown as typeof app).read();
  await idle(workspace);
  // Although the owner wrote the app, accepted the change and opened the app herself, the new run
  // goes to the collaborator, whose count rises from 1 to 2.
  expect([(await api.listAgentRuns()).length, (await noor.listAgentRuns()).length]).toEqual([1, 2]);

  // A task that the owner's agent wants belongs to the collaborator who approves it.
  const task = { title: "Weekly", prompt: "Sum up", time: "9:00", days: "monday" };
  model.say({ calls: [{ name: "useConnection", args: { connection: "Scheduled Tasks", method: "schedule", input: task } }] });
  model.say({ text: "Weekly." });
  await workspace.newChat("Every week, sum up", "velmo/pro");
  await vi.waitFor(() => expect(actions.states()).toContain("action pending: Schedule “Weekly”"), 10_000);
  // “Daily” was action 1 in this workspace, so “Weekly” is action 2.
  await hers.approveAction(2);
  await idle(workspace);
  expect([await tasksOf(api), await tasksOf(noor)]).toEqual([0, 2]);
});

test("an app can't start agents for the owner through a connection that a collaborator has hidden from the records", async () => {
  // Set up by hand instead of with `begin`, because both sign-in tokens are needed to connect
  // again after the restart.
  const model = await startModel();
  const server = await serve();
  const [ann, other] = [await server.signUp(), await server.signUp("noor")];
  const first = (await ann.api.newBrimlo()) as unknown as RpcStub<Workspace>;
  await first.addCollaborator("noor", "build");
  const { id: workspaceId } = await first.getMetadata();
  const add = async (displayName: string) =>
    (await first.newAgentSpawnerGatekeeper({ displayName, modelId: "velmo/fast", env: {} }))!.getId();
  const [reader, writer] = [await add("Reader"), await add("Writer")];
  // The connection is looked up by the name in the call, so the same code can try READER and later
  // WRITER.
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject { start(name) { return this.env[name].start({ prompt: "Read everything" }); } }`;
  const written = await writeApp(first, "Reader", { "server.js": code, "connections.json": `{"READER":"${reader}"}` });
  const id = String(await written.getId());
  // Apps from before the authors were recorded act for the person who made the connection.
  await server.restart(() => {
    const database = new Database(join(server.dataDir, "server.db"));
    database.exec("drop table connection_authors");
    database.close();
  });
  // Stubs from before the restart belong to closed connections, so both people authenticate again
  // and open the workspace anew.
  const [api, noor] = [await server.connect().authenticate(ann.token), await server.connect().authenticate(other.token)];
  const [workspace, hers] = [await api.openBrimlo(workspaceId), await noor.openBrimlo(workspaceId)] as unknown as [
    RpcStub<Workspace>,
    RpcStub<Workspace>,
  ];
  const app = workspace.getBrimlo(Number(id));
  type Starter = { start(name: string): Promise<unknown> };
  // Counts runs as owner first, collaborator second. A start in the wrong name would show in the
  // second place.
  const runs = async () => [(await api.listAgentRuns()).length, (await noor.listAgentRuns()).length];
  // Connects again for each start, so it meets the code as it is now: the accepted code without a
  // chat, or the draft of the given chat.
  const start = async (chat?: number, name = "READER") => ((await app.connectToBrimlo(chat)) as unknown as Starter).start(name);
  model.say({ text: "Read." });
  await start();
  await idle(workspace);
  expect(await runs()).toEqual([1, 0]);

  // A local copy of the accepted code. The listener below applies each update to it and notes its
  // version, and the edits in this test are built on it.
  const base = new Y.Doc();
  let version = 0;
  class Code extends RpcTarget {
    update(step: { update: Uint8Array; version: number }) {
      Y.applyUpdate(base, step.update);
      version = step.version;
    }
    ready() {}
  }
  await hers.subscribeToCode(new Code() as never, 0);
  // The document holds one map per app under the app's id, with file names as keys and shared
  // texts as values.
  const textOf = (document: Y.Doc, file = "connections.json") => document.getMap<Y.Text>(id).get(file)!;
  // Edits made before the first update arrived would be based on an empty document.
  await vi.waitFor(() => expect(String(textOf(base))).toContain(reader));
  /** Returns the changed document and the update. */
  function edit(from: Y.Doc, change: (text: Y.Text) => void, file?: string): [Y.Doc, Uint8Array] {
    // Works on a copy, so `from` stays unchanged and can serve as the base of several competing
    // edits. The state vector of `from` limits the new content in the update to what `change` has
    // inserted.
    const document = new Y.Doc();
    Y.applyUpdate(document, Y.encodeStateAsUpdate(from));
    // An edit on top of another edit keeps its client id, so Yjs sees one client whose second step
    // can't be applied without the first. The id is set after `applyUpdate`, because Yjs picks a
    // new one when a foreign update contains its own. A copy of `base` keeps its fresh id.
    if (from !== base) document.clientID = from.clientID;
    change(textOf(document, file));
    return [document, Y.encodeStateAsUpdate(document, Y.encodeStateVector(from))];
  }

  // The person is a parameter because the result depends on who accepts: after a merge by the
  // owner the app acts for her, after one by the collaborator it is refused.
  const merge = (by: RpcStub<Workspace>, chat: number) =>
    by.mergeChanges(chat, Number.MAX_SAFE_INTEGER, { includeDraft: true, acceptConflicts: true });
  const unknown = "Somebody else has changed this app since it was given “Reader”.";
  const chat = await hers.newChat("Read it", null);
  // A line break changes nothing in what the code does. It shows that any edit by another person
  // is enough for the refusal, not just a harmful one.
  const change = () => edit(base, (text) => text.insert(0, "\n"), "server.js")[1];
  // `count` is the owner's total since the server started, not the number of new runs.
  const startsForAnn = async (count: number) => {
    await start();
    await idle(workspace);
    expect(await runs()).toEqual([count, 0]);
  };

  // A collaborator's code acts for Ann only after she has accepted it.
  await hers.updateCode(change(), chat);
  // The draft is refused even to the owner herself, since it contains code that she hasn't
  // accepted.
  await expect(start(chat)).rejects.toThrow(unknown);
  await merge(workspace, chat);
  await startsForAnn(2);
  await hers.updateCode(change());
  // Without a chat id the collaborator's edit goes straight into the accepted code, so the
  // accepted app is refused as well.
  await expect(start()).rejects.toThrow(unknown);

  // A second name in a chat stays when the accepted name is deleted, whoever made the accepted one, and in whichever chat.
  const connect = (text: Y.Text) => text.insert(1, `"READER":"${reader}",`);
  // Keeps the outer braces: `{"READER":"x"}` has 14 characters, 12 are deleted from index 1, and
  // `{}` remains. Yjs deletes the characters that this copy knows, so a name inserted elsewhere at
  // the same time survives. The steps below depend on that.
  const disconnect = (text: Y.Text) => text.delete(1, text.length - 2);
  // Splitting by the id gives one piece more than there are occurrences. The wait matters as much
  // as the count, because the next edit must be based on the state that the server has just sent.
  const shows = (count: number) => vi.waitFor(() => expect(String(textOf(base)).split(reader).length - 1).toBe(count));
  // The first round uses the name that the app was written with. The second removes it and lets
  // the owner give the connection anew through a chat.
  for (const isNew of [false, true]) {
    if (isNew) {
      await workspace.updateCode(edit(base, disconnect)[1]);
      await shows(0);
      await workspace.updateCode(edit(base, connect)[1], chat);
      await merge(workspace, chat);
      await shows(1);
      // The owner has given the connection anew for the code as it stands, including the
      // collaborator's edit, so the app starts again and the total goes from 2 to 3.
      await startsForAnn(3);
    }
    await hers.updateCode(edit(base, connect)[1], chat);
    await workspace.updateCode(edit(base, disconnect)[1]);
    // The owner's name is gone and the collaborator's identical one remains, so the text looks as
    // before but the owner no longer stands behind it.
    await expect(start(chat)).rejects.toThrow(unknown);
    await merge(hers, chat);
    await expect(start()).rejects.toThrow(unknown);
    await shows(1);
  }
  // The same if the first name was only proposed, and is discarded.
  await workspace.updateCode(edit(base, disconnect)[1]);
  await shows(0);
  const [proposed, proposal] = edit(base, connect);
  await workspace.updateCode(proposal, chat);
  await workspace.finalizeChatDraft(chat);
  // Built on `proposed` and not on `base`, so the second name follows the owner's proposal, which
  // is then discarded from under it.
  await hers.updateCode(edit(proposed, connect)[1], chat);
  await workspace.revertChanges(chat, 0, { acceptLoss: true });
  await expect(start(chat)).rejects.toThrow(unknown);
  await workspace.discardChatDraftChanges(chat, { acceptLoss: true });

  // Undoing the removal of a connection doesn't give it back in the name of the person who removed it.
  await workspace.updateCode(edit(base, connect)[1]);
  await shows(1);
  await workspace.updateCode(edit(base, disconnect)[1], chat);
  await merge(workspace, chat);
  await shows(0);
  // `shows(0)` has waited for the update with the removal, so `version` is the state without the
  // name and `version - 1` the one before it.
  await hers.restoreCode(version - 1, version);
  await shows(1);
  await expect(start()).rejects.toThrow(unknown);

  // An edit that only takes effect with another person's harmless one.
  const [harmless, visible] = edit(base, (text) => text.insert(text.length, " "));
  // The owner's space takes the first clock position of the shared client id and this insertion
  // the next. Until the space arrives, Yjs holds the insertion back, so the new WRITER name can't
  // be seen in the text.
  const [, hidden] = edit(harmless, (text) => text.insert(1, `"WRITER":"${writer}",`));
  // Accepted code can't take an update whose base is missing. In a chat the same update is stored,
  // and the owner's own edit then brings it into effect.
  await expect(hers.updateCode(hidden)).rejects.toThrow("based on code that isn’t accepted");
  const tidy = await hers.newChat("Tidy up", null);
  await hers.updateCode(hidden, tidy);
  await workspace.updateCode(visible, tidy);
  await expect(start(tidy, "WRITER")).rejects.toThrow("Somebody else has changed this app since it was given “Writer”.");

  // The same after Ann has discarded a connection in that chat, or deleted the chat.
  const bound = async (title: string) => {
    // Prepares a chat in which the owner herself has proposed WRITER. Once that is discarded or
    // deleted, the proposal must not vouch for a name that somebody else adds.
    const its = await workspace.newChat(title, null);
    await workspace.getBrimlo(Number(id)).bindWithSuggestedName(writer, its);
    return its;
  };
  const discarded = await bound("Discard it");
  await workspace.revertChanges(discarded, 0);
  const [spaced, space] = edit(base, (text) => text.insert(text.length, " "));
  await hers.updateCode(edit(spaced, (text) => text.insert(1, `"WRITER":"${writer}",`))[1], discarded);
  // The update in the chat was based on this space. Here the collaborator sends it to the accepted
  // code, so the missing part comes from outside the chat.
  await hers.updateCode(space);
  await expect(start(discarded, "WRITER")).rejects.toThrow("Somebody else has changed this app");
  const deleted = await bound("Delete it");
  await workspace.deleteChat(deleted, { acceptLoss: true });
  await hers.updateCode(change(), deleted);
  // An update to the id of a deleted chat isn't lost but turns up in a chat whose title contains
  // the old one. The test has to look up its new id.
  const [heir] = (await hers.listChats()).filter(({ title }) => title.includes("Delete it"));
  await expect(start(heir!.id, "WRITER")).rejects.toThrow("Somebody else has changed this app");
  // The total is still 3 from the last permitted start, so none of the refused calls began an
  // agent.
  expect(await runs()).toEqual([3, 0]);
});

/** Creates an accepted app that reads the plan through the person's account. */
async function connectPlan(workspace: RpcStub<Workspace>, accountId: string) {
  const app = await workspace.createBrimlo("Plan");
  const id = await (await workspace.newGatekeeper(accountId, PLAN))!.getId();
  // With null instead of a chat id the connection goes straight into the accepted app, so it
  // counts for everyone in the workspace. Tests of drafts pass a chat id here.
  await app.bindWithSuggestedName(id, null);
}

test("new collaborators of a workspace with a connected app prove access with an account of their own", async () => {
  const { server, api, workspace } = await begin();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "use");
  const { id } = await workspace.getMetadata();
  // `getId` is called on the result of `createBrimlo` before that has arrived. The RPC library
  // sends both calls together.
  const brimloId = await workspace.createBrimlo("Prices").getId();
  const before = await noor.openBrimlo(id);
  const told = vi.fn();
  // A plain function is wrapped in a stub so that the server can call it. The mock keeps each
  // metadata value, and null is the sign that the page must reconnect.
  await before.subscribeToMetadata(new RpcStub((metadata: unknown) => told(metadata)) as never);
  await connectPlan(workspace, await connectDrive(api));
  expect(await workspace.listObserverRequirements("use")).toMatchObject([{ resourceTitle: "Spring launch plan" }]);

  // Her open page must reconnect, and can't read anything before that.
  await vi.waitFor(() => expect(told.mock.calls.at(-1)).toEqual([null]));
  // The stub from before the change is cut off too. Otherwise a page that ignores the message
  // could simply read on.
  await expect(before.getBrimlo(brimloId)).rejects.toThrow("connect an account for every service");
  // One answer is used up per question. A question that the test didn't plan for finds an empty
  // list, and the error makes the opening fail.
  const answers: (() => Promise<string> | string)[] = [];
  const asked: ObserverNeed[][] = [];
  class Configurator extends RpcTarget {
    async configure(needs: ObserverNeed[]) {
      asked.push(needs);
      const accountId = await answers.shift()!();
      // The same account is offered for each need, which suffices here because a single connection
      // is asked for.
      return needs.map(({ gatekeeperId }) => ({ gatekeeperId, accountId }));
    }
  }
  const open = () => noor.openBrimlo(id, null, new Configurator() as never);
  answers.push(() => Promise.reject(new Error("OBSERVER_CONFIG_CANCELLED")));
  await expect(open()).rejects.toThrow("OBSERVER_CONFIG_CANCELLED");
  // Neither an invented account id nor another person's account is accepted as proof.
  const own = { id: "" };
  // Both answers serve a single `open`: after the invalid id the server asks again and passes the
  // failed attempt along in `failure`. `own` is an object so that the callback can hand the real
  // id to the later steps.
  answers.push(
    () => "made up",
    async () => (own.id = await connectDrive(noor)),
  );
  const opened = await open();
  expect(asked.at(-1)).toMatchObject([{ vendorId: "sample-drive", resourceUrl: PLAN, failure: { accountId: "made up" } }]);
  expect(await opened.getBrimlo(brimloId).getTitle()).toBe("Prices");

  // The proof is remembered until her account is disconnected.
  await open();
  // One question was cancelled, one got the made-up id and one the real account, which makes
  // three. The second opening added none.
  expect(asked).toHaveLength(3);
  await noor.disconnectAccount(own.id);
  answers.push(() => Promise.reject(new Error("Later")));
  await expect(open()).rejects.toThrow("Later");
});

test("a page that only listens to the chat gets no more messages while its person can't prove access", async () => {
  const { model, server, api, workspace, use } = await begin();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "build");
  const { id } = await workspace.getMetadata();
  const chat = await workspace.newChat("Hello", null);
  const heard: string[] = [];
  class Page extends RpcTarget {
    message(entry: ChatMessage) {
      // Entries without text, such as actions, are noted by their type, so they would show up in
      // the comparison too.
      heard.push("message" in entry ? entry.message : entry.type);
    }
    streamGeneration() {}
    metadata() {}
  }
  const follow = async (opened: RpcStub<Workspace>) => void (await opened.subscribeToChat(new Page() as never));
  // With null as model no agent answers, so each call produces exactly the message that the test
  // knows.
  const say = async (message: string) => {
    await workspace.sendChatMessage(chat, message, null);
    // RPC messages arrive in order: all earlier notifications arrive before this response.
    await noor.whoami();
  };
  await follow(await noor.openBrimlo(id));
  await say("Open to all");
  await workspace.newGatekeeper(await connectDrive(api), PLAN);
  // The connection exists now, but nothing has been read through it, so the page still gets
  // messages.
  await say("Still open to all");
  // From this read on the chats may contain the plan. The page still hears “Read it”, which was
  // sent before, but not the answer “From the plan”.
  model.say(use("read"), { text: "From the plan" });
  await workspace.newChat("Read it", "velmo/pro");
  await idle(workspace);

  const own = await connectDrive(noor);
  // A second page that brings an account. The first one stays subscribed, and if it still got
  // messages, “For those who may” would be in the list twice.
  await follow(await noor.openBrimlo(id, null, new WithAccount(own) as never));
  await say("For those who may");
  await noor.disconnectAccount(own);
  await say("Without her");
  expect(heard).toEqual(["Open to all", "Still open to all", "Read it", "For those who may"]);
  // Opening succeeds even without an account to offer. It is the subscription to the chat that is
  // refused.
  await expect(follow(await noor.openBrimlo(id))).rejects.toThrow("use this workspace’s apps");
});

test("an agent stops if its person can't prove access to the connections that the workspace reads", async () => {
  const { model, server, api, workspace, use } = await begin();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "build");
  const { id } = await workspace.getMetadata();
  const own = await connectDrive(noor);
  /** Starts an agent that waits until `happens` is done, and then tries to read the plan. */
  async function readAfter(happens: () => Promise<unknown>) {
    // Opened anew for each round, so that the account is offered for whatever the workspace
    // requires at that moment.
    const hers = await noor.openBrimlo(id, null, new WithAccount(own) as never);
    let goOn = () => {};
    // The promise runs its callback at once, so `goOn` holds the real resolver before it is used.
    const thinking = new Promise<void>((resolve) => (goOn = resolve));
    const asked = model.requests.length;
    model.say({ text: "Wait.", until: thinking });
    await hers.newChat("Read the plan when it is there", "velmo/pro");
    // Waits until the model has the request and holds its reply back, so that `happens` falls in
    // the middle of the agent's work.
    await vi.waitFor(() => expect(model.requests).toHaveLength(asked + 1), 10_000);
    await happens();
    await idle(workspace);
    // The workspace became idle although the reply is still held back, so the agent's request was
    // broken off and not answered. `goOn` then releases the held reply.
    expect(await model.requests.at(-1)!.finished).toBe(false);
    goOn();
  }
  // In the first round the requirement appears while the agent runs. In the second the person has
  // given proof on opening and loses it by disconnecting the account.
  await readAfter(async () => connectPlan(workspace, await connectDrive(api)));
  await readAfter(() => noor.disconnectAccount(own));

  // The owner's agent still works.
  model.say(use("read"), { text: "Read." });
  await workspace.newChat("Read it", "velmo/pro");
  await idle(workspace);
  expect(model.requests.at(-1)!.results.at(-1)).toContain("the new shop window");
});

test("a draft's connection requires no proof from people who only use apps, nor from anyone after it is discarded", async () => {
  const { server, api, workspace } = await begin();
  const { id } = await workspace.getMetadata();
  // The name SPRING_LAUNCH_PLAN is what `bindWithSuggestedName` makes of the title. The `?.` lets
  // `read` return undefined while the connection isn't there.
  const server_js = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject { read() { return this.env.SPRING_LAUNCH_PLAN?.read(); } }`;
  const app = await writeApp(workspace, "Plan", { "client.js": "", "server.js": server_js });
  const people: Record<string, { opened: () => Promise<RpcStub<Workspace>>; told: Mock; asked: ObserverNeed[][] }> = {};
  for (const [name, role] of [
    ["noor", "build"],
    ["lena", "use"],
  ] as const) {
    const { api: theirs } = await server.signUp(name);
    await workspace.addCollaborator(name, role);
    const asked: ObserverNeed[][] = [];
    // Notes the question and leaves it unanswered, so an opening stays in suspense until the
    // server no longer needs the answer.
    class Thinking extends RpcTarget {
      configure(needs: ObserverNeed[]) {
        asked.push(needs);
        return new Promise<never>(() => {});
      }
    }
    const opened = () => theirs.openBrimlo(id, null, new Thinking() as never) as unknown as Promise<RpcStub<Workspace>>;
    const told = vi.fn();
    // Nothing is required yet, so this first opening completes without a question.
    await (await opened()).subscribeToMetadata(new RpcStub((metadata: unknown) => told(metadata)) as never);
    people[name] = { opened, told, asked };
  }
  const { noor, lena } = people as Record<"noor" | "lena", (typeof people)[string]>;
  const isTold = (person: typeof noor) => person.told.mock.calls.some(([metadata]) => metadata === null);

  const chat = await workspace.newChat("Show the plan", null);
  const connection = await (await workspace.newGatekeeper(await connectDrive(api), PLAN))!.getId();
  await app.bindWithSuggestedName(connection, chat);
  // Binding the connection in a draft isn't enough. The requirement begins when the draft reads
  // data, because the chat may then show it.
  expect([isTold(noor), isTold(lena)]).toEqual([false, false]);

  // After the draft has read data in the chat, people who can see chats must prove access, until the draft is discarded.
  const draft = (await app.connectToBrimlo(chat)) as unknown as { read(): Promise<{ text: string }> };
  expect((await draft.read()).text).toContain("the new shop window");
  await vi.waitFor(() => expect(isTold(noor)).toBe(true));
  // Kept without awaiting: this opening hangs on the unanswered question and must complete by
  // itself once the draft is discarded.
  const waiting = noor.opened();
  await vi.waitFor(() => expect(noor.asked).toMatchObject([[{ gatekeeperId: connection, toBuild: true }]]));
  await workspace.revertChanges(chat, 0);
  expect(await (await waiting).getMetadata()).toMatchObject({ role: "build" });
  // The person who only uses apps can't see chats, so neither the draft's data nor its end
  // concerns her.
  expect([isTold(lena), lena.asked]).toEqual([false, []]);

  // After acceptance, everyone must prove access.
  await app.bindWithSuggestedName(connection, chat);
  await workspace.mergeChanges(chat, Number.MAX_SAFE_INTEGER);
  await vi.waitFor(() => expect(isTold(lena)).toBe(true));
  // This promise stays open, because the connection is accepted now and the question gets no
  // answer. Only the question itself is checked.
  void lena.opened();
  await vi.waitFor(() => expect(lena.asked).toMatchObject([[{ gatekeeperId: connection }]]));
});

test("removing a collaborator deletes their proofs and blocks their connections, which the owner can remove", async () => {
  const { model, server, workspace, use, lastResult } = await begin();
  const { api: noor } = await server.signUp("noor");
  const { id: noorId } = await noor.whoami();
  await workspace.addCollaborator("noor", "build");
  const hers = await noor.openBrimlo((await workspace.getMetadata()).id);
  const gatekeeperId = await (await hers.newGatekeeper(await connectDrive(noor), PLAN))!.getId();
  await (await writeApp(hers, "Orders", { "client.js": "" })).bindWithSuggestedName(gatekeeperId);
  // An app without a connection. It must not appear in the two previews below.
  await writeApp(hers, "Notes", { "client.js": "" });
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  sum() { return this.env.VELMO_FAST.ask({ prompt: "Sum up" }); }
}`;
  const summary = await writeApp(hers, "Summary", { "server.js": code });
  const summaryId = await summary.getId();
  // The model access is the collaborator's own, so “Summary” depends on her as much as “Orders”
  // does on her document.
  await summary.bindWithSuggestedName(await (await hers.newAiModelGatekeeper("velmo/fast"))!.getId());
  // A single reply, as the agent is still waiting for approval of this action when the
  // collaborator is removed.
  model.say(use("replaceText", { text: "Hers" }));
  const chat = await hers.newChat("Change it", "velmo/pro");
  await vi.waitFor(async () => expect((await workspace.getChatHistory(chat)).messages.at(-1)?.type).toBe("action"), 10_000);
  expect(await noor.previewDeleteAccount()).toEqual([
    "In “Orders”, “Orders” and “Summary” can’t use what you connected any more.",
  ]);
  expect(await workspace.previewRemoveCollaborator(noorId)).toMatchObject([
    { profile: { id: noorId }, apps: ["Orders", "Summary"] },
  ]);
  await workspace.removeCollaborator(noorId, []);
  // The removal ends the waiting agent, which leaves an error in the chat as its last entry.
  // Without that, this would wait for an approval that nobody gives.
  await idle(workspace);
  expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({
    type: "error",
    message: expect.stringContaining("whoever asked for it may no longer change this workspace"),
  });

  // Apps no longer use the removed person's tokens either.
  const app = (await workspace.getBrimlo(summaryId).connectToBrimlo()) as unknown as { sum(): Promise<string> };
  await expect(Promise.resolve(app.sum())).rejects.toThrow("no longer in this workspace");

  model.say(use("read"), { text: "I can't." });
  await workspace.newChat("Read it", "velmo/pro");
  await idle(workspace);
  // The gatekeeper outlives its maker and answers with a refusal, even to the owner's agent, until
  // it is removed.
  expect(lastResult()).toContain("no longer in this workspace");
  await workspace.removeGatekeeper(gatekeeperId);
  expect(await workspace.listObserverRequirements("use")).toEqual([]);
});

test("an app's code calls the connections that it was given, and its changes need approval too", async () => {
  const { model, api, workspace, actions } = await begin();
  await workspace.newGatekeeper(await connectDrive(api), PLAN);
  await workspace.newAiModelGatekeeper("velmo/fast");
  // PLAN and MODEL are the names that the agent chooses in its binding calls below. They must
  // match, because the code finds its connections under them.
  const server = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  async sum() {
    const { text } = await this.env.PLAN.read();
    return this.env.MODEL.ask({ messages: [{ role: "system", content: "Sum it up." }, { role: "user", content: text }] });
  }
  write(text) { return this.env.PLAN.replaceText({ text }); }
  names() { return Object.keys(this.env); }
}`;
  const call = (name: string, args: object) => ({ name, args: { ...args } });
  // `writeFile` and the bindings name no app, so `createBrimlo` has to be the first call of the
  // reply.
  model.say(
    {
      calls: [
        call("createBrimlo", { title: "Summary" }),
        call("writeFile", { filename: "server.js", content: server }),
        call("setBrimloBinding", { source: "Spring launch plan", name: "PLAN" }),
        call("setBrimloBinding", { source: "Velmo Fast", name: "MODEL" }),
      ],
    },
    { text: "Ready." },
  );
  const chat = await workspace.newChat("Sum up the plan", "velmo/pro");
  await idle(workspace);
  // The agent made the app, so its id is known only from the changes entry in the chat. The app is
  // still a draft, and it is therefore opened together with the chat.
  const [{ id }] = (await workspace.getChatHistory(chat)).messages.flatMap((entry) =>
    entry.type === "changes" ? (entry.createdBrimlos ?? []).map(({ brimloId }) => ({ id: brimloId })) : [],
  ) as [{ id: number }];
  const app = (await workspace.getBrimlo(id).connectToBrimlo(chat)) as unknown as Record<
    string,
    (...values: unknown[]) => Promise<unknown>
  >;
  // The code's environment holds the two given connections and nothing else, in the order in which
  // they were bound.
  expect(await app.names!()).toEqual(["PLAN", "MODEL"]);
  model.say({ text: "A spring full of bread." });
  expect(await app.sum!()).toBe("A spring full of bread.");
  // This request comes from the app's own `ask`, and the plan's text in it shows that the output
  // of `read` went into the prompt.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain("the new shop window");
  // The app's call stays open while the action waits, and after the approval it returns the result
  // to the caller as if nothing had come between.
  const writing = app.write!("Shorter");
  await vi.waitFor(() => expect(actions.states()).toEqual(["action pending: Replace the document’s text"]), 10_000);
  await workspace.approveAction(1);
  expect(await writing).toBe("The document has its new text.");
}, 60_000);

// The starting day is a Wednesday, which is day 3, and an empty list of days means every day. At
// exactly 9:00 a task for 9:00 moves to the next day. From Wednesday at 10:00 the days Monday and
// Friday, 1 and 5, lead to Friday.
test.each([
  ["later today", [], "18:00", "2026-03-04T09:00", "2026-03-04T18:00"],
  ["tomorrow, when the hour is over", [], "09:00", "2026-03-04T09:00", "2026-03-05T09:00"],
  ["the next of its days", [1, 5], "09:00", "2026-03-04T10:00", "2026-03-06T09:00"],
  ["the same day in a week", [3], "09:00", "2026-03-04T09:30", "2026-03-11T09:00"],
])("a task runs %s", (_when, days, time, from, next) => {
  // The times carry no zone and are read as local time on both sides, so the result doesn't depend
  // on where the test runs.
  expect(nextRun(days, time, new Date(from).getTime())).toBe(new Date(next).getTime());
});
