/** A workspace with a scripted model, and functions for its code. */
import { type RpcStub, RpcTarget } from "capnweb";
import { expect, vi } from "vitest";
import * as Y from "yjs";
import { serve } from "../local-server/testing.ts";
import type { CodeListener, CodeUpdate, Workspace } from "../server-api/index.ts";
import { startModel, type ToolCall } from "./model-server.ts";

/** A page's copy of the workspace's code. */
export class Copy extends RpcTarget implements CodeListener {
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

/** The accepted code; with `chat`, the code including that chat's proposed changes. */
export async function subscribeToCopy(workspace: RpcStub<Workspace>, chat?: number) {
  const copy = new Copy();
  await workspace.subscribeToCode(copy, 0);
  await vi.waitFor(() => expect(copy.isReady).toBe(true), 20_000);
  if (chat === undefined) return copy;
  for (const entry of (await workspace.getChatHistory(chat)).messages)
    if (entry.type === "changes") Y.applyUpdate(copy.document, entry.update);
  return copy;
}
export async function write(workspace: RpcStub<Workspace>, app: number, files: Record<string, string>, chat?: number) {
  const copy = await subscribeToCopy(workspace);
  const before = Y.encodeStateVector(copy.document);
  for (const [name, text] of Object.entries(files)) copy.document.getMap(String(app)).set(name, new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(copy.document, before), chat);
}

export async function begin() {
  const model = await startModel();
  const server = await serve();
  const { api, token } = await server.signUp();
  const workspace = await api.newBrimlo();
  const { id } = await workspace.getMetadata();
  return { model, server, api, workspace, reopen: async () => (await server.connect().authenticate(token)).openBrimlo(id) };
}
export const call = (name: string, args: object): ToolCall => ({ name, args: args as Record<string, unknown> });
export const names = async (workspace: RpcStub<Workspace>, app: number, chat?: number): Promise<string[]> =>
  (await (await workspace.getBrimlo(app)).connectToBrimlo(chat)).list!() as Promise<string[]>;
/** Accepts all proposed changes of the chat. */
export async function accept(workspace: RpcStub<Workspace>, chat: number, options = {}) {
  const { messages } = await workspace.getChatHistory(chat);
  await workspace.mergeChanges(chat, messages.at(-1)!.sequence, options);
}
/** Undoes the chat's last merge or the last change of its apps' data. */
export async function undo(workspace: RpcStub<Workspace>, chat: number, agreed = {}) {
  const merge = (await workspace.getChatHistory(chat)).messages.findLast((entry) => entry.type === "merge")!;
  await workspace.restoreCode(merge.version - 1, merge.version, agreed);
}
