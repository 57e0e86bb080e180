/*
 * Tests blueprints and outputs from end to end, through the API of a test server. Each test starts
 * its own server and signs up its own people, so no data passes from one test to the next.
 * Blueprints travel from Ann to Eve, once as a downloaded file and once by their id. Calls on a
 * bare `server.connect()` check what is available without signing in.
 */
import { gunzipSync, gzipSync } from "node:zlib";
import type { RpcStub } from "capnweb";
import { expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { connectDrive, serve, writeApp } from "../testing.ts";

const bytesOf = async (stream: ReadableStream<Uint8Array>) => new Uint8Array(await new Response(stream as never).arrayBuffer());
/**
 * A stream can be read only once, so the test keeps the bytes and makes a new stream for each
 * import.
 */
const fileOf = (bytes: Uint8Array) => new Blob([new Uint8Array(bytes)]).stream() as ReadableStream<Uint8Array>;
const FOLDER = "https://drive.example/folders/recipes";

test("a blueprint is passed on as a file, and the app made from it uses the new person's own connections", async () => {
  const server = await serve({}, { openrouterKey: "key" });
  const [ann, eve] = [(await server.signUp("Ann")).api, (await server.signUp("Eve")).api];
  const workspace = (await ann.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Recipes", { "client.js": "document.body.append('dough');" });
  const connection = await workspace.newGatekeeper(await connectDrive(ann), FOLDER);
  const name = await app.bindWithSuggestedName(await connection!.getId());
  await app.setBlueprintAnnotation(name, { title: "Recipes", description: "", suggestValue: true });
  const id = await app.createBlueprint("Recipes", "All of them.");

  const file = await bytesOf(await server.connect().downloadBlueprint(id));
  // Three ways to fail: a gzip file without its end, bytes that aren't gzip at all, and intact
  // gzip whose JSON has a file but neither `format` nor `metadata`. All of them must lead to the
  // same message.
  const damaged = [file.slice(0, -20), new TextEncoder().encode("dummy"), gzipSync(JSON.stringify({ files: { a: "b" } }))];
  for (const bytes of damaged) await expect(eve.importBlueprint(fileOf(bytes))).rejects.toThrow("no template, or it is damaged");
  // The file contains no data of the author's account.
  expect(gunzipSync(file).toString()).not.toContain(await connection!.getId());

  await eve.importBlueprint(fileOf(file));
  const [kept] = await eve.listLibraryBlueprints();
  expect(kept).toMatchObject({ metadata: { title: "Recipes", description: "All of them." }, pinned: false });
  const binding = {
    type: "gatekeeper",
    title: "Recipes",
    gatekeeperName: "sample-drive",
    typeUrlPattern: "https://drive.example/folders/:folder",
    resourceUrl: FOLDER,
  };
  // `readArchive` returns the author's name as the file states it. The name expected here puts it
  // in quotes and adds who imported the file.
  const copy = await server.connect().getBlueprint(kept!.id);
  expect(copy!.metadata).toMatchObject({ author: { name: "“Ann” in a file from Eve" }, bindings: { [name]: binding } });

  const assign = (accountId: string) => ({ [name]: { type: "gatekeeper" as const, accountId, resourceUrl: FOLDER } });
  // Counted before the failing attempt, to show that it leaves no half-made workspace behind.
  const before = (await eve.listBrimlos()).length;
  // The call of `getMetadata` goes through the result of `newBrimloFromBlueprint` without awaiting
  // it first, so a failure to create the workspace surfaces here.
  await expect(eve.newBrimloFromBlueprint(kept!.id, assign("nobody’s")).getMetadata()).rejects.toThrow("Choose again");
  expect(await eve.listBrimlos()).toHaveLength(before);
  const made = eve.newBrimloFromBlueprint(kept!.id, assign(await connectDrive(eve))) as unknown as RpcStub<Workspace>;
  const [own] = await made.getBrimlo((await made.getMetadata()).defaultBrimloId!).listBindings();
  // The pattern `/./` accepts any text that isn't empty, as the test can't know the target in
  // advance.
  expect(own).toMatchObject({ name, vendorId: "sample-drive", target: expect.stringMatching(/./) });
  expect(own).not.toHaveProperty("problem");

  expect(await eve.isBlueprintInLibrary(kept!.id)).toEqual({ uploaded: true });
  expect(await eve.getOwnBlueprint(kept!.id)).toBeNull();
  await eve.removeBlueprintFromLibrary(kept!.id);
  // Removing an uploaded blueprint from the library deletes the blueprint itself. In the next
  // test, Ann's blueprint outlives its removal from Eve's library.
  expect(await server.connect().getBlueprint(kept!.id)).toBeNull();
});

test("adding another person's blueprint to the favorites adds it to the library; an own one is already there", async () => {
  const server = await serve();
  const [ann, eve] = [(await server.signUp("Ann")).api, (await server.signUp("Eve")).api];
  const workspace = (await ann.newBrimlo()) as unknown as RpcStub<Workspace>;
  const id = await (await writeApp(workspace, "Tally", { "client.js": "1" })).createBlueprint();
  for (const api of [ann, eve]) await api.setBlueprintPinned(id, true);
  expect(await ann.listOwnBlueprints()).toMatchObject([{ id, pinned: true }]);
  // Null although Ann has pinned it: her own blueprint is listed among her own ones and doesn't
  // count as a library entry.
  expect(await ann.isBlueprintInLibrary(id)).toBeNull();
  expect(await eve.listLibraryBlueprints()).toMatchObject([{ id, pinned: true }]);
  // Removal from the library must also end the pin, or the favorites would still name a blueprint
  // that Eve no longer has.
  await eve.removeBlueprintFromLibrary(id);
  expect([await eve.isBlueprintPinned(id), await eve.listLibraryBlueprints()]).toEqual([false, []]);
  expect(await server.connect().getBlueprint(id)).not.toBeNull();
});

test("outputs are listed in pages, and a removed output is deleted with its code and its site", async () => {
  const server = await serve();
  const { api, token } = await server.signUp("Ann");
  // 201 is one more than the 200 outputs expected in the first answer, so a second call is needed.
  const workspaces = await Promise.all(
    Array.from({ length: 201 }, async (_, number) => {
      const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
      await workspace.createBrimlo(`Output ${number}`);
      return workspace;
    }),
  );
  const session = await server.connect().authenticate(token);
  const first = await session.listOutputs();
  expect([first.outputs.length, first.catchingUp]).toEqual([200, true]);
  // The same session has to be asked again. Its second answer contains all 201 outputs, not just
  // the missing one, and `catchingUp` turns false.
  const all = await session.listOutputs();
  expect([all.outputs.length, all.catchingUp]).toEqual([201, false]);

  const workspace = workspaces[0]!;
  const app = await writeApp(workspace, "Menu", { "client.js": "document.body.append('soup');" });
  // A second app in the same workspace shows that removing the first one leaves its neighbour's
  // code and listing alone.
  const other = await writeApp(workspace, "Rota", { "client.js": "document.body.append('Sunday');" });
  const { published } = await app.publishSite("menu-of-ann");
  await app.remove();
  const left = (await session.listOutputs()).outputs.map(({ title }) => title);
  expect(left).toContain("Rota");
  expect(left).not.toContain("Menu");
  await expect(app.getTitle()).rejects.toThrow("deleted");
  expect((await other.getUiBundle())?.jsCode).toContain("Sunday");
  // The request goes to the test server's own address and names the site only in the `host`
  // header, so the site's name needn't resolve. The check rules out just status 500, which a
  // request for the deleted app's site must not cause.
  expect((await fetch(server.url, { headers: { host: new URL(published!.url).host } })).status).not.toBe(500);
});
