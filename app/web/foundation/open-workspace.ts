import type { RpcStub } from "capnweb";
import type { Brimlo, ObserverConfigurator, Workspace } from "../../../server-api/index.ts";
import type { AccountStub } from "./session/rpc-session.ts";

export type WorkspaceStub = RpcStub<Workspace>;

// The server's object can be used before it has answered; the library's own type says so in a form that nobody can name.

const ids = new WeakMap<object, string>();

/** Opens a workspace. Whoever opens it disposes of it. A failure reaches its first call. */
export function openWorkspace(
  api: AccountStub,
  id: string,
  // Without them, a link's way in isn't used, and a workspace that asks for accounts stays shut.
  { shareKey, configurator }: { shareKey?: string | null; configurator?: RpcStub<ObserverConfigurator> } = {},
): WorkspaceStub {
  const workspace = api.openBrimlo(id, shareKey, configurator) as unknown as WorkspaceStub;
  ids.set(workspace, id);
  return workspace;
}

/** Which workspace was opened, to hold its answers by: those of one are never shown in another. Empty for one that was just made. */
export const workspaceIdOf = (workspace: object) => ids.get(workspace) ?? "";

/** Makes a workspace, and opens it like the above. */
export const newWorkspace = (api: AccountStub) => api.newBrimlo() as unknown as WorkspaceStub;

/** Does one thing with an app, in its workspace, and lets go of both. */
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
