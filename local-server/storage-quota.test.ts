import { gzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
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

test("a small template file that decompresses to a large one is rejected", async () => {
  const { api } = await (await serve()).signUp();
  const upload = (text: string | Buffer) => api.importBlueprint(new Blob([new Uint8Array(gzipSync(text))]).stream() as never);
  await expect(upload(Buffer.alloc(40_000_000, " "))).rejects.toThrow("too large for a template");
  await expect(upload(`[${"[],".repeat(2_000_000)}[]]`)).rejects.toThrow("too large for a template");
});
