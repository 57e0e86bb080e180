import type { Store } from "../store.ts";
import { connectionsIn } from "./app-connections.ts";
import type { Branch } from "./app-data.ts";
import type { CodeStore } from "./code-store.ts";
import { appsOf, changedFiles, type Files, filesOf, filesOfApp } from "./document.ts";

/** Stands for the accepted code in place of a chat's id. */
const ACCEPTED = -1;

/** `accountId` makes the change. `from`: the chat whose proposals it accepts or takes back. */
type Change = { accountId: string | null; from?: number };

/**
 * Records for whom an app's connections act, for the accepted code and for each chat's. Agents and tasks that the app starts act for the person
 * who gave it the connection, as long as nobody else has changed the app since. Otherwise a collaborator's code could act in that person's name.
 */
export function createConnectionAuthors(store: Store, codeStore: CodeStore) {
  const isUpgrade = !store.get("select 1 from sqlite_master where type = 'table' and name = 'connection_authors'");
  // No foreign key for the account: after it is deleted, its apps must not act for another person.
  store.define(`create table if not exists connection_authors (
    workspace_id text not null references workspaces(id) on delete cascade,
    chat_id integer not null,
    app integer not null,
    gatekeeper_id text not null,
    account_id text not null,
    primary key (workspace_id, chat_id, app, gatekeeper_id)
  )`);
  const find = (workspaceId: string, place: number, app: number, connection: string) =>
    store.get<{ account_id: string }>(
      "select account_id from connection_authors where workspace_id = ? and chat_id = ? and app = ? and gatekeeper_id = ?",
      workspaceId,
      place,
      app,
      connection,
    )?.account_id;
  const set = (workspaceId: string, place: number, app: number, connection: string, accountId: string) =>
    store.replace("connection_authors", {
      workspace_id: workspaceId,
      chat_id: place,
      app,
      gatekeeper_id: connection,
      account_id: accountId,
    });

  /** Migration: until now, apps acted for the person who had made the connection. */
  function recordExisting() {
    const branches = store.all<{ workspace_id: string; chat_id: number | null }>(
      `select workspace_id, null as chat_id from code where files like '%/connections.json"%'
       union select workspace_id, chat_id from proposals where state = 'live' union select workspace_id, chat_id from code_drafts`,
    );
    for (const { workspace_id: workspaceId, chat_id: chatId } of branches) {
      const files = filesOf(codeStore.branch(workspaceId, chatId));
      for (const app of appsOf([...files.keys()]))
        for (const connection of Object.values(connectionsIn(filesOfApp(files, app)))) {
          const sql = "select account_id from gatekeepers where workspace_id = ? and id = ?";
          const made = store.get<{ account_id: string }>(sql, workspaceId, connection);
          if (made) set(workspaceId, chatId ?? ACCEPTED, app, connection, made.account_id);
        }
    }
  }
  if (isUpgrade) store.together(recordExisting);

  /** Call this when the chat's own version of an app begins, as a copy of the accepted one. */
  function copyAccepted(workspaceId: string, chatId: number, app: number) {
    store.run("delete from connection_authors where workspace_id = ? and chat_id = ? and app = ?", workspaceId, chatId, app);
    store.run(
      `insert into connection_authors select workspace_id, ?, app, gatekeeper_id, account_id from connection_authors
       where workspace_id = ? and chat_id = ? and app = ?`,
      chatId,
      workspaceId,
      ACCEPTED,
      app,
    );
  }

  return {
    copyAccepted,
    /** Call this for each change of the code, before it is stored. Without an account, the connections of the changed apps act for nobody. */
    record(workspaceId: string, chatId: number | null, before: Files, after: Files, { accountId, from }: Change) {
      const place = chatId ?? ACCEPTED;
      for (const app of appsOf(changedFiles(before, after))) {
        if (chatId !== null && !codeStore.isChanging(workspaceId, chatId, app)) copyAccepted(workspaceId, chatId, app);
        const known = connectionsIn(filesOfApp(before, app));
        const authors = Object.entries(connectionsIn(filesOfApp(after, app))).map(([name, connection]) => {
          const isNew = known[name] !== connection;
          if (!isNew && find(workspaceId, place, app, connection) === accountId) return [connection, accountId] as const;
          const author = from === undefined ? isNew && accountId : find(workspaceId, from, app, connection);
          return [connection, author || null] as const;
        });
        // The chats' versions of an app contain the changes of the accepted one.
        store.run(
          `delete from connection_authors where workspace_id = ? and app = ?
           and (chat_id = ? or (${place === ACCEPTED} and account_id is not ?))`,
          workspaceId,
          app,
          place,
          accountId,
        );
        for (const [connection, author] of authors) if (author) set(workspaceId, place, app, connection, author);
      }
    },
    /** From now on, the connections of all apps that the chat changes act for nobody. */
    forget: (workspaceId: string, chatId: number) =>
      void store.run("delete from connection_authors where workspace_id = ? and chat_id = ?", workspaceId, chatId),
    /** The account for which the app's connection acts. Undefined if it acts for nobody. */
    of({ workspaceId, brimloId, chatId }: Branch, connection: string): string | undefined {
      const isOwn = chatId !== null && codeStore.isChanging(workspaceId, chatId, brimloId);
      return find(workspaceId, isOwn ? chatId : ACCEPTED, brimloId, connection);
    },
  };
}
