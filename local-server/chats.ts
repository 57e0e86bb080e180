/*
 * Stores chats and their entries in two tables and tells the listeners of a workspace about each
 * change. Writers change the store first and then build what they tell from the stored row, so
 * pages see what a later read would return. An answer in progress lives only in memory as a draft:
 * `beginDraft` opens it, `write` extends and tells it, and `endDraft` drops it, while its final
 * text is stored separately by `append`. `subscribe` brings a newcomer up to date from both the
 * tables and the drafts.
 */
import type { RpcStub } from "capnweb";
import type {
  AgentMode,
  ChatAuthor,
  ChatHistoryPage,
  ChatListener,
  ChatMessage,
  ChatMetadata,
  ChatSearchHit,
  ChatStreamEvent,
} from "../server-api/index.ts";
import type { Attachments } from "./attachments.ts";
import { Listeners, say } from "./listeners.ts";
import { Refusal } from "./refusal.ts";
import type { Session } from "./sessions.ts";
import type { Store } from "./store.ts";

/**
 * `rewound_from` is null until the first rewind, and `revision` counts the rewinds.
 */
type ChatRow = {
  id: number;
  title: string;
  mode: AgentMode | null;
  last_active: number;
  revision: number;
  rewound_from: number | null;
  tokens: number;
};
/**
 * `author` and `body` are JSON text. A body names its files by id only; their descriptions are
 * added when it is read.
 */
type MessageRow = { sequence: number; time: number; author: string; body: string };
/**
 * The conditional type applies `Omit` to each member of a union separately. A plain `Omit` would
 * keep only the keys that all kinds of entries share.
 */
type Without<Entry, Key extends string> = Entry extends unknown ? Omit<Entry, Key> : never;
/** What an entry says; its place, time and attached files are kept beside it. */
export type ChatContent = Without<ChatMessage, "chatId" | "sequence" | "timestamp" | "author" | "attachments"> & {
  files?: string[];
};
/** An answer that is being written. */
type Draft = { modelId: string; text: string; reasoning: string };
type Listener = RpcStub<ChatListener>;
export type Chats = ReturnType<typeof createChats>;

const PAGE_SIZE = 50;

/** The chats of every workspace: kept on disk, and told to the pages that follow them as they go on. */
export function createChats(store: Store, attachments: Attachments) {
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
    )`);
  // One group of listeners for each workspace, created by its first subscriber. `tell` does
  // nothing for a workspace that has none.
  const audiences = new Map<string, Listeners<Listener>>();
  // Keyed by workspace and chat, because chat ids start from 0 in every workspace.
  const drafts = new Map<string, Draft>();
  let clock = 0;
  let subscriptions = 0;

  const draftKey = (workspaceId: string, chatId: number) => `${workspaceId}/${chatId}`;
  const tell = (workspaceId: string, each: (listener: Listener) => void) => audiences.get(workspaceId)?.tell(each);
  /** No two entries have the same time, so that "everything after" loses none. */
  const tick = () => {
    // Two calls within the same millisecond, say 1000, give 1000 and 1001. If the system clock
    // steps back, the count goes on from the last value.
    clock = Math.max(Date.now(), clock + 1);
    return clock;
  };

  // Fields without a meaning yet are left out rather than sent empty. `rewound_from` is compared
  // with null because 0 is a real value: the chat was rewound to its very start.
  function describe(workspaceId: string, row: ChatRow): ChatMetadata {
    const draft = drafts.get(draftKey(workspaceId, row.id));
    return {
      id: row.id,
      title: row.title,
      lastActive: new Date(row.last_active),
      ...(row.mode && { mode: row.mode }),
      ...(draft && { activeAgent: { id: draft.modelId } }),
      ...(row.rewound_from !== null && { historyRevision: row.revision, rewoundFrom: row.rewound_from }),
      ...(row.tokens && { totalTokens: row.tokens }),
    };
  }
  // The gate for ids that come from outside: they are turned into numbers, and an id that this
  // workspace doesn't have ends in a Refusal. Callers go on with the id of the row found.
  function find(workspaceId: string, chatId: unknown): ChatRow {
    const row = store.get<ChatRow>("select * from chats where workspace_id = ? and id = ?", workspaceId, Number(chatId));
    if (!row) throw new Refusal("This chat doesn’t exist, or it was deleted.");
    return row;
  }
  // Reads the row again, so it must be called after the change it reports. It throws if the chat
  // is gone.
  function tellOf(workspaceId: string, chatId: number) {
    const chat = describe(workspaceId, find(workspaceId, chatId));
    tell(workspaceId, (listener) => say(listener.metadata(chat)));
  }
  // `room` is shared by the entries of one page of history, which take from it in the order they
  // are passed in. Single entries are described without it.
  function message(workspaceId: string, chatId: number, row: MessageRow, room?: { bytes: number }): ChatMessage {
    const { files, ...content } = JSON.parse(row.body) as ChatContent;
    return {
      ...content,
      ...(files && { attachments: attachments.describe(workspaceId, files, room) }),
      chatId,
      sequence: row.sequence,
      timestamp: new Date(row.time),
      author: JSON.parse(row.author),
    } as ChatMessage;
  }

  return {
    // Tells no listener: pages hear of the new chat with its first entry or change of mode, or
    // when they subscribe.
    create(workspaceId: string, title: string, mode: AgentMode | null): number {
      const { next } = store.get<{ next: number }>(
        "select coalesce(max(id) + 1, 0) as next from chats where workspace_id = ?",
        workspaceId,
      )!;
      store.run(
        "insert into chats (workspace_id, id, title, mode, last_active) values (?, ?, ?, ?, ?)",
        workspaceId,
        next,
        title,
        mode,
        tick(),
      );
      return next;
    },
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

    // Gives the entry the next sequence of its chat, starting at 0. After a rewind to 3 the next
    // entry is 3 again, so a sequence identifies an entry only together with the chat's revision.
    append(workspaceId: string, chatId: number, author: ChatAuthor, content: ChatContent): number {
      const { next } = store.get<{ next: number }>(
        "select coalesce(max(sequence) + 1, 0) as next from messages where workspace_id = ? and chat_id = ?",
        workspaceId,
        chatId,
      )!;
      const row: MessageRow = { sequence: next, time: tick(), author: JSON.stringify(author), body: JSON.stringify(content) };
      store.run(
        "insert into messages (workspace_id, chat_id, sequence, time, author, body) values (?, ?, ?, ?, ?, ?)",
        workspaceId,
        chatId,
        row.sequence,
        row.time,
        row.author,
        row.body,
      );
      // The same time as the entry's, so the chat moves to the front of `list` by exactly what was
      // said last.
      store.run("update chats set last_active = ? where workspace_id = ? and id = ?", row.time, workspaceId, chatId);
      const entry = message(workspaceId, chatId, row);
      tell(workspaceId, (listener) => say(listener.message(entry)));
      // Told after the entry itself, since the new last activity is part of the chat's
      // description.
      tellOf(workspaceId, chatId);
      return next;
    },
    /** Every entry, oldest first, with the ids of its files. */
    entries(workspaceId: string, chatId: number): { author: ChatAuthor; content: ChatContent }[] {
      const rows = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? order by sequence",
        workspaceId,
        chatId,
      );
      return rows.map((row) => ({ author: JSON.parse(row.author), content: JSON.parse(row.body) }));
    },
    history(workspaceId: string, chatId: unknown, before?: number): ChatHistoryPage {
      const { id } = find(workspaceId, chatId);
      // Takes the newest entries below `before`, which is itself excluded. Of 120 entries, 0 to
      // 119, the first page holds 70 to 119, and `before` 70 then gives 20 to 69.
      const rows = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence < ? order by sequence desc limit ?",
        workspaceId,
        id,
        typeof before === "number" ? before : Number.MAX_SAFE_INTEGER,
        PAGE_SIZE,
      );
      // Newest first: what is on screen gets its pictures.
      const room = attachments.roomForPictures();
      // The rows were described newest first and are turned round only now, so the page gets them
      // in reading order.
      return { messages: rows.map((row) => message(workspaceId, id, row, room)).reverse() };
    },
    search(workspaceId: string, query: string): ChatSearchHit[] {
      const words = query.trim();
      if (!words) return [];
      // `instr` takes the words literally, whereas `like` would treat a percent sign or an
      // underscore as a pattern. Entries without a message give null and drop out.
      const rows = store.all<{ chat_id: number; sequence: number; title: string; said: string; last_active: number }>(
        `select chat_id, sequence, title, last_active, json_extract(body, '$.message') as said from messages
         join chats on chats.workspace_id = messages.workspace_id and chats.id = chat_id
         where messages.workspace_id = ? and instr(lower(said), lower(?)) > 0 order by time desc limit 20`,
        workspaceId,
        words,
      );
      return rows.map(({ chat_id: chatId, sequence, title, said, last_active }) => {
        // Starts up to 40 characters before the match so that it has some context. A match at 100
        // in a text of 300 shows 60 to 220 with an ellipsis on both sides; one at 30 starts at 0
        // without the first ellipsis.
        const start = Math.max(0, said.toLowerCase().indexOf(words.toLowerCase()) - 40);
        const snippet = `${start ? "…" : ""}${said.slice(start, start + 160).trim()}${said.length > start + 160 ? "…" : ""}`;
        return { chatId, sequence, title, snippet, lastActive: new Date(last_active) };
      });
    },
    /** What the person asked at the start of earlier chats, when the words they are typing occur in it. */
    earlierPrompts(accountId: string, words: string): string[] {
      // Looks through all workspaces of the account. Grouping makes a prompt that was used several
      // times appear once, placed by its latest use; long prompts are left out.
      const rows = store.all<{ prompt: string }>(
        `select json_extract(body, '$.message') as prompt, max(time) as time from messages
         join workspaces on workspaces.id = workspace_id
         where account_id = ? and sequence = 0 and instr(lower(prompt), lower(?)) > 0 and length(prompt) <= 300
         group by prompt order by time desc limit 4`,
        accountId,
        words.trim(),
      );
      return rows.map(({ prompt }) => prompt);
    },
    /** Forgets everything from the sequence on, with its files. */
    rewind(workspaceId: string, chatId: unknown, sequence: number) {
      const { id } = find(workspaceId, chatId);
      // Read before the deletion, because only the bodies know which files go with them.
      const gone = store.all<MessageRow>(
        "select * from messages where workspace_id = ? and chat_id = ? and sequence >= ?",
        workspaceId,
        id,
        sequence,
      );
      store.together(() => {
        store.run("delete from messages where workspace_id = ? and chat_id = ? and sequence >= ?", workspaceId, id, sequence);
        store.run(
          "update chats set revision = revision + 1, rewound_from = ? where workspace_id = ? and id = ?",
          sequence,
          workspaceId,
          id,
        );
      });
      // Released only after the rows are gone: if the deletion throws, the entries remain and so
      // do their files.
      for (const row of gone) {
        for (const file of (JSON.parse(row.body) as ChatContent).files ?? []) attachments.release(workspaceId, file);
      }
      tellOf(workspaceId, id);
    },

    /** Follows every chat of the workspace. What is being written is told from its beginning. */
    subscribe({ signal }: Session, workspaceId: string, listener: Listener, since?: Date | null) {
      // The newcomer gets the chat, then the entries it missed, then the partial answer, for each
      // chat in turn. Without `since` no entries are sent. The comparison with `time` is strict,
      // which loses nothing because `tick` gives no two entries the same time.
      const audience = audiences.get(workspaceId) ?? new Listeners<Listener>();
      audiences.set(workspaceId, audience);
      return audience.add(listener, signal, (newcomer) => {
        // A number of its own makes the page drop the partial answers that it may have missed words of.
        say(newcomer.streamGeneration(++subscriptions));
        for (const row of store.all<ChatRow>("select * from chats where workspace_id = ?", workspaceId)) {
          say(newcomer.metadata(describe(workspaceId, row)));
          const missed = since
            ? store.all<MessageRow>(
                "select * from messages where workspace_id = ? and chat_id = ? and time > ? order by sequence",
                workspaceId,
                row.id,
                since.getTime(),
              )
            : [];
          for (const entry of missed) say(newcomer.message(message(workspaceId, row.id, entry)));
          const draft = drafts.get(draftKey(workspaceId, row.id));
          // The whole draft goes out as one piece for each kind. Words written later come as
          // ordinary events and continue it.
          if (draft?.reasoning) say(newcomer.stream(row.id, { type: "reasoningDelta", delta: draft.reasoning }));
          if (draft?.text) say(newcomer.stream(row.id, { type: "textDelta", delta: draft.text }));
        }
      });
    },

    /** An agent begins to answer; what it writes is told until `endDraft`. */
    beginDraft(workspaceId: string, chatId: number, modelId: string) {
      // Set before the chat is described, so that the description already names the active agent.
      // A draft left from before is replaced.
      drafts.set(draftKey(workspaceId, chatId), { modelId, text: "", reasoning: "" });
      tellOf(workspaceId, chatId);
    },
    write(workspaceId: string, chatId: number, event: ChatStreamEvent) {
      const draft = drafts.get(draftKey(workspaceId, chatId));
      // Words that arrive outside of a draft are neither kept nor told.
      if (!draft) return;
      // Added to the draft before it is told, so a page that subscribes later gets these words
      // from the draft.
      draft[event.type === "textDelta" ? "text" : "reasoning"] += event.delta;
      tell(workspaceId, (listener) => say(listener.stream(chatId, event)));
    },
    endDraft(workspaceId: string, chatId: number, tokens: number) {
      // Dropped first, so that the description told below no longer names an active agent.
      drafts.delete(draftKey(workspaceId, chatId));
      // Adds to the total of the chat's earlier answers. The result tells whether the chat still
      // exists; without that check `tellOf` would throw for a deleted one.
      const changed = store.run(
        "update chats set tokens = tokens + ? where workspace_id = ? and id = ?",
        tokens,
        workspaceId,
        chatId,
      );
      // The workspace may have been deleted meanwhile.
      if (changed) tellOf(workspaceId, chatId);
    },
  };
}
