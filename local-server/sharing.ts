/*
 * Lets people into workspaces by secret links. `createLink` stores a link with its role and hands
 * the key to the caller. `join` hashes a presented key in the same way, looks for the hash and
 * turns a match into a row of `members`. Both share the store, whose two tables are defined before
 * either method can be called.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { WorkspaceRole } from "../server-api/index.ts";
import type { Store } from "./store.ts";

const keyOf = (key: unknown) => createHash("sha256").update(String(key)).digest("hex");

/** Who may work in another person's workspace, and the links that let people in. Only the keys' hashes are kept. */
export function createSharing(store: Store) {
  store.define(`
    create table if not exists share_links (
      id text primary key,
      workspace_id text not null references workspaces(id) on delete cascade,
      role text not null,
      note text,
      key text not null unique,
      created_by text not null,
      created integer not null
    );
    create table if not exists members (
      workspace_id text not null references workspaces(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      role text not null,
      link_id text,
      pinned integer not null default 0,
      primary key (workspace_id, account_id)
    )`);
  return {
    createLink(accountId: string, workspaceId: string, role: WorkspaceRole, note: string | null) {
      const linkId = randomUUID();
      const key = randomBytes(24).toString("base64url");
      store.run(
        "insert into share_links (id, workspace_id, role, note, key, created_by, created) values (?, ?, ?, ?, ?, ?, ?)",
        linkId,
        workspaceId,
        role,
        note,
        keyOf(key),
        accountId,
        Date.now(),
      );
      // The caller can get the key only here: the table can't give it back later.
      return { key, linkId };
    },
    /** Whether the key lets the account in. */
    join(accountId: string, workspaceId: string, key: unknown): boolean {
      // The workspace must match too, so a key doesn't open any workspace but its own.
      const link = store.get<{ id: string; role: string }>(
        "select id, role from share_links where workspace_id = ? and key = ?",
        workspaceId,
        keyOf(key),
      );
      if (!link) return false;
      // For an existing member this changes nothing: the first role and `link_id` stay, even if
      // the new link has another role, and the result is still true.
      store.run(
        "insert or ignore into members (workspace_id, account_id, role, link_id) values (?, ?, ?, ?)",
        workspaceId,
        accountId,
        link.role,
        link.id,
      );
      return true;
    },
  };
}
