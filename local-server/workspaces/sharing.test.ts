/*
 * Tests who can reach a shared workspace, and how access is given, changed and lost. Each test
 * calls begin for its own server and workspace, then acts through the stubs that join and open
 * return. Steps within a test build on each other, so their order matters: later checks depend on
 * who invited whom before. Lists are compared right after a call, while messages to subscribers
 * arrive later and are awaited with vi.waitFor.
 */
import { RpcStub, RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import type { AccountApi, BrimloMetadata, Workspace } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { idle, serve } from "../testing.ts";

/**
 * Invitations use a name or an e-mail address, but removal and role changes need the id.
 */
type Person = { api: RpcStub<AccountApi>; id: string };
/**
 * Sorted, so that the checks don't depend on the order in which the server lists people.
 */
const names = (people: { profile: { name: string } }[]) => people.map(({ profile }) => profile.name).sort();

/** Creates Ann's workspace, with functions to add other people. */
async function begin(settings: object = {}) {
  const server = await serve(settings);
  const join = async (name: string): Promise<Person> => {
    const { api } = await server.signUp(name);
    return { api: api as never, id: (await api.whoami()).id };
  };
  const ann = await join("Ann");
  const workspace = (await ann.api.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Bakery");
  const { id } = await workspace.getMetadata();
  // With a key, this joins through a share link. Without one, it works only for people who already
  // have access.
  const open = async ({ api }: Person, key?: string) => {
    const opened = (await api.openBrimlo(id, key)) as unknown as RpcStub<Workspace>;
    await opened.getMetadata();
    return opened;
  };
  return { server, join, ann, workspace, id, open };
}

test("people join by name, e-mail address or link, and all lists show how", async () => {
  const model = await startModel();
  const { join, workspace, open, id } = await begin();
  const [bob, eve] = [await join("Bob"), await join("Eve")];
  // An unknown name gives null, not an error.
  expect(await workspace.addCollaborator("nobody", "use")).toBeNull();
  // Spaces and capitals in the name don't matter.
  expect(await workspace.addCollaborator(" BOB ", "use")).toMatchObject({ profile: { name: "Bob" }, role: "use" });
  // Finds the same Bob by his address and raises his role from use to build.
  await workspace.addCollaborator("bob@example.com", "build");
  await expect(workspace.addCollaborator("ann", "use")).rejects.toThrow("owns the workspace");

  const { key, linkId } = await workspace.createShareLink("use", " Tasting ");
  // A link can have several keys. Eve uses the first and Bob the second, and the list below still
  // shows a single link.
  const { key: second } = await workspace.newShareLinkKey(linkId);
  await open(eve, key);
  await open(bob, second);
  await workspace.updateShareLink(linkId, "Evening");
  expect(await workspace.listShareLinks()).toMatchObject([{ linkId, note: "Evening", role: "use", createdBy: { name: "Ann" } }]);
  // Bob appears once, with the higher role and both ways in which he joined. Eve's entry refers to
  // the link by its id, not by the key that she used.
  expect(await workspace.listCollaborators()).toMatchObject([
    { profile: { name: "Bob" }, role: "build", addedBy: [{ type: "user", sharer: "Ann" }, { type: "link" }] },
    { profile: { name: "Eve" }, role: "use", addedBy: [{ type: "link", keyId: linkId }] },
  ]);
  // The agent is told who can see the workspace, in case it is asked for something private.
  model.say({ text: "Not here." });
  await workspace.newChat("Keep a list of the wages", "velmo/pro");
  await idle(workspace);
  expect(String(model.work()[0]!.body.messages.at(-1)!.content)).toContain("Bob, Eve, and whoever gets a share link to it");
  expect(await bob.api.listBrimlos()).toMatchObject([{ id, title: "Bakery", owner: { name: "Ann" } }]);

  // Removing a shared workspace from the list doesn't end the access. Opening it or a new invitation adds it again.
  await bob.api.dismissSharedBrimlo(id);
  expect(await bob.api.listBrimlos()).toEqual([]);
  // Opens without a key, which shows that he kept his access.
  await open(bob);
  expect(await bob.api.listBrimlos()).toHaveLength(1);
  await bob.api.dismissSharedBrimlo(id);
  await workspace.addCollaborator("bob", "build");
  expect(await bob.api.listBrimlos()).toHaveLength(1);
});

test("a removed person can't rejoin by link, and people whom they invited lose access unless they are kept", async () => {
  const { join, workspace, open } = await begin();
  const [bob, eve, ida, tom] = [await join("Bob"), await join("Eve"), await join("Ida"), await join("Tom")];
  const { key } = await workspace.createShareLink("use", "Everybody");
  await workspace.addCollaborator("bob", "build");
  const bobs = await open(bob);
  await bobs.addCollaborator("eve", "build");
  const { key: bobsKey } = await bobs.createShareLink("use");
  await open(ida, bobsKey);
  // Completes a chain: Bob invited Eve, Eve invited Tom, and Ida came through Bob's link. All
  // three depend on Bob, Tom only indirectly.
  await (await open(eve)).addCollaborator("tom", "use");
  // The preview includes Bob himself and removes nobody, as the removal below still finds
  // everyone.
  expect(names(await workspace.previewRemoveCollaborator(bob.id))).toEqual(["Bob", "Eve", "Ida", "Tom"]);
  // Tom isn't kept, though the person who invited him is.
  expect(names(await workspace.removeCollaborator(bob.id, [eve.id]))).toEqual(["Bob", "Ida", "Tom"]);
  expect(names(await workspace.listCollaborators())).toEqual(["Eve"]);
  // The stub that Bob opened before his removal stops working too.
  await expect(bobs.listChats()).rejects.toMatchObject({ code: "WORKSPACE_ACCESS_DENIED" });
  // This link itself is still valid, since Tom joins with it below. It is refused only to Bob, who
  // was removed by name.
  await expect(open(bob, key)).rejects.toThrow("Invalid or expired share key");
  // Bob's own link ended together with his access.
  await expect(open(ida, bobsKey)).rejects.toThrow("Invalid or expired share key");
  // Tom was only removed as a dependent, so he can use another link. A new invitation readmits Bob.
  await open(tom, key);
  await workspace.addCollaborator("bob", "use");
  await open(bob, key);
  expect(names(await workspace.listCollaborators())).toEqual(["Bob", "Eve", "Tom"]);

  // Bob now has two ways in, the invitation and the link. The first call returns nobody as losing
  // access, and only the second returns Bob.
  expect(await workspace.removeCollaborator(bob.id, [])).toEqual([]);
  expect(await workspace.removeCollaborator(bob.id, [])).toMatchObject([{ profile: { name: "Bob" } }]);
  // The default only satisfies the type checker, for which the list could be empty.
  const [{ linkId } = { linkId: "" }] = await workspace.listShareLinks();
  // Only Tom depends on this link: Bob is already removed, and Eve was kept without it.
  expect(names(await workspace.previewRevokeShareLink(linkId))).toEqual(["Tom"]);
  await workspace.revokeShareLink(linkId, [tom.id]);
  // Tom was named as a person to keep, so he gets in without a key.
  await open(tom);
  await expect(open(ida, key)).rejects.toThrow("Invalid or expired share key");
});

test("a role change applies to invitations and links alike, and people invited by that person keep access", async () => {
  const { join, workspace, open, server, id } = await begin();
  const [bob, eve, ida] = [await join("Bob"), await join("Eve"), await join("Ida")];
  const { key } = await workspace.createShareLink("build");
  const { key: tasting } = await workspace.createShareLink("use");
  // A connection without an account. Somebody with the right key learns the title and who shared
  // it, and a wrong key gives null.
  const stranger = server.connect();
  expect(await stranger.describeShareLink(id, key)).toEqual({ title: "Bakery", sharedBy: "Ann" });
  expect(await stranger.describeShareLink(id, "guessed")).toBeNull();
  // Bob has his role from the link alone, so the change below shows that link roles can be lowered
  // too.
  const bobs = await open(bob, key);
  await bobs.addCollaborator("eve", "build");
  const { key: bobsKey } = await bobs.createShareLink("use");
  await open(ida, bobsKey);
  // Nobody may change their own role, not even to a lower one.
  await expect(bobs.setCollaboratorRole(bob.id, "use")).rejects.toThrow("Somebody else");

  const roles = async () => Object.fromEntries((await workspace.listCollaborators()).map((one) => [one.profile.name, one.role]));
  // Eve may change the role, though her own access came from Bob.
  await (await open(eve)).setCollaboratorRole(bob.id, "use");
  // Eve and Ida keep their roles, though Bob could no longer invite them as a user.
  expect(await roles()).toEqual({ Bob: "use", Eve: "build", Ida: "use" });
  // An old link neither raises a lowered role nor lowers a raised one.
  await open(bob, key);
  expect(await roles()).toMatchObject({ Bob: "use" });
  // Ida is raised to build first, so that opening with the link for use could show a wrong
  // reduction.
  await workspace.setCollaboratorRole(ida.id, "build");
  await open(ida, tasting);
  expect(await roles()).toMatchObject({ Ida: "build" });
});

test("people invited by a deleted account keep access, and the owner can see and remove them", async () => {
  const { join, workspace, open } = await begin();
  const [bob, eve, ida] = [await join("Bob"), await join("Eve"), await join("Ida")];
  await workspace.addCollaborator("bob", "build");
  const bobs = await open(bob);
  await bobs.addCollaborator("eve", "build");
  const { key } = await bobs.createShareLink("use");
  await open(ida, key);
  await bob.api.deleteAccount("bob");

  // After Bob's account is gone, the owner counts as the person who added them. This applies to
  // Ida too, though she joined by link.
  const byAnn = [{ type: "user", sharer: "Ann" }];
  const people = [
    { profile: { name: "Eve" }, role: "build", addedBy: byAnn },
    { profile: { name: "Ida" }, role: "use", addedBy: byAnn },
  ];
  const listed = await workspace.listCollaborators();
  expect(listed.sort((one, other) => one.profile.name.localeCompare(other.profile.name))).toMatchObject(people);
  // Bob's link is gone, but Ida, who came through it, stays.
  expect(await workspace.listShareLinks()).toEqual([]);
  // A role change for one person removes nobody else.
  await workspace.setCollaboratorRole(ida.id, "build");
  // Listing chats needs the build role, so this shows that Eve still has it.
  await (await open(eve)).listChats();
  // Ida isn't in the result, because she doesn't depend on Eve.
  expect(names(await workspace.removeCollaborator(eve.id, []))).toEqual(["Eve"]);
});

test("a role change ends open subscriptions; a workspace with private data can't be shared", async () => {
  // The setting marks addresses of this form as private. The salaries folder below matches it.
  const { join, workspace, open, ann } = await begin({ privateAddresses: ["https://drive.example/folders/:folder"] });
  const [bob, eve] = [await join("Bob"), await join("Eve")];
  for (const name of ["bob", "eve"]) await workspace.addCollaborator(name, "build");
  // Collects one entry per message. When access ends, the listener gets null, which is recorded as
  // undefined.
  const heard: (string | undefined)[] = [];
  const follow = async () => {
    const opened = await open(bob);
    const listener = new RpcStub((metadata: BrimloMetadata | null) => void heard.push(metadata?.role));
    await opened.subscribeToMetadata(listener as never);
    return opened;
  };
  const opened = await follow();
  // A repeated invitation never lowers a role.
  expect(await workspace.addCollaborator("bob", "use")).toMatchObject({ role: "build" });
  expect(heard).toEqual(["build"]);
  await workspace.setCollaboratorRole(bob.id, "use");
  await vi.waitFor(() => expect(heard).toEqual(["build", "use"]));
  // Bob's first subscription ended with the role change. If it were still active, this title would
  // add another use to the exact list checked further down.
  await workspace.setTitle("Told to nobody");
  const { id } = await workspace.getMetadata();
  const guest = await bob.api.openBrimlo(id);
  // With the role use, each of these calls must be refused with the same message, whether it reads
  // or writes. Promise.resolve turns the different results of the stub into ordinary promises for
  // expect.
  for (const call of [
    () => guest.listCollaborators(),
    () => guest.listShareLinks(),
    () => guest.addCollaborator("ann", "build"),
    () => guest.createShareLink("build"),
    () => guest.listChats(),
    () => guest.searchChats("a"),
    () => guest.getChatHistory(0),
    () => guest.shareChat(0),
    () => guest.newChat("Hello", null),
    () => guest.setTitle("Mine"),
    () => guest.listModels(),
    () => guest.subscribeToCode({} as never, 0),
  ])
    await expect(Promise.resolve(call())).rejects.toThrow("not change them");
  // The stub from the time when Bob could build follows the new role as well.
  await expect(opened.listCollaborators()).rejects.toThrow("not change them");
  // Subscribes again as a user, which adds the third entry to the list.
  await follow();

  /** Connects the person's drive. Returns the id of the connected account. */
  async function connectDrive({ api }: typeof ann) {
    const { url } = await api.connectAccount("sample-drive");
    // Allows the same form of address that the server's settings mark as private.
    const answer = { name: "me", allow: "https://drive.example/folders/:folder" };
    await fetch(url, { method: "POST", body: new URLSearchParams(answer) });
    const accounts: string[] = [];
    // The server calls this object to report accounts, so it must be an RpcTarget.
    class Accounts extends RpcTarget {
      add(id: string) {
        accounts.push(id);
      }
      ready() {}
    }
    await api.subscribeConnectedAccounts(new Accounts() as never);
    await vi.waitFor(() => expect(accounts).toHaveLength(1));
    return accounts[0]!;
  }
  const folder = "https://drive.example/folders/salaries";
  // Eve may build and has connected her own drive, yet she can't bring private data into somebody
  // else's workspace.
  await expect((await open(eve)).newGatekeeper(await connectDrive(eve), folder)).rejects.toThrow("Only the workspace’s owner");
  await workspace.newGatekeeper(await connectDrive(ann), folder);
  // build and use come from the first subscription, and the second use from the new one. The
  // undefined at the end shows that Bob lost access when the folder was connected.
  await vi.waitFor(() => expect(heard).toEqual(["build", "use", "use", undefined]));
  expect(await workspace.getMetadata()).toMatchObject({ sharingProhibited: true });
  await expect(open(bob)).rejects.toMatchObject({ code: "WORKSPACE_ACCESS_DENIED" });
  await expect(workspace.createShareLink("use")).rejects.toThrow("can’t be shared");
  // The owner can go on working and start a chat, but not share it.
  const chat = await workspace.newChat("What does Bob earn?", null);
  await expect(workspace.shareChat(chat)).rejects.toThrow("can’t be shared");
});

test("open pages are notified when the owner deletes the workspace", async () => {
  const { join, workspace, open, id } = await begin();
  const bob = await join("Bob");
  await workspace.addCollaborator("bob", "use");
  const heard: (string | undefined)[] = [];
  const listener = new RpcStub((metadata: BrimloMetadata | null) => void heard.push(metadata?.title));
  await (await open(bob)).subscribeToMetadata(listener as never);
  await workspace.deleteSelf();
  // The first entry comes from subscribing, and the second is the null sent on deletion.
  await vi.waitFor(() => expect(heard).toEqual(["Bakery", undefined]));
  // The code differs from a refused access, because the workspace itself no longer exists.
  await expect(bob.api.openBrimlo(id)).rejects.toMatchObject({ code: "WORKSPACE_NOT_FOUND" });
});
