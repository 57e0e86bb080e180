import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { PublicError } from "./public-error.ts";
import type { Settings } from "./settings.ts";
import type { Store } from "./store.ts";

const MB = 1024 * 1024;
/** How long in ms an account's measured storage is cached. Shorter if it is full, because something may have been deleted since. */
const CACHED_FOR = 60_000;
const CACHED_FOR_IF_FULL = 2_000;

const OWNERS = "The workspace owner’s";

/** Above `maxBytes` of stored data, calls of an app can't add any. They fail with `message`. */
export type StorageLimit = { maxBytes: number; message: string };
export type StorageQuota = ReturnType<typeof createStorageQuota>;

/** Total size in bytes of all files in the folder. Files may be deleted meanwhile. */
function sizeOf(folder: string): number {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.reduce((sum, entry) => {
      const path = join(folder, entry.name);
      return sum + (entry.isDirectory() ? sizeOf(path) : (statSync(path, { throwIfNoEntry: false })?.size ?? 0));
    }, 0);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return 0;
    throw error;
  }
}

const inWords = (megabytes: number) => (megabytes < 1024 ? `${megabytes} MB` : `${Math.round(megabytes / 102.4) / 10} GB`);

/**
 * Limits the disk space of each app and each account. An account's storage is the app data and the attached files of its workspaces, and its
 * templates. `folders` have a subfolder for each workspace.
 */
export function createStorageQuota({ store, settings, folders }: { store: Store; settings: () => Settings; folders: string[] }) {
  const measured = new Map<string, { bytes: number; at: number }>();
  function storageOf(accountId: string, maxAge: number) {
    const known = measured.get(accountId);
    if (known && known.at + maxAge > Date.now()) return known;
    const workspaces = store.all<{ id: string }>("select id from workspaces where account_id = ?", accountId);
    const files = workspaces.flatMap(({ id }) => folders.map((folder) => sizeOf(join(folder, id))));
    const templates = store.get<{ bytes: number }>(
      "select coalesce(sum(octet_length(files) + coalesce(octet_length(screenshot), 0)), 0) as bytes from blueprints where account_id = ?",
      accountId,
    )!;
    const found = { bytes: files.reduce((sum, bytes) => sum + bytes, templates.bytes), at: Date.now() };
    measured.set(accountId, found);
    return found;
  }
  const ownerOf = (workspaceId: string) =>
    store.get<{ account_id: string }>("select account_id from workspaces where id = ?", workspaceId)?.account_id;
  function hasSpace(accountId: string, bytes = 0): boolean {
    const fits = (maxAge: number) => storageOf(accountId, maxAge).bytes + bytes <= settings().accountStorageMB * MB;
    return fits(CACHED_FOR) || fits(CACHED_FOR_IF_FULL);
  }
  const fullMessage = (whose: string) =>
    `${whose} storage is full: ${inWords(settings().accountStorageMB)}. Delete workspaces, chats with files or templates that aren’t needed any more.`;

  /** Reserves storage for new data of the account. Throws if it doesn't fit. */
  function reserve(accountId: string, bytes: number, whose = "Your") {
    if (!hasSpace(accountId, bytes)) throw new PublicError(fullMessage(whose));
    storageOf(accountId, CACHED_FOR).bytes += bytes;
  }
  return {
    reserve,
    /** Reserves storage for new data in a workspace, which counts for its owner. */
    reserveIn(workspaceId: string, bytes: number) {
      const owner = ownerOf(workspaceId);
      if (owner) reserve(owner, bytes, OWNERS);
    },
    /** Maximum size in bytes of a file with an app's data, even if the app's code evades the limits for its calls. */
    maxFileBytes: () => 2 * settings().appStorageMB * MB,
    /**
     * Returns a function with the limit for each call of the workspace's app. Visitors can't fill an app so far that its workspace can't use
     * it. The function caches the limits for a second, because reading them takes longer than a short call.
     */
    limitsOf(workspaceId: string) {
      let until = 0;
      let limits: Record<"workspace" | "visitor", StorageLimit>;
      return (isVisitor: boolean): StorageLimit => {
        if (until < Date.now()) {
          const { appStorageMB } = settings();
          const owner = ownerOf(workspaceId);
          const maxBytes = owner && !hasSpace(owner) ? 0 : appStorageMB * MB;
          const appMessage = `This app’s storage is full: ${inWords(appStorageMB)}. Delete something in it, then try again.`;
          limits = {
            workspace: { maxBytes, message: maxBytes ? appMessage : fullMessage(OWNERS) },
            visitor: { maxBytes: maxBytes / 2, message: "This site can’t store any more." },
          };
          until = Date.now() + 1_000;
        }
        return limits[isVisitor ? "visitor" : "workspace"];
      };
    },
  };
}
