/*
 * Keeps the list of each account's workspaces in one table of the store. Methods that take an
 * account id look the row up with `find` first, which refuses the workspaces of others; those that
 * write then address the row by its id alone. A workspace starts unused and becomes listed through
 * `rename` or `touch`, which set `used`. `dropUnused` deletes the rows that neither has reached in
 * time.
 */
import { randomUUID } from "node:crypto";
import type { BrimloMetadata, BrimloSummary } from "../server-api/index.ts";
import { Refusal } from "./refusal.ts";
import type { Store } from "./store.ts";

/**
 * A row as SQLite returns it: `pinned` is 0 or 1, and both times are milliseconds since 1970.
 */
type Row = { id: string; title: string; pinned: number; created: number; last_active: number };

const DAY = 24 * 60 * 60_000;
const summary = (row: Row): BrimloSummary => ({
  id: row.id,
  title: row.title,
  pinned: row.pinned === 1,
  lastActive: new Date(row.last_active),
});

/** The cloud workspaces of each person. One that holds nothing yet isn't listed, and is gone a day later. */
export function createWorkspaces(store: Store) {
  store.define(`create table if not exists workspaces (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    title text not null default '',
    pinned integer not null default 0,
    used integer not null default 0,
    created integer not null,
    last_active integer not null
  )`);

  function find(accountId: string, id: unknown): Row {
    // The same refusal answers for an unknown id and for another account's workspace, so a caller
    // can't learn which ids exist.
    const row = store.get<Row>("select * from workspaces where id = ? and account_id = ?", String(id), accountId);
    if (!row) throw new Refusal("This workspace doesn’t exist, or it was deleted.");
    return row;
  }

  return {
    create(accountId: string): string {
      const id = randomUUID();
      const now = Date.now();
      store.run("insert into workspaces (id, account_id, created, last_active) values (?, ?, ?, ?)", id, accountId, now, now);
      return id;
    },
    describe(accountId: string, id: string): BrimloMetadata {
      const row = find(accountId, id);
      const { id: _, ...rest } = summary(row);
      return { id, ...rest, created: new Date(row.created) };
    },
    list(accountId: string): BrimloSummary[] {
      return store
        .all<Row>("select * from workspaces where account_id = ? and used = 1 order by last_active desc", accountId)
        .map(summary);
    },
    rename(accountId: string, id: string, title: unknown) {
      find(accountId, id);
      // Naming a workspace counts as using it, so even an empty one is listed from then on. The
      // title is trimmed before it is cut to 200 characters.
      store.run("update workspaces set title = ?, used = 1 where id = ?", String(title).trim().slice(0, 200), id);
    },
    pin(accountId: string, id: string, pinned: unknown) {
      find(accountId, id);
      // Only a real `true` pins; any other value that a client sends unpins.
      store.run("update workspaces set pinned = ? where id = ?", pinned === true ? 1 : 0, id);
    },
    remove(accountId: string, id: string) {
      find(accountId, id);
      store.run("delete from workspaces where id = ?", id);
    },
    /** Something happened in it; a workspace without a title takes the given one. */
    touch(id: string, time: number, title: string) {
      // Takes no account id and so checks no owner. An unknown id changes nothing.
      store.run(
        "update workspaces set used = 1, last_active = ?, title = case title when '' then ? else title end where id = ?",
        time,
        title,
        id,
      );
    },
    /** Drops what was begun and never used, and answers the ids. */
    dropUnused(): string[] {
      // The ids are read before the rows go, so that the caller still learns which workspaces were
      // dropped.
      const rows = store.all<{ id: string }>("select id from workspaces where used = 0 and created < ?", Date.now() - DAY);
      for (const { id } of rows) store.run("delete from workspaces where id = ?", id);
      return rows.map(({ id }) => id);
    },
  };
}
