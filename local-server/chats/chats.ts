import type { RpcStub } from "capnweb";
import { mergeUpdates } from "yjs";
import { personTextRange } from "../../app/common/kind-instructions.ts";
import { mentionsToText } from "../../app/common/mention-text.ts";
import type {
  ActionRecord,
  AgentMode,
  ChatAuthor,
  ChatHistoryPage,
  ChatListener,
  ChatMessage,
  ChatMetadata,
  ChatSearchHit,
  ChatStreamEvent,
  CompactionBoundary,
  MessageFormat,
} from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CodeStore } from "../apps/code-store.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Attachments } from "./attachments.ts";
import { findMatches } from "./search.ts";
import { Turn } from "./turn.ts";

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
type MessageRow = { sequence: number; time: number; author: string; body: string };
type Without<Entry, Key extends string> = Entry extends unknown ? Omit<Entry, Key> : never;
/** The content of a chat entry. Its id, time, author, files and code changes are stored in other columns. */
export type ChatContent = Without<ChatMessage, "chatId" | "sequence" | "timestamp" | "author" | "attachments" | "update"> & {
  files?: string[];
};
/** Unsaved code changes, and the code version that they are based on. */
type Unsaved = { update: Uint8Array; base: number };
type Summary = { up_to: number; summary: string };
type Listener = RpcStub<ChatListener>;
export type Chats = ReturnType<typeof createChats>;

const PAGE_SIZE = 50;
/** SQL condition for messages that are connection requests without a decision. */
const IS_PENDING_REQUEST = "json_extract(body, '$.type') = 'connectionRequest' and json_extract(body, '$.state') = 'pending'";
/** Interval in ms for saving the partial text of a running answer. */
const SAVE_INTERVAL_MS = 1_000;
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
  const turns = new Map<string, Turn>();
  /** Saves the agent's partial text, so that it survives a crash of the server. */
  const savePartialText = (workspaceId: string, chatId: number, said: string) =>
    store.run("update running_turns set said = ? where workspace_id = ? and chat_id = ?", said, workspaceId, chatId);
  let clock = 0;
  let subscriptions = 0;

  const turnKey = (workspaceId: string, chatId: number | "") => `${workspaceId}/${chatId}`;
  const tell = (workspaceId: string, each: (listener: Listener) => void) =>
    store.afterwards(() => audiences.of(workspaceId).tell(each));
  /** A unique, increasing timestamp: "all entries after this time" must not miss one. */
  const tick = () => {
    clock = Math.max(Date.now(), clock + 1);
    return clock;
  };

  /** The newest summary that covers only entries before `before`. */
  const latestSummary = (workspaceId: string, chatId: number, before = Number.MAX_SAFE_INTEGER) =>
    store.get<Summary>(
      "select up_to, summary from summaries where workspace_id = ? and chat_id = ? and up_to < ? order by up_to desc limit 1",
      workspaceId,
      chatId,
      before,
    );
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
  function boundary(workspaceId: string, chatId: number, { up_to: to, summary }: Summary): CompactionBoundary {
    const earlier = code.proposals(workspaceId, chatId).filter(({ sequence }) => sequence < to);
    return { to, summary, ...(earlier.length && { proposedChanges: mergeUpdates(earlier.map(({ update }) => update)) }) };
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
  function message(workspaceId: string, chatId: number, row: MessageRow): ChatMessage {
    const { files, ...content } = JSON.parse(row.body) as ChatContent;
    return {
      ...content,
      ...(content.type === "action" && { actionLog: readAction(content.actionLog) }),
      ...(content.type === "changes" && { update: code.updateOf(workspaceId, chatId, row.sequence) }),
      ...(files && { attachments: attachments.describe(workspaceId, files) }),
      chatId,
      sequence: row.sequence,
      timestamp: new Date(row.time),
      author: JSON.parse(row.author),
    } as ChatMessage;
  }

  function releaseFiles(workspaceId: string, gone: MessageRow[]) {
    for (const row of gone) {
      for (const file of (JSON.parse(row.body) as ChatContent).files ?? []) attachments.release(workspaceId, file);
    }
  }

  return {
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
    isAtWork: (workspaceId: string) => [...turns.keys()].some((key) => key.startsWith(turnKey(workspaceId, ""))),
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
    /** The entry for accepting the chat's changes as this code version. */
    mergeOf(workspaceId: string, chatId: number, version: number) {
      const row = store.get<MessageRow>(
        `select * from messages where workspace_id = ? and chat_id = ?
         and json_extract(body, '$.type') = 'merge' and json_extract(body, '$.version') = ?`,
        workspaceId,
        chatId,
        version,
      );
      return row && { sequence: row.sequence, content: JSON.parse(row.body) as Extract<ChatContent, { type: "merge" }> };
    },
    /** The entries about changed app data, from the sequence number on. */
    changedEntries(workspaceId: string, chatId: number, from: number) {
      const rows = store.all<MessageRow>(
        `select * from messages where workspace_id = ? and chat_id = ? and sequence >= ?
         and json_extract(body, '$.type') = 'merge' and json_extract(body, '$.entries') is not null order by sequence`,
        workspaceId,
        chatId,
        from,
      );
      return rows.map(({ sequence, body }) => ({
        sequence,
        content: JSON.parse(body) as Extract<ChatContent, { type: "merge" }>,
      }));
    },
    /** The sequence number of the last message from a person before `sequence`, or -1. */
    askedBefore: (workspaceId: string, chatId: number, sequence: number): number =>
      store.get<{ asked: number | null }>(
        `select max(sequence) as asked from messages where workspace_id = ? and chat_id = ? and sequence < ?
         and json_extract(body, '$.type') = 'message' and json_extract(author, '$.type') = 'user'`,
        workspaceId,
        chatId,
        Math.min(sequence, Number.MAX_SAFE_INTEGER),
      )!.asked ?? -1,
    /** Throws if the chat has a message after `seen` that isn't from its agent. Compares times: a rewind reuses sequence numbers. */
    refuseUnseen(workspaceId: string, chatId: number, seen: Date | null | undefined) {
      const isNewer =
        seen &&
        store.get(
          `select 1 from messages where workspace_id = ? and chat_id = ? and time > ?
           and json_extract(body, '$.type') in ('message', 'slashCommand') and json_extract(author, '$.type') != 'agent'`,
          workspaceId,
          chatId,
          Number(seen),
        );
      if (isNewer)
        throw new PublicError("A newer message arrived in this chat in the meantime. Try again if you still want this.");
    },
    /** Names of other people who wrote in the chat from the sequence number on. */
    othersSince(workspaceId: string, chatId: number, from: number, accountId: string): string[] {
      const rows = store.all<{ name: string }>(
        `select distinct json_extract(author, '$.name') as name from messages where workspace_id = ? and chat_id = ? and sequence >= ?
         and json_extract(body, '$.type') in ('message', 'slashCommand')
         and json_extract(author, '$.type') = 'user' and json_extract(author, '$.id') != ?`,
        workspaceId,
        chatId,
        from,
        accountId,
      );
      return rows.map(({ name }) => name);
    },
    /** Ids of the apps that were created since the last message from a person. */
    madeInAnswer(workspaceId: string, chatId: number): number[] {
      const rows = store.all<{ id: number }>(
        `select json_extract(made.value, '$.brimloId') as id from messages, json_each(body, '$.createdBrimlos') as made
         where workspace_id = ? and chat_id = ? and sequence > ?`,
        workspaceId,
        chatId,
        this.askedBefore(workspaceId, chatId, Number.MAX_SAFE_INTEGER),
      );
      return rows.map(({ id }) => id);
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
    /** What the agent reads: the newest summary, and all entries after it, oldest first, with the ids of their files. */
    entries(workspaceId: string, chatId: number) {
      const summary = latestSummary(workspaceId, chatId);
      const rows = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence >= ? order by sequence",
        workspaceId,
        chatId,
        summary?.up_to ?? 0,
      );
      return {
        summary: summary?.summary ?? null,
        entries: rows.map((row) => ({
          sequence: row.sequence,
          author: JSON.parse(row.author) as ChatAuthor,
          content: JSON.parse(row.body) as ChatContent,
        })),
      };
    },
    /** Stores a summary. From now on, agents read it in place of all entries before `to`. */
    summarise(workspaceId: string, chatId: number, to: number, summary: string) {
      store.replace("summaries", { workspace_id: workspaceId, chat_id: chatId, up_to: to, summary });
      tellOf(workspaceId, chatId);
    },
    history(workspaceId: string, chatId: unknown, before?: number): ChatHistoryPage {
      const { id } = find(workspaceId, chatId);
      const end = typeof before === "number" ? before : Number.MAX_SAFE_INTEGER;
      const rows = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence < ? order by sequence desc limit ?",
        workspaceId,
        id,
        end,
        PAGE_SIZE,
      );
      const compacted = latestSummary(workspaceId, id, end);
      return {
        messages: rows.map((row) => message(workspaceId, id, row)).reverse(),
        ...(compacted && { compacted: boundary(workspaceId, id, compacted) }),
      };
    },
    search(workspaceId: string, query: string): ChatSearchHit[] {
      const words = query.trim();
      if (!words) return [];
      type Row = { chat_id: number; sequence: number; title: string; said: string; capsules: string | null; last_active: number };
      const rows = store.all<Row>(
        `select chat_id, sequence, title, last_active, coalesce(json_extract(body, '$.message'), '') as said,
         json_extract(body, '$.capsules') as capsules from messages
         join chats on chats.workspace_id = messages.workspace_id and chats.id = chat_id
         where messages.workspace_id = ? order by time desc`,
        workspaceId,
      );
      const hits = findMatches(
        rows,
        ({ said, capsules }) => (capsules ? mentionsToText(said, JSON.parse(capsules)) : said),
        words,
      ).slice(0, 20);
      return hits.map(({ item: { chat_id: chatId, sequence, title, last_active }, text, at }) => {
        const start = Math.max(0, at - 40);
        const snippet = `${start ? "…" : ""}${text.slice(start, start + 160).trim()}${text.length > start + 160 ? "…" : ""}`;
        return { chatId, sequence, title, snippet, lastActive: new Date(last_active) };
      });
    },
    /** First messages of the account's earlier chats that contain the typed words. */
    earlierPrompts(accountId: string, words: string): string[] {
      const rows = store.all<{ prompt: string }>(
        `select json_extract(body, '$.message') as prompt, max(time) as time from messages
         join workspaces on workspaces.id = workspace_id
         where account_id = ? and sequence = 0 and length(prompt) <= 300
         and json_extract(body, '$.capsules') is null group by prompt order by time desc`,
        accountId,
      );
      return findMatches(rows, ({ prompt }) => prompt, words.trim())
        .slice(0, 4)
        .map(({ text }) => text);
    },
    /** Whether the chat contains changes, from the sequence number on, that were accepted and then undone. They exist nowhere else. */
    holdsUndone(workspaceId: string, chatId: number, from: number): boolean {
      const undone = store.all<{ sequence: number }>(
        `select sequence from messages where workspace_id = ? and chat_id = ? and sequence >= ?
         and json_extract(body, '$.wereAccepted')`,
        workspaceId,
        chatId,
        from,
      );
      return code.proposals(workspaceId, chatId).some((waiting) => undone.some(({ sequence }) => sequence === waiting.sequence));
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
    authorsOf: (workspaceId: string, chatId: number, sequences: number[]): ChatAuthor[] =>
      store
        .all<{ author: string }>(
          `select author from messages where workspace_id = ? and chat_id = ?
           and sequence in (select value from json_each(?)) order by sequence`,
          workspaceId,
          chatId,
          JSON.stringify(sequences),
        )
        .map(({ author }) => JSON.parse(author)),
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
    /** The content of an entry. Undefined if it doesn't exist. */
    contentAt(workspaceId: string, chatId: number, sequence: unknown): ChatContent | undefined {
      const row = store.get<{ body: string }>(
        "select body from messages where workspace_id = ? and chat_id = ? and sequence = ?",
        workspaceId,
        chatId,
        Number(sequence),
      );
      return row && JSON.parse(row.body);
    },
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

    /** Starts an agent's turn. Pages get its events until `endTurn`. */
    beginTurn(workspaceId: string, chatId: number, author: ChatAuthor) {
      turns.set(turnKey(workspaceId, chatId), new Turn(author.id));
      store.replace("running_turns", { workspace_id: workspaceId, chat_id: chatId, author: JSON.stringify(author) });
      tellOf(workspaceId, chatId);
    },
    stream(workspaceId: string, chatId: number, event: ChatStreamEvent) {
      const turn = turns.get(turnKey(workspaceId, chatId));
      if (!turn) return;
      turn.add(event);
      tell(workspaceId, (listener) => releaseCall(listener.stream(chatId, event)));
      if (event.type !== "textDelta" || turn.isKeeping) return;
      turn.isKeeping = true;
      setTimeout(() => {
        turn.isKeeping = false;
        if (turns.get(turnKey(workspaceId, chatId)) === turn) savePartialText(workspaceId, chatId, turn.said());
      }, SAVE_INTERVAL_MS).unref();
    },
    verified: (workspaceId: string, chatId: number, requestId: string) =>
      turns.get(turnKey(workspaceId, chatId))?.verified(requestId),
    endTurn(workspaceId: string, chatId: number, tokens: number, cost: number | undefined) {
      turns.delete(turnKey(workspaceId, chatId));
      store.run("delete from running_turns where workspace_id = ? and chat_id = ?", workspaceId, chatId);
      const changed = store.run(
        "update chats set tokens = tokens + ?1, cost = coalesce(cost + ?2, cost, ?2) where workspace_id = ?3 and id = ?4",
        tokens,
        cost ?? null,
        workspaceId,
        chatId,
      );
      // The workspace may have been deleted in the meantime.
      if (changed) tellOf(workspaceId, chatId);
    },
  };
}

/** Converts the dates of a stored record from strings to `Date`. */
export function readAction(record: ActionRecord): ActionRecord {
  const { createdAt, appliedAt } = record;
  return { ...record, createdAt: new Date(createdAt), ...(appliedAt && { appliedAt: new Date(appliedAt) }) };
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
