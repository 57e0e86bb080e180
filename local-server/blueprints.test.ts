/*
 * Follows one template through its life on a running server: made from an app, used by a second
 * account, updated, and deleted once its workspace is gone. The steps build on each other, so
 * their order matters.
 */
import type { RpcStub } from "capnweb";
import { expect, test } from "vitest";
import type { Workspace } from "../server-api/index.ts";
import { serve, writeApp } from "./testing.ts";

test("a template is for everybody with its link, its author's to delete, and outlives its workspace", async () => {
  const server = await serve();
  const ann = await server.signUp("Ann");
  const workspace = (await ann.api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const empty = await workspace.createBrimlo("Empty");
  await expect(empty.createBlueprint()).rejects.toThrow("no code yet");
  const app = await writeApp(workspace, "Counter", { "client.js": "document.body.append('one');" });
  // The bytes are text although the type says JPEG, so the refusal has to come from the content.
  const noPicture = { mimeType: "image/jpeg" as const, content: new TextEncoder().encode("<svg>") };
  await expect(app.createBlueprint("Tally", "", noPicture)).rejects.toThrow("must be a JPEG");
  const id = await app.createBlueprint("Tally", "Counts things.");

  const eve = await server.signUp("Eve");
  expect(await server.connect().getBlueprint(id)).toMatchObject({
    metadata: { title: "Tally", description: "Counts things.", version: 1, author: { name: "Ann" } },
  });
  const started = eve.api.newBrimloFromBlueprint(id) as unknown as RpcStub<Workspace>;
  const { title, defaultBrimloId } = await started.getMetadata();
  expect(title).toBe("Tally");
  expect((await started.getBrimlo(defaultBrimloId!).getUiBundle())?.jsCode).toContain("one");
  // Starting from a template doesn't make it Eve's: neither her new workspace nor her account
  // finds it among its own.
  await expect(started.deleteBlueprint(id)).rejects.toThrow("doesn’t exist");
  expect(await eve.api.getOwnBlueprint(id)).toBeNull();

  await workspace.updateBlueprint(id, { updateCode: true });
  expect(await workspace.listBlueprints()).toMatchObject([{ title: "Tally", description: "Counts things.", version: 2 }]);
  await workspace.deleteSelf();
  // This call doesn't throw for Eve, so the next line has to show that the template is still
  // Ann's.
  await eve.api.deleteOrphanedBlueprint(id);
  expect(await ann.api.getOwnBlueprint(id)).toEqual({ source: { type: "none" } });
  await ann.api.deleteOrphanedBlueprint(id);
  expect(await server.connect().getBlueprint(id)).toBeNull();
});
