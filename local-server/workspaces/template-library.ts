/*
 * Keeps two tables per account, one for blueprints added to the library and one for pinned
 * blueprints, and returns the functions that work on them. Both tables store bare ids, so a
 * listing looks up title and description through `read` at the time of the call. Pins and library
 * rows depend on each other for blueprints that aren't the account's own, which is why removing
 * and pinning change both inside `store.together`.
 */
import type { Blueprint, LibraryBlueprint } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

type Collaborators = {
  store: Store;
  read: (id: string) => Blueprint | null;
  isOwn: (accountId: string, id: string) => boolean;
  isUploaded: (accountId: string, id: string) => boolean;
  deleteUploaded: (accountId: string, id: string) => void;
};

/** The blueprints that people add to their library in addition to their own, and their favorites among all of these. */
export function createTemplateLibrary({ store, read, isOwn, isUploaded, deleteUploaded }: Collaborators) {
  // No foreign keys: built-in blueprints are in no table. Ids of deleted blueprints are skipped.
  store.define(`create table if not exists library_blueprints (
      account_id text not null references accounts(id) on delete cascade,
      blueprint_id text not null,
      added integer not null,
      primary key (account_id, blueprint_id)
    );
    create table if not exists pinned_blueprints (
      account_id text not null references accounts(id) on delete cascade,
      blueprint_id text not null,
      primary key (account_id, blueprint_id)
    )`);
  // The table name becomes part of the SQL text, so its type admits just these two literals. The
  // ids are bound as parameters.
  const isKept = (table: "library_blueprints" | "pinned_blueprints", accountId: string, id: unknown) =>
    store.get(`select 1 from ${table} where account_id = ? and blueprint_id = ?`, accountId, String(id)) !== undefined;
  const isPinned = (accountId: string, id: unknown) => isKept("pinned_blueprints", accountId, id);
  // Adding the same id again changes nothing: the first row stays with its old `added` time, so
  // the entry keeps its place in the list.
  function add(accountId: string, id: unknown) {
    if (!read(String(id))) throw new PublicError("This template doesn’t exist any more.");
    const sql = "insert or ignore into library_blueprints values (?, ?, ?)";
    store.run(sql, accountId, String(id), Date.now());
  }
  const unpin = (accountId: string, id: unknown) =>
    store.run("delete from pinned_blueprints where account_id = ? and blueprint_id = ?", accountId, String(id));

  return {
    list: (accountId: string): LibraryBlueprint[] =>
      store
        .all<{ blueprint_id: string; added: number }>(
          "select * from library_blueprints where account_id = ? order by added desc",
          accountId,
        )
        .flatMap(({ blueprint_id: id, added }) => {
          const blueprint = read(id);
          if (!blueprint) return [];
          const { title, description } = blueprint.metadata;
          return [{ id, metadata: { title, description }, pinned: isPinned(accountId, id), addedAt: new Date(added) }];
        }),
    has: (accountId: string, id: unknown) =>
      isKept("library_blueprints", accountId, id) ? { uploaded: isUploaded(accountId, String(id)) } : null,
    add,
    remove(accountId: string, id: unknown) {
      store.together(() => {
        store.run("delete from library_blueprints where account_id = ? and blueprint_id = ?", accountId, String(id));
        // People can pin their own blueprints without a library row, so such a pin outlasts the
        // removal. Any other pin would be left without its library entry.
        if (!isOwn(accountId, String(id))) unpin(accountId, id);
        deleteUploaded(accountId, String(id));
      });
    },
    isPinned,
    pin(accountId: string, id: unknown, pinned: boolean) {
      if (!pinned) return void unpin(accountId, id);
      store.together(() => {
        // Puts a blueprint that isn't their own into the library first. `add` throws for an id
        // that `read` doesn't find, before the pin is written.
        if (!isOwn(accountId, String(id))) add(accountId, id);
        store.run("insert or ignore into pinned_blueprints values (?, ?)", accountId, String(id));
      });
    },
  };
}
