import type { RpcStub } from "capnweb";
import type { Brimlo, ObserverConfigurator, Workspace } from "../../../server-api/index.ts";
import { callWithRetry } from "./session/retry-call.ts";
import type { AccountStub } from "./session/rpc-session.ts";

export type WorkspaceStub = RpcStub<Workspace>;

// capnweb supports promise pipelining: calls on a stub work before the server has returned it. Its type for such stubs can't be named, so
// this file casts them.

const ids = new WeakMap<object, string>();

/** Opens a workspace. The caller must dispose of the stub. If opening fails, the first call on the stub rejects. */
export function openWorkspace(
  api: AccountStub,
  id: string,
  // `shareKey` grants the access of a share link. `configurator` lets the person connect their own accounts, which some workspaces require.
  { shareKey, configurator }: { shareKey?: string | null; configurator?: RpcStub<ObserverConfigurator> } = {},
): WorkspaceStub {
  const workspace = api.openBrimlo(id, shareKey, configurator) as unknown as WorkspaceStub;
  ids.set(workspace, id);
  return workspace;
}

/** Returns the id of an opened workspace, for cache keys. Empty for a new workspace. */
export const workspaceIdOf = (workspace: object) => ids.get(workspace) ?? "";

/** Creates a workspace and returns its stub. The caller must dispose of it. Calls with the same idempotency key create only one. */
export const newWorkspace = (api: AccountStub, key?: string) => api.newBrimlo(key) as unknown as WorkspaceStub;

/** Runs `work` with a stub, and disposes of the stub afterwards. */
async function withStub<Stub extends Disposable, Result>(stub: Stub, work: (stub: Stub) => PromiseLike<Result>): Promise<Result> {
  try {
    return await work(stub);
  } finally {
    stub[Symbol.dispose]();
  }
}
/** A function that calls a workspace. Its stub is disposed of as soon as the function's promise settles. */
export type WorkspaceCalls<Result> = (workspace: WorkspaceStub) => PromiseLike<Result>;
export const withWorkspace = <Result>(api: AccountStub, id: string, work: WorkspaceCalls<Result>) =>
  withStub(openWorkspace(api, id), work);
/** Like `withWorkspace`, but creates the workspace. Calls with the same idempotency key use the same workspace. */
export const withNewWorkspace = <Result>(api: AccountStub, key: string, work: WorkspaceCalls<Result>) =>
  withStub(newWorkspace(api, key), work);
export const withApp = <Result>(
  api: AccountStub,
  { workspaceId, brimloId }: { workspaceId: string; brimloId: number },
  work: (app: RpcStub<Brimlo>) => Promise<Result>,
) => withWorkspace(api, workspaceId, (workspace) => withStub(workspace.getBrimlo(brimloId) as unknown as RpcStub<Brimlo>, work));

/**
 * Calls a workspace until it answers: after a lost connection, `work` is repeated on the next session, even if the page that started it is
 * closed. Only for idempotent calls. Rejects after `maxWait` ms without a connection.
 */
export const callWorkspace = <Result>(id: string, work: WorkspaceCalls<Result>, maxWait?: number) =>
  callWithRetry((api) => withWorkspace(api, id, work), maxWait);
