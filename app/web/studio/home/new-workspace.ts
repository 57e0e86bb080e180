import { newWorkspace, openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

/** Workspace for a new task. Created on first use, for example for an upload, and reused until `release`. */
export function createNewWorkspace() {
  let held: { api: AccountStub; stub: WorkspaceStub; id: string | null; key: string } | null = null;
  return {
    /** `newKey` is the idempotency key if the workspace must be created. */
    get(api: AccountStub, newKey: string): WorkspaceStub {
      if (held?.api === api) return held.stub;
      // After a reconnect, open the same workspace again: it may already contain files.
      const { id, key } = held ?? { id: null, key: newKey };
      const stub = id === null ? newWorkspace(api, key) : openWorkspace(api, id);
      const opened = { api, stub, id, key };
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
    /** Disposes of the workspace. The next `get` creates a new one, unless the key is the same. */
    release() {
      held?.stub[Symbol.dispose]();
      held = null;
    },
  };
}
