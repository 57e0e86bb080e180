import { gzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { serve, writeApp } from "./testing.ts";

test("an account can't store more than its quota in attached files and templates, until something is deleted", async () => {
  const server = await serve({ accountStorageMB: 3 });
  const [ann, bob] = [await server.signUp("Ann"), await server.signUp("Bob")];
  const workspace = await ann.api.newBrimlo();
  const attach = () =>
    workspace.uploadChatAttachment({ mimeType: "image/png", content: new Uint8Array(2_000_000), name: "a.png" });
  const { id } = await attach();
  await expect(attach()).rejects.toThrow("The workspace owner’s storage is full: 3 MB.");
  const app = await writeApp(workspace as never, "Large", { "client.js": `/*${"x".repeat(1_500_000)}*/` });
  await expect(app.createBlueprint("Large")).rejects.toThrow("Your storage is full: 3 MB.");
  await (await bob.api.newBrimlo()).uploadChatAttachment({ mimeType: "", content: new Uint8Array(2_000_000), name: "b" });

  await workspace.deleteChatAttachment(id);
  await vi.waitFor(async () => attach(), 10_000);
});

test("a small template file that decompresses to a large one is rejected", async () => {
  const { api } = await (await serve()).signUp();
  const upload = (text: string | Buffer) => api.importBlueprint(new Blob([new Uint8Array(gzipSync(text))]).stream() as never);
  await expect(upload(Buffer.alloc(40_000_000, " "))).rejects.toThrow("too large for a template");
  await expect(upload(`[${"[],".repeat(2_000_000)}[]]`)).rejects.toThrow("too large for a template");
});
