/*
 * Tests blueprints from end to end, against a real server that each test starts for itself and
 * talks to over WebSocket as one or more signed-up people. They cover who may read, update, delete
 * and feature a blueprint, what a workspace started from one contains, and whether the built-in
 * templates work. Methods that return a workspace are cast to `RpcStub<Workspace>`, so that its
 * methods can be called as remote ones.
 */
import type { RpcStub } from "capnweb";
import { expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { connectDrive, serve, writeApp } from "../testing.ts";

// Ann is the author, Eve a stranger with an account, and `server.connect()` a visitor who hasn't
// signed in.
test("a blueprint can be read by everyone with its link, deleted only by its author, and outlives its workspace", async () => {
  const server = await serve();
  const ann = await server.signUp("Ann");
  const workspace = (await ann.api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const empty = await workspace.createBrimlo("Empty");
  await expect(empty.createBlueprint()).rejects.toThrow("no code yet");
  const app = await writeApp(workspace, "Counter", { "client.js": "document.body.append('one');" });
  // The type says JPEG but the bytes are text, so the refusal shows that the content itself is
  // checked.
  const noPicture = { mimeType: "image/jpeg" as const, content: new TextEncoder().encode("<svg>") };
  await expect(app.createBlueprint("Tally", "", noPicture)).rejects.toThrow("must be a JPEG");
  await expect(app.createBlueprint("Tally", "x".repeat(5_001))).rejects.toThrow("Shorten it");
  const id = await app.createBlueprint("Tally", "Counts things.");

  const eve = await server.signUp("Eve");
  expect(await server.connect().getBlueprint(id)).toMatchObject({
    metadata: { title: "Tally", description: "Counts things.", version: 1, author: { name: "Ann" } },
  });
  // The result isn't awaited: the RPC library lets calls be made on the promise, and sends them
  // along without waiting for the workspace.
  const started = eve.api.newBrimloFromBlueprint(id) as unknown as RpcStub<Workspace>;
  const { title, defaultBrimloId } = await started.getMetadata();
  expect(title).toBe("Tally");
  // The code came along with the blueprint, into an app that is the new workspace's default.
  expect((await started.getBrimlo(defaultBrimloId!).getUiBundle())?.jsCode).toContain("one");
  // Having started from a blueprint gives Eve's workspace no power over it.
  await expect(started.deleteBlueprint(id)).rejects.toThrow("doesn’t exist");
  expect(await eve.api.getOwnBlueprint(id)).toBeNull();

  await workspace.updateBlueprint(id, { updateCode: true });
  // Updating only the code raises the version from 1 to 2 and keeps the title and description.
  expect(await workspace.listBlueprints()).toMatchObject([{ title: "Tally", description: "Counts things.", version: 2 }]);
  await workspace.deleteSelf();
  // Eve's call doesn't fail, but it deletes nothing: the next line still finds the blueprint.
  await eve.api.deleteOrphanedBlueprint(id);
  // With its workspace gone, the blueprint has no source left, which is the state in which its
  // author deletes it directly.
  expect(await ann.api.getOwnBlueprint(id)).toEqual({ source: { type: "none" } });
  await ann.api.deleteOrphanedBlueprint(id);
  expect(await server.connect().getBlueprint(id)).toBeNull();
});

// The workspace lives on here, unlike in the test above; it is Bob's role in it that changes.
test("an author who may no longer build in the workspace can still delete their blueprint", async () => {
  const server = await serve();
  const [ann, bob] = [(await server.signUp("Ann")).api, (await server.signUp("Bob")).api];
  const workspace = (await ann.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.addCollaborator("Bob", "build");
  const { id: workspaceId } = await workspace.getMetadata();
  const shared = (await bob.openBrimlo(workspaceId)) as unknown as RpcStub<Workspace>;
  const app = await writeApp(shared, "Counter", { "client.js": "document.body.append('one');" });
  const id = await app.createBlueprint("Tally");
  // While Bob may build, the answer names the workspace from which the blueprint can be managed.
  expect(await bob.getOwnBlueprint(id)).toEqual({ source: { type: "workspace", workspaceId } });

  await workspace.setCollaboratorRole((await bob.whoami()).id, "use");
  // For Bob, losing the right to build has the same effect as a deleted workspace: no source, so
  // the direct way of deleting has to work.
  expect(await bob.getOwnBlueprint(id)).toEqual({ source: { type: "none" } });
  await bob.deleteOrphanedBlueprint(id);
  expect(await server.connect().getBlueprint(id)).toBeNull();
});

test("a featured blueprint is visible to everyone and describes its connections", async () => {
  const server = await serve({}, { openrouterKey: "key" });
  // `serve` starts the server with "testadmin" as its administrator, so signing up under that name
  // is enough to get the admin API.
  const [admin, ann] = [(await server.signUp("testadmin")).api, (await server.signUp("Ann")).api];
  const workspace = (await ann.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Helper", { "client.js": "document.body.append('one');" });
  const [model] = await workspace.listModels();
  const connection = await workspace.newAiModelGatekeeper(model!.id);
  // The name under which the app reaches the connection. Annotations and the blueprint's bindings
  // are both keyed by it.
  const name = await app.bindWithSuggestedName(await connection!.getId());
  await app.setBlueprintAnnotation(name, { title: "Writer", description: "Any model will do.", suggestValue: true });
  const id = await app.createBlueprint("Helper");

  expect(await ann.getAdminApi()).toBeNull();
  const featured = async () => (await ann.listFeaturedBlueprints()).map((blueprint) => blueprint.id);
  // Some blueprints are featured from the start, so the checks compare with this list instead of
  // an empty one.
  const before = await featured();
  const api = (await admin.getAdminApi())!;
  await api.setBlueprintFeatured(id, true);
  // The newly featured one comes first, and the others keep their order.
  expect(await featured()).toEqual([id, ...before]);
  // One that was featured from the start answers null, not true.
  expect(await api.isBlueprintFeatured(before[0]!)).toBeNull();
  const [first] = await ann.listFeaturedBlueprints();
  // `suggestValue: true` is what adds a suggested model to the published binding; which one it is
  // doesn't matter here.
  const binding = { type: "aiModel", title: "Writer", description: "Any model will do.", suggestedModel: expect.anything() };
  expect(first!.metadata.bindings).toEqual({ [name]: binding });

  // New annotations apply only after the blueprint is updated.
  await app.setBlueprintAnnotation(name, { title: "Author", description: "", suggestValue: false });
  // Still the old title, since the annotation so far changed only the app.
  expect((await server.connect().getBlueprint(id))!.metadata.bindings[name]!.title).toBe("Writer");
  await workspace.updateBlueprint(id, { updateBindings: true });
  expect((await server.connect().getBlueprint(id))!.metadata.bindings[name]!.title).toBe("Author");

  // A blueprint includes the purpose of its connections, not the author's connections themselves.
  const started = admin.newBrimloFromBlueprint(id) as unknown as RpcStub<Workspace>;
  const { defaultBrimloId } = await started.getMetadata();
  // `suggestValue` is now false, so no model is suggested. `toEqual` treats an undefined property
  // like a missing one.
  const awaited = { ...binding, title: "Author", description: "", suggestedModel: undefined };
  const copy = started.getBrimlo(defaultBrimloId!);
  // The copy lists the binding under its old name with an empty target: it waits for the new
  // owner's connection.
  expect(await copy.listBindings()).toEqual([{ name, resourceTitle: "Author", vendorId: "", target: "", awaited }]);
  const own = await (await started.newAiModelGatekeeper(model!.id))!.getId();
  // Binding a fitting connection fills the waiting place and keeps its name, which the copied code
  // may refer to. No second binding appears.
  expect(await copy.bindWithSuggestedName(own)).toBe(name);
  expect(await copy.listBindings()).toMatchObject([{ name, target: own }]);
  await workspace.deleteBlueprint(id);
  // Deleting a blueprint also takes it off the featured list.
  expect(await featured()).toEqual(before);
});

// The setting marks all folders of the simulated drive as private. The blueprint is made first,
// while the workspace has no private data yet.
test("a blueprint can't be updated from a workspace that now has private data", async () => {
  const { api } = await (await serve({ privateAddresses: ["https://drive.example/folders/:folder"] })).signUp();
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Wages", { "client.js": "document.body.append('one');" });
  const id = await app.createBlueprint();
  // "folders/salaries" falls under the private pattern, so from this connection on the workspace
  // counts as holding private data.
  await workspace.newGatekeeper(await connectDrive(api), "https://drive.example/folders/salaries");
  // Both kinds of update are tried, since code and bindings can be published separately.
  for (const changes of [{ updateCode: true }, { updateBindings: true }])
    await expect(workspace.updateBlueprint(id, changes)).rejects.toThrow("can’t be shared");
  // Deleting shares nothing, so it must still work.
  await workspace.deleteBlueprint(id);
});

test.each(["checklist", "expenses", "guests", "document"])("the template “%s” that comes with the server works", async (id) => {
  const { api } = await (await serve()).signUp();
  const workspace = api.newBrimloFromBlueprint(id) as unknown as RpcStub<Workspace>;
  const { defaultBrimloId } = await workspace.getMetadata();
  const app = workspace.getBrimlo(defaultBrimloId!);
  expect(await app.getUiBundle()).not.toBeNull();
  const connection = await app.connectToBrimlo();
  // This template keeps a document rather than entries, so the steps below don't apply to it.
  if (id === "document") return expect(await connection.getDocument!()).toMatchObject({ blocks: [] });
  await expect(connection.add!({})).rejects.toThrow("Fill in");
  // One record serves all three remaining templates, with fields such as `amount` and `people`
  // that not each of them needs.
  const [entry] = (await connection.add!({ what: "Flour", name: "Noor", amount: "12.5", people: "2" })) as { id: number }[];
  expect(await connection.remove!(entry!.id)).toEqual([]);
  // Removing answers with the entries that are left, and restoring brings back the same entry, its
  // id included.
  expect(await connection.restore!(entry)).toEqual([entry]);
});
