import * as Y from "yjs";
import type { Store } from "../store.ts";
import { CONNECTIONS_FILE, connectionPairs, connectionsIn } from "./app-connections.ts";
import type { Branch } from "./app-data.ts";
import type { CodeStore } from "./code-store.ts";
import { filesOfApp } from "./document.ts";

/** Stands for the accepted code in place of a chat's id. */
const ACCEPTED = -1;

type Pair = [app: string, connection: string];
/** The connections of all apps in the document, with the number of names that the app has for each. */
function connectionsOf(document: Y.Doc): Map<string, { pair: Pair; names: number }> {
  const found = new Map<string, { pair: Pair; names: number }>();
  for (const app of document.share.keys()) {
    const file = document.getMap(app).get(CONNECTIONS_FILE);
    for (const [, id] of file instanceof Y.Text ? connectionPairs(file.toString()) : [])
      found.set(keyOf([app, id]), { pair: [app, id], names: (found.get(keyOf([app, id]))?.names ?? 0) + 1 });
  }
  return found;
}
const keyOf = (pair: Pair) => JSON.stringify(pair);

/**
 * Records who gave an app a connection, for the accepted code and for each chat's. Agents and tasks that the app starts act for this person.
 * Without a record, they can't start: otherwise a collaborator's app could act in another person's name.
 */
export function createConnectionAuthors(store: Store, codeStore: CodeStore) {
  const isUpgrade = !store.get("select 1 from sqlite_master where type = 'table' and name = 'connection_authors'");
  // No foreign key for the account: after it is deleted, its apps must not act for another person.
  store.define(`create table if not exists connection_authors (
    workspace_id text not null references workspaces(id) on delete cascade,
    chat_id integer not null,
    app text not null,
    gatekeeper_id text not null,
    account_id text not null,
    primary key (workspace_id, chat_id, app, gatekeeper_id)
  )`);
  const ONE = "workspace_id = ? and chat_id = ? and app = ? and gatekeeper_id = ?";
  const find = (workspaceId: string, chatId: number, app: string, connection: string) =>
    store.get<{ account_id: string }>(
      `select account_id from connection_authors where ${ONE}`,
      workspaceId,
      chatId,
      app,
      connection,
    )?.account_id;
  function set(workspaceId: string, chatId: number, [app, connection]: Pair, author: string | null | undefined) {
    if (!author) return void store.run(`delete from connection_authors where ${ONE}`, workspaceId, chatId, app, connection);
    store.replace("connection_authors", {
      workspace_id: workspaceId,
      chat_id: chatId,
      app,
      gatekeeper_id: connection,
      account_id: author,
    });
  }
  /**
   * Forgets who gave the app this connection. If the accepted app loses it, its versions in chats lose the record, too: collaborators may
   * have kept the connection there, or under a second name.
   */
  function forget(workspaceId: string, place: number, [app, connection]: Pair) {
    if (place !== ACCEPTED) return set(workspaceId, place, [app, connection], null);
    const sql = "delete from connection_authors where workspace_id = ? and app = ? and gatekeeper_id = ?";
    store.run(sql, workspaceId, app, connection);
  }

  /** Migration: until now, apps acted for the person who had made the connection. */
  function recordExisting() {
    const branches = store.all<{ workspace_id: string; chat_id: number | null }>(
      `select workspace_id, null as chat_id from code where files like '%/${CONNECTIONS_FILE}"%'
       union select workspace_id, chat_id from proposals where state = 'live' union select workspace_id, chat_id from code_drafts`,
    );
    for (const { workspace_id: workspaceId, chat_id: chatId } of branches)
      for (const { pair } of connectionsOf(codeStore.branch(workspaceId, chatId)).values()) {
        const sql = "select account_id from gatekeepers where workspace_id = ? and id = ?";
        const made = pair[1] ? store.get<{ account_id: string }>(sql, workspaceId, pair[1]) : undefined;
        set(workspaceId, chatId ?? ACCEPTED, pair, made?.account_id);
      }
  }
  if (isUpgrade) store.together(recordExisting);

  return {
    /**
     * Call this before a change of the document. Returns a function that records the person for each connection that was added since the
     * last call, and forgets the person of each that was removed. If the change accepts a chat's proposals, `from` is the chat: then the
     * person who proposed the connection is recorded.
     */
    beforeChange(workspaceId: string, chatId: number | null, document: Y.Doc) {
      const place = chatId ?? ACCEPTED;
      let before = connectionsOf(document);
      return (accountId: string | null, from?: number) => {
        const now = connectionsOf(document);
        for (const [key, { pair, names }] of before) if ((now.get(key)?.names ?? 0) < names) forget(workspaceId, place, pair);
        for (const [key, { pair }] of now)
          if (!before.has(key)) set(workspaceId, place, pair, from === undefined ? accountId : find(workspaceId, from, ...pair));
        before = now;
      };
    },
    /** Call this after proposals of the chat were discarded, with the code that is left, before unsaved edits are added to it. */
    forgetDiscarded(workspaceId: string, chatId: number, document: Y.Doc) {
      const left = connectionsOf(document);
      const sql = "select app, gatekeeper_id from connection_authors where workspace_id = ? and chat_id = ?";
      for (const { app, gatekeeper_id } of store.all<{ app: string; gatekeeper_id: string }>(sql, workspaceId, chatId))
        if (!left.has(keyOf([app, gatekeeper_id]))) set(workspaceId, chatId, [app, gatekeeper_id], null);
    },
    /** The unsaved code of a deleted chat continues in the chat `heir`. */
    inherit(workspaceId: string, deleted: number, heir: number) {
      const sql = "update or replace connection_authors set chat_id = ? where workspace_id = ? and chat_id = ?";
      store.run(sql, heir, workspaceId, deleted);
    },
    /** The account that gave the app this connection. Undefined if that isn't recorded. */
    of({ workspaceId, brimloId, chatId }: Branch, connection: string): string | undefined {
      const accepted = connectionsIn(filesOfApp(codeStore.accepted(workspaceId).files, brimloId));
      const isAccepted = chatId === null || Object.values(accepted).includes(connection);
      return find(workspaceId, isAccepted ? ACCEPTED : chatId, String(brimloId), connection);
    },
  };
}
