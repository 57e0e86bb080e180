/*
 * Drives workspaces with a scripted model and checks that entries which an agent, a guest or new
 * code removes from an app can be brought back. Most cases start from a small guest-list app whose
 * rows show directly which state of the data is in use. Model replies are queued before the chat
 * or message that consumes them, then the case waits for the agent and compares the list. Undo
 * acts as a toggle: a second one brings back what the first one took away. Where newer entries
 * would be lost, the call has to fail first and may succeed after consent.
 */
import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { accept, begin, call, names, undo, write } from "../../tests/scripted-workspace.ts";
import { idle } from "../testing.ts";

// Each app starts a process, which is slow on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

/**
 * `begin` is code that runs in the constructor, so each start of the app executes it. Passing a
 * `drop table` there makes new code destroy the old table's rows as soon as it starts. `visit`
 * writes a counter that `list` doesn't show, which gives a write without an entry. `next` stays
 * pending while the number of rows equals `known`, which keeps a call running for as long as a
 * case needs.
 */
const guestList = (table: string, column: string, begin = "") => `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists ${table} (${column} text)");
    ${begin}
  }
  visit() { this.ctx.storage.kv.put("visits", (this.ctx.storage.kv.get("visits") ?? 0) + 1); }
  add(name) { this.sql.exec("insert into ${table} values (?)", name); }
  clear() { this.sql.exec("delete from ${table}"); }
  list() { return this.sql.exec("select ${column} as name from ${table}").toArray().map(({ name }) => name); }
  async next(known) { while (this.list().length === known) await scheduler.wait(10); }
}`;

/**
 * Stores the guest-list code without a chat, so cases start from an accepted app with an empty
 * table. `have` acts as a person and `ask` as an agent.
 */
async function beginList() {
  const all = await begin();
  const { model, workspace } = all;
  const brimlo = await workspace.createBrimlo("Guests");
  const app = await brimlo.getId();
  await write(workspace, app, { "server.js": guestList("guests", "name") });
  const have = async (method: string, values: string[] = [], chat?: number) => {
    // Without values the method is still called once, with no argument, as `clear` and `visit`
    // need. Each value gets a connection of its own, because the app's process may have been
    // replaced between two calls.
    for (const value of values.length ? values : [undefined]) {
      const page = await brimlo.connectToBrimlo(chat);
      await (value === undefined ? page[method]!() : page[method]!(value));
    }
  };
  /** Starts a chat whose agent makes these tool calls. Returns the chat's id. */
  const ask = async (...calls: ReturnType<typeof call>[]) => {
    // Queues two replies, the tool calls and then the closing text. This has to come before
    // `newChat`, which sets the agent going.
    model.say({ calls }, { text: "Done." });
    const chat = await workspace.newChat("Go", "velmo/pro");
    await idle(workspace);
    return chat;
  };
  return { ...all, app, have, ask };
}
const run = (code: string) => call("executeCode", { code });

test("an agent's changes to app data are undone by one click, and redone by the next", async () => {
  const { app, ask, have, model, server, workspace, reopen } = await beginList();
  await have("add", ["Ann", "Ben"]);
  // Reading must leave no `merge` entry in the history, since such an entry is what marks changed
  // data.
  const reads = await ask(run("return brimlo.list()"));
  expect((await workspace.getChatHistory(reads)).messages.map(({ type }) => type)).not.toContain("merge");

  // Both calls change data within one answer, yet the history gets a single `merge` entry. One
  // undo therefore has to go back past both of them, to Ann and Ben.
  const chat = await ask(run("await brimlo.clear()"), run('await brimlo.add("Agent")'));
  const told = (await workspace.getChatHistory(chat)).messages;
  expect(told.map(({ type }) => type)).toEqual(["message", "message", "merge", "message"]);
  expect(told[2]).toMatchObject({ author: { type: "agent" }, entries: { title: "Guests" } });
  // Looking at the app doesn't count as a change, not even by several people at once.
  await Promise.all(
    [...Array(40).keys()].map((at) => new Promise((resolve) => setTimeout(resolve, 2 * at)).then(() => have("visit"))),
  );
  // Passes without `acceptLoss` although the visits have written to the app's storage in the
  // meantime. If they counted as newer entries, this call would be refused.
  await undo(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben"]);
  await undo(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Agent"]);

  // Data that others entered since is removed only with consent, and can be restored too.
  await have("add", ["Cleo"]);
  await expect(undo(workspace, chat)).rejects.toThrow("Entries lost: “Guests” holds newer entries: “Cleo”. They are set aside");
  await undo(workspace, chat, { acceptLoss: true });
  expect(await names(workspace, app)).toEqual(["Ann", "Ben"]);
  // The entries removed with consent come back together with the agent's: the state put aside is
  // the whole list as it was, so Cleo returns beside “Agent”.
  await undo(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Agent", "Cleo"]);

  // A repeated answer starts from the data before the first one.
  const again = await ask(run('await brimlo.add("Dan")'));
  // Goes back to the first message after the request, which must also take out the first “Dan”.
  // Otherwise the retry would add a second one and the list would end with Dan twice.
  await workspace.rewindChat(again, 1);
  model.say({ calls: [run('await brimlo.add("Dan")')] }, { text: "Done." });
  await workspace.retryAgent(again, "velmo/pro");
  await idle(workspace);
  expect(await names(workspace, app)).toEqual(["Agent", "Cleo", "Dan"]);

  // Simulates a server crash just after the agent has changed data.
  const folder = join(server.dataDir, "apps", (await workspace.getMetadata()).id, String(app));
  // The version in the `merge` entry is also the number in the name of the backup's folder. This
  // backup holds the list from before Dan was added.
  const kept = (await workspace.getChatHistory(again)).messages.findLast((entry) => entry.type === "merge")!;
  // This chat merely reads, so it has no `merge` entry of its own. One that shows up after the
  // restart can come only from the folder planted below.
  const looks = await ask(run("return brimlo.list()"));
  await server.restart(() => {
    // The next number makes the planted folder look like the newest backup. `untold.json` names
    // the chat that has yet to be told about it.
    const left = join(folder, `kept-${kept.version + 1}`);
    cpSync(join(folder, `kept-${kept.version}`), left, { recursive: true });
    writeFileSync(join(left, "untold.json"), JSON.stringify({ chat: looks, own: null }));
  });
  const later = await reopen();
  // The entry is added some time after the restart, so the history is polled. Undoing it must then
  // lead to the planted data, the list without Dan.
  await vi.waitFor(async () => {
    expect((await later.getChatHistory(looks)).messages.at(-1)).toMatchObject({ type: "merge", entries: { title: "Guests" } });
  }, 20_000);
  await undo(later, looks);
  expect(await names(later, app)).toEqual(["Agent", "Cleo"]);
});

test.each<[string, (all: Awaited<ReturnType<typeof beginList>>, chat: number) => Promise<unknown>]>([
  ["is stopped", ({ workspace }, chat) => workspace.stopAgent(chat)],
  ["is deleted with its chat", ({ workspace }, chat) => workspace.deleteChat(chat)],
])("data that an agent deletes can be restored if it %s between two deletions", async (_name, end) => {
  const all = await beginList();
  const { app, have, model, workspace } = all;
  await have("add", ["Ann", "Ben"]);
  // The call clears the list and then hangs for a minute, so the case can end the agent in the
  // middle of a call. There is no closing text because the answer isn't meant to finish. `ask`
  // can't be used here, as it would wait for the agent.
  model.say({ calls: [run("await brimlo.clear(); await new Promise((go) => setTimeout(go, 60_000))")] });
  const chat = await workspace.newChat("Remove who cancelled", "velmo/pro");
  await vi.waitFor(async () => expect(await names(workspace, app)).toEqual([]), 20_000);
  const brimlo = workspace.getBrimlo(app);
  // The backup has to be listed while the call is still running. Ending the agent must neither
  // drop it nor add another, hence the comparison with the same list afterwards.
  const kept = await brimlo.listSetAside();
  expect(kept[0]).toMatchObject({ texts: ["Ann", "Ben"] });
  await end(all, chat);
  expect(await brimlo.listSetAside()).toEqual(kept);
  // If the chat still exists, its undo is the way back. After the chat's deletion there is nothing
  // to undo in, and the backup's version has to suffice.
  if ((await workspace.listChats()).length) await undo(workspace, chat);
  else await brimlo.bringBack(kept[0]!.version);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben"]);
});

type Guests = Awaited<ReturnType<typeof beginList>> & { chat: number };
const agreed = { acceptLoss: true };
// Each step may take its own route but has to leave the accepted app with “Mira” alone, because
// the shared checks below start from that list.
test.each<[string, (all: Guests) => Promise<unknown>]>([
  ["an Undo", ({ workspace, chat }) => undo(workspace, chat, agreed)],
  ["another answer", ({ workspace, chat }) => workspace.rewindChat(chat, 1, agreed)],
  [
    "an Undo and two other answers",
    async ({ workspace, chat }) => {
      await undo(workspace, chat, agreed);
      await workspace.rewindChat(chat, 1, agreed);
      await workspace.rewindChat(chat, 1, agreed);
    },
  ],
  [
    "an Undo and the end of the chat",
    async ({ workspace, chat }) => {
      await undo(workspace, chat, agreed);
      await workspace.deleteChat(chat, agreed);
    },
  ],
  [
    "an Undo, an accepted change that drops the table, and a dozen answers that enter more",
    async ({ app, ask, have, workspace, chat }) => {
      await undo(workspace, chat, agreed);
      // Once accepted, this code drops `guests` when it starts and lists the empty table `people`.
      // The backup with Jonas then belongs to a table that the running code doesn't have.
      const dropped = guestList("people", "who", 'this.sql.exec("drop table if exists guests");');
      await write(workspace, app, { "server.js": dropped }, chat);
      await workspace.finalizeChatDraft(chat);
      await accept(workspace, chat);
      // Each round enters a row as the agent and clears it as a person, so further backups may
      // pile up. The earlier one that holds Jonas must outlast all 13 rounds.
      for (let answer = 0; answer < 13; answer++) {
        await ask(run(`await brimlo.add("More ${answer}")`));
        await have("clear");
      }
      // Undoing the accepted changes restores the data from before them.
      await undo(workspace, chat, agreed);
      expect(await names(workspace, app)).toEqual(["Mira"]);
    },
  ],
])("data that a colleague enters between two steps of an answer can be restored after %s", async (_name, step) => {
  const all = await beginList();
  const { app, have, model, workspace } = all;
  await have("add", ["Mira"]);
  model.say(
    { calls: [run('await brimlo.add("Agent 1")')] },
    async () => {
      await have("add", ["Jonas"]);
      return { calls: [run('await brimlo.add("Agent 2")')] };
    },
    { text: "Done." },
  );
  const chat = await workspace.newChat("Add two", "velmo/pro");
  await idle(workspace);
  expect(await names(workspace, app)).toEqual(["Mira", "Agent 1", "Jonas", "Agent 2"]);
  // Both ways back would remove Jonas, so both must be refused without consent and leave the list
  // as it is for the step that follows.
  for (const asks of [undo(workspace, chat), workspace.rewindChat(chat, 1)])
    await expect(asks).rejects.toThrow(/^Entries lost: “Guests” holds newer entries: .*“Jonas”/);

  await step({ ...all, chat });
  expect(await names(workspace, app)).toEqual(["Mira"]);
  const brimlo = workspace.getBrimlo(app);
  // The number and order of backups depend on the step, so the right one is found by its text. It
  // holds the full list, which is why the agent's two rows come back with Jonas.
  const aside = (await brimlo.listSetAside()).find(({ texts }) => texts.includes("Jonas"));
  await brimlo.bringBack(aside!.version, agreed);
  expect(await names(workspace, app)).toEqual(["Mira", "Agent 1", "Jonas", "Agent 2"]);
});

test("data that a person enters during an agent's step is theirs, also in a chat's own version", async () => {
  const { app, ask, have, model, workspace } = await beginList();
  await have("add", ["Mira"]);
  // Writing a file gives the chat its own version of the app. From here on, the agent and the
  // person with the chat's id work on that version's data.
  const chat = await ask(call("writeFile", { filename: "note.txt", content: "Hi" }));
  // The agent's code waits for Jonas between its two additions. He is thereby certain to arrive
  // during one tool call, where a comparison of the data before and after the call can't tell
  // whose row is whose.
  const waits = 'while (!(await brimlo.list()).includes("Jonas")) await new Promise((go) => setTimeout(go, 10));';
  model.say({ calls: [run(`await brimlo.add("Agent 1"); ${waits} await brimlo.add("Agent 2")`)] }, { text: "Done." });
  await workspace.sendChatMessage(chat, "Add two", "velmo/pro");
  await vi.waitFor(async () => expect(await names(workspace, app, chat)).toContain("Agent 1"), 20_000);
  await have("add", ["Jonas"], chat);
  await idle(workspace);
  const { messages } = await workspace.getChatHistory(chat);
  // The answer begins right after the last message from a user. If that message has sequence 4,
  // the answer starts at 5.
  const answer = messages.findLast(({ author }) => author.type === "user")!.sequence + 1;
  await expect(undo(workspace, chat)).rejects.toThrow("“Jonas”");
  await expect(workspace.rewindChat(chat, answer)).rejects.toThrow("“Jonas”");
  await workspace.rewindChat(chat, answer, agreed);
  expect(await names(workspace, app, chat)).toEqual(["Mira"]);
  // Undo now reverses the rewind, so the colleague's row and both of the agent's return.
  await undo(workspace, chat, agreed);
  expect(await names(workspace, app, chat)).toEqual(["Mira", "Agent 1", "Jonas", "Agent 2"]);
});

test("undoing accepted changes restores the previous app with its data, and accepting them again restores the newer data", async () => {
  const { app, ask, have, workspace } = await beginList();
  await have("add", ["Ann"]);
  // The renamed table makes the two versions' data incompatible: the new code starts with an empty
  // `people` and deletes `guests`. Ann and Ben can then reappear only from data kept before the
  // change.
  const renamed = guestList("people", "who", 'this.sql.exec("drop table if exists guests");');
  const chat = await ask(
    call("readFile", { filename: "server.js" }),
    call("editFile", { filename: "server.js", oldText: guestList("guests", "name"), newText: renamed }),
  );
  // Nothing was entered in the chat's version, so it shows the accepted app's data.
  expect(await names(workspace, app, chat)).toEqual([]);
  await have("add", ["Ben"]);
  await accept(workspace, chat);
  await have("add", ["Cleo"]);
  expect(await names(workspace, app)).toEqual(["Cleo"]);

  // Code and data change places together. The accepted app gets its old code with Ann and Ben,
  // while the chat's version keeps Cleo, so accepting again can bring her back.
  await undo(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben"]);
  expect(await names(workspace, app, chat)).toEqual(["Cleo"]);
  await accept(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Cleo"]);
  // Makes the changes pending again, so that there is something to discard. Without a version of
  // its own, the chat then shows the accepted list.
  await undo(workspace, chat);

  // Discarded data can be restored with one click.
  await workspace.revertChanges(chat, 0, { acceptLoss: true });
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Ben"]);
  expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({ type: "merge", entries: { setAside: true } });
});

test.each([
  [
    "spreadsheet",
    (text: string) => `const { revision } = await brimlo.getDocument();
      await brimlo.writeSheet({ sheet: "Prices", rows: [["${text}"]], formats: { A1: { bg: "#1f2937" } }, revision })`,
  ],
  [
    "document",
    (text: string) => `const { revision } = await brimlo.getDocument();
      await brimlo.setDocument({ title: "Prices", blocks: ["<p><b>${text}</b></p>"], revision })`,
  ],
])("a backup of a %s is described by its texts, and initial content isn't backed up", async (format, write) => {
  const { ask, workspace } = await beginList();
  await accept(workspace, await ask(call("createBrimlo", { title: "Bakery", format })));
  const bakery = workspace.getBrimlo(2);
  const fill = (text: string) => ask(call("executeCode", { brimlo: 2, code: write(text) }));
  // Replaces what a new app starts with, which no person has entered. Listing a backup of that
  // would offer nothing worth restoring.
  await fill("Rye & more");
  expect([await bakery.hasSetAside(), await bakery.listSetAside()]).toEqual([false, []]);
  // Replaces real content, so one backup appears. Its texts are exactly the replaced one: markup
  // is stripped, and “Prices” and the colour are left out because the new state has them too.
  await fill("Buns");
  expect([await bakery.hasSetAside(), await bakery.listSetAside()]).toMatchObject([true, [{ texts: ["Rye & more"], more: 0 }]]);
});

test("a person who only watched an app isn't named as the author of others' changes, and can't delete data permanently", async () => {
  const { app, have, server, workspace } = await beginList();
  const { api: lena } = await server.signUp("Lena");
  await workspace.addCollaborator("lena", "use");
  const hers = await (await lena.openBrimlo((await workspace.getMetadata()).id)).getBrimlo(app).connectToBrimlo();
  await have("add", ["Mira"]);
  // Lena's call stays pending while the list has one row. It is still running when Jonas is added,
  // so the two people's calls overlap and `whileVisited` can't attribute the change.
  const watching = hers.next!(1);
  await new Promise((resolve) => setTimeout(resolve, 500));
  await have("add", ["Jonas"]);
  await watching;
  // Wait until the call is processed and the page no longer counts as just opened.
  await new Promise((resolve) => setTimeout(resolve, 1_100));
  await hers.clear!();
  // Polls because the comparison that finds a backup's texts runs after the call has been
  // answered. The newest backup comes first: Lena's own, from before she cleared two rows, then
  // the unattributed one from before Jonas. Adding Mira left none, as the list was empty.
  await vi.waitFor(async () =>
    expect(await workspace.getBrimlo(app).listSetAside()).toMatchObject([
      { by: "Lena", texts: ["Jonas", "Mira"] },
      { by: "", texts: ["Mira"] },
    ]),
  );
});

/**
 * The formats offer different methods, so pages are typed loosely. A result of type `never` can be
 * cast to whatever a case expects.
 */
type Page = Record<string, (...values: unknown[]) => Promise<never>>;
/**
 * Empties a page the way an editor would, by setting each record to null. It sends the revision
 * and the old records along, so the change refers to the state just read.
 */
const emptyRecords = async (page: Page) => {
  const { records, revision } = (await page.look!()) as { records: Record<string, unknown>; revision: number };
  await page.change!(Object.fromEntries(Object.keys(records).map((name) => [name, null])), revision, records);
};
test.each<[string, fill: string, empty: (page: Page) => Promise<unknown>]>([
  ["spreadsheet", 'await brimlo.writeSheet({ sheet: "Prices", rows: [["Rye bread", 4.5]] })', emptyRecords],
  ["presentation", 'await brimlo.writeSlides({ slides: [{ blocks: [{ type: "title", text: "Rye bread" }] }] })', emptyRecords],
  [
    "document",
    'await brimlo.setDocument({ title: "Prices", blocks: ["<p>Rye bread</p>"], revision: 0 })',
    async (page) => {
      const { revision } = (await page.look!()) as { revision: number };
      await page.save!({ revision, title: "", blocks: [], page: "hers", number: 1 });
    },
  ],
  ["", 'await brimlo.add("Rye bread")', (page) => page.clear!()],
])("data deleted by a guest can be restored: %s", async (format, fill, empty) => {
  const { app, ask, server, workspace } = await beginList();
  if (format) await accept(workspace, await ask(call("createBrimlo", { title: "Bakery", format })));
  // The guest list is the workspace's first app, so an app created by the agent gets id 2. An
  // empty format means that the guest list itself is used.
  const id = format ? 2 : app;
  await ask(call("executeCode", { brimlo: id, code: fill }));
  const bakery = workspace.getBrimlo(id);
  const { api: lena } = await server.signUp("Lena");
  await workspace.addCollaborator("lena", "use");
  const hers = await lena.openBrimlo((await workspace.getMetadata()).id);
  const emptyIt = async () => {
    const page = (await hers.getBrimlo(id).connectToBrimlo()) as unknown as Page;
    // Wait until the page's calls count as the person's own.
    await new Promise((resolve) => setTimeout(resolve, 1_100));
    await empty(page);
  };
  await emptyIt();
  const kept = (await bakery.listSetAside()).filter(({ by }) => by === "Lena");
  expect(kept).toMatchObject([{ texts: expect.arrayContaining(["Rye bread"]) }]);
  // Restored data must be protected anew. The same person empties the app again shortly
  // afterwards, and the text still has to be found among the backups.
  await bakery.bringBack(kept[0]!.version, agreed);
  await emptyIt();
  const again = await bakery.listSetAside();
  expect(again.some(({ texts }) => texts.includes("Rye bread"))).toBe(true);
});

test.each<[string, adding: (page: string, number: number) => object]>([
  [
    "spreadsheet",
    (page, number) => ({ changes: [{ number, before: {}, records: { [`cell/1/${page}${number}`]: { value: "Rye" } } }] }),
  ],
  [
    "document",
    (page, number) => {
      // Each save contains one line more than the one before: A sends 1, 3 and 5 lines, B sends 2,
      // 4 and 6. Reversing puts the new line on top, so all earlier lines move down without being
      // lost.
      const lines = Array.from({ length: 2 * number - (page === "A" ? 1 : 0) }, (_, at) => `<p>Rye ${at}</p>`);
      return { title: "", number, blocks: [...lines.reverse(), "<p><br></p>"] };
    },
  ],
])("alternating additions by several people to a %s create no backups to list", async (format, adding) => {
  const { server, api } = await begin();
  const workspace = api.newBrimloFromBlueprint(format) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  const { api: lena } = await server.signUp("Lena");
  await workspace.addCollaborator("lena", "use");
  const theirs = [workspace, await lena.openBrimlo(id)].map((one) => one.getBrimlo(defaultBrimloId!));
  const pages = (await Promise.all(theirs.map((sheet) => sheet.connectToBrimlo()))) as unknown as Page[];
  // The saves are awaited one by one, so the two people strictly take turns. The revision is read
  // before each save, which bases it on the other person's last one. Since nothing disappears, no
  // backup is worth listing.
  for (const number of [1, 2, 3])
    for (const [at, page] of pages.entries()) {
      const { revision } = (await page.look!(-1, 0)) as { revision: number };
      await page.save!({ page: "AB"[at], revision, ...adding("AB"[at]!, number) });
    }
  expect(await theirs[0]!.listSetAside()).toEqual([]);
});

test("a person who accepts or discards too late is told what another person decided", async () => {
  const { ask, workspace } = await beginList();
  const write = () => ask(call("writeFile", { filename: "note.txt", content: "Hi" }));
  const discarded = await write();
  await workspace.revertChanges(discarded, 0);
  await expect(accept(workspace, discarded)).rejects.toThrow("Ann discarded these changes");
  const accepted = await write();
  await accept(workspace, accepted);
  // Accepting twice is no error, because the second request wants what has already happened. Only
  // the opposite decision is refused.
  await accept(workspace, accepted);
  await expect(workspace.revertChanges(accepted, 0)).rejects.toThrow("Ann accepted these changes");
});

test("discarding a chat's version backs up its data and restores the data from before", async () => {
  const { model, workspace } = await begin();
  const first = guestList("guests", "name");
  // The app is created inside the chat and isn't accepted at first, so its data exists just in the
  // chat's version.
  model.say(
    { calls: [call("createBrimlo", { title: "Guests" }), call("writeFile", { filename: "server.js", content: first })] },
    { text: "Done." },
  );
  const chat = await workspace.newChat("A guest list", "velmo/pro");
  await idle(workspace);
  const add = async (name: string) => void (await (await workspace.getBrimlo(1).connectToBrimlo(chat)).add!(name));
  await add("Ann");
  const second = guestList("people", "who", 'this.sql.exec("drop table if exists guests");');
  // Sends a further message in the same chat and returns the sequence at which its answer begins.
  // Callers pass that number on to discard or repeat exactly this answer.
  const more = async (said: string, ...calls: ReturnType<typeof call>[]) => {
    model.say({ calls }, { text: "Done." });
    await workspace.sendChatMessage(chat, said, "velmo/pro");
    await idle(workspace);
    return (
      (await workspace.getChatHistory(chat)).messages.findLast(
        ({ type, author }) => type === "message" && author.type === "user",
      )!.sequence + 1
    );
  };
  await more("Read it", call("readFile", { filename: "server.js" }));
  const renamed = await more("People", call("writeFile", { filename: "server.js", content: second }));
  await add("Ben");
  expect(await names(workspace, 1, chat)).toEqual(["Ben"]);
  // Nothing was accepted yet, and the data that the new code dropped is listed as a backup.
  expect(await workspace.getBrimlo(1).listSetAside()).toMatchObject([{ texts: ["Ann"] }]);
  // Goes back to just before the answer that renamed the table. The old code returns with Ann, and
  // Ben's list is set aside instead of being deleted.
  await workspace.revertChanges(chat, renamed);
  expect(await names(workspace, 1, chat)).toEqual(["Ann"]);
  expect((await workspace.getChatHistory(chat)).messages.at(-1)).toMatchObject({
    type: "merge",
    entries: { ofChat: true, setAside: true },
  });

  // Repeating an answer doesn't enter its data twice.
  const answer = await more("Add Cleo", run('await brimlo.add("Cleo")'));
  await workspace.rewindChat(chat, answer);
  expect(await names(workspace, 1, chat)).toEqual(["Ann"]);

  // If accepted code deletes data, the data can be restored with one click.
  await more("Read it", call("readFile", { filename: "server.js" }));
  await more("People", call("writeFile", { filename: "server.js", content: second }));
  await accept(workspace, chat);
  expect(await names(workspace, 1)).toEqual([]);
  const [aside] = await workspace.getBrimlo(1).listSetAside();
  expect(aside).toMatchObject({ texts: ["Ann"] });
  await undo(workspace, chat);
  // The code has to use `guests` again before the backup is brought back. The other version would
  // drop that table on starting, and Ann with it.
  await more("Guests again", call("editFile", { filename: "server.js", oldText: second, newText: first }));
  await workspace.getBrimlo(1).bringBack(aside!.version, agreed);
  expect(await names(workspace, 1, chat)).toEqual(["Ann"]);
});

test("a chat's version shows the newest data until something is entered there, and visits don't cause data loss", async () => {
  const { app, ask, have, model, workspace } = await beginList();
  await have("add", ["Ann"]);
  // Adds just a code comment, so the chat has its own version that behaves like the accepted one.
  const chat = await ask(
    call("editFile", { filename: "server.js", oldText: "super(ctx, env);", newText: "super(ctx, env); // Hi" }),
  );
  const page = () => workspace.getBrimlo(app).getUiBundle(chat);
  await write(workspace, app, { "client.js": "document.title = 'Guests'" });
  expect(await names(workspace, app, chat)).toEqual(["Ann"]);
  await have("add", ["Ben"]);
  // Opening the page of the chat's version lets it take over the accepted app's newest data. This
  // works as long as nobody has entered anything in the chat's version.
  await page();
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Ben"]);

  await have("add", ["Cleo"], chat);
  // Wait longer than an app may take to store data after a call.
  await new Promise((resolve) => setTimeout(resolve, 2_100));
  // A visit writes to the accepted app but enters nothing. It must neither replace the chat's
  // list, which now has Cleo, nor make the acceptance below ask about lost entries.
  await have("visit");
  await page();
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Ben", "Cleo"]);
  await accept(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben", "Cleo"]);
  await undo(workspace, chat);
  await have("add", ["Dan"]);
  // Both sides have entries that the other lacks, Dan in the accepted app and Cleo in the chat.
  // With consent the accepted list stays, and the chat's is set aside.
  await expect(accept(workspace, chat)).rejects.toThrow("Entries lost: “Guests” was used both");
  await accept(workspace, chat, { acceptLoss: true });
  expect(await names(workspace, app)).toEqual(["Ann", "Ben", "Dan"]);
  // The agent is told that its data isn't in the app, and nobody else's data is removed without a question.
  model.say({ text: "Not any more." });
  await workspace.sendChatMessage(chat, "Is Cleo on the list?", "velmo/pro");
  await idle(workspace);
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toContain("version of “Guests” was set aside");
  await expect(undo(workspace, chat)).rejects.toThrow("Entries lost: “Guests” holds newer entries: “Dan”");
  // Undoing that acceptance swaps the lists: Dan's goes, and the one with Cleo returns.
  await undo(workspace, chat, { acceptLoss: true });
  expect(await names(workspace, app)).toEqual(["Ann", "Ben", "Cleo"]);
});

test.each([
  ["page", call("writeFile", { filename: "client.js", content: "document.title = 'Half the price'" })],
  [
    "server",
    call("editFile", { filename: "server.js", oldText: "super(ctx, env);", newText: "super(ctx, env); this.price = 1;" }),
  ],
])("undoing a change of an app's %s keeps its data", async (_side, change) => {
  const { app, ask, have, workspace } = await beginList();
  await have("add", ["Ann"]);
  const chat = await ask(change);
  await accept(workspace, chat);
  await have("add", ["Ben"]);
  // Both versions use the same table, so Ben can stay although he was entered after the
  // acceptance. No consent is needed because nothing would be lost.
  await undo(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben"]);
  await have("add", ["Cleo"]);
  expect(await names(workspace, app, chat)).toEqual(["Ann", "Ben", "Cleo"]);
  await accept(workspace, chat);
  expect(await names(workspace, app)).toEqual(["Ann", "Ben", "Cleo"]);
});

test("an app that doesn't start never silently replaces a working one", async () => {
  const { app, ask, have, workspace } = await beginList();
  await have("add", ["Ann"]);
  // Leaves a backup that belongs to the code as it is now. Its undo is tried later under other
  // code.
  const cleared = await ask(run("await brimlo.clear()"));
  const chat = await ask(
    call("editFile", { filename: "server.js", oldText: "super(ctx, env);", newText: "super(ctx, env); oops();" }),
  );
  // The new code throws in its constructor, so the acceptance is refused and the working app goes
  // on answering with its empty list. `acceptConflicts` puts the broken one in place all the same.
  await expect(accept(workspace, chat)).rejects.toThrow(/^Doesn’t start: “Guests”: .*oops is not defined/);
  expect(await names(workspace, app)).toEqual([]);
  await accept(workspace, chat, { acceptConflicts: true });
  await expect(names(workspace, app)).rejects.toThrow("oops");
  // Data is restored without a question only if the app's code is the same as then.
  await expect(undo(workspace, cleared)).rejects.toThrow("works in another way by now");
  // The order matters: undoing the code change first brings back the code under which the list was
  // cleared, and only then does the second undo pass without a question.
  await undo(workspace, chat);
  await undo(workspace, cleared);
  expect(await names(workspace, app)).toEqual(["Ann"]);
});
