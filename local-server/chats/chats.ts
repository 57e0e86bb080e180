import type { RpcStub } from "capnweb";
import { mergeUpdates } from "yjs";
import { personTextRange } from "../../app/common/kind-instructions.ts";
import type { AgentMode, ChatAuthor, ChatListener, ChatMetadata, MessageFormat } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CodeStore } from "../apps/code-store.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Attachments } from "./attachments.ts";
import { type ChatContent, createEntryQueries, type MessageRow } from "./entries.ts";
import { createRunningTurns } from "./running-turns.ts";

type ChatRow = {
  id: number;
  title: string;
  mode: AgentMode | null;
  agent_id: string | null;
  spawner_name: string | null;
  last_active: number;
  revision: number;
  rewound_from: number | null;
  tokens: number;
  /** In US dollars. Null if no provider has reported a cost. */
  cost: number | null;
};
/** Unsaved code changes, and the code version that they are based on. */
type Unsaved = { update: Uint8Array; base: number };
type Listener = RpcStub<ChatListener>;
export type Chats = ReturnType<typeof createChats>;

/** SQL condition for messages that are connection requests without a decision. */
const IS_PENDING_REQUEST = "json_extract(body, '$.type') = 'connectionRequest' and json_extract(body, '$.state') = 'pending'";
/** Error message in chats whose agent was stopped with the server. */
export const SERVER_STOPPED = "This answer broke off when Velmo’s server stopped. Try again.";

/** The chats of all workspaces. Stores them, and sends changes to subscribed pages. */
export function createChats(store: Store, attachments: Attachments, code: CodeStore) {
  store.define(`
    create table if not exists chats (
      workspace_id text not null references workspaces(id) on delete cascade,
      id integer not null,
      title text not null,
      mode text,
      last_active integer not null,
      revision integer not null default 0,
      rewound_from integer,
      tokens integer not null default 0,
      primary key (workspace_id, id)
    );
    create table if not exists messages (
      workspace_id text not null,
      chat_id integer not null,
      sequence integer not null,
      time integer not null,
      author text not null,
      body text not null,
      primary key (workspace_id, chat_id, sequence),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    );
    create table if not exists deleted_chats (
      workspace_id text not null references workspaces(id) on delete cascade,
      id integer not null
    );
    create table if not exists summaries (
      workspace_id text not null,
      chat_id integer not null,
      up_to integer not null,
      summary text not null,
      primary key (workspace_id, chat_id, up_to),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    );
    create table if not exists running_turns (
      workspace_id text not null,
      chat_id integer not null,
      author text not null,
      primary key (workspace_id, chat_id),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    )`);
  store.addColumn("running_turns", "said", "text not null default ''");
  store.addColumn("chats", "agent_id", "text");
  store.addColumn("chats", "spawner_name", "text");
  store.addColumn("chats", "cost", "real");
  store.addColumn("deleted_chats", "title", "text");
  store.addColumn("deleted_chats", "content", "blob");
  store.addColumn("deleted_chats", "base", "integer");
  store.addColumn("deleted_chats", "heir", "integer");
  // Without this index, `closeTurns` reads all messages at each start. Its condition must be the same.
  store.define(`create index if not exists pending_connection_requests on messages (sequence) where ${IS_PENDING_REQUEST}`);
  const audiences = new ListenersByTopic<Listener>();
  let clock = 0;
  let subscriptions = 0;

  const tell = (workspaceId: string, each: (listener: Listener) => void) =>
    store.afterwards(() => audiences.of(workspaceId).tell(each));
  /** A unique, increasing timestamp: "all entries after this time" must not miss one. */
  const tick = () => {
    clock = Math.max(Date.now(), clock + 1);
    return clock;
  };

  function describe(workspaceId: string, row: ChatRow): ChatMetadata {
    const turn = turns.get(turnKey(workspaceId, row.id));
    const compactedTo = latestSummary(workspaceId, row.id)?.up_to;
    const changedApps = code.proposedApps(workspaceId, row.id);
    return {
      id: row.id,
      title: row.title,
      lastActive: new Date(row.last_active),
      ...(row.mode && { mode: row.mode }),
      ...(turn && { activeAgent: { id: turn.modelId } }),
      ...(changedApps && { hasProposedChanges: true, changedApps }),
      ...(compactedTo !== undefined && { compactedTo }),
      ...(row.rewound_from !== null && { historyRevision: row.revision, rewoundFrom: row.rewound_from }),
      ...(row.tokens && { totalTokens: row.tokens }),
      ...(row.cost !== null && { totalCost: row.cost }),
      ...(row.spawner_name && { spawnerName: row.spawner_name }),
    };
  }
  function find(workspaceId: string, chatId: unknown): ChatRow {
    const row = store.get<ChatRow>("select * from chats where workspace_id = ? and id = ?", workspaceId, Number(chatId));
    if (!row) throw new PublicError("This chat doesn’t exist, or it was deleted.");
    return row;
  }
  function tellOf(workspaceId: string, chatId: number) {
    const chat = describe(workspaceId, find(workspaceId, chatId));
    tell(workspaceId, (listener) => releaseCall(listener.metadata(chat)));
  }

  function releaseFiles(workspaceId: string, gone: MessageRow[]) {
    for (const row of gone) {
      for (const file of (JSON.parse(row.body) as ChatContent).files ?? []) attachments.release(workspaceId, file);
    }
  }

  const { latestSummary, message, queries } = createEntryQueries(store, attachments, code, find);
  const { turns, turnKey, savePartialText, methods: turnMethods } = createRunningTurns(store, tell, tellOf);

  return {
    ...queries,
    ...turnMethods,
    /** `agentId` is the coworker that works in the chat. `spawnerName` is the connection through which an agent or app started it. */
    create(
      workspaceId: string,
      title: string,
      mode: AgentMode | null,
      agentId: string | null = null,
      spawnerName: string | null = null,
    ): number {
      const { next } = store.get<{ next: number }>(
        // Never reuse the id of a deleted chat: links and open windows may refer to it.
        `select coalesce(max(id) + 1, 0) as next from
          (select id from chats where workspace_id = ? union select id from deleted_chats where workspace_id = ?)`,
        workspaceId,
        workspaceId,
      )!;
      store.insert("chats", {
        workspace_id: workspaceId,
        id: next,
        title,
        mode,
        agent_id: agentId,
        spawner_name: spawnerName,
        last_active: tick(),
      });
      return next;
    },
    agentOf: (workspaceId: string, chatId: number): string | null => find(workspaceId, chatId).agent_id,
    list(workspaceId: string): ChatMetadata[] {
      const rows = store.all<ChatRow>("select * from chats where workspace_id = ? order by last_active desc", workspaceId);
      return rows.map((row) => describe(workspaceId, row));
    },
    setMode(workspaceId: string, chatId: unknown, mode: AgentMode) {
      const { id } = find(workspaceId, chatId);
      store.run("update chats set mode = ? where workspace_id = ? and id = ?", mode, workspaceId, id);
      tellOf(workspaceId, id);
    },
    exists: (workspaceId: string, chatId: unknown): number => find(workspaceId, chatId).id,

    /** Adds an entry. `beside` stores related data in the same transaction. */
    append(
      workspaceId: string,
      chatId: number,
      author: ChatAuthor,
      content: ChatContent,
      beside?: (sequence: number) => void,
    ): number {
      const { next } = store.get<{ next: number }>(
        "select coalesce(max(sequence) + 1, 0) as next from messages where workspace_id = ? and chat_id = ?",
        workspaceId,
        chatId,
      )!;
      const row: MessageRow = { sequence: next, time: tick(), author: JSON.stringify(author), body: JSON.stringify(content) };
      store.together(() => {
        store.insert("messages", { workspace_id: workspaceId, chat_id: chatId, ...row });
        store.run("update chats set last_active = ? where workspace_id = ? and id = ?", row.time, workspaceId, chatId);
        if (author.type === "agent" && content.type === "message") savePartialText(workspaceId, chatId, "");
        beside?.(next);
      });
      if (author.type === "agent") turns.get(turnKey(workspaceId, chatId))?.finished(content.type);
      const entry = message(workspaceId, chatId, row);
      tell(workspaceId, (listener) => releaseCall(listener.message(entry)));
      tellOf(workspaceId, chatId);
      return next;
    },
    /** Replaces an entry's content, for example when a question in it was answered. */
    amend(workspaceId: string, chatId: number, sequence: number, content: ChatContent) {
      const row = store.get<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence = ?",
        workspaceId,
        chatId,
        sequence,
      );
      // The entry may have been deleted by a rewind.
      if (!row) return;
      const next = { ...row, time: tick(), body: JSON.stringify(content) };
      store.run(
        "update messages set body = ?, time = ? where workspace_id = ? and chat_id = ? and sequence = ?",
        next.body,
        next.time,
        workspaceId,
        chatId,
        sequence,
      );
      const entry = message(workspaceId, chatId, next);
      tell(workspaceId, (listener) => releaseCall(listener.message(entry)));
    },
    /** Closes turns that were interrupted by a server restart: adds an error to their chats, and denies their connection requests. */
    closeTurns() {
      // The new time makes reconnecting pages load the changed entries.
      store.run(
        `update messages set time = ?, body = json_set(body, '$.state', 'denied', '$.interrupted', json('true'))
         where ${IS_PENDING_REQUEST}`,
        tick(),
      );
      type Running = { workspace_id: string; chat_id: number; author: string; said: string };
      for (const { workspace_id, chat_id, author, said } of store.all<Running>("select * from running_turns")) {
        const agent: ChatAuthor = JSON.parse(author);
        if (said.trim()) this.append(workspace_id, chat_id, agent, { type: "message", message: said });
        this.append(workspace_id, chat_id, agent, { type: "error", message: SERVER_STOPPED });
      }
      store.run("delete from running_turns");
    },
    /** Stores a summary. From now on, agents read it in place of all entries before `to`. */
    summarise(workspaceId: string, chatId: number, to: number, summary: string) {
      store.replace("summaries", { workspace_id: workspaceId, chat_id: chatId, up_to: to, summary });
      tellOf(workspaceId, chatId);
    },
    /** Deletes all entries from the sequence number on, with their files. Keeps decisions made there about earlier changes. */
    rewind(workspaceId: string, chatId: unknown, sequence: number) {
      const { id } = find(workspaceId, chatId);
      const gone = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence >= ?",
        workspaceId,
        id,
        sequence,
      );
      store.together(() => {
        store.run("delete from messages where workspace_id = ? and chat_id = ? and sequence >= ?", workspaceId, id, sequence);
        store.run("delete from summaries where workspace_id = ? and chat_id = ? and up_to > ?", workspaceId, id, sequence);
        code.forgetKnownFiles(workspaceId, id);
        store.run(
          "update chats set revision = revision + 1, rewound_from = ? where workspace_id = ? and id = ?",
          sequence,
          workspaceId,
          id,
        );
        store.afterwards(() => releaseFiles(workspaceId, gone));
        tellOf(workspaceId, id);
        const changes = store.all<{ sequence: number }>(
          "select sequence from messages where workspace_id = ? and chat_id = ? and json_extract(body, '$.type') = 'changes'",
          workspaceId,
          id,
        );
        for (const row of gone) {
          const content = JSON.parse(row.body) as ChatContent;
          const concerns = ({ sequence: place }: { sequence: number }) =>
            (content.type === "merge" && place <= content.mergeThrough) ||
            (content.type === "revert" && place >= content.revertFrom);
          if (content.type === "merge") content.mergeThrough = Math.min(content.mergeThrough, sequence - 1);
          if (changes.some(concerns)) this.append(workspaceId, id, JSON.parse(row.author), content);
        }
      });
    },

    /** Subscribes to all chats of the workspace. Sends the running answers from their beginning. */
    subscribe({ signal }: Session, workspaceId: string, listener: Listener, since?: Date | null) {
      return audiences.of(workspaceId).add(listener, signal, (newcomer) => {
        // A new generation number makes the page drop partial answers, because it may have missed some text of them.
        releaseCall(newcomer.streamGeneration(++subscriptions));
        for (const row of store.all<ChatRow>("select * from chats where workspace_id = ?", workspaceId)) {
          releaseCall(newcomer.metadata(describe(workspaceId, row)));
          const missed = since
            ? store.all<MessageRow>(
                "select * from messages where workspace_id = ? and chat_id = ? and time > ? order by sequence",
                workspaceId,
                row.id,
                since.getTime(),
              )
            : [];
          for (const entry of missed) releaseCall(newcomer.message(message(workspaceId, row.id, entry)));
          for (const { time, author, update } of code.drafts(workspaceId, row.id))
            releaseCall(newcomer.draftUpdate(row.id, time, author, update));
          for (const event of turns.get(turnKey(workspaceId, row.id))?.replay() ?? [])
            releaseCall(newcomer.stream(row.id, event));
        }
      });
    },
    /** Whether any page is subscribed to the workspace's chats. */
    isFollowed: (workspaceId: string) => !audiences.of(workspaceId).isEmpty,

    /** Stores an unsaved edit of the chat's code, based on the accepted version `base`. */
    draft(
      workspaceId: string,
      chatId: number,
      author: ChatAuthor,
      update: Uint8Array,
      base = code.accepted(workspaceId).version,
      /** Returns a second edit that follows from the first, or null. Both are sent as one update. */
      follow: () => Uint8Array | null = () => null,
    ) {
      const keep = (update: Uint8Array) => {
        const time = new Date(tick());
        code.keepDraft(workspaceId, chatId, { time, author, update, base });
        return time;
      };
      const first = keep(update);
      const more = follow();
      const time = more ? keep(more) : first;
      const told = more ? mergeUpdates([update, more]) : update;
      tell(workspaceId, (listener) => releaseCall(listener.draftUpdate(chatId, time, author, told)));
    },
    dropDraft(workspaceId: string, chatId: number) {
      if (code.dropDraft(workspaceId, chatId)) tell(workspaceId, (listener) => releaseCall(listener.draftCleared(chatId)));
    },
    /** The remains of a deleted chat: its title, its unsaved code, and the chat that continues that code. */
    deleted(workspaceId: string, chatId: unknown) {
      const row = store.get<{ title: string | null; content: ArrayBuffer | null; base: number; heir: number | null }>(
        "select title, content, base, heir from deleted_chats where workspace_id = ? and id = ?",
        workspaceId,
        Number(chatId),
      );
      if (!row) return null;
      const { title, content, base, heir } = row;
      return { title, heir, unsaved: content && { update: new Uint8Array(content), base } };
    },
    /** Moves the unsaved code of a deleted chat to the chat `heir`. */
    inherit: (workspaceId: string, deleted: unknown, heir: number) =>
      void store.run("update deleted_chats set heir = ? where workspace_id = ? and id = ?", heir, workspaceId, Number(deleted)),
    isHeir: (workspaceId: string, chatId: number): boolean =>
      store.get("select id from deleted_chats where workspace_id = ? and heir = ?", workspaceId, chatId) !== undefined,
    /** Sends the chat's metadata again after a change. */
    changed: tellOf,
    rename(workspaceId: string, chatId: unknown, title: unknown) {
      const { id } = find(workspaceId, chatId);
      const named = String(title).trim().slice(0, 200);
      if (!named) throw new PublicError("Give the chat a name.");
      store.run("update chats set title = ? where workspace_id = ? and id = ?", named, workspaceId, id);
      tellOf(workspaceId, id);
    },
    /** Deletes a chat. Stores its unsaved code for people who are still editing it. */
    remove(workspaceId: string, chatId: number, unsaved: Unsaved | null) {
      const { title } = find(workspaceId, chatId);
      const gone = store.all<MessageRow>("select * from messages where workspace_id = ? and chat_id = ?", workspaceId, chatId);
      store.together(() => {
        store.run("delete from chats where workspace_id = ? and id = ?", workspaceId, chatId);
        store.insert("deleted_chats", {
          workspace_id: workspaceId,
          id: chatId,
          title,
          content: unsaved?.update ?? null,
          base: unsaved?.base ?? null,
        });
      });
      store.afterwards(() => releaseFiles(workspaceId, gone));
      tell(workspaceId, (listener) => releaseCall(listener.deleted(chatId)));
    },
  };
}

/**
 * A chat title: the beginning of the message, cut at a word boundary. Skips a chosen output format ("Site") at the start, unless the
 * sentence continues from it, as in “Site for my bakery”.
 */
export function titleOf(message: string, formats: readonly MessageFormat[] = []): string {
  let [start] = personTextRange(message);
  for (const { position, length } of formats) {
    const goesOn = /^\s*\p{Ll}/u.test(message.slice(position + length));
    if (!goesOn && !message.slice(start, position).trim()) start = position + length;
  }
  const said = message.slice(start).trim() || message.trim();
  const line = said
    .split("\n", 1)[0]!
    .trim()
    // Capitalize, except for words such as “iPhone”.
    .replace(/^\p{Ll}(?!\p{Ll}*\p{Lu})/u, (letter) => letter.toUpperCase());
  if (line.length <= 60) return line;
  // Cut at the last space only if it is near the end: a text without spaces, such as Chinese, would otherwise lose nearly everything.
  return `${line.slice(0, 60).replace(/\s+\S{0,20}$|[\uD800-\uDBFF]$/, "")}…`;
}
