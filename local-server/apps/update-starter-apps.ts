import type { Store } from "../store.ts";
import type { Branch } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import { digestOf } from "./server-modules.ts";
import EARLIER from "./starters/earlier.txt?raw";
import { STARTERS } from "./starters.ts";

type Collaborators = { store: Store; apps: Apps; brimlos: Brimlos; code: Code };

export const digestOfAll = (files: Iterable<[string, string]>) => digestOf(JSON.stringify([...files].sort()));

/**
 * Updates apps that were created from a starter. Each such app has a copy of the starter's code. When a newer server starts, apps whose
 * files are exactly as an earlier server created them get the new code, including published apps and apps proposed in chats. Apps that were
 * modified or are being changed in a chat keep their code. The data stays, so new starter code must read everything that earlier versions
 * stored. Must be called before any app can be opened.
 */
export function updateStarterApps({ store, apps, brimlos, code }: Collaborators) {
  store.define("create table if not exists starter_code (digest text primary key, starter text not null)");
  const newest = STARTERS.map(({ blueprint, files }) => ({
    id: blueprint.id,
    files,
    digest: digestOfAll(Object.entries(files)),
  }));
  const given = store.all<{ digest: string; starter: string }>("select * from starter_code");
  // Code of older servers, which didn't record their digests yet.
  const earlier = EARLIER.trim()
    .split("\n")
    .map((line) => line.split(" ") as [string, string]);
  const starterOf = new Map([...earlier, ...given.map(({ digest, starter }) => [digest, starter] as const)]);
  if (newest.every(({ digest }) => given.some((known) => known.digest === digest))) return;
  /** The newest files for an unmodified app that no chat is changing. Null for other apps. */
  function filesFor(app: Branch) {
    const digest = digestOfAll(apps.filesOfBranch(app));
    const next = newest.find(({ id }) => id === starterOf.get(digest));
    const isChanging = () =>
      apps.versions(app.workspaceId, app.brimloId).some(({ chatId }) => chatId !== null && chatId !== app.chatId);
    return next && next.digest !== digest && !isChanging() ? next.files : null;
  }
  const all = brimlos.everywhere();
  for (const workspaceId of new Set(all.map((app) => app.workspaceId))) {
    try {
      // Each change loads all code of the workspace, so update all of its accepted apps in one.
      const accepted = new Map<number, Record<string, string>>();
      for (const app of all) {
        const files = app.workspaceId === workspaceId && filesFor(app);
        if (files && app.chatId === null) accepted.set(app.brimloId, files);
        else if (files) code.renewProposed(workspaceId, app.chatId!, app.brimloId, files);
      }
      if (accepted.size) code.renew(workspaceId, accepted);
    } catch (error) {
      console.error(`apps of workspace ${workspaceId} keep their earlier code:`, error);
    }
  }
  for (const { digest, id } of newest) store.replace("starter_code", { digest, starter: id });
}
