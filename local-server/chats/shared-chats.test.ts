import { expect, test, vi } from "vitest";
import { startModel } from "../../tests/model-server.ts";
import { idle, serve } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

test("a share link shows the chat as it was, with the names of connections and without files, until it is turned off", async () => {
  const model = await startModel();
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const file = await workspace.uploadChatAttachment({ mimeType: "text/plain", content: Buffer.from("A"), name: "plan.txt" });
  const description = { title: "Sales", url: "https://sheets.example/secret" };
  model.say({ text: "Sales **rose**." });
  const chat = await workspace.newChat(
    "Summarise [0] now",
    "velmo/pro",
    [{ position: 10, length: 3, gatekeeperId: "g", description }] as never,
    [file],
  );
  await idle(workspace);
  expect(await workspace.searchChats("sales now")).toMatchObject([
    { title: "Summarise Sales now", snippet: "Summarise Sales now" },
  ]);
  await workspace.setChatTitle(chat, "Sales");
  expect(await workspace.getChatShare(chat)).toBeNull();
  const { token, sharedAt } = await workspace.shareChat(chat);
  await workspace.setChatTitle(chat, "What I think of Bob");
  await workspace.rewindChat(chat, 0);
  model.say({ text: "Later" });
  await workspace.sendChatMessage(chat, "Later", "velmo/pro");
  await idle(workspace);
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
  const next = await workspace.shareChat(chat);
  expect(await stranger.getSharedChat(next.token)).toMatchObject({ title: "What I think of Bob" });
  await workspace.deleteChat(chat);
  expect(await stranger.getSharedChat(next.token)).toBeNull();
});
