/*
 * Checks how an app's connections are bound, renamed, drafted in chats, merged and removed, mostly
 * against a served workspace that is reached through its RPC API. Those tests start with `begin`,
 * which signs a person up and creates a workspace, a drive account and an app whose code reads
 * `env.DATES`. They then change connections and look at three things: the listed bindings, the
 * names in the running app's `env` and whether its methods still answer. The last two tests need
 * no server and pass file maps straight to the helpers that parse code and `connections.json`.
 */
import type { RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
import type { Brimlo } from "../../server-api/index.ts";
import { startModel, type ToolCall } from "../../tests/model-server.ts";
import { connectDrive, serve, WithAccount, writeApp } from "../testing.ts";
import { connectionsIn } from "./app-connections.ts";
import { awaitedName, renamedModules } from "./connection-names.ts";

/**
 * Nothing is bound to DATES at first, so it is the name that the first binding should get. `names`
 * returns the keys of `env`, which shows the tests what the running app really received.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  names() { return Object.keys(this.env); }
  async title() { return (await this.env.DATES.read()).title; }
  write(text) { return this.env.DATES.replaceText({ text }); }
}`;
type App = Record<string, (...values: unknown[]) => Promise<unknown>>;
/**
 * Without a chat id this opens the accepted version, otherwise the chat's. The methods come from
 * the app's own code, so their types aren't known here and the tests call them with `!`.
 */
const open = async (app: RpcStub<Brimlo>, chatId?: number) => (await app.connectToBrimlo(chatId)) as unknown as App;

async function begin() {
  const model = await startModel();
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const account = await connectDrive(api);
  return {
    server,
    api,
    workspace,
    account,
    app: (await writeApp(workspace, "Launch", { "server.js": SERVER })) as unknown as RpcStub<Brimlo>,
    // Each call makes a new connection. Its id is what `connections.json` stores and what the
    // tests compare as `target`.
    connect: async (address: string) => (await workspace.newGatekeeper(account, `https://drive.example/${address}`))!.getId(),
    /** Lets an agent call a tool in a new chat. Returns the chat's id. */
    async agentDoes(call: ToolCall) {
      // Both replies are set up before the chat starts: first the tool call, then the closing text
      // that the wait below looks for.
      model.say({ calls: [call] }, { text: "Done." });
      const chat = await workspace.newChat("Change the app", "velmo/pro");
      // `newChat` can return while the agent is still working. Once its closing text is the last
      // message, the tool call is over and the tests can look at its result.
      await vi.waitFor(async () => {
        const { messages } = await workspace.getChatHistory(chat);
        expect(messages.at(-1)).toMatchObject({ type: "message", message: "Done." });
      }, 15_000);
      return chat;
    },
  };
}

test("connections are bound to an app, renamed together with the code that uses them, and removed", async () => {
  const { server, workspace, app, connect } = await begin();
  const plan = await connect("documents/spring-launch-plan");

  // First the name that the code expects, then names derived from the title.
  const names = [];
  // The same connection is bound three times, one after the other, because each name depends on
  // those already taken: the third call finds SPRING_LAUNCH_PLAN in use and counts on from 2.
  for (let count = 0; count < 3; count++) names.push(await app.bindWithSuggestedName(plan));
  expect(names).toEqual(["DATES", "SPRING_LAUNCH_PLAN", "SPRING_LAUNCH_PLAN_2"]);
  const page = await open(app);
  expect(await page.title!()).toBe("Spring launch plan");
  await app.setBlueprintAnnotation("DATES", { title: "Your plan", description: "Dates", suggestValue: true });
  await app.renameBinding("DATES", "PLAN");
  // `page` was opened before the rename and isn't reopened, so its calls must reach the renamed
  // code and the new `env`.
  expect(await Promise.all([page.title!(), page.title!(), page.names!()])).toEqual([
    "Spring launch plan",
    "Spring launch plan",
    ["PLAN", "SPRING_LAUNCH_PLAN", "SPRING_LAUNCH_PLAN_2"],
  ]);
  // The description was stored under DATES and must move along with the name.
  expect(await app.getBlueprintAnnotation("PLAN")).toMatchObject({ title: "Your plan", suggestValue: true });
  // The first name is taken and the second has a space. Both are refused before anything is
  // written, so PLAN is still there below.
  await expect(app.renameBinding("PLAN", "SPRING_LAUNCH_PLAN_2")).rejects.toThrow("another connection named");
  await expect(app.renameBinding("PLAN", "my plan")).rejects.toThrow("letters, digits");
  for (const name of names.slice(1)) await app.unbind(name);
  // `toEqual` leaves no room for a `chatId` or a `problem`, which a draft or an unavailable
  // connection would have.
  const bound = { name: "PLAN", resourceTitle: "Spring launch plan", vendorId: "sample-drive", target: plan };
  expect(await app.listBindings()).toEqual([bound]);

  // A connection bound in a chat exists only there until the chat's changes are accepted.
  const chat = await workspace.newChat("Let it read the recipes too", null);
  await app.bindWithSuggestedName(await connect("folders/recipes"), chat);
  const draft = { name: "FOLDER_RECIPES", resourceTitle: "Folder recipes", chatId: chat };
  expect(await app.listBindings(chat)).toMatchObject([bound, draft]);
  // `getBinding` takes no chat, so it looks in the accepted app and doesn't find the draft.
  expect([await app.listBindings(), await app.getBinding("FOLDER_RECIPES")]).toEqual([[bound], null]);
  // PLAN leads to the same connection in the chat and in the accepted app, so this removes it from
  // both, not only from the chat.
  await app.unbind("PLAN", chat);
  expect(await (await open(app, chat)).names!()).toEqual(["FOLDER_RECIPES"]);
  const { messages } = await workspace.getChatHistory(chat);
  await workspace.mergeChanges(chat, messages.at(-1)!.sequence, { acceptConflicts: true });
  expect((await app.listBindings()).map(({ name }) => name)).toEqual(["FOLDER_RECIPES"]);

  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "use");
  const hers = await noor.openBrimlo(
    (await workspace.getMetadata()).id,
    null,
    new WithAccount(await connectDrive(noor)) as never,
  );
  // Even listing connections needs the right to build, which the role "use" doesn't give.
  await expect(hers.getBrimlo(await app.getId()).listBindings()).rejects.toThrow("not change them");
}, 60_000);

test("a connection that a chat replaced is restored to the accepted one when it is deleted there", async () => {
  const { workspace, app, connect, agentDoes } = await begin();
  const plan = await connect("documents/spring-launch-plan");
  expect(await app.bindWithSuggestedName(plan)).toBe("DATES");
  const recipes = await connect("folders/recipes");
  // The tool points the existing name at another connection, but only in the chat. DATES now means
  // the recipes there and the plan in the accepted app.
  const chat = await agentDoes({ name: "setBrimloBinding", args: { source: recipes, name: "DATES" } });
  expect(await app.listBindings(chat)).toMatchObject([{ name: "DATES", target: recipes, chatId: chat }]);
  // Since only the chat's entry differs, the name isn't removed: the chat gets the accepted id
  // back, and both lists are equal again.
  await app.unbind("DATES", chat);
  const accepted = { name: "DATES", resourceTitle: "Spring launch plan", vendorId: "sample-drive", target: plan };
  expect([await app.listBindings(chat), await app.listBindings()]).toEqual([[accepted], [accepted]]);
  expect(await (await open(app)).title!()).toBe("Spring launch plan");
  await workspace.revertChanges(chat, 0);
  expect(await app.listBindings()).toEqual([accepted]);
}, 60_000);

test("two chats can each bind a connection to an app without connections, and both are kept", async () => {
  const { workspace, connect } = await begin();
  // The code now says `this.dates.read()`, which takes nothing from `env`. No name is awaited, so
  // both connections are named after their titles.
  const files = { "server.js": SERVER.replaceAll("env.DATES", "dates") };
  const app = (await writeApp(workspace, "Empty", files)) as unknown as RpcStub<Brimlo>;
  // Both chats exist before either is merged, so each adds its entry to an app that has none. The
  // second merge must not drop the entry of the first.
  const chats = [await workspace.newChat("Read the plan", null), await workspace.newChat("Read the recipes", null)];
  await app.bindWithSuggestedName(await connect("documents/spring-launch-plan"), chats[0]);
  await app.bindWithSuggestedName(await connect("folders/recipes"), chats[1]);
  for (const chat of chats) {
    const { messages } = await workspace.getChatHistory(chat);
    await workspace.mergeChanges(chat, messages.at(-1)!.sequence, { acceptConflicts: true });
  }
  // Sorting keeps the check independent of the order in which the merge leaves the entries.
  expect((await app.listBindings()).map(({ name }) => name).sort()).toEqual(["FOLDER_RECIPES", "SPRING_LAUNCH_PLAN"]);
  expect(await (await open(app)).names!()).toHaveLength(2);
}, 60_000);

test("an app's action that needs approval creates a chat if the workspace has none", async () => {
  const { workspace, app, connect } = await begin();
  const plan = await connect("documents/spring-launch-plan");
  await app.bindWithSuggestedName(plan);
  const running = await open(app);
  await running.title!();
  // Reading needs no approval, so the call above must not have created a chat.
  expect(await workspace.listChats()).toEqual([]);
  // This promise isn't awaited yet, because the write stays pending until `approveAction` below.
  // Awaiting it here would block the test.
  const written = running.write!("A new plan");
  const [chat] = await vi.waitFor(async () => {
    const chats = await workspace.listChats();
    expect(chats).toMatchObject([{ title: "Approvals for Launch" }]);
    return chats;
  }, 10_000);
  const { messages } = await workspace.getChatHistory(chat!.id);
  expect(messages).toMatchObject([{ type: "action", actionLog: { state: "pending" }, author: { name: "Launch" } }]);
  await workspace.approveAction(1);
  await written;

  // Auto-approval rules end when no app uses the connection any more.
  await workspace.setAutoApprovedActionKind(plan, { tag: "replaceText", label: "" });
  const other = (await writeApp(workspace, "Other", { "server.js": SERVER })) as unknown as RpcStub<Brimlo>;
  await other.bindWithSuggestedName(plan);
  // `other` still uses the connection after this, so the rule stays. It ends with the second
  // `unbind`.
  await app.unbind("DATES");
  expect(await workspace.listAutoApprovedActionKinds()).toHaveLength(1);
  await other.unbind("DATES");
  expect(await workspace.listAutoApprovedActionKinds()).toEqual([]);
}, 60_000);

test("renaming an accepted connection isn't a conflict for a chat that has a draft connection", async () => {
  const { workspace, app, connect } = await begin();
  await app.bindWithSuggestedName(await connect("documents/spring-launch-plan"));
  const chat = await workspace.newChat("Read the recipes too", null);
  await app.bindWithSuggestedName(await connect("folders/recipes"), chat);
  // DATES is an accepted connection, so it is renamed in the accepted app as well, although the
  // call names the chat.
  await app.renameBinding("DATES", "PLAN", chat);
  const { messages } = await workspace.getChatHistory(chat);
  // The merge runs without `acceptConflicts`, so a conflict caused by the rename would show here.
  await workspace.mergeChanges(chat, messages.at(-1)!.sequence);
  expect((await app.listBindings()).map(({ name }) => name)).toEqual(["PLAN", "FOLDER_RECIPES"]);
  expect(await (await open(app)).title!()).toBe("Spring launch plan");
}, 60_000);

test("renaming a connection also updates code that another chat adds at the same time", async () => {
  const { workspace, app, connect, agentDoes } = await begin();
  await app.bindWithSuggestedName(await connect("documents/spring-launch-plan"));
  const oldText = "  names()";
  const newText = `  async loud() { return (await this.env.DATES.read()).title.toUpperCase(); }\n${oldText}`;
  // The new method that reads DATES exists only in this chat. Renaming in the accepted code alone
  // would leave it reading a name that is gone.
  const chat = await agentDoes({ name: "editFile", args: { filename: "server.js", oldText, newText } });
  const page = await open(app, chat);
  expect(await page.loud!()).toBe("SPRING LAUNCH PLAN");
  await app.bindWithSuggestedName(await connect("folders/recipes"), chat);
  // The call names no chat, yet a draft in any chat blocks the name, since merging that chat would
  // bring two connections under one name.
  await expect(app.renameBinding("DATES", "FOLDER_RECIPES")).rejects.toThrow("named FOLDER_RECIPES in the chat “Change the app”");
  await app.renameBinding("DATES", "PLAN");
  expect(await (await open(app, chat)).loud!()).toBe("SPRING LAUNCH PLAN");
  const { messages } = await workspace.getChatHistory(chat);
  await workspace.mergeChanges(chat, messages.at(-1)!.sequence, { acceptConflicts: true });
  expect(await Promise.all([page.loud!(), page.title!()])).toEqual(["SPRING LAUNCH PLAN", "Spring launch plan"]);
}, 60_000);

test("renaming a connection updates all ways in which code reads it from `env`", () => {
  const renamed = (text: string) => renamedModules(new Map([["server.js", text]]), "PLAN", "DATES");
  // Each pair is code before and after. `env.PLANS` stays because only the whole name counts.
  // Destructuring keeps the local variable, as in `DATES: PLAN`, so later uses of `PLAN` still
  // work.
  for (const [before, after] of [
    ["this.env.PLAN.read(env.PLANS, env?.PLAN)", "this.env.DATES.read(env.PLANS, env?.DATES)"],
    ['env["PLAN"].read()', 'env["DATES"].read()'],
    ["const { MODEL, PLAN } = this.env; PLAN.read()", "const { MODEL, DATES: PLAN } = this.env; PLAN.read()"],
    ["let {PLAN: plan} = env", "let {DATES: plan} = env"],
    ["constructor(ctx, { PLAN }) { this.PLAN = PLAN; }", "constructor(ctx, { DATES: PLAN }) { this.PLAN = PLAN; }"],
  ])
    expect(renamed(before!)).toEqual({ changed: { "server.js": after }, unclear: [] });
  // Once `env` as a whole is in another variable, reads through it aren't followed. The file is
  // reported as unclear and left unchanged.
  expect(renamed("const all = this.env; all.PLAN.read()")).toEqual({ changed: {}, unclear: ["server.js"] });
  const files = new Map([["server.js", "const { PLAN, MODEL: model } = this.env"]]);
  // The code reads PLAN and MODEL, and MODEL is already connected, so PLAN is left as the awaited
  // name.
  expect(awaitedName(new Map([...files, ["connections.json", '{"MODEL": "a"}']]))).toBe("PLAN");
});

test("a connections.json damaged by concurrent edits keeps the readable connections", () => {
  // This isn't valid JSON: it has a stray comma, lacks two others and breaks off within a string.
  // The unfinished HALF is dropped, and so is `toString`, a name that plain objects inherit.
  const files = new Map([["connections.json", '{,\n  "PLAN": "a",\n  "toString": "b" "MODEL":"c"\n  "HALF": "']]);
  expect(connectionsIn(files)).toEqual({ PLAN: "a", MODEL: "c" });
});
