/*
 * Builds a function that refuses drafts, then passes the app's versions to `apps.running.replace`
 * with a callback that does the removal. The callback first groups the file deletions, site
 * takedown and app removal in `store.together`, then drops the app's data and reports changed
 * connections.
 */
import { PublicError } from "../public-error.ts";
import type { Sites } from "../sites/sites.ts";
import type { Store } from "../store.ts";
import type { AppData } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { changeOf, writeText } from "./document.ts";

type Collaborators = {
  store: Store;
  apps: Apps;
  brimlos: Brimlos;
  code: Code;
  codeStore: CodeStore;
  data: AppData;
  sites: Sites;
  /** Called when the connections of the workspace's apps have changed. */
  reconnected: (workspaceId: string) => void;
};

/** Deletes an accepted app from its workspace, with the changes that chats propose for it. */
export function createAppRemoval({ store, apps, brimlos, code, codeStore, data, sites, reconnected }: Collaborators) {
  return async (workspaceId: string, accountId: string, brimloId: number) => {
    // Checked before anything is changed, so a refused draft stays intact.
    if (brimlos.get(workspaceId, brimloId).chatId !== undefined)
      throw new PublicError("This app is still a draft. It goes when its chat’s changes are discarded.");
    await apps.running.replace(apps.versions(workspaceId, brimloId), () => {
      store.together(() => {
        const document = codeStore.branch(workspaceId, null);
        // A null `chatId` selects the accepted files, matching the branch opened above.
        const files = [...apps.filesOfBranch({ workspaceId, brimloId, chatId: null }).keys()];
        const update = changeOf(document, () => {
          for (const name of files) writeText(document, brimloId, name, null);
        });
        // An app without files leaves the loop empty, so there is no update to record, but the
        // removal continues.
        if (update) code.edit(workspaceId, accountId, update);
        sites.takeDown(brimloId);
        brimlos.remove(workspaceId, [brimloId]);
      });
      // If the grouped step throws, this isn't reached and the data is kept.
      data.drop(workspaceId, brimloId);
      reconnected(workspaceId);
    });
  };
}
