/*
 * Checks sharing of chats from end to end, against a started server and a scripted model that
 * gives the answers queued with `model.say`. The first test follows one link from creation to
 * deletion and reads it through a connection that never signed up. The second uses an owner and a
 * collaborator to check who may share and how long a link lasts.
 */
import { expect, test, vi } from "vitest";
import { startModel } from "../../tests/model-server.ts";
import { connectDrive, idle, serve, WithAccount } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

test("a share link shows the chat as it was, with the names of connections and without files, until it is turned off", async () => {
  const model = await startModel();
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const file = await workspace.uploadChatAttachment({ mimeType: "text/plain", content: Buffer.from("A"), name: "plan.txt" });
  const description = { title: "Sales", url: "https://sheets.example/secret" };
  model.say({ text: "Sales **rose**." });
  // The mention stands at index 10 of the text and is three characters long, which must fit "[0]"
  // exactly.
  const chat = await workspace.newChat(
    "Summarise [0] now",
    "velmo/pro",
    [{ position: 10, length: 3, gatekeeperId: "g", description }] as never,
    [file],
  );
  await idle(workspace);
  // "sales now" appears only once the connection's name has replaced the placeholder, so this
  // shows that search works on the replaced text and ignores case.
  expect(await workspace.searchChats("sales now")).toMatchObject([
    { title: "Summarise Sales now", snippet: "Summarise Sales now" },
  ]);
  await workspace.setChatTitle(chat, "Sales");
  expect(await workspace.getChatSharing(chat)).toEqual({ link: null, sources: [], mayShare: true });
  const { token, sharedAt } = await workspace.shareChat(chat);
  // From here on the chat gets a new title, loses its messages and gains others. None of this may
  // show behind the link, which was made before.
  await workspace.setChatTitle(chat, "What I think of Bob");
  await workspace.rewindChat(chat, 0);
  model.say({ text: "Later" });
  await workspace.sendChatMessage(chat, "Later", "velmo/pro");
  await idle(workspace);
  // Sharing again while a link exists returns the same token and time, and doesn't renew what the
  // link shows.
  expect(await workspace.shareChat(chat)).toEqual({ token, sharedAt });

  const stranger = server.connect();
  expect(await stranger.getSharedChat(token)).toMatchObject({
    title: "Sales",
    sharedAt,
    truncated: false,
    messages: [
      { from: "user", text: "Summarise Sales now", attachmentsLeftOut: 1 },
      { from: "agent", text: "Sales **rose**.", attachmentsLeftOut: 0 },
    ],
  });
  expect(await stranger.getSharedChat("other")).toBeNull();
  await workspace.stopSharingChat(chat);
  expect(await stranger.getSharedChat(token)).toBeNull();
  // After the link was turned off, sharing takes a new picture of the chat, now with the changed
  // title.
  const next = await workspace.shareChat(chat);
  expect(await stranger.getSharedChat(next.token)).toMatchObject({ title: "What I think of Bob" });
  await workspace.deleteChat(chat);
  expect(await stranger.getSharedChat(next.token)).toBeNull();
});

test("only the owner shares a chat that read from a connection, and a collaborator's links end with their access", async () => {
  const model = await startModel();
  const server = await serve();
  const { api } = await server.signUp();
  const { api: noor } = await server.signUp("noor");
  const workspace = await api.newBrimlo();
  await workspace.newGatekeeper(await connectDrive(api), "https://drive.example/documents/spring-launch-plan");
  const read = { connection: "Spring launch plan", method: "read", input: {} };
  // The first reply makes the agent read from the connection, which is what puts a source on this
  // chat.
  model.say({ calls: [{ name: "useConnection", args: read }] }, { text: "A new shop window." });
  const secret = await workspace.newChat("What is planned?", "velmo/pro");
  await idle(workspace);
  const harmless = await workspace.newChat("Hello", null);
  await workspace.addCollaborator("noor", "build");
  const { id } = await workspace.getMetadata();
  const hers = await noor.openBrimlo(id, null, new WithAccount(await connectDrive(noor)) as never);
  const sources = ["Spring launch plan"];
  expect(await hers.getChatSharing(secret)).toEqual({ link: null, sources, mayShare: false });
  await expect(hers.shareChat(secret)).rejects.toThrow("Only the workspace’s owner");
  expect(await workspace.getChatSharing(secret)).toEqual({ link: null, sources, mayShare: true });

  const [byOwner, byNoor] = [await workspace.shareChat(secret), await hers.shareChat(harmless)];
  const stranger = server.connect();
  // Fetches both links anew at each call; a link that no longer works gives undefined instead of a
  // title.
  const titles = () => Promise.all([byOwner, byNoor].map(async ({ token }) => (await stranger.getSharedChat(token))?.title));
  expect(await titles()).toEqual(["What is planned?", "Hello"]);
  const [person] = await workspace.listCollaborators();
  // Moving from "build" to "use" is enough to end the collaborator's link, although she stays in
  // the workspace. The owner's link is unaffected.
  await workspace.setCollaboratorRole(person!.profile.id, "use");
  expect(await titles()).toEqual(["What is planned?", undefined]);
});
