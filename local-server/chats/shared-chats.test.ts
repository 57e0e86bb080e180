import { join } from "node:path";
import Database from "libsql";
import { expect, test, vi } from "vitest";
import { startModel } from "../../tests/model-server.ts";
import { idle, serve } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

test("a share link shows the messages up to that time, with the names of connections and without files", async () => {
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
  const shared = Date.now() + 5;
  const database = new Database(join(server.dataDir, "server.db"));
  const { workspace_id: id } = database.prepare("select workspace_id from chats").get() as { workspace_id: string };
  database.prepare("insert into shared_chats values (?, ?, ?, ?, ?)").run("abc", id, chat, shared, "Sales");
  database.close();
  await workspace.setChatTitle(chat, "What I think of Bob");
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(shared));
  model.say({ text: "Later" });
  await workspace.sendChatMessage(chat, "Later", "velmo/pro");
  await idle(workspace);

  const stranger = server.connect();
  expect(await stranger.getSharedChat("abc")).toMatchObject({
    title: "Sales",
    sharedAt: new Date(shared),
    truncated: false,
    messages: [
      { from: "user", text: "Summarise Sales now", attachmentsLeftOut: 1 },
      { from: "agent", text: "Sales **rose**.", attachmentsLeftOut: 0 },
    ],
  });
  expect(await stranger.getSharedChat("other")).toBeNull();
  await workspace.deleteChat(chat);
  expect(await stranger.getSharedChat("abc")).toBeNull();
});
