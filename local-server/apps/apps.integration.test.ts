/*
 * Drives whole workspaces through the same RPC objects that pages use, with a scripted model in
 * place of a real one. A test queues the model's answers, sends a chat message that makes the
 * agent work through them, waits with `idle`, and then compares what the chat's version and the
 * accepted version of an app contain. Entries go in through app connections, where the server
 * decides whether a call counts as a person's, so the way and the moment of a call matter as much
 * as its effect. Answers must be queued before the message that consumes them, and a test that
 * restarts the server has to go on with the workspace from `reopen`.
 */
import { cpSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import * as Y from "yjs";
import type { ChatMessage, ChatStreamEvent } from "../../server-api/index.ts";
import { accept, begin, Copy, call, names, subscribeToCopy, undo, write } from "../../tests/scripted-workspace.ts";
import { idle, writeApp } from "../testing.ts";

// Each app starts a process, which is slow on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

/**
 * The tests patch this source by exact text: `entry.name`, `sign(` and the closing brace at the
 * very end. Each of these must stay findable, or the edits in the scripted answers fail. The table
 * has no key, so signing twice with the same name stores two rows.
 */
const GUEST_BOOK = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    ctx.storage.sql.exec("create table if not exists entries (name text)");
  }
  sign(name) {
    this.ctx.storage.sql.exec("insert into entries values (?)", name);
    return this.list();
  }
  list() {
    return this.ctx.storage.sql.exec("select name from entries").toArray().map((entry) => entry.name);
  }
}`;

// Follows one app through three chats: created and accepted, changed with data of its own, and
// finally changed while the accepted version is in use too. Each part builds on the entries that
// the part before has left.
test("a guest book stores entries, and a chat has its own version of it until the changes are accepted", async () => {
  const { model, server, workspace, reopen } = await begin();
  // The calls name no app, although it is created only in the same answer. The client file
  // contains JSX, so it has to be compiled before a browser could run it.
  const files = [
    call("writeFile", { filename: "server.js", content: GUEST_BOOK }),
    call("writeFile", { filename: "client.tsx", content: "document.title = <b>{1}</b>.type;" }),
  ];
  // Each argument is one answer of the model. Tool calls lead to another request, and the answer
  // that has only text ends the agent's turn.
  model.say(
    { calls: [call("createBrimlo", { title: "Guest book" }), ...files] },
    { calls: [call("executeCode", { code: 'return brimlo.sign("Ann")' }), call("verifyApp", {})] },
    { text: "It is ready." },
  );
  const chat = await workspace.newChat("A guest book that remembers", "velmo/pro");
  await idle(workspace);
  const said = (await workspace.getChatHistory(chat)).messages;
  // The first message is the person's. The three calls of the first answer each add a "changes"
  // entry, which precede the message of that answer. The other two answers change no code and add
  // one message each, so the tool outputs are in the second entry from the end.
  expect(said.map(({ type }) => type)).toEqual(["message", "changes", "changes", "changes", "message", "message", "message"]);
  expect(said.at(-2)).toMatchObject({
    toolCalls: [{ output: expect.stringContaining("Ann") }, { output: expect.stringContaining("Its code starts") }],
  });
  // Until the chat is accepted, the app exists only in the chat's version, so the workspace has no
  // default app yet.
  expect(await workspace.getMetadata()).not.toHaveProperty("defaultBrimloId");
  await accept(workspace, chat);
  const { defaultBrimloId: app = 0 } = await workspace.getMetadata();
  expect(await names(workspace, app)).toEqual(["Ann"]);
  expect((await workspace.getBrimlo(app).getUiBundle())?.jsCode).toContain("document.title");

  // After a restart, the entry can only come from disk, not from the memory of a running app.
  await server.restart();
  const again = await reopen();
  expect(await names(again, app)).toEqual(["Ann"]);

  // Another chat changes the app and signs its own copy.
  const shout = call("editFile", { filename: "server.js", oldText: "entry.name", newText: "entry.name.toUpperCase()" });
  // The edit changes how entries are listed, not how they are stored. The chat's copy therefore
  // shows "ANN" and "BEN" while the accepted app still lists "Ann", which proves that code and
  // data are both separate.
  model.say({ calls: [shout, call("executeCode", { code: 'await brimlo.sign("Ben")' })] }, { text: "Louder." });
  const louder = await again.newChat("In capitals", "velmo/pro");
  await idle(again);
  expect(await names(again, app, louder)).toEqual(["ANN", "BEN"]);
  expect(await names(again, app)).toEqual(["Ann"]);
  await accept(again, louder);
  // "Ben" was signed only in the chat's copy, so his appearance here shows that accepting took
  // over the data along with the code.
  expect(await names(again, app)).toEqual(["ANN", "BEN"]);

  // Entries made in the accepted app in the meantime aren't lost, and the chat reports what happened to its own entries.
  model.say(
    { calls: [shout, call("editFile", { filename: "server.js", oldText: "sign(", newText: "enter(" })] },
    { text: "Renamed." },
  );
  const renamed = await again.newChat("Call it enter", "velmo/pro");
  await idle(again);
  // Both copies now have an entry that the other lacks: "Lost" in the chat's version and "Cleo" in
  // the accepted one. Only one of the two sets can become the accepted data, hence the refusal
  // below.
  await (await again.getBrimlo(app).connectToBrimlo(renamed)).enter!("Lost");
  await (await again.getBrimlo(app).connectToBrimlo()).sign!("Cleo");
  await expect(accept(again, renamed)).rejects.toThrow("Entries lost: “Guest book” was used both");
  // With consent, the code of the chat is taken but the data of the accepted app stays: "CLEO" is
  // listed and "LOST" isn't.
  await accept(again, renamed, { acceptLoss: true });
  expect(await names(again, app)).toEqual(["ANN", "BEN", "CLEO"]);
  // Undo restores the chat's entries and backs up the newer ones.
  await expect(undo(again, renamed)).rejects.toThrow("holds newer entries: “Cleo”");
  // Undoing turns the choice around, so "LOST" is back and "CLEO" is no longer listed. That needs
  // consent as well, because Cleo signed after the acceptance.
  await undo(again, renamed, { acceptLoss: true });
  expect(await names(again, app)).toEqual(["ANN", "BEN", "LOST"]);
});

test("a website written by an agent is listed as a website, and visitors can open it", async () => {
  const { api, model, server, workspace } = await begin();
  // The app consists of a client file only. A website needs no `server.js` to be listed, published
  // and served.
  const page = call("writeFile", { filename: "client.js", content: "document.body.append('Bread');" });
  model.say({ calls: [call("createBrimlo", { title: "Bakery", format: "website" }), page] }, { text: "It is ready." });
  const chat = await workspace.newChat("A website for my bakery", "velmo/pro");
  await idle(workspace);
  // The author sees it before anything is accepted. A collaborator with the role "use" doesn't.
  const kind = { title: "Bakery", output: { id: "website", plural: "Sites" } };
  expect((await api.listOutputs()).outputs).toMatchObject([{ ...kind, draft: true }]);
  const { api: ben } = await server.signUp("Ben");
  await workspace.addCollaborator("Ben", "use");
  expect((await ben.listOutputs()).outputs).toEqual([]);
  await accept(workspace, chat);
  for (const one of [api, ben]) expect((await one.listOutputs()).outputs).toMatchObject([kind]);
  const { defaultBrimloId: app = 0 } = await workspace.getMetadata();
  await (await workspace.getBrimlo(app)).publishSite("bakery");
  // The address is kept for the comparison with `listChangedSites` further down.
  const [site] = (await api.listOutputs()).outputs;
  expect(site!.address).toContain("http://bakery.localhost");
  // An app without an output kind becomes a website when it is published, and the agent knows its URL.
  const cakes = await writeApp(workspace, "Cakes", { "client.js": "" });
  expect((await api.listOutputs()).outputs.at(-1)).toMatchObject({ title: "Cakes", output: undefined });
  await cakes.publishSite("cakes");
  expect((await api.listOutputs()).outputs.at(-1)).toMatchObject({ output: { id: "website", plural: "Sites" } });
  model.say({ text: "It is online." });
  await workspace.newChat("Where are my cakes?", "velmo/pro");
  await idle(workspace);
  // The fact is looked for in the last message of the latest request, so it has to be supplied
  // along with the question and not just in some earlier part of the conversation.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages.at(-1))).toContain("live at http://cakes.localhost");
  // In other workspaces, the agent knows where the website can be changed.
  const other = await api.newBrimlo();
  model.say({ text: "That is another workspace." });
  await other.newChat("Change the prices on my website", "velmo/pro");
  // `newBrimlo` returns a type other than the one that `idle` is declared for. The cast only
  // satisfies the compiler.
  await idle(other as never);
  const { id } = await workspace.getMetadata();
  // `toMatch` looks for a string literally, so the question mark in the address isn't treated as
  // part of a pattern.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages.at(-1))).toMatch(`/workspace/${id}?w=${app}`);
  // But not where collaborators could read about them.
  await other.createShareLink("use");
  model.say({ text: "Which website?" });
  await other.newChat("Change the prices on my website", "velmo/pro");
  await idle(other as never);
  // All messages are searched here, not just the last one, because the address must not reach this
  // chat by any route. It is a new chat, so the address given in the previous one isn't part of
  // its history.
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).not.toContain(`/workspace/${id}`);
  // The chat's changes concerned only the first of the two websites.
  const accepted = (await workspace.getChatHistory(chat)).messages.find(({ type }) => type === "merge") as { version: number };
  expect(await workspace.listChangedSites(accepted.version)).toEqual([site!.address]);

  // Changes made here don't affect a site published from a folder.
  await writeApp(workspace, "Rolls website", { "client.js": "" }, "SITE");
  model.say({ text: "In its folder." });
  await workspace.newChat("Rolls cost 0.60 now", "velmo/pro");
  await idle(workspace);
  expect(JSON.stringify(model.requests.at(-1)!.body.messages.at(-1))).toContain("visitors see that folder’s files");
  const { port } = new URL(server.url);
  // The request goes to the loopback address and names the site in the `host` header. This way the
  // test doesn't depend on whether the computer can resolve names below `localhost`.
  const get = (path: string) => ({ port, path, host: "127.0.0.1", headers: { host: `bakery.localhost:${port}` } });
  // Failures of the connection and failures while reading the body both reject the promise, so the
  // test ends with the actual error instead of waiting for its timeout.
  const script = await new Promise<string>((resolve, reject) => {
    request(get("/.velmo/app.js"), (answer) => text(answer).then(resolve, reject))
      .on("error", reject)
      .end();
  });
  expect(script).toContain("Bread");

  // A workspace without a title is named after its first app.
  expect((await workspace.getMetadata()).title).toBe("Bakery");
  await workspace.setTitle("Crumb & Co");
  // This adds another app after the title was set by hand. Naming the workspace after an app must
  // not replace a title that a person chose.
  model.say({ calls: [call("createBrimlo", { title: "Orders", format: "app" })] }, { text: "Made." });
  await workspace.newChat("And a list of orders", "velmo/pro");
  await idle(workspace);
  expect((await workspace.getMetadata()).title).toBe("Crumb & Co");
});

test("data entered by people in a chat's version of an app is removed only with consent", async () => {
  const { model, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Book")).getId();
  await write(workspace, app, { "server.js": GUEST_BOOK, "client.js": "document.title = 'Book';" });
  // `sign` returns the whole list in the app. `void` drops it, so that the helper only reports
  // completion or failure.
  const sign = async (name: string, chat?: number) =>
    void (await (
      await workspace.getBrimlo(app).connectToBrimlo(chat)
    ).sign!(name));
  // The bundle tells which data a page is showing: `id` identifies the data itself, and `copyOf`
  // the data that it was copied from. Comparing them shows whether data was moved, kept or copied
  // anew.
  const dataOf = async (chat?: number) => (await workspace.getBrimlo(app).getUiBundle(chat))!.data!;
  await sign("Ann");
  const accepted = await dataOf();
  const note = (filename: string) => call("writeFile", { brimlo: "Book", filename, content: filename });
  // Two answers that each write a file give two "changes" entries, so one of them can be reverted
  // without the other. The agent's own entry is made between them.
  model.say(
    { calls: [note("a.txt"), call("executeCode", { brimlo: "Book", code: 'await brimlo.sign("Agent")' })] },
    { calls: [note("b.txt")] },
    { text: "Done." },
  );
  const chat = await workspace.newChat("Take notes", "velmo/pro");
  await idle(workspace);
  const [first, second] = (await workspace.getChatHistory(chat)).messages.filter(({ type }) => type === "changes");
  const own = await dataOf(chat);
  expect(own.copyOf).toBe(accepted.id);

  // Data stored by an agent or a trial, and reads, don't count as entered by a person.
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Agent"]);
  // What is signed over a trial connection doesn't end up in the chat's data: "Trial" is missing
  // from the names checked further down. A result of null from `previewRevert` means that no
  // question has to be asked.
  await (await workspace.getBrimlo(app).connectForTrial(chat)).sign!("Trial");
  expect(await workspace.previewRevert(chat, 0)).toBeNull();
  // This call has an argument, so `createAppProxy` attributes it to the person even though the
  // connection was opened just before. From here on, discarding the chat's data needs consent.
  await sign("Ben", chat);
  const lost = "What was entered in this version of “Book” is set aside, under “Earlier entries” above the app.";
  expect(await workspace.previewRevert(chat, 0)).toBe(lost);
  const refusal = `Entries lost: ${lost}`;
  // Reverting everything, rewinding and deleting would each discard the data, so all three must
  // refuse with the same sentence that the preview shows. They run in a row because a refusal must
  // leave the chat as it was.
  await expect(workspace.revertChanges(chat, first!.sequence)).rejects.toThrow(refusal);
  await expect(workspace.rewindChat(chat, 1)).rejects.toThrow(refusal);
  await expect(workspace.deleteChat(chat)).rejects.toThrow(refusal);
  // Reverting one of the chat's changes keeps its data.
  await workspace.revertChanges(chat, second!.sequence);
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Agent", "Ben"]);

  // The accepted app wasn't used, so nothing is lost, and open pages continue with the chat's data.
  await accept(workspace, chat);
  // Accepting without `acceptLoss` works because nobody signed the accepted app since the copy was
  // made. The equal id in the next check shows that the chat's data itself became the accepted
  // data, not a copy with another id.
  expect(await names(workspace, app)).toEqual(["Ann", "Agent", "Ben"]);
  expect((await dataOf()).id).toBe(own.id);

  // From here, two obstacles are prepared at once: `c.txt` differs between the chat and the
  // accepted app, and each of the two has received an entry, "Cleo" here and "Dan" there.
  await write(workspace, app, { "c.txt": "by hand", "d.txt": "by hand" }, chat);
  await workspace.finalizeChatDraft(chat);
  await sign("Cleo", chat);
  await sign("Dan");
  await write(workspace, app, { "c.txt": "elsewhere" });
  await expect(accept(workspace, chat)).rejects.toThrow(/Merge conflict: .* c.txt of “Book”\. Entries lost: .*“Book”/);
  // Consent to conflicts doesn't cover lost entries. The pattern is anchored at the start to make
  // sure that the part about the merge conflict is gone and only the other reason is left.
  await expect(accept(workspace, chat, { acceptConflicts: true })).rejects.toThrow(/^Entries lost: .*“Book”/);
  const { id } = await dataOf(chat);
  await workspace.revertChanges(chat, 0, { acceptLoss: true });
  // "Cleo" is gone and "Dan" has appeared, so the chat has started over with a copy of the
  // accepted data instead of going back to its own earlier state.
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Agent", "Ben", "Dan"]);
  // The new data has a new id, so pages that show the removed data must reload.
  const now = await dataOf(chat);
  expect([now.id, now.copyOf]).not.toContain(id);
});

test("an open preview shows new orders, and reports those that it misses after the owner has changed its entries", async () => {
  const { workspace } = await begin();
  const id = await (await workspace.createBrimlo("Orders")).getId();
  // The replacement takes the place of the last brace and closes the class itself; without the `m`
  // flag, `$` matches only at the end of the source. `wait` stays pending until `goOn` is called
  // on the same instance, because the resolver is kept in memory. That is how the test notices if
  // the app is replaced during a call.
  const more = `
  remove(name) { this.ctx.storage.sql.exec("delete from entries where name = ?", name); }
  wait() { return new Promise((resolve) => { this.go = resolve; }); }
  goOn() { this.go("waited"); }
}`;
  await write(workspace, id, { "server.js": GUEST_BOOK.replace(/}$/, more) });
  const app = await workspace.getBrimlo(id);
  const current = await app.connectToBrimlo();
  await current.sign!("Ann");
  const chat = await workspace.newChat("A new heading", null);
  await write(workspace, id, { "heading.txt": "Order here" }, chat);
  const preview = await app.connectToBrimlo(chat);
  expect(await preview.list!()).toEqual(["Ann"]);

  await current.sign!("Ben");
  expect(await app.hasNewerEntries(chat)).toBe(true);
  // Nobody has entered anything in the preview, so its copy can be replaced by a newer one. The
  // call brings "Ben" in through the connection that was already open.
  expect(await preview.list!()).toEqual(["Ann", "Ben"]);
  // New data doesn't interrupt a running call.
  const waiting = preview.wait!();
  // Calls the app while `wait` is still pending. If "Cleo" made the preview switch to new data
  // now, `goOn` would reach another instance and `waiting` would not be answered.
  await preview.list!();
  await current.sign!("Cleo");
  await preview.goOn!();
  expect(await waiting).toBe("waited");
  // Once the pending call is over, the next one gets the newer data.
  expect(await preview.list!()).toEqual(["Ann", "Ben", "Cleo"]);
  expect(await app.hasNewerEntries(chat)).toBe(false);

  // Removing an entry is a change by a person, too. The preview now has data worth keeping and is
  // no longer refreshed, so "Dan" below is only reported as missing.
  await preview.remove!("Ann");
  expect(await app.hasNewerEntries(chat)).toBe(false);
  await current.sign!("Dan");
  expect(await preview.list!()).toEqual(["Ben", "Cleo"]);
  // The same question without a chat concerns the accepted app, which can't lag behind itself.
  expect([await app.hasNewerEntries(chat), await app.hasNewerEntries()]).toEqual([true, false]);
  // The largest safe integer stands for "up to the last change", whatever its sequence number is.
  // The accepted data wins, so "Ann", who was removed only in the preview, is still listed.
  await workspace.mergeChanges(chat, Number.MAX_SAFE_INTEGER, { includeDraft: true, acceptLoss: true });
  expect(await names(workspace, id)).toEqual(["Ann", "Ben", "Cleo", "Dan"]);
});

test("data entered in a chat's version survives when its code is reverted, and after the chat is deleted", async () => {
  const { model, server, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Book")).getId();
  await write(workspace, app, { "server.js": GUEST_BOOK, "name.txt": "Classes" });
  const sign = async (name: string, chat: number) =>
    void (await (
      await workspace.getBrimlo(app).connectToBrimlo(chat)
    ).sign!(name));
  // The two scripted edits are opposites: "Classes" becomes "Pottery" and then "Classes" again.
  // The chat ends with the code it began with, and its data must not be dropped just because no
  // difference in code is left.
  const rename = (oldText: string, newText: string) => call("editFile", { filename: "name.txt", oldText, newText });
  model.say({ calls: [rename("Classes", "Pottery")] }, { text: "Done." });
  const file = await workspace.uploadChatAttachment({ name: "classes.txt", mimeType: "text/plain", content: new Uint8Array(9) });
  const chat = await workspace.newChat("Call it Pottery", "velmo/pro", null, [file]);
  await idle(workspace);
  await sign("Ann", chat);
  model.say({ calls: [rename("Pottery", "Classes")] }, { text: "Done." });
  await workspace.sendChatMessage(chat, "No, as it was", "velmo/pro");
  await idle(workspace);
  expect(await names(workspace, app, chat)).toEqual(["Ann"]);
  // A person signs while the changes are being accepted.
  const page = await workspace.getBrimlo(app).connectToBrimlo(chat);
  const { sequence } = (await workspace.getChatHistory(chat)).messages.at(-1)!;
  // The page was opened on the chat's version before the merge. Whether the signature comes before
  // or after the data is moved, it has to end up in the accepted app.
  await Promise.all([workspace.mergeChanges(chat, sequence), page.sign!("Eve")]);
  expect(await names(workspace, app)).toEqual(["Ann", "Eve"]);

  // The same, with manual edits that cancel each other out.
  const { document } = await subscribeToCopy(workspace);
  const text = document.getMap<Y.Text>(String(app)).get("name.txt")!;
  // "Classes" has 7 characters. After the insertion the text has 8, so "Ben" is signed while the
  // chat differs from the accepted app; after the deletion it has 7 again and nothing is signed.
  for (const edit of [() => text.insert(0, "x"), () => text.delete(0, 1)]) {
    // The state vector is taken before the edit, so that the update doesn't send text again that
    // the server already has.
    const before = Y.encodeStateVector(document);
    edit();
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before), chat);
    if (text.length > 7) await sign("Ben", chat);
  }
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Eve", "Ben"]);
  await expect(workspace.deleteChat(chat)).rejects.toThrow("Entries lost: ");
  // An attachment that can't be deleted doesn't prevent the deletion of the chat.
  const attached = join(server.dataDir, "attachments", (await workspace.getMetadata()).id, file.id);
  // A directory in place of the file makes an ordinary deletion of that file fail.
  rmSync(attached);
  mkdirSync(attached);
  await workspace.deleteChat(chat, { acceptLoss: true });
  const brimlo = await workspace.getBrimlo(app);
  const [aside, ...more] = await brimlo.listSetAside();
  // Only "Ben" is listed, since "Ann" and "Eve" are in the accepted app as well. The empty array
  // requires that nothing else was set aside.
  expect([aside, more]).toMatchObject([{ by: "Ann", texts: ["Ben"], more: 0 }, []]);
  // Bringing entries back adds them to the accepted data: "Ann" and "Eve" stay, and "Ben" follows
  // them.
  await brimlo.bringBack(aside!.version);
  expect(await names(workspace, app)).toEqual(["Ann", "Eve", "Ben"]);
});

/**
 * An app that writes without being asked to. `list` adds a random sample if there are no items and
 * stores the time on each call, so two copies differ even if nobody entered anything. `checkIn`
 * changes data without an argument, and `type` saves 300 ms after its call has returned. Samples
 * are hidden from the result, so the tests see real entries only.
 */
const TO_DO = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists items (name text)");
  }
  list() {
    const names = () => this.sql.exec("select name from items").toArray().map((item) => item.name);
    if (!names().length) this.add("Sample " + Math.random());
    this.ctx.storage.kv.put("opened", Date.now());
    return names().filter((name) => !name.startsWith("Sample"));
  }
  add(name) {
    this.sql.exec("insert into items (name) values (?)", name);
    this.ctx.storage.kv.put("marked", [name]);
  }
  remove(name) {
    this.sql.exec("delete from items where name = ?", name);
    this.ctx.storage.kv.put("marked", []);
  }
  type(name) { setTimeout(() => this.add(name), 300); }
  checkIn() { this.add("Now"); }
}`;
type Page = Record<"list" | "add" | "remove" | "type" | "checkIn", (name?: string) => Promise<unknown>>;

// The last three columns are code that the agent runs in the app, whether discarding must ask, and
// whether accepting must ask. An agent's entry can be discarded without a question, but accepting
// asks because it would be lost in favor of the accepted data. In the third case, `slice(0, 2)`
// keeps "a" and the first of the two code units of the emoji, which isn't a valid character by
// itself.
test.each<[string, how: (page: Page) => Promise<unknown>, agent: string, discardAsks: boolean, acceptAsks: boolean]>([
  ["nothing was entered", (page) => page.list(), "", false, false],
  ["an agent entered something on request", (page) => page.list(), 'await brimlo.add("Costs")', false, true],
  ["an entry ends in half a character", (page) => page.add("a😀".slice(0, 2)), "", true, true],
  [
    "a person clicked a button",
    async (page) => {
      // Wait until calls count as the person's own.
      await new Promise((resolve) => setTimeout(resolve, 1_100));
      // Without arguments, this call would count as the app's own during the first 1,000 ms, which
      // start again when the first call is answered. The pause of 1,100 ms puts it after that
      // time.
      await page.checkIn();
    },
    "",
    true,
    true,
  ],
  [
    "the app saved a moment later",
    async (page) => {
      // The call is over before anything is stored. The entry must still count as the person's,
      // although it is written 300 ms later by a timer.
      await page.type("Ben");
      await vi.waitFor(async () => expect(await page.list()).toContain("Ben"), 20_000);
    },
    "",
    true,
    true,
  ],
])(
  "if %s in a chat's version, only data that would be lost causes a question",
  async (_, enter, code, discardAsks, acceptAsks) => {
    const { model, workspace } = await begin();
    const app = await workspace.createBrimlo("To do");
    await write(workspace, await app.getId(), { "server.js": TO_DO });
    const open = async (chat?: number) => (await app.connectToBrimlo(chat)) as unknown as Page;
    await (await open()).add("Ann");
    // The text starts with the part it replaces, so the original statement remains intact. The
    // constructor runs at each start of the app, hence the check for the column: adding it a
    // second time would fail.
    const column = `${'(name text)");'}
    if (!this.sql.exec("select * from items").columnNames.includes("place"))
      this.sql.exec("alter table items add column place text default 'here'");`;
    const edit = call("editFile", { filename: "server.js", oldText: '(name text)");', newText: column });
    model.say({ calls: [edit, ...(code ? [call("executeCode", { code })] : [])] }, { text: "Done." });
    const chat = await workspace.newChat("Add a column", "velmo/pro");
    await idle(workspace);
    const page = await open(chat);
    // The page loads its content before anything is entered, as a real one would. In this app,
    // that alone already writes data.
    await page.list();
    await enter(page);
    // The accepted app gets an entry of its own in all cases. Accepting therefore has to choose
    // between two sets of data, unless the chat's copy holds nothing that anyone would miss.
    await (await open()).add("Cleo");

    expect((await workspace.previewRevert(chat, 0)) !== null).toBe(discardAsks);
    // A refusal becomes its message and a success the result of `accept`, so that both outcomes
    // can be checked below without a second attempt.
    const refusal = await accept(workspace, chat).catch(({ message }: Error) => message);
    if (acceptAsks) expect(refusal).toContain("Entries lost: ");
    else expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({ type: "merge" });
  },
);

test("changes that people make while the agent works are preserved", async () => {
  const { model, workspace } = await begin();
  const app = await workspace.createBrimlo("To do");
  await write(workspace, await app.getId(), { "server.js": TO_DO });
  const open = async (chat?: number) => (await app.connectToBrimlo(chat)) as unknown as Page;
  await (await open()).add("Ann");
  const column = `(name text, place text default 'here')");`;
  // A new table already has the column from the changed `create` statement, and then `alter table`
  // fails. The scripted edit wraps this in `try`, so the same code works for new and for existing
  // data.
  const renew = `this.sql.exec("alter table items add column place text default 'here'")`;
  model.say(
    {
      calls: [
        call("editFile", { filename: "server.js", oldText: '(name text)");', newText: `${column} try { ${renew} } catch {}` }),
      ],
    },
    { calls: [call("executeCode", { code: 'await brimlo.add("Costs"); await new Promise((go) => setTimeout(go, 2_000));' })] },
    { text: "Done." },
  );
  const chat = await workspace.newChat("Add a column", "velmo/pro");
  // As soon as "Costs" is visible, the agent's code is in its pause of two seconds. The entry made
  // next therefore falls into the time when the agent is still at work.
  const page = await vi.waitFor(async () => {
    const shown = await open(chat);
    expect(await shown.list()).toContain("Costs");
    return shown;
  }, 20_000);
  await page.add("Ben");
  await idle(workspace);
  // The agent was using the app at the same moment, but "Ben" has to be recognized as entered by a
  // person.
  expect(await workspace.previewRevert(chat, 0)).toContain("is set aside");
  await page.remove("Ben");
  await page.remove("Costs");
  // "Ann" is removed from the accepted app only and is still in the chat's copy. The empty list at
  // the end shows that accepting didn't bring her back.
  await (await open()).remove("Ann");
  await accept(workspace, chat, { acceptLoss: true });
  expect(await (await open()).list()).toEqual([]);
});

test("accepting some changes doesn't touch the data of other apps, and a new app that was only opened is discarded without a question", async () => {
  const { model, workspace } = await begin();
  const book = (title: string) => [
    call("createBrimlo", { title }),
    call("writeFile", { brimlo: title, filename: "server.js", content: GUEST_BOOK }),
  ];
  model.say({ calls: book("First") }, { calls: book("Second") }, { text: "Done." });
  const chat = await workspace.newChat("Two books", "velmo/pro");
  await idle(workspace);
  const changes = (await workspace.getChatHistory(chat)).messages.filter(({ type }) => type === "changes");
  // Apps are numbered in the order of their creation, starting with 1.
  const [first, second] = [1, 2];
  await (await workspace.getBrimlo(second).connectToBrimlo(chat)).sign!("Ben");
  // Each app takes two changes, its creation and its file. The second of the four entries
  // therefore completes "First", and merging up to it leaves "Second" as a proposal with its
  // entry.
  await workspace.mergeChanges(chat, changes[1]!.sequence);
  expect(await names(workspace, second, chat)).toEqual(["Ben"]);
  expect(await names(workspace, first)).toEqual([]);

  await undo(workspace, chat);
  const again = (await workspace.getChatHistory(chat)).messages.at(-1)!.sequence;
  // Listing starts the app and creates its table, yet this isn't an entry by a person. That is why
  // the preview on the next line is null.
  expect(await names(workspace, first, chat)).toEqual([]);
  expect(await workspace.previewRevert(chat, again)).toBeNull();
  await (await workspace.getBrimlo(first).connectToBrimlo(chat)).sign!("Ann");
  // One signature is enough to turn the same discard into a question.
  expect(await workspace.previewRevert(chat, again)).toContain("“First” goes");
});

test("an accept that a crash interrupted is completed at the next start, for code and data", async () => {
  const { server, workspace, reopen } = await begin();
  const app = await (await workspace.createBrimlo("Book")).getId();
  const { id } = await workspace.getMetadata();
  await write(workspace, app, { "server.js": GUEST_BOOK });
  await (await workspace.getBrimlo(app).connectToBrimlo()).sign!("Ann");
  const chat = await workspace.newChat("Try it", null);
  await write(workspace, app, { "note.txt": "changed" }, chat);
  await (await workspace.getBrimlo(app).connectToBrimlo(chat)).sign!("Ben");
  const folder = join(server.dataDir, "apps", id, String(app));
  const before = join(server.dataDir, "before");
  // This saves the data as it was before the acceptance. It is put back later to recreate the
  // state in which the data lagged behind the code.
  await server.restart(() => cpSync(folder, before, { recursive: true }));
  const again = await reopen();
  await accept(again, chat, { includeDraft: true });
  const merge = (await again.getChatHistory(chat)).messages.at(-1) as Extract<ChatMessage, { type: "merge" }>;
  // The replaced data is kept in a folder named after the version of the merge, so the name is
  // only known once the changes have been accepted.
  const kept = `kept-${merge.version}`;
  // The code was written, but only a part of the data was moved.
  await server.restart(() => {
    rmSync(folder, { recursive: true });
    cpSync(before, folder, { recursive: true });
    // The order matters: the accepted data has to make room before the chat's data can take its
    // name.
    const moves = [
      ["accepted", kept],
      [`chat-${chat}`, "accepted"],
    ];
    // The list names both moves, but only the first is carried out here. At the next start, the
    // server has to notice that one is done and complete the other.
    writeFileSync(join(folder, "moves.json"), JSON.stringify({ version: merge.version, moves }));
    renameSync(join(folder, "accepted"), join(folder, kept));
    // A trial's copy left behind by the crash. It must be gone in the end, as the last check
    // allows only the accepted and the kept data.
    cpSync(join(folder, kept), join(folder, "trial-1"), { recursive: true });
  });
  // "Ben" was signed in the chat's version only, so seeing him proves that the second move was
  // made up for.
  expect(await names(await reopen(), app)).toEqual(["Ann", "Ben"]);
  expect(readdirSync(folder)).toEqual(["accepted", kept]);
});

test("Stop ends code that an agent runs in an app", async () => {
  const { model, workspace } = await begin();
  // The loop has no end of its own. It signs about every 50 ms, so the growing list shows whether
  // it is still running.
  const loop = 'for (;;) { await brimlo.sign("Ann"); await new Promise((resolve) => setTimeout(resolve, 50)); }';
  const book = call("writeFile", { filename: "server.js", content: GUEST_BOOK });
  model.say({ calls: [book] }, { calls: [call("executeCode", { code: loop })] }, { text: "Done." });
  const app = await (await workspace.createBrimlo("Book")).getId();
  const chat = await workspace.newChat("Fill it", "velmo/pro");
  // Waits for more than three entries, to be sure that the loop is running when it is stopped.
  await vi.waitFor(async () => expect((await names(workspace, app, chat)).length).toBeGreaterThan(3), 40_000);
  await workspace.stopAgent(chat);
  // The app is restarting.
  const first = await vi.waitFor(async () => (await names(workspace, app, chat)).length, 20_000);
  // A loop that was still alive would add several entries within 500 ms, so an unchanged length
  // means that it has ended.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await names(workspace, app, chat)).toHaveLength(first);
});

test("parallel steps, a failing step, Stop and a second chat leave the code intact, and both chats report correctly", async () => {
  const { model, workspace } = await begin();
  const app = await workspace.createBrimlo("Notes");
  const id = await app.getId();
  await write(workspace, id, { "server.js": GUEST_BOOK, "list.txt": "1\n2\n3\n" });
  const file = (name: string) => call("writeFile", { filename: name, content: name });
  const twenty = Array.from({ length: 19 }, (_, n) => file(`a${n}.txt`));
  // Puts a failing edit among the 19 files, which makes 20 calls in one answer. The files after it
  // must be written all the same.
  twenty.splice(10, 0, call("editFile", { filename: "list.txt", oldText: "nowhere", newText: "" }));
  // Two chats run at once, and their requests can arrive in any order. The answers are therefore
  // tied to the text of the chat instead of being taken from one common queue.
  model.sayAbout(
    "First",
    { calls: twenty },
    { calls: [call("executeCode", { code: "await new Promise((resolve) => setTimeout(resolve, 600_000))" }), file("late.txt")] },
  );
  model.sayAbout(
    "Second",
    { calls: [file("b.txt"), call("editFile", { filename: "list.txt", oldText: "2", newText: "two" })] },
    { text: "Done." },
  );
  const [first, second] = await Promise.all([workspace.newChat("First", "velmo/pro"), workspace.newChat("Second", "velmo/pro")]);
  // Each chat makes two requests, so with four of them both have received their last scripted
  // answer.
  await vi.waitFor(() => expect(model.requests).toHaveLength(4), 50_000);
  // "Second" finishes by itself. The one agent that stays active is that of "First", held up by a
  // call that would take ten minutes.
  await vi.waitFor(
    async () => expect((await workspace.listChats()).filter(({ activeAgent }) => activeAgent)).toHaveLength(1),
    50_000,
  );
  await new Promise((resolve) => setTimeout(resolve, 200));
  await workspace.stopAgent(first);

  const steps = (await workspace.getChatHistory(first)).messages.flatMap(
    (entry) => (entry.type === "message" && entry.toolCalls) || [],
  );
  // The three errors differ in kind: a step that failed, one that was interrupted, and one that
  // was still waiting for the step before it.
  expect(steps.filter(({ error }) => error).map(({ toolName, error }) => `${toolName}: ${error}`)).toEqual([
    "editFile: That text isn’t in list.txt. Read the file again and copy it exactly.",
    "executeCode: Stopped.",
    "writeFile: Stopped before it began.",
  ]);
  await accept(workspace, first);
  await accept(workspace, second);
  const copy = new Copy();
  await workspace.subscribeToCode(copy, 0);
  await vi.waitFor(() => expect(copy.isReady).toBe(true), 20_000);
  const files = copy.document.getMap<Y.Text>(String(id));
  // Two files from the beginning, 19 from the first chat and `b.txt` from the second. `late.txt`
  // isn't among them, because its step was stopped before it began.
  expect([...files.keys()]).toHaveLength(2 + 19 + 1);
  expect(files.get("list.txt")!.toString()).toBe("1\ntwo\n3\n");
});

test("only collaborators reach an app, and a share link gives access to others", async () => {
  const { server, workspace, reopen } = await begin();
  const app = await workspace.createBrimlo("Guest book");
  await write(workspace, await app.getId(), { "server.js": GUEST_BOOK });
  const { id } = await workspace.getMetadata();
  const eve = (await server.signUp("Eve")).api;
  // The refusal for an existing workspace and the one for an unknown id have different codes, so a
  // page can tell them apart.
  await expect(eve.openBrimlo(id)).rejects.toMatchObject({ code: "WORKSPACE_ACCESS_DENIED" });
  await expect(eve.openBrimlo(id, "guessed")).rejects.toThrow("Invalid or expired share key");
  await expect(eve.openBrimlo("nothing")).rejects.toMatchObject({ code: "WORKSPACE_NOT_FOUND" });

  const { key } = await workspace.createShareLink("use");
  const used = await eve.openBrimlo(id, key);
  expect(await used.getMetadata()).toMatchObject({ role: "use", owner: { name: "Ann" } });
  expect(await names(used, await app.getId())).toEqual([]);
  // The role "use" opens the apps, but not the chats, the sharing or the deletion of the
  // workspace.
  await expect(used.listChats()).rejects.toThrow("not change them");
  await expect(used.createShareLink("build")).rejects.toThrow("not change them");
  await expect(used.deleteSelf()).rejects.toThrow("not change them");
  // Opening the workspace with the link has added it to Eve's own list. The name of the owner is
  // given to her, but not to the owner herself, as the next check shows.
  expect(await eve.listBrimlos()).toMatchObject([{ id, owner: { name: "Ann" } }]);
  expect(await (await reopen()).getMetadata()).not.toHaveProperty("owner");
  expect(readdirSync(join(server.dataDir, "apps"))).toEqual([id]);
  await workspace.deleteSelf();
  // Deleting the workspace removes the data of its apps from disk and the entry from the lists of
  // the people it was shared with.
  expect(readdirSync(join(server.dataDir, "apps"))).toEqual([]);
  expect(await eve.listBrimlos()).toEqual([]);
});

test("a removed collaborator gets no more results from an app, whatever calls are pending", async () => {
  const { server, workspace } = await begin();
  // Offers three ways to stay in touch after a call: a callback, a returned object and a pending
  // answer. `dup` keeps the callback usable after `follow` has returned. `tell` answers the
  // waiting calls first and then reports for each listener whether it could be reached;
  // `allSettled` keeps one failure from hiding the others.
  const code = `import { DurableObject, RpcTarget } from "cloudflare:workers";
class Room extends RpcTarget { enter() { return "inside"; } }
export class Brimlo extends DurableObject {
  listeners = [];
  waiting = [];
  follow(listener) { this.listeners.push(listener.dup()); return new Room(); }
  wait() { return new Promise((resolve) => this.waiting.push(resolve)); }
  async tell(text) {
    for (const answer of this.waiting.splice(0)) answer(text);
    return (await Promise.allSettled(this.listeners.map((listener) => listener(text)))).map(({ status }) => status);
  }
}`;
  const app = await writeApp(workspace, "News", { "server.js": code });
  const { api: eve } = await server.signUp("Eve");
  await workspace.addCollaborator("eve", "use");
  const hers = await (
    await (await eve.openBrimlo((await workspace.getMetadata()).id)).getBrimlo(await app.getId())
  ).connectToBrimlo();
  const ours = await app.connectToBrimlo();
  const heard: string[] = [];
  const follow = (who: string) => (text: string) => void heard.push(`${who}: ${text}`);
  const room = (await hers.follow!(follow("Eve"))) as { enter(): Promise<string> };
  await ours.follow!(follow("Ann"));
  expect([await room.enter(), await ours.tell!("Open")]).toEqual(["inside", ["fulfilled", "fulfilled"]]);

  const asked = hers.wait!();
  // The expectation is attached before the access ends. Otherwise the promise could be rejected
  // while nothing handles it, which would count as an unhandled error.
  const answer = expect(asked).rejects.toThrow("Your access to this workspace has changed.");
  // A round trip on Eve's connection, so that the server has received her pending call before she
  // is removed.
  await eve.whoami();
  await workspace.removeCollaborator((await eve.whoami()).id, []);
  // Listeners answer in the order in which they signed up: Eve's can't be reached anymore, and
  // Ann's isn't affected.
  expect(await ours.tell!("Shut")).toEqual(["rejected", "fulfilled"]);
  await answer;
  // An object that the app handed out earlier must stop working together with the connection it
  // came from.
  await expect(Promise.resolve(room.enter())).rejects.toThrow();
  // Another round trip, so that a message wrongly sent to Eve would have arrived before the
  // comparison. Sorting makes the result independent of who heard a text first.
  await eve.whoami();
  expect(heard.sort()).toEqual(["Ann: Open", "Ann: Shut", "Eve: Open"]);
});

test("on a platform where apps can't run, everything else works, and the app says what is missing", async () => {
  // The pretended processor applies only while the workspace is being set up. It is restored right
  // afterwards, so what is decided at that point must still hold when the app is opened.
  const platform = vi.spyOn(process, "arch", "get").mockReturnValue("riscv64");
  const { model, workspace } = await begin();
  platform.mockRestore();
  model.say(
    { calls: [call("createBrimlo", { title: "Notes" }), call("writeFile", { filename: "client.js", content: "1" })] },
    { text: "Done." },
  );
  const chat = await workspace.newChat("Notes", "velmo/pro");
  await idle(workspace);
  await accept(workspace, chat);
  const { defaultBrimloId = 0 } = await workspace.getMetadata();
  await expect(workspace.getBrimlo(defaultBrimloId).getUiBundle()).rejects.toThrow("Apps can’t run on this computer");
});

test("a chat can be summarized and rewound without losing accepted changes, and shows when tokens run out", async () => {
  const { model, workspace } = await begin();
  model.say({ calls: [call("createBrimlo", { title: "Notes" })] }, { text: "Made." });
  const chat = await workspace.newChat("Notes, please", "velmo/pro");
  await idle(workspace);
  await accept(workspace, chat);
  // The sequence number of the acceptance. It serves as the reference for the summary and as the
  // target of the rewind.
  const cut = (await workspace.getChatHistory(chat)).messages.at(-1)!.sequence;
  model.say({ calls: [call("createBrimlo", { title: "Draft" })] }, { text: "Made too." });
  await workspace.sendChatMessage(chat, "And a draft", "velmo/pro");
  await idle(workspace);

  const compact = (await workspace.listSlashCommands()).find(({ name }) => name === "compact")!;
  await workspace.setChatMode(chat, "chat");
  model.say({ text: "They want notes." });
  await workspace.sendChatMessage(chat, { id: compact.selection, args: "" }, "velmo/pro");
  await idle(workspace);
  const [{ compactedTo } = {}] = await workspace.listChats();
  // The boundary is one past the acceptance, so the first request and its acceptance are
  // summarized, which the check for "Notes, please" confirms.
  expect(compactedTo).toBe(cut + 1);
  expect((await workspace.getChatHistory(chat)).compacted).toEqual({ to: cut + 1, summary: "They want notes." });
  model.say({ fails: { status: 402, body: JSON.stringify({ error: { message: "No credits left." } }) } });
  await workspace.sendChatMessage(chat, "Go on", "velmo/pro");
  await idle(workspace);
  // In "chat" mode, the agent can read the code but not change it.
  expect(model.requests.at(-1)!.tools).toEqual(["readFile", "describeBinding", "useConnection"]);
  // The first message is left out of the search, so that only the conversation itself is compared.
  const read = JSON.stringify(model.requests.at(-1)!.body.messages.slice(1));
  expect(read).toContain("They want notes.");
  expect(read).not.toContain("Notes, please");
  expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({
    code: "usage_limit",
    message: "No credits left.",
  });

  // After a rewind to before the acceptance, the accepted app remains, the proposed one is gone, and the chat still shows the acceptance.
  await workspace.rewindChat(chat, cut);
  const [left] = await workspace.listChats();
  expect(left).not.toHaveProperty("hasProposedChanges");
  expect(left).not.toHaveProperty("compactedTo");
  expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({ type: "merge", sequence: cut });
  expect(await (await workspace.getBrimlo(1)).getTitle()).toBe("Notes");
  await expect(workspace.getBrimlo(2).getTitle()).rejects.toThrow("doesn’t exist");
});

test("a busy model is retried, and only a permanently busy one ends the answer", async () => {
  const { model, workspace } = await begin();
  const busy = { fails: { status: 502, body: '{"error":"upstream overloaded"}', retryAfter: 0 } };
  // Three attempts for one question: an answer that breaks off, an error and a complete answer.
  // The history must contain only the last one, without the beginning of the first. The zero for
  // `retryAfter` spares the test the waiting time.
  model.say({ text: "Half an ans", breaksOff: true }, busy, { text: "Here I am." });
  const chat = await workspace.newChat("Are you there?", "velmo/pro");
  await idle(workspace);
  const said = async () => (await workspace.getChatHistory(chat)).messages.map((entry) => "message" in entry && entry.message);
  expect(await said()).toEqual(["Are you there?", "Here I am."]);

  // Seven failures in a row are enough to make the server give up and put a message into the chat.
  model.say(...Array.from({ length: 7 }, () => busy));
  await workspace.sendChatMessage(chat, "And now?", "velmo/pro");
  await idle(workspace);
  expect((await said()).at(-1)).toMatch(/^The model can’t answer at the moment/);
});

test("a page receives each step as it happens, and code while it is being written", async () => {
  const { model, workspace } = await begin();
  const app = await workspace.createBrimlo("Notes");
  const id = await app.getId();
  await write(workspace, id, { "server.js": GUEST_BOOK });
  const heard: string[] = [];
  const shown = new Y.Doc();
  // The methods without a body are there because the server may call them on a subscribed page.
  // This test only records messages and stream events.
  class Page extends RpcTarget {
    streamGeneration() {}
    metadata() {}
    deleted() {}
    draftUpdate() {}
    draftCleared() {}
    message({ type }: ChatMessage) {
      heard.push(type);
    }
    stream(_chatId: number, event: ChatStreamEvent) {
      // The file name is added where an event has one, so the expected list below also shows which
      // file a step concerned.
      heard.push("file" in event && event.file ? `${event.type} ${event.file.filename}` : event.type);
      if (event.type === "codeUpdate") Y.applyUpdate(shown, event.update);
      if (event.type === "verifyApp") {
        // Plays the part of the page that tries out the app and reports a problem. The result
        // isn't awaited, because the report is sent from inside a call that the server is making.
        void workspace.reportAppVerification(0, event.requestId, {
          ran: true,
          ok: false,
          label: "Sign",
          findings: ["Nothing happened."],
        });
      }
    }
  }
  await workspace.subscribeToChat(new Page());
  const page = await app.connectToBrimlo();
  model.say(
    {
      reasoning: "Hm.",
      text: "So.",
      calls: [
        call("writeFile", { filename: "client.js", content: "let a = 1;" }),
        call("createBrimlo", { title: "Offer", format: "document" }),
      ],
    },
    {
      calls: [
        call("executeCode", { brimlo: "Offer", code: 'return brimlo.setDocument({ blocks: ["<p>Hi</p>"] })' }),
        call("verifyApp", { brimlo: "Notes" }),
      ],
    },
    { text: "Done." },
  );
  // The page's connection switches to the chat's version as soon as there is one.
  const chat = await workspace.newChat("Go", "velmo/pro");
  await vi.waitFor(() => expect(heard).toContain("changes"), 20_000);
  const changed = await (await workspace.getBrimlo(id)).connectToBrimlo(chat);
  await idle(workspace);
  // The exact order is part of what pages rely on: a step is announced before its changes arrive,
  // and the message follows once all steps of an answer are over.
  expect(heard).toEqual([
    ...["message", "reasoningDelta", "textDelta"],
    ...["toolCallStarted", "toolCallTarget client.js", "setActiveFile client.js", "codeUpdate"],
    ...["toolCallStarted", "toolCallOutputFormat", "changes", "toolCallFinished", "changes", "toolCallFinished"],
    ...["codeReset", "setActiveFile", "message"],
    ...[
      "toolCallStarted",
      "toolCodeDelta",
      "toolCallStarted",
      "toolOutputDelta",
      "toolCallFinished",
      "verifyApp",
      "toolCallFinished",
    ],
    ...["setActiveFile", "message", "textDelta", "setActiveFile", "message"],
  ]);
  // The updates that arrived while the file was being written add up to its complete text.
  expect(shown.getMap<Y.Text>(String(id)).get("client.js")!.toString()).toBe("let a = 1;");
  const steps = (await workspace.getChatHistory(chat)).messages.flatMap(
    (entry) => (entry.type === "message" && entry.toolCalls) || [],
  );
  expect(steps.at(-1)).toMatchObject({ error: "The page has a problem. “Sign” was pressed.\n- Nothing happened." });

  // A preview that arrives after the final text must not block editing.
  const { messages } = await workspace.getChatHistory(chat);
  // The id of the document is taken from the change that created it, as the model chose only its
  // title.
  const [offer] = messages.flatMap((entry) => (entry.type === "changes" && entry.createdBrimlos) || []);
  const text = await workspace.getBrimlo(offer!.brimloId).connectToBrimlo(chat);
  // This preview is just the beginning of the stored text "<p>Hi</p>", so it must not appear as a
  // draft. The next one goes on after that text and does count.
  await text.previewDraft!({ blocks: ["<p>H"] });
  expect(await text.look!(0, 0)).not.toHaveProperty("draft");
  await text.previewDraft!({ blocks: ["<p>Hi</p>", "<p>The"] });
  expect(await text.look!(0, 0)).toHaveProperty("draft");
  // Disposing of a connection runs the release function of `createAppProxy`, which ends its hold
  // on the app.
  page[Symbol.dispose]();
  changed[Symbol.dispose]();
});
