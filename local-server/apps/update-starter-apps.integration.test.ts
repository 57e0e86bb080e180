/*
 * Runs whole servers to check what becomes of starter apps when a newer server starts. The first
 * test gives apps a short earlier code, fills them with the data in STORED, registers the digests
 * of that code in the server's database during a restart, and then looks at which apps run the
 * newest code and what they return. The second sends calls in the formats of earlier pages, listed
 * in SENT, to apps with the current code, then replaces their server code and expects the same
 * calls to fail.
 */
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import Database from "libsql";
import { expect, test } from "vitest";
import { STALE_PAGE_ERROR } from "../../app/common/stale-page-error.ts";
import type { Workspace } from "../../server-api/index.ts";
import { accept, begin, call, subscribeToCopy, undo, write } from "../../tests/scripted-workspace.ts";
import { idle, serve } from "../testing.ts";
import { digestOfAll } from "./update-starter-apps.ts";

/**
 * Revisions follow the order of the object from 1, so the four spreadsheet entries get 1 to 4. The
 * JSON goes between single quotes unescaped, so no value here may contain an apostrophe.
 */
const records = (values: Record<string, object>) => `
  create table records (name text primary key, value text not null, revision integer not null);
  insert into records values ${Object.entries(values).map(([name, value], at) => `('${name}', '${JSON.stringify(value)}', ${at + 1})`)};`;
/** Data that starters stored in each of their earlier formats, and how the current code returns it. */
const STORED: [starter: string, stored: string, method: string, found: object][] = [
  [
    "document",
    `create table blocks (place integer primary key, html text not null);
     create table about (title text not null, revision integer not null);
     insert into blocks values (0, '<h1>Offer</h1>'), (1, '<p>Rolls</p>');
     insert into about values ('Offer', 7);
     create table pages (page text primary key, number integer not null);
     create table velmo_calls (page text primary key, number integer not null);`,
    "getDocument",
    { title: "Offer", blocks: [{ html: "<h1>Offer</h1>" }, { html: "<p>Rolls</p>" }] },
  ],
  [
    "spreadsheet",
    records({
      "sheet/1": { name: "Prices", place: 1, colWidths: { 1: 140 } },
      "cell/1/A1": { value: "Rolls" },
      "cell/1/B1": { value: "12", fmt: { bold: true } },
      "cell/1/B30": { value: "=B1*2" },
    }),
    "getDocument",
    {
      sheets: { 1: { name: "Prices", colWidths: { 1: 140 } } },
      cells: { 1: { A1: { value: "Rolls" }, B1: { value: "12", fmt: { bold: true } }, B30: { value: "=B1*2" } } },
    },
  ],
  [
    "presentation",
    records({
      theme: { accent: "#112233" },
      "slide/b": { place: 2 },
      "slide/a": { place: 1 },
      "block/a/1": { type: "title", x: 10, props: { text: "Hello" }, place: 1 },
    }),
    "getDeck",
    {
      theme: { accent: "#112233" },
      slides: [{ id: "a", blocks: [{ type: "title", x: 10, props: { text: "Hello" } }] }, { id: "b" }],
    },
  ],
  [
    "guests",
    `create table entries (id integer primary key autoincrement, ticked integer not null default 0, held text not null);
     insert into entries (held) values ('{"name":"Ann","people":2}');`,
    "list",
    [{ id: 1, ticked: false, name: "Ann", people: 2 }],
  ],
];
/**
 * The starter's name in the first line gives each starter a digest of its own; with equal files,
 * the second insert into `starter_code` would violate its primary key. `keep` lets a test put
 * tables straight into the app's storage, and `isEarlier` answers only while this code runs.
 */
const earlier = (starter: string) => ({
  "server.js": `// The earlier ${starter}.
import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  keep(statements) { this.ctx.storage.sql.exec(statements); }
  isEarlier() { return true; }
}`,
  "gone.js": "",
});

test("unmodified starter apps get the newest code and keep their data, modified ones keep their code", async () => {
  const { model, server, workspace, reopen } = await begin();
  const connect = async (from: typeof workspace, app: number, chat?: number) => (await from.getBrimlo(app)).connectToBrimlo(chat);
  // Makes an app outside of any chat and fills it through `keep`. Files in `more` change the
  // digest over all files, so such an app counts as modified.
  async function make(starter: string, stored: string, more = {}) {
    const app = await (await workspace.createBrimlo(`App ${++count}`)).getId();
    await write(workspace, app, { ...earlier(starter), ...more });
    await (await connect(workspace, app)).keep!(stored);
    return app;
  }
  /** Starts a chat whose agent makes these tool calls. Returns the chat's id. */
  async function ask(...calls: ReturnType<typeof call>[]) {
    // Each call is an answer of its own, so the model makes them one after another, and the
    // closing text ends its turn.
    model.say(...calls.map((one) => ({ calls: [one] })), { text: "Done." });
    const chat = await workspace.newChat("Go", "velmo/pro");
    await idle(workspace);
    return chat;
  }
  // Serves as title and as id: `askForApp` returns the count as the id of the app its agent made,
  // so every app of this workspace has to be created through this counter.
  let count = 0;
  const [starter, stored, , document] = STORED[0]!;
  async function askForApp() {
    const brimlo = `App ${++count}`;
    const files = Object.entries(earlier(starter));
    const chat = await ask(
      call("createBrimlo", { title: brimlo, format: "app" }),
      ...files.map(([filename, content]) => call("writeFile", { brimlo, filename, content })),
    );
    // The app is only proposed so far, so its data goes in through the chat's copy.
    await (await connect(workspace, count, chat)).keep!(stored);
    return { app: count, chat };
  }

  const apps: number[] = [];
  for (const [starter, stored] of STORED) apps.push(await make(starter, stored));
  const style = { "style.css": "p { color: red }" };
  const changed = await make(starter, stored, style);
  const changing = await make(starter, stored);
  // The accepted files stay exactly the earlier ones, and only the chat's version gets the style
  // sheet. The update must pass over the app all the same, because a chat has a version of it.
  const changes = await ask(call("writeFile", { brimlo: `App ${changing}`, filename: "style.css", content: style["style.css"] }));
  const proposed = await askForApp();
  const accepted = await askForApp();
  await accept(workspace, accepted.chat);

  const { version } = await subscribeToCopy(workspace);
  await server.restart(() => {
    // Simulates that these apps have the code of an older server.
    const database = new Database(join(server.dataDir, "server.db"));
    // With the newest digests still recorded, `updateStarterApps` would return before it looks at
    // any app.
    database.exec("delete from starter_code");
    for (const [starter] of STORED)
      database.prepare("insert into starter_code values (?, ?)").run(digestOfAll(Object.entries(earlier(starter))), starter);
    database.close();
  });
  const later = await reopen();
  // One step for all apps: with a step for each, the start took more than a minute for a workspace with 150 apps.
  expect((await subscribeToCopy(later)).version).toBe(version + 1);
  // `apps` was filled in the order of STORED, so the same index finds the app. The earlier code
  // has none of these methods, so an answer shows both that the new code runs and that the data
  // was kept.
  for (const [at, [, , method, found]] of STORED.entries()) {
    expect(await (await connect(later, apps[at]!))[method]!()).toMatchObject(found);
    expect(await later.getBrimlo(apps[at]!).listSetAside()).toEqual([]);
  }
  // An accepted app with a file of its own, an accepted app that a chat is changing, and that
  // chat's version of it.
  for (const [app, chat] of [[changed], [changing], [changing, changes]] as const)
    expect(await (await connect(later, app, chat)).isEarlier!()).toBe(true);

  // Changes that were proposed before can be accepted, and accepted ones can still be undone.
  const read = async (app: number, chat?: number) => (await connect(later, app, chat)).getDocument!();
  expect(await read(proposed.app, proposed.chat)).toMatchObject(document);
  await accept(later, proposed.chat);
  expect(await read(proposed.app)).toMatchObject(document);
  expect(await read(accepted.app)).toMatchObject(document);
  // Undoing takes the app back into the chat, so it is read there, with its data still in place.
  await undo(later, accepted.chat);
  expect(await read(accepted.app, accepted.chat)).toMatchObject(document);
});

const rye = { "cell/1/A1": { value: "Rye" } };
const title = { "block/1/a": { type: "title", props: { text: "Rye" }, place: 1 } };
/** Calls of older pages in each earlier format, from the last version before pages sent the starter's id on. */
const SENT: [starter: string, server: string, method: string, (revision: number) => unknown[], found: object][] = [
  ["document", "1CAhC9MyUhE1PSiIZYJ3QamkpSdvV1JtbN2Q3et3OB8", "save", document, { blocks: ["<p>Rye</p>"] }],
  ["document", "document", "save", document, { blocks: ["<p>Rye</p>"] }],
  ["spreadsheet", "3E0W8bm__NAuhyCuBo6PY6bW5VMg26M4nmrrK_SvVuQ", "change", (revision) => [rye, revision, {}], { records: rye }],
  ["spreadsheet", "spreadsheet", "save", numbered(rye), { records: rye }],
  [
    "presentation",
    "f89KXCKa6VGBiySF5wB7XSI-Rl5-BetqMUF9elhrX9w",
    "change",
    (revision) => [title, revision, {}, "ada"],
    { records: title },
  ],
  ["presentation", "presentation", "save", numbered(title), { records: title }],
];
/**
 * Function declarations are hoisted, so SENT can name this one above; `rye` and `title` are
 * constants and must come before SENT.
 */
function document(revision: number) {
  return [{ revision, title: "", blocks: ["<p>Rye</p>"], page: "ada", number: 3, read: [] }];
}
/**
 * Waits for the revision: `numbered(rye)(5)` gives one object with revision 5 and a single change,
 * number 3, that holds `rye`.
 */
function numbered(records: object) {
  return (revision: number) => [{ page: "ada", revision, changes: [{ number: 3, before: {}, records }] }];
}
test("data entered in an open page arrives after an update of the server, but not in a modified app", {
  timeout: 60_000,
}, async () => {
  const { api } = await (await serve()).signUp();
  for (const [starter, server, method, values, found] of SENT) {
    const workspace = api.newBrimloFromBlueprint(starter) as unknown as RpcStub<Workspace>;
    const app = (await workspace.getMetadata()).defaultBrimloId!;
    const page = await workspace.getBrimlo(app).connectToBrimlo(null, `${server}~an earlier page~`);
    // The calls name the revision they build on, so it is read from the app first.
    const { revision } = (await page.look!(-1, 0)) as { revision: number };
    await page[method]!(...values(revision));
    expect(await page.look!(-1, 0)).toMatchObject(found);
    // The server code is no longer the starter's, so the app counts as modified. The call that has
    // just succeeded is repeated with equal values, so only the changed code can explain the
    // refusal.
    await write(workspace, app, { "server.js": earlier(starter)["server.js"] });
    await expect(page[method]!(...values(revision))).rejects.toThrow(STALE_PAGE_ERROR);
  }
});
