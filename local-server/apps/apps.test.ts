/*
 * Checks end to end that a row an app stores through SQL outlives a server restart. The app's code
 * reaches the server as a Yjs update, and its methods are then called over RPC, once before the
 * restart and once after it on a new connection.
 */
import { type RpcStub, RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import * as Y from "yjs";
import type { CodeListener, CodeUpdate, Workspace } from "../../server-api/index.ts";
import { serve } from "../testing.ts";

/**
 * The constructor runs again when the app starts after the restart, so the table is created only
 * if it doesn't exist yet.
 */
const GUEST_BOOK = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    ctx.storage.sql.exec("create table if not exists entries (name text)");
  }
  sign(name) {
    this.ctx.storage.sql.exec("insert into entries values (?)", name);
    return this.list();
  }
  list() {
    return this.ctx.storage.sql.exec("select name from entries").toArray().map((entry) => entry.name);
  }
}`;

/** A page's copy of the workspace's code. */
class Copy extends RpcTarget implements CodeListener {
  document = new Y.Doc();
  version = 0;
  isReady = false;
  update({ update, version }: CodeUpdate) {
    Y.applyUpdate(this.document, update, "server");
    this.version = version;
  }
  ready() {
    this.isReady = true;
  }
}

async function write(workspace: RpcStub<Workspace>, app: number, files: Record<string, string>, chat?: number) {
  const copy = new Copy();
  await workspace.subscribeToCode(copy, 0);
  // Editing before the server's code has arrived would build on an incomplete document.
  await vi.waitFor(() => expect(copy.isReady).toBe(true));
  // Taken before the edits, so that the update sent below holds only what they add.
  const before = Y.encodeStateVector(copy.document);
  // Files are keyed by app id, then by name; setting an existing name replaces its whole text.
  for (const [name, text] of Object.entries(files)) copy.document.getMap(String(app)).set(name, new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(copy.document, before), chat);
}

test("what an app stores is there after its program and the server were killed", async () => {
  const server = await serve();
  const { api, token } = await server.signUp();
  const workspace = await api.newBrimlo();
  const app = await workspace.createBrimlo("Guest book");
  const id = await app.getId();
  await write(workspace, id, { "server.js": GUEST_BOOK, "client.js": "document.title = 1;" });
  const brimlo = await app.connectToBrimlo();
  expect(await brimlo.sign!("Ann")).toEqual(["Ann"]);
  // Read while the first connection still works, because reopening the workspace needs its id.
  const { id: workspaceId } = await workspace.getMetadata();
  await server.restart();
  const again = await (await server.connect().authenticate(token)).openBrimlo(workspaceId);
  // `list` inserts nothing, so “Ann” can only come from the row stored before the restart.
  expect(await (await again.getBrimlo(id).connectToBrimlo()).list!()).toEqual(["Ann"]);
});
