/*
 * Tests the storage limits through a running server, mostly with a small account quota that a few
 * large uploads or messages exceed. The sizes are chosen so that one more step crosses a limit,
 * which makes them depend on each other and on the quota; a megabyte is 1,048,576 bytes here.
 * Where space must become free again, the tests retry for a while, because the measured storage of
 * an account is cached for at least two seconds.
 */
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import type { RpcStub } from "capnweb";
import Database from "libsql";
import { expect, test, vi } from "vitest";
import * as Y from "yjs";
import type { Workspace } from "../server-api/index.ts";
import { serve, writeApp } from "./testing.ts";

test("an account can't store more than its quota in attached files, code and templates, until something is deleted", async () => {
  const server = await serve({ accountStorageMB: 5 });
  const [ann, bob] = [await server.signUp("Ann"), await server.signUp("Bob")];
  const workspace = await ann.api.newBrimlo();
  const attach = () =>
    workspace.uploadChatAttachment({ mimeType: "image/png", content: new Uint8Array(2_000_000), name: "a.png" });
  const { id } = await attach();
  const serverCode =
    'import { DurableObject } from "cloudflare:workers"; export class Brimlo extends DurableObject { hello() { return "Hello"; } }';
  const app = await writeApp(workspace as never, "Large", {
    "client.js": `/*${"x".repeat(1_800_000)}*/`,
    "server.js": serverCode,
  });
  // The file and the app's code take 3.8 of about 5.24 million bytes. Another file of 2 million
  // doesn't fit, nor does another copy of the code with 1.8 million.
  const isFull = "The workspace owner’s storage is full: 5 MB.";
  await expect(attach()).rejects.toThrow(isFull);
  // A template belongs to the account and not to a workspace, hence the other wording.
  await expect(app.createBlueprint("Large")).rejects.toThrow("Your storage is full: 5 MB.");
  const another = (await ann.api.newBrimlo()) as never;
  await expect(writeApp(another, "Large", { "client.js": "x".repeat(1_800_000) })).rejects.toThrow(isFull);
  // Bob has a quota of his own, so Ann's full storage must not affect him.
  await (await bob.api.newBrimlo()).uploadChatAttachment({ mimeType: "", content: new Uint8Array(2_000_000), name: "b" });

  await workspace.deleteChatAttachment(id);
  // Fails until the cached size has expired and the deletion shows in a new measurement.
  await vi.waitFor(async () => attach(), 10_000);
  // The 3.8 million bytes are now above the quota, but below three times the quota, up to which
  // apps can still start.
  server.set({ accountStorageMB: 3 });
  await expect(attach()).rejects.toThrow("storage is full: 3 MB.");
  // A trial, such as for an export, needs only a temporary copy.
  expect(await (await app.connectForTrial()).hello!()).toBe("Hello");
  await app.remove();
});

test("messages count, too, and nothing in them evades the limits of length", async () => {
  const server = await serve({ accountStorageMB: 1 });
  const { api } = await server.signUp("Ann");
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const format = { position: 0, length: 1, noun: "App", icon: "app" };
  const chat = await workspace.newChat("A", null, null, null, [{ ...format, note: "x" } as typeof format]);
  expect((await workspace.getChatHistory(chat)).messages).toMatchObject([{ formats: [format] }]);
  // toMatchObject ignores additional fields, so the check above wouldn't notice a stored note.
  expect(JSON.stringify(await workspace.getChatHistory(chat))).not.toContain("note");

  // The cast gets bytes past the type checker, as a client could send them whatever the declared
  // types are.
  const bytes = new Uint8Array(100_000) as never;
  const tooLong: Record<string, () => PromiseLike<unknown>> = {
    "a text beside the message": () =>
      workspace.sendChatMessage(chat, "A", null, null, null, [{ ...format, noun: "x".repeat(100_000) }]),
    "bytes in place of a text": () => workspace.setChatTitle(chat, bytes),
    "bytes in a record": () => workspace.sendChatMessage(chat, "A", null, null, null, [{ ...format, noun: bytes }]),
    "another object with a text": () => workspace.setChatTitle(chat, new Error("x".repeat(100_000)) as never),
  };
  for (const [name, send] of Object.entries(tooLong))
    await expect(Promise.resolve(send()), name).rejects.toThrow("That text is too long.");
  // One character above the limit. The messages of 200,000 characters below are just within it.
  await expect(workspace.sendChatMessage(chat, { id: { commandId: "plan" }, args: "x".repeat(200_001) }, null)).rejects.toThrow(
    "too long to send",
  );

  // Above the quota, people can't attach files, but can write for a while.
  const write = () => workspace.sendChatMessage(chat, "x".repeat(200_000), null);
  // Six messages make 1.2 million bytes, above the quota of 1,048,576, so even a file of 10 bytes
  // is refused.
  for (let count = 0; count < 6; count++) await write();
  await expect(workspace.uploadChatAttachment({ mimeType: "", content: new Uint8Array(10) })).rejects.toThrow("storage is full");
  // Fifteen messages make 3 million bytes, still below three times the quota, 3,145,728. The
  // sixteenth would exceed that.
  for (let count = 0; count < 9; count++) await write();
  await expect(write()).rejects.toThrow("storage is full");
});

test("a collaborator can't fill the disk with connections or with rules for invented ones", async () => {
  const server = await serve({ accountStorageMB: 1 });
  const { api } = await server.signUp("Ann");
  const workspace = await api.newBrimlo();
  const { api: noor } = await server.signUp("noor");
  await workspace.addCollaborator("noor", "build");
  const hers = await noor.openBrimlo((await workspace.getMetadata()).id);
  await expect(hers.setAutoApprovedActionKind("x".repeat(10_000), { tag: "t", label: "" })).rejects.toThrow("no such kind");
  const add = () => hers.newAgentSpawnerGatekeeper({ displayName: "A", modelId: null, env: { A: "x".repeat(19_000) } });
  // Fifty connections take at least 950,000 bytes of Ann's quota, so at most five of the ten below
  // can fit.
  for (let count = 0; count < 50; count++) await add();
  // Sent together, so that calls are tested which arrive before the earlier ones are stored. Each
  // has to count what the others reserved.
  await expect(Promise.all(Array.from({ length: 10 }, add))).rejects.toThrow("storage is full");
});

test("copies of chats count, also after the chat was shortened", async () => {
  const server = await serve({ accountStorageMB: 2 });
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const chats: number[] = [];
  async function shareAndShorten() {
    const chat = await workspace.newChat("Hello", null);
    // Noted before anything can fail, so that the chat of the round that exceeds the quota is
    // deleted below, too.
    chats.push(chat);
    for (let count = 0; count < 5; count++) await workspace.sendChatMessage(chat, "x".repeat(190_000), null);
    await workspace.shareChat(chat);
    // Shortens the chat itself, while the shared copy keeps its 950,000 bytes. Three such copies
    // are already more than 2 MB.
    await workspace.rewindChat(chat, 1, { acceptLoss: true });
  }
  const repeat = async () => {
    for (let count = 0; count < 4; count++) await shareAndShorten();
  };
  await expect(repeat()).rejects.toThrow("The workspace owner’s storage is full: 2 MB.");
  for (const chat of chats) await workspace.deleteChat(chat, { acceptLoss: true });
  // Fits only if the copies were deleted with their chats: a single one left would make 2.45
  // million bytes, above the quota of 2,097,152.
  await vi.waitFor(async () => workspace.beginChatAttachment({ mimeType: "", size: 1_500_000 }), 10_000);
});

test("unsaved code of deleted chats counts, and can't fill the owner's storage", async () => {
  const server = await serve({ accountStorageMB: 100 });
  const { api, token } = await server.signUp();
  const workspace = await api.newBrimlo();
  const { id } = await workspace.getMetadata();
  const app = String(await (await workspace.createBrimlo("Notes")).getId());
  for (let count = 0; count < 4; count++) {
    const chat = await workspace.newChat("Hello", null);
    const code = new Y.Doc();
    // The code is a shared document with one entry per app, under the app's id. This adds 15
    // million characters that are never saved to the app.
    code.getMap(app).set("notes.txt", new Y.Text("x".repeat(15_000_000)));
    await workspace.updateCode(Y.encodeStateAsUpdate(code), chat);
    await workspace.deleteChat(chat, { acceptLoss: true });
  }
  await server.restart();
  const again = await (await server.connect().authenticate(token)).openBrimlo(id);
  const attach = () => again.beginChatAttachment({ mimeType: "", size: 48_000_000 });
  // Fits only if less than 56.9 million bytes are counted so far, so the 60 million of the four
  // deleted chats can't all have been kept.
  await attach();
  // Two files of 48 million would fit into 100 MB by themselves. The refusal shows that some of
  // the unsaved code still counts.
  await expect(Promise.resolve(attach())).rejects.toThrow("storage is full");
});

test("of the runs that a computer reports, only the newest are stored", async () => {
  const server = await serve();
  const { api, token } = await server.signUp();
  const headers = { authorization: `Bearer ${token}` };
  // Ten more than are kept, with rising start times, so runs 10 to 1009 should remain.
  for (let run = 0; run < 1_010; run++) {
    const body = JSON.stringify({ phase: "start", runId: String(run), startedAt: run });
    expect((await fetch(`${server.url}/api/agent-runs`, { method: "POST", headers, body })).status).toBe(204);
  }
  expect((await api.listAgentRuns())[0]).toMatchObject({ runId: "1009" });
  // Counts the rows in the database itself, because a list from the API could be shorter than what
  // is stored.
  const database = new Database(join(server.dataDir, "server.db"), { readonly: true });
  expect(database.prepare("select count(*) as runs from agent_runs").get()).toMatchObject({ runs: 1_000 });
  database.close();
});

test("a small template file that decompresses to a large one is rejected", async () => {
  const { api } = await (await serve()).signUp();
  const upload = (text: string | Buffer) => api.importBlueprint(new Blob([new Uint8Array(gzipSync(text))]).stream() as never);
  // Spaces compress to a tiny fraction, so checking the size of the upload alone wouldn't stop
  // this.
  await expect(upload(Buffer.alloc(40_000_000, " "))).rejects.toThrow("too large for a template");
  // Only about 6 million characters, but they would parse into two million arrays, which need far
  // more memory than the text.
  await expect(upload(`[${"[],".repeat(2_000_000)}[]]`)).rejects.toThrow("too large for a template");
});
