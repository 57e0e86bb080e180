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
 * Each app that began as one of the starters has a copy of its code. When a server starts that brings newer code, the apps whose files
 * are all as some server put them there get it, also on websites and in chats that haven't accepted the app yet. Code that anybody
 * changed, or that a chat is changing, stays. What people entered stays where it is, so the newest code reads all that earlier code
 * stored. Called before anybody can have an app open.
 */
export function updateStarterApps({ store, apps, brimlos, code }: Collaborators) {
  store.define("create table if not exists starter_code (digest text primary key, starter text not null)");
  const newest = STARTERS.map(({ blueprint, files }) => ({
    id: blueprint.id,
    files,
    digest: digestOfAll(Object.entries(files)),
  }));
  const given = store.all<{ digest: string; starter: string }>("select * from starter_code");
  // From servers that didn't write down yet what they give.
  const earlier = EARLIER.trim()
    .split("\n")
    .map((line) => line.split(" ") as [string, string]);
  const starterOf = new Map([...earlier, ...given.map(({ digest, starter }) => [digest, starter] as const)]);
  if (newest.every(({ digest }) => given.some((known) => known.digest === digest))) return;
  /** The newest files of an app that is as some server made it, and that no chat is changing. */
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
      // Each change reads all the code of the workspace, so its accepted apps share one.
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
