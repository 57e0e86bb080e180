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
 * Records who gave an app a connection. Agents and tasks that the app starts act for this person. Without this record, a collaborator's app
 * could act in the name of the person who made the connection.
 */
export function createConnectionAuthors(store: Store, codeStore: CodeStore) {
  // No foreign key for the account: after it is deleted, its apps must not act for another person.
  store.define(`create table if not exists connection_authors (
    workspace_id text not null references workspaces(id) on delete cascade,
    chat_id integer not null,
    app text not null,
    gatekeeper_id text not null,
    account_id text not null,
    primary key (workspace_id, chat_id, app, gatekeeper_id)
  )`);
  const find = (workspaceId: string, chatId: number, app: string, connection: string) =>
    store.get<{ account_id: string }>(
      "select account_id from connection_authors where workspace_id = ? and chat_id = ? and app = ? and gatekeeper_id = ?",
      workspaceId,
      chatId,
      app,
      connection,
    )?.account_id;

  return {
    /**
     * Call this before a change of the document. Returns a function that records the person for each connection that the change has added.
     * If the change accepts a chat's proposals, `from` is the chat: then the person who proposed the connection is recorded.
     */
    beforeChange(workspaceId: string, chatId: number | null, document: Y.Doc) {
      const before = new Set(connectionsOf(document).map(String));
      return (accountId: string, from?: number) => {
        for (const [app, connection] of connectionsOf(document)) {
          if (before.has(String([app, connection]))) continue;
          const proposer = from === undefined ? undefined : find(workspaceId, from, app, connection);
          store.replace("connection_authors", {
            workspace_id: workspaceId,
            chat_id: chatId ?? ACCEPTED,
            app,
            gatekeeper_id: connection,
            account_id: proposer ?? accountId,
          });
        }
      };
    },
    /** The unsaved code of a deleted chat continues in the chat `heir`. */
    inherit(workspaceId: string, deleted: number, heir: number) {
      const sql = "update or replace connection_authors set chat_id = ? where workspace_id = ? and chat_id = ?";
      store.run(sql, heir, workspaceId, deleted);
    },
    /** The account that gave the app this connection. Undefined for connections from before this was recorded. */
    of({ workspaceId, brimloId, chatId }: Branch, connection: string): string | undefined {
      const accepted = connectionsIn(filesOfApp(codeStore.accepted(workspaceId).files, brimloId));
      const isAccepted = chatId === null || Object.values(accepted).includes(connection);
      return find(workspaceId, isAccepted ? ACCEPTED : chatId, String(brimloId), connection);
    },
  };
}
