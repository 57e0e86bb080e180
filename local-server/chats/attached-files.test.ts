/*
 * Tests chats with attached files from end to end, against a started server and a model whose
 * replies are scripted. Each test queues the replies first, sends messages, waits until the
 * workspace is idle, and then checks both the requests that the model received and what the chat
 * or app holds. The replies are used up in order, so the number of model calls matters as much as
 * their content.
 */
import { expect, test, vi } from "vitest";
import { type ModelRequest, startModel } from "../../tests/model-server.ts";
import { idle, serve } from "../testing.ts";

// Each app starts a process, which is slow on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

async function begin() {
  const model = await startModel();
  const { api } = await (await serve()).signUp();
  return { model, workspace: await api.newBrimlo() };
}
const call = (name: string, args: Record<string, unknown>) => ({ name, args });
/**
 * Counts the characters of a request's messages as JSON, without the first one, which holds the
 * system instructions.
 */
const sizeOf = ({ body }: ModelRequest) => JSON.stringify(body.messages.slice(1)).length;

const CUSTOMERS = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists customers (name text, city text)");
  }
  addAll(rows) {
    for (const [name, city] of rows) this.sql.exec("insert into customers values (?, ?)", name, city);
  }
  count() {
    return this.sql.exec("select count(*) as count, max(name) as last from customers").one();
  }
}`;

test("a large table and an image are imported into the app unchanged, and the chat continues", async () => {
  const { model, workspace } = await begin();
  // The zero padding makes text order equal number order, so `max(name)` must be “Müller 09999” if
  // all rows arrived. The umlauts show whether the Latin-1 bytes were decoded correctly.
  const rows = Array.from({ length: 10_000 }, (_, index) => `Müller ${String(index).padStart(5, "0")},Köln am Rhein`);
  // A Latin-1 file with CRLF, as spreadsheet programs save it.
  const table = { mimeType: "text/csv", content: Buffer.from(rows.join("\r\n"), "latin1"), name: "customers.csv" };
  // The single byte tells the pictures apart. They share a name on purpose: in the chat, the
  // second becomes “image 2.png”.
  const picture = (byte: number) => ({ mimeType: "image/png", content: new Uint8Array([byte]), name: "image.png" });
  const files = [table, picture(1), picture(2)];
  const attached = [];
  for (const file of files) attached.push(await workspace.uploadChatAttachment(file));
  // The doubled backslashes leave `/\r?\n/` in the code that the agent runs. Its result pairs the
  // table's count with the first byte of the second picture, which is 2.
  const fill = `const rows = (await readAttached("customers.csv")).split(/\\r?\\n/).map((row) => row.split(","));
    await brimlo.addAll(rows);
    return [await brimlo.count(), (await readAttached("image 2.png"))[0]];`;
  // The first four replies belong to the first message: build the app, fill it and read the
  // table's end, ask for a file that doesn't exist, and finish. The fifth answers “Thanks”.
  model.say(
    {
      calls: [
        call("createBrimlo", { title: "Customers" }),
        call("writeFile", { filename: "server.js", content: CUSTOMERS }),
        call("writeFile", { filename: "logo.png", attached: "image 2.png" }),
        call("writeFile", { filename: "client.js", content: 'import logo from "./logo.png"; document.title = logo;' }),
      ],
    },
    {
      calls: [
        call("executeCode", { code: fill }),
        call("readFile", { attached: "customers.csv", from: rows.join("\r\n").length - 5 }),
      ],
    },
    { calls: [call("readFile", { attached: "prices.csv" })] },
    { text: "All are in." },
    { text: "You are welcome." },
  );
  const chat = await workspace.newChat("Put our customers into an app, with the logo", "velmo/pro", null, attached);
  await idle(workspace);
  const [first, , filled, refused] = model.requests;
  expect(JSON.stringify(first!.body.messages)).toMatch(/Only the first 6666 of \d{6} characters/);
  // Each request must begin with the previous one, so that the provider's prompt cache applies.
  const [before, after] = [first!, refused!].map(({ body }) => JSON.stringify(body.messages.slice(0, -1)).slice(0, -1));
  // The last message is left out because it describes the workspace as it is now and changes
  // between requests. Cutting the closing bracket from the JSON lets the shorter list be a true
  // prefix of the longer one.
  expect(after!.startsWith(before!)).toBe(true);
  expect(sizeOf(refused!)).toBeLessThan(20_000);
  expect(JSON.parse(filled!.results[0]!)).toEqual([{ count: 10_000, last: "Müller 09999" }, 2]);
  // A row has 26 characters, so the table has 10,000 × 26 + 9,999 × 2 = 279,998. Reading from 5
  // before the end gives “Rhein”.
  expect(filled!.results[1]).toMatch(/^Rhein\n\(From character \d{6} on, of \d{6}\.\)$/);
  expect(refused!.results[0]).toContain("There are: “customers.csv”, “image.png”, “image 2.png”.");
  await workspace.mergeChanges(chat, (await workspace.getChatHistory(chat)).messages.at(-1)!.sequence, {});
  const { defaultBrimloId = 0 } = await workspace.getMetadata();
  const app = workspace.getBrimlo(defaultBrimloId);
  // `Ag==` is the byte 2 in base64, so the logo comes from the second picture and not from its
  // namesake.
  expect((await app.getUiBundle())!.jsCode).toContain("data:image/png;base64,Ag==");
  expect(await (await app.connectToBrimlo()).count!()).toMatchObject({ count: 10_000 });

  await workspace.sendChatMessage(chat, "Thanks", "velmo/pro");
  await idle(workspace);
  expect(sizeOf(model.requests.at(-1)!)).toBeLessThan(20_000);

  // A message may have a file and no text. Providers reject empty text parts.
  await workspace.sendChatMessage(chat, "", "velmo/pro", null, [await workspace.uploadChatAttachment(picture(3))]);
  await idle(workspace);
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain("image 3.png");
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).not.toContain('"text":""');
});

test("a chat that is too long for the model is summarized and continues", async () => {
  const { model, workspace } = await begin();
  const refusal = `This endpoint's maximum context length is 200000 tokens. Use the "middle-out" transform.`;
  const fails = { fails: { status: 400, body: JSON.stringify({ error: { message: refusal } }) } };
  const long = () =>
    workspace.uploadChatAttachment({ mimeType: "text/plain", content: Buffer.alloc(300_000, "a"), name: "a.txt" });
  // The first message fails in full and is answered from a shorter context. The second fails, its
  // summary fails in full and succeeds shortened, then the answer fails once more before “Longer.”
  // For “And more”, the answer and both attempts at a summary fail, which ends in an error.
  model.say(
    fails,
    { text: "Long." },
    fails,
    fails,
    { text: "They sent a text." },
    fails,
    { text: "Longer." },
    fails,
    fails,
    fails,
  );
  const chat = await workspace.newChat("Read", "velmo/pro", null, [await long()]);
  await idle(workspace);
  await workspace.sendChatMessage(chat, "And this", "velmo/pro", null, [await long()]);
  await idle(workspace);
  const read = JSON.stringify(model.requests.at(-1)!.body.messages);
  expect(read).toContain("They sent a text.");
  expect(sizeOf(model.requests.at(-1)!)).toBeLessThan(20_000);
  // Without a model the message is stored but gets no answer, so the replies left in the queue are
  // kept for the next one.
  await workspace.sendChatMessage(chat, "More", null);
  await workspace.sendChatMessage(chat, "And more", "velmo/pro");
  await idle(workspace);
  // Error entries have a `message` too, so the final refusal appears in this list after the
  // person's messages.
  const said = (await workspace.getChatHistory(chat)).messages.map((entry) => "message" in entry && entry.message);
  expect(said).toEqual([
    "Read",
    "Long.",
    "And this",
    "Longer.",
    "More",
    "And more",
    expect.stringContaining("more than the model can read"),
  ]);
});
