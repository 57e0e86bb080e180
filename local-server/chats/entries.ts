/*
 * Answers questions about stored chat entries with SQL on the messages and summaries tables, and
 * turns rows back into objects. The queries share the stores passed to `createEntryQueries` and a
 * few helpers that find summaries and rebuild messages. Many conditions reach into the JSON in
 * `body` and `author`, so renaming a stored field changes which rows match. Sequence numbers order
 * the entries within one chat, and a summary's `up_to` is the first number that it doesn't cover.
 */
import { mergeUpdates } from "yjs";
import { mentionsToText } from "../../app/common/mention-text.ts";
import type {
  ActionRecord,
  ChatAuthor,
  ChatHistoryPage,
  ChatMessage,
  ChatSearchHit,
  CompactionBoundary,
} from "../../server-api/index.ts";
import type { CodeStore } from "../apps/code-store.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Attachments } from "./attachments.ts";
import { findMatches } from "./search.ts";

export type MessageRow = { sequence: number; time: number; author: string; body: string };
/**
 * Distributes over the union, so each kind of entry keeps its own fields. A plain `Omit` on the
 * union would keep only the fields that all kinds share, and checks on `type` could no longer
 * narrow it.
 */
type Without<Entry, Key extends string> = Entry extends unknown ? Omit<Entry, Key> : never;
/** The content of a chat entry. Its id, time, author, files and code changes are stored in other columns. */
export type ChatContent = Without<ChatMessage, "chatId" | "sequence" | "timestamp" | "author" | "attachments" | "update"> & {
  files?: string[];
};
type Summary = { up_to: number; summary: string };

const PAGE_SIZE = 50;

/** Reads the entries of chats. `find` returns the chat with an id, and throws if it doesn't exist. */
export function createEntryQueries(
  store: Store,
  attachments: Attachments,
  code: CodeStore,
  find: (workspaceId: string, chatId: unknown) => { id: number },
) {
  /** The newest summary that covers only entries before `before`. */
  const latestSummary = (workspaceId: string, chatId: number, before = Number.MAX_SAFE_INTEGER) =>
    store.get<Summary>(
      "select up_to, summary from summaries where workspace_id = ? and chat_id = ? and up_to < ? order by up_to desc limit 1",
      workspaceId,
      chatId,
      before,
    );
  // The summary replaces the entries before `to`, but changes proposed in them may still be
  // waiting. They are merged into one Yjs update here, so that a page can show them without
  // loading those entries. The field is absent if there are none.
  function boundary(workspaceId: string, chatId: number, { up_to: to, summary }: Summary): CompactionBoundary {
    const earlier = code.proposals(workspaceId, chatId).filter(({ sequence }) => sequence < to);
    return { to, summary, ...(earlier.length && { proposedChanges: mergeUpdates(earlier.map(({ update }) => update)) }) };
  }
  function message(workspaceId: string, chatId: number, row: MessageRow): ChatMessage {
    // Takes the file ids out of the content, since the finished message carries descriptions of
    // the files as `attachments` instead.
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

  const queries = {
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
      // Without `seen` nothing is checked. Only a strictly later time counts, so a message stored
      // in the same millisecond as `seen` passes. Any author type other than agent counts, not
      // just people.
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
      // Distinct applies to the name stored with each message: two people with the same name
      // appear once, and someone who changed their name between messages can appear twice.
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
      // `json_each` yields no rows for a message without `createdBrimlos`, so such messages drop
      // out by themselves. If nobody has asked yet, `askedBefore` gives -1 and the whole chat
      // counts. It is called through `this`, so this method must not be detached from its object.
      const rows = store.all<{ id: number }>(
        `select json_extract(made.value, '$.brimloId') as id from messages, json_each(body, '$.createdBrimlos') as made
         where workspace_id = ? and chat_id = ? and sequence > ?`,
        workspaceId,
        chatId,
        this.askedBefore(workspaceId, chatId, Number.MAX_SAFE_INTEGER),
      );
      return rows.map(({ id }) => id);
    },
    /** What the agent reads: the newest summary, and all entries after it, oldest first, with the ids of their files. */
    entries(workspaceId: string, chatId: number) {
      const summary = latestSummary(workspaceId, chatId);
      // Includes `up_to` itself: with a summary up to 12, entry 12 is the first one read. Without
      // a summary, reading starts at 0, the number of a chat's first message.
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
    history(workspaceId: string, chatId: unknown, before?: number): ChatHistoryPage {
      const { id } = find(workspaceId, chatId);
      const end = typeof before === "number" ? before : Number.MAX_SAFE_INTEGER;
      // Sorts downwards so that the limit keeps the newest entries; the result is reversed below.
      // With entries 0 to 119, the first page holds 70 to 119, `before` 70 gives 20 to 69, and
      // `before` 20 gives 0 to 19.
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
      // An empty search text would be found at the start of every entry, so blank input ends here.
      if (!words) return [];
      type Row = { chat_id: number; sequence: number; title: string; said: string; capsules: string | null; last_active: number };
      // Loads all entries of the workspace, because matching ignores accents and sees the names of
      // mentioned connections, neither of which is in the stored text. The newest come first, so
      // the cut to 20 hits below keeps the latest.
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
        // Shows up to 40 characters before the match, in a window of 160. A match at 100 gives
        // characters 60 to 219 with "…" in front, and "…" behind if the text is longer than 220. A
        // match at 30 starts at 0, without "…" in front.
        const start = Math.max(0, at - 40);
        const snippet = `${start ? "…" : ""}${text.slice(start, start + 160).trim()}${text.length > start + 160 ? "…" : ""}`;
        return { chatId, sequence, title, snippet, lastActive: new Date(last_active) };
      });
    },
    /** First messages of the account's earlier chats that contain the typed words. */
    earlierPrompts(accountId: string, words: string): string[] {
      // Grouping makes a prompt that was used in several chats appear once, at its latest time.
      // Prompts with mentions are left out, since their text holds only placeholders such as
      // "[0]". With blank words every prompt matches, so the four newest are returned.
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
      // Being marked as undone isn't enough: the changes must also still be among the chat's
      // proposals, matched by sequence number.
      return code.proposals(workspaceId, chatId).some((waiting) => undone.some(({ sequence }) => sequence === waiting.sequence));
    },
    // The numbers travel as one JSON array, so the statement stays the same for any amount of
    // them. Authors come back in the order of the entries, not of `sequences`; numbers without an
    // entry are skipped, and an author of several entries is repeated.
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
    /** The content of an entry. Undefined if it doesn't exist. */
    contentAt(workspaceId: string, chatId: number, sequence: unknown): ChatContent | undefined {
      const row = store.get<{ body: string }>(
        "select body from messages where workspace_id = ? and chat_id = ? and sequence = ?",
        workspaceId,
        chatId,
        Number(sequence),
      );
      // Returns the content as stored: files are still ids, and an action's dates are still
      // strings until `readAction` converts them.
      return row && JSON.parse(row.body);
    },
  };
  return { latestSummary, message, queries };
}

/** Converts the dates of a stored record from strings to `Date`. */
export function readAction(record: ActionRecord): ActionRecord {
  const { createdAt, appliedAt } = record;
  return { ...record, createdAt: new Date(createdAt), ...(appliedAt && { appliedAt: new Date(appliedAt) }) };
}
