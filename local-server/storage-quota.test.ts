import { gzipSync } from "node:zlib";
import type { RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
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
  const isFull = "The workspace owner’s storage is full: 5 MB.";
  await expect(attach()).rejects.toThrow(isFull);
  await expect(app.createBlueprint("Large")).rejects.toThrow("Your storage is full: 5 MB.");
  const another = (await ann.api.newBrimlo()) as never;
  await expect(writeApp(another, "Large", { "client.js": "x".repeat(1_800_000) })).rejects.toThrow(isFull);
  await (await bob.api.newBrimlo()).uploadChatAttachment({ mimeType: "", content: new Uint8Array(2_000_000), name: "b" });

  await workspace.deleteChatAttachment(id);
  await vi.waitFor(async () => attach(), 10_000);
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
  expect(JSON.stringify(await workspace.getChatHistory(chat))).not.toContain("note");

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
  await expect(workspace.sendChatMessage(chat, { id: { commandId: "plan" }, args: "x".repeat(200_001) }, null)).rejects.toThrow(
    "too long to send",
  );

  // Above the quota, people can't attach files, but can write for a while.
  const write = () => workspace.sendChatMessage(chat, "x".repeat(200_000), null);
  for (let count = 0; count < 6; count++) await write();
  await expect(workspace.uploadChatAttachment({ mimeType: "", content: new Uint8Array(10) })).rejects.toThrow("storage is full");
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
  for (let count = 0; count < 50; count++) await add();
  await expect(Promise.all(Array.from({ length: 10 }, add))).rejects.toThrow("storage is full");
});

test("a small template file that decompresses to a large one is rejected", async () => {
  const { api } = await (await serve()).signUp();
  const upload = (text: string | Buffer) => api.importBlueprint(new Blob([new Uint8Array(gzipSync(text))]).stream() as never);
  await expect(upload(Buffer.alloc(40_000_000, " "))).rejects.toThrow("too large for a template");
  await expect(upload(`[${"[],".repeat(2_000_000)}[]]`)).rejects.toThrow("too large for a template");
});
