import { newWorkspace, openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

/**
 * The workspace that a task will begin in. It is made when something first needs it, such as a file to upload, and stays
 * the same until it is let go of.
 */
export function createNewWorkspace() {
  let held: { api: AccountStub; stub: WorkspaceStub; id: string | null } | null = null;
  return {
    get(api: AccountStub): WorkspaceStub {
      if (held?.api === api) return held.stub;
      // After a lost connection the same workspace is opened again: it may have files already.
      const id = held?.id ?? null;
      const stub = id === null ? newWorkspace(api) : openWorkspace(api, id);
      const opened = { api, stub, id };
      held = opened;
      if (id === null) {
        stub.getMetadata().then(
          (workspace) => {
            opened.id = workspace.id;
          },
          // Whoever needs the workspace hears of the failure.
          () => {},
        );
      }
      return stub;
    },
    /** The next one is another. */
    release() {
      held?.stub[Symbol.dispose]();
      held = null;
    },
  };
}
