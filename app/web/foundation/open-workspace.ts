import type { RpcStub } from "capnweb";
import type { Brimlo, ObserverConfigurator, Workspace } from "../../../server-api/index.ts";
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

/** Creates a workspace and returns its stub. The caller must dispose of it. */
export const newWorkspace = (api: AccountStub) => api.newBrimlo() as unknown as WorkspaceStub;

/** Runs `work` with an app's stub, and disposes of the app and its workspace afterwards. */
export async function withApp<Result>(
  api: AccountStub,
  { workspaceId, brimloId }: { workspaceId: string; brimloId: number },
  work: (app: RpcStub<Brimlo>) => Promise<Result>,
): Promise<Result> {
  const workspace = openWorkspace(api, workspaceId);
  const app = workspace.getBrimlo(brimloId) as unknown as RpcStub<Brimlo>;
  try {
    return await work(app);
  } finally {
    app[Symbol.dispose]();
    workspace[Symbol.dispose]();
  }
}
