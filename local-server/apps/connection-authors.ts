import * as Y from "yjs";
import type { Store } from "../store.ts";
import { CONNECTIONS_FILE, connectionsIn } from "./app-connections.ts";
import type { Branch } from "./app-data.ts";
import type { CodeStore } from "./code-store.ts";
import { filesOfApp } from "./document.ts";

/** Stands for the accepted code in place of a chat's id. */
const ACCEPTED = -1;

/** The connections of all apps in the document, as [id of the app, id of the connection]. */
function connectionsOf(document: Y.Doc): [app: string, connection: string][] {
  return [...document.share.keys()].flatMap((app) => {
    const file = document.getMap(app).get(CONNECTIONS_FILE);
    const connections = file instanceof Y.Text ? connectionsIn(new Map([[CONNECTIONS_FILE, file.toString()]])) : {};
    return Object.values(connections).map((id): [string, string] => [app, id]);
  });
}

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
  function set(workspaceId: string, chatId: number, [app, connection]: [string, string], author: string | null | undefined) {
    if (!author) return void store.run(`delete from connection_authors where ${ONE}`, workspaceId, chatId, app, connection);
    store.replace("connection_authors", {
      workspace_id: workspaceId,
      chat_id: chatId,
      app,
      gatekeeper_id: connection,
      account_id: author,
    });
  }

  /** Migration: until now, apps acted for the person who had made the connection. */
  function recordExisting() {
    const branches = store.all<{ workspace_id: string; chat_id: number | null }>(
      `select workspace_id, null as chat_id from code where files like '%/${CONNECTIONS_FILE}"%'
       union select workspace_id, chat_id from proposals where state = 'live' union select workspace_id, chat_id from code_drafts`,
    );
    for (const { workspace_id: workspaceId, chat_id: chatId } of branches)
      for (const pair of connectionsOf(codeStore.branch(workspaceId, chatId))) {
        const sql = "select account_id from gatekeepers where workspace_id = ? and id = ?";
        const made = pair[1] ? store.get<{ account_id: string }>(sql, workspaceId, pair[1]) : undefined;
        set(workspaceId, chatId ?? ACCEPTED, pair, made?.account_id);
      }
  }
  if (isUpgrade) store.together(recordExisting);

  return {
    /**
     * Call this before a change of the document. Returns a function that records the person for each connection that was added since the
     * last call. If the change accepts a chat's proposals, `from` is the chat: then the person who proposed the connection is recorded.
     */
    beforeChange(workspaceId: string, chatId: number | null, document: Y.Doc) {
      const place = chatId ?? ACCEPTED;
      let before = new Set(connectionsOf(document).map(String));
      // Undoing accepted changes can bring back a connection, which then needs its record. A chat's records end with the connection.
      if (chatId !== null) {
        const sql = "select app, gatekeeper_id from connection_authors where workspace_id = ? and chat_id = ?";
        for (const { app, gatekeeper_id } of store.all<{ app: string; gatekeeper_id: string }>(sql, workspaceId, chatId))
          if (!before.has(String([app, gatekeeper_id]))) set(workspaceId, chatId, [app, gatekeeper_id], null);
      }
      return (accountId: string | null, from?: number) => {
        const now = connectionsOf(document);
        for (const pair of now)
          if (!before.has(String(pair)))
            set(workspaceId, place, pair, from === undefined ? accountId : find(workspaceId, from, ...pair));
        before = new Set(now.map(String));
      };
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
