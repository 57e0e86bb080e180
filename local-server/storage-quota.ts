import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { PublicError } from "./public-error.ts";
import type { Settings } from "./settings.ts";
import type { Store } from "./store.ts";

const MB = 1024 * 1024;
/** How long in ms an account's measured storage is cached: at least this long, and 100 times as long as measuring took. */
const MIN_CACHE_MS = 2_000;
/** Above a quota, apps can still store short values up to this factor, because many also store something when people delete. */
const SHORT_VALUES_FACTOR = 1.1;
/** Above its quota, an account can still start apps, copy app data temporarily and shorten code up to this factor. */
const ACCOUNT_FACTOR = 3;

const OWNERS = "The workspace owner’s";

/**
 * Above `maxBytes` of stored data, calls of an app can only add short values. Above `maxBytesForShort`, they can't add any. They fail with
 * `message`.
 */
export type StorageLimit = { maxBytes: number; maxBytesForShort: number; message: string };
type Options = { store: Store; settings: () => Settings; appsFolder: string };
export type StorageQuota = ReturnType<typeof createStorageQuota>;
/**
 * Reserves storage in a workspace. Throws if there is none left. `mayExceed` allows up to three times the quota, for temporary data and for
 * changes that delete something.
 */
export type ReserveStorage = (workspaceId: string, bytes: number, options?: { mayExceed?: boolean }) => void;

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
 * SQL sets of the ids that belong to the account `?1`, by the column that refers to them. If a table has several of these columns, the first
 * one counts: what collaborators store in a workspace counts for its owner. `own` has the ids of the account's workspaces.
 */
const OWN_IDS = {
  workspace_id: "own",
  brimlo_id: "(select id from brimlos where workspace_id in own)",
  connection_id: "(select id from connections where account_id = ?1)",
  blueprint_id: "(select id from blueprints where account_id = ?1)",
  link_id: "(select id from share_links where workspace_id in own)",
  account_id: "(?1)",
};

/**
 * Returns the SQL query for the size of all texts and files in the database that would be deleted with the account `?1`. Derived from the
 * foreign keys, so that no table is missing.
 */
function sizeQuery(store: Store): string {
  const tables = store.all<{ name: string; keys: string; columns: string }>(
    `select name,
       (select json_group_array("from") from pragma_foreign_key_list(name) where on_delete = 'CASCADE') as keys,
       (select group_concat('coalesce(octet_length("' || name || '"), 0)', ' + ')
         from pragma_table_info(sqlite_master.name) where type in ('TEXT', 'BLOB')) as columns
     from sqlite_master where type = 'table'`,
  );
  const sizes = tables.flatMap(({ name, keys, columns }) => {
    const key = Object.entries(OWN_IDS).find(([column]) => (JSON.parse(keys) as string[]).includes(column));
    return key && columns ? `select sum(${columns}) as bytes from ${name} where ${key[0]} in ${key[1]}` : [];
  });
  const files = "select sum(size) from attachments where workspace_id in own";
  return `with own as (select id from workspaces where account_id = ?1)
    select coalesce(sum(bytes), 0) as bytes from (${[...sizes, files].join(" union all ")})`;
}

/**
 * Limits the disk space of each app and each account. An account's storage is everything that would be deleted with it: the app data, chats,
 * attached files, connections and code of its workspaces, and its templates. `appsFolder` has a subfolder with the app data of each
 * workspace.
 */
export function createStorageQuota({ store, settings, appsFolder }: Options) {
  const measured = new Map<string, { bytes: number; until: number }>();
  let query: string | undefined;
  /** The account's storage. Callers add what they are about to store to `bytes`. */
  function storageOf(accountId: string) {
    const begin = Date.now();
    const known = measured.get(accountId);
    if (known && known.until > begin) return known;
    const workspaces = store.all<{ id: string }>("select id from workspaces where account_id = ?", accountId);
    const appData = workspaces.reduce((sum, { id }) => sum + sizeOf(join(appsFolder, id)), 0);
    query ??= sizeQuery(store);
    const { bytes } = store.get<{ bytes: number }>(query, accountId)!;
    const now = Date.now();
    const found = { bytes: appData + bytes, until: now + Math.max(MIN_CACHE_MS, 100 * (now - begin)) };
    measured.set(accountId, found);
    return found;
  }
  const ownerOf = (workspaceId: string) =>
    store.get<{ account_id: string }>("select account_id from workspaces where id = ?", workspaceId)?.account_id;
  const hasSpace = (accountId: string, bytes: number, factor = 1) =>
    storageOf(accountId).bytes + bytes <= factor * settings().accountStorageMB * MB;
  const fullMessage = (whose: string) =>
    `${whose} storage is full: ${inWords(settings().accountStorageMB)}. Delete workspaces, chats with files or templates that aren’t needed any more.`;

  /** Reserves storage for new data of the account. Throws if it doesn't fit. */
  function reserve(accountId: string, bytes: number, whose = "Your", factor = 1) {
    if (!hasSpace(accountId, bytes, factor)) throw new PublicError(fullMessage(whose));
    storageOf(accountId).bytes += bytes;
  }
  /** Storage in a workspace counts for its owner. */
  const reserveIn: ReserveStorage = (workspaceId, bytes, { mayExceed = false } = {}) => {
    const owner = ownerOf(workspaceId);
    if (owner) reserve(owner, bytes, OWNERS, mayExceed ? ACCOUNT_FACTOR : 1);
  };
  return {
    reserve,
    reserveIn,
    /** Maximum size in bytes of a file with an app's data, even if the app's code evades the limits for its calls. */
    maxFileBytes: () => 2 * settings().appStorageMB * MB,
    /**
     * Returns a function with the limit for each call of the workspace's app, which is about to start. Throws if its owner's storage is far
     * above the quota: the app's code may evade the limits. Visitors can't fill an app so far that its workspace can't use it. The function
     * caches the limits for a second, because reading them takes longer than a short call.
     */
    limitsOf(workspaceId: string) {
      // Measure again, because another app may have stored much since. Starting an app takes far longer.
      measured.delete(ownerOf(workspaceId) ?? "");
      reserveIn(workspaceId, 0, { mayExceed: true });
      let until = 0;
      let limits: Record<"workspace" | "visitor", StorageLimit>;
      return (isVisitor: boolean): StorageLimit => {
        if (until < Date.now()) {
          const { appStorageMB } = settings();
          const owner = ownerOf(workspaceId);
          const maxFor = (factor: number) => (owner && !hasSpace(owner, 0, factor) ? 0 : factor * appStorageMB * MB);
          const maxBytes = maxFor(1);
          const appMessage = `This app’s storage is full: ${inWords(appStorageMB)}. Delete something in it, then try again.`;
          const message = maxBytes ? appMessage : fullMessage(OWNERS);
          limits = {
            workspace: { maxBytes, maxBytesForShort: maxFor(SHORT_VALUES_FACTOR), message },
            visitor: { maxBytes: maxBytes / 2, maxBytesForShort: maxBytes / 2, message: "This site can’t store any more." },
          };
          until = Date.now() + 1_000;
        }
        return limits[isVisitor ? "visitor" : "workspace"];
      };
    },
  };
}
