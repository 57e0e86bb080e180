import { newWorkspace, openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

/** Workspace for a new task. Created on first use, for example for an upload, and reused until `release`. */
export function createNewWorkspace() {
  let held: { api: AccountStub; stub: WorkspaceStub; id: string | null } | null = null;
  /** Idempotency key: the server may have created the workspace before the connection was lost. */
  let key = crypto.randomUUID();
  return {
    get(api: AccountStub): WorkspaceStub {
      if (held?.api === api) return held.stub;
      // After a reconnect, open the same workspace again: it may already contain files.
      const id = held?.id ?? null;
      const stub = id === null ? newWorkspace(api, key) : openWorkspace(api, id);
      const opened = { api, stub, id };
      held = opened;
      if (id === null) {
        stub.getMetadata().then(
          (workspace) => {
            opened.id = workspace.id;
          },
          // The first call on the stub reports the error.
          () => {},
        );
      }
      return stub;
    },
    /** Disposes of the workspace. The next `get` creates a new one. */
    release() {
      held?.stub[Symbol.dispose]();
      held = null;
      key = crypto.randomUUID();
    },
  };
}
