import * as Y from "yjs";
import type { ChatAuthor, CodeUpdate } from "../../server-api/index.ts";
import type { Store } from "../store.ts";
import { appsOf, documentOf, type Files, filesOf, touchedApps } from "./document.ts";

/** Changes proposed by a chat. `sequence` is their position in the chat. */
export type Proposal = {
  sequence: number;
  /** The changed files, each with the accepted code version that the change is based on. */
  files: Record<string, number>;
  update: Uint8Array;
  createdBrimlos: number[];
};
/** Unsaved edits of a person in a chat's code, with the accepted code version that they are based on. */
export type DraftEntry = { time: Date; author: ChatAuthor; update: Uint8Array; base: number };
/** The digest of a file's text that a chat's agent knows, and the position in the chat from which on it knows it. */
export type KnownFile = { digest: string; since: number };
export type Accepted = { version: number; files: Files; state: Uint8Array };
export type CodeStore = ReturnType<typeof createCodeStore>;

type CodeRow = { version: number; chat_id: number | null; files: string; content: ArrayBuffer };
type ProposalRow = { sequence: number; base: number; files: string; content: ArrayBuffer; created: string };

const MAX_KEPT = 30;

/** Older versions stored one base version for all files of a proposal. */
function basesIn({ files, base }: Pick<ProposalRow, "files" | "base">): Record<string, number> {
  const known: string[] | Record<string, number> = JSON.parse(files);
  return Array.isArray(known) ? Object.fromEntries(known.map((file) => [file, base])) : known;
}

/** Stores the code of all workspaces: each accepted change, and the changes that chats propose. */
export function createCodeStore(store: Store) {
  store.define(`
    create table if not exists code (
      workspace_id text not null references workspaces(id) on delete cascade,
      version integer not null,
      chat_id integer,
      files text not null,
      content blob not null,
      primary key (workspace_id, version)
    );
    create table if not exists proposals (
      workspace_id text not null,
      chat_id integer not null,
      sequence integer not null,
      base integer not null,
      files text not null,
      content blob not null,
      created text not null,
      state text not null default 'live',
      primary key (workspace_id, chat_id, sequence),
      foreign key (workspace_id, chat_id, sequence) references messages(workspace_id, chat_id, sequence) on delete cascade
    );
    create table if not exists code_drafts (
      workspace_id text not null,
      chat_id integer not null,
      time integer not null,
      author text not null,
      content blob not null,
      base integer,
      primary key (workspace_id, chat_id, time),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    );
    create table if not exists known_files (
      workspace_id text not null,
      chat_id integer not null,
      file text not null,
      digest text not null,
      since integer not null,
      primary key (workspace_id, chat_id, file),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    )`);
  store.addColumn("code_drafts", "base", "integer");
  /**
   * LRU cache of accepted code by workspace. `isWhole` becomes false when more is accepted. Cached because each call of an app reads the
   * code.
   */
  const kept = new Map<string, Accepted & { document: Y.Doc; isWhole: boolean }>();
  /** Cache of the apps that each chat changes. Cleared on every write. */
  const changing = new Map<string, Set<number>>();
  store.whenUndone(() => [kept, changing].forEach((known) => void known.clear()));

  function accepted(workspaceId: string): Accepted {
    const known = kept.get(workspaceId) ?? {
      version: 0,
      files: new Map(),
      state: new Uint8Array(),
      document: new Y.Doc(),
      isWhole: false,
    };
    if (!known.isWhole) {
      const rows = store.all<CodeRow>(
        "select version, content from code where workspace_id = ? and version > ? order by version",
        workspaceId,
        known.version,
      );
      for (const { content } of rows) Y.applyUpdate(known.document, new Uint8Array(content));
      known.version = rows.at(-1)?.version ?? known.version;
      known.files = filesOf(known.document);
      known.state = Y.encodeStateAsUpdate(known.document);
      known.isWhole = true;
    }
    kept.delete(workspaceId);
    kept.set(workspaceId, known);
    if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
    return known;
  }
  const proposal = (row: ProposalRow): Proposal => ({
    sequence: row.sequence,
    files: basesIn(row),
    update: new Uint8Array(row.content),
    createdBrimlos: JSON.parse(row.created),
  });
  const proposals = (workspaceId: string, chatId: number): Proposal[] =>
    store
      .all<ProposalRow>(
        "select * from proposals where workspace_id = ? and chat_id = ? and state = 'live' order by sequence",
        workspaceId,
        chatId,
      )
      .map(proposal);
  const drafts = (workspaceId: string, chatId: number): DraftEntry[] =>
    store
      .all<{ time: number; author: string; content: ArrayBuffer; base: number | null }>(
        "select time, author, content, base from code_drafts where workspace_id = ? and chat_id = ? order by time",
        workspaceId,
        chatId,
      )
      .map(({ time, author, content, base }) => ({
        time: new Date(time),
        author: JSON.parse(author),
        update: new Uint8Array(content),
        base: base ?? accepted(workspaceId).version,
      }));

  /** The code with the chat's changes, as an editable document. */
  function branch(workspaceId: string, chatId: number | null): Y.Doc {
    const { state } = accepted(workspaceId);
    if (chatId === null) return documentOf([state]);
    const changes = [...proposals(workspaceId, chatId), ...drafts(workspaceId, chatId)].map(({ update }) => update);
    return documentOf([state, ...changes]);
  }
  /** The apps that these changes touch, even if the changes cancel each other out. */
  function concernedApps(workspaceId: string, proposed: Proposal[], written: DraftEntry[] = []): Set<number> {
    // Avoid building the document, which is slow: most chats change nothing.
    if (!proposed.length && !written.length) return new Set();
    const files = proposed.flatMap((proposal) => Object.keys(proposal.files));
    const document = documentOf([accepted(workspaceId).state]);
    const touched = [...proposed, ...written].flatMap(({ update }) => touchedApps(document, update));
    const created = proposed.flatMap(({ createdBrimlos }) => createdBrimlos);
    return new Set([...appsOf(files), ...touched, ...created]);
  }
  const write: Store["run"] = (...statement) => {
    changing.clear();
    return store.run(...statement);
  };
  const insert: Store["insert"] = (...row) => {
    changing.clear();
    store.insert(...row);
  };

  return {
    accepted,
    branch,
    newestVersion: (workspaceId: string): number =>
      store.get<{ version: number | null }>("select max(version) as version from code where workspace_id = ?", workspaceId)!
        .version ?? 0,

    /** Adds the update to the accepted code. Returns the new version. `chatId` is the chat that it comes from, or null. */
    accept(workspaceId: string, update: Uint8Array, files: string[], chatId: number | null): number {
      const version = accepted(workspaceId).version + 1;
      insert("code", { workspace_id: workspaceId, version, chat_id: chatId, files: JSON.stringify(files), content: update });
      kept.get(workspaceId)!.isWhole = false;
      return version;
    },
    /** All accepted updates after the given version. */
    steps(workspaceId: string, after: number): (CodeUpdate & { files: string[]; chatId: number | null })[] {
      return store
        .all<CodeRow>("select * from code where workspace_id = ? and version > ? order by version", workspaceId, after)
        .map((row) => ({
          version: row.version,
          update: new Uint8Array(row.content),
          files: JSON.parse(row.files),
          chatId: row.chat_id,
        }));
    },

    proposals,
    propose(workspaceId: string, chatId: number, { sequence, files, update, createdBrimlos }: Proposal) {
      insert("proposals", {
        workspace_id: workspaceId,
        chat_id: chatId,
        sequence,
        base: Math.min(accepted(workspaceId).version, ...Object.values(files)),
        files: JSON.stringify(files),
        content: update,
        created: JSON.stringify(createdBrimlos),
      });
    },
    /** Adds the files to the last step that changed their app, so that undoing that step includes them. */
    extendSteps(workspaceId: string, files: string[]) {
      const steps = this.steps(workspaceId, 0).map((step) => ({ ...step, apps: appsOf(step.files) }));
      for (const brimloId of appsOf(files)) {
        const last = steps.findLast(({ apps }) => apps.has(brimloId))!;
        last.files = [...new Set([...last.files, ...files.filter((file) => appsOf([file]).has(brimloId))])];
        const all = JSON.stringify(last.files);
        write("update code set files = ? where workspace_id = ? and version = ?", all, workspaceId, last.version);
      }
    },
    /** Adds a change to the chat's last proposal for the app. */
    extendProposal(workspaceId: string, chatId: number, brimloId: number, files: Record<string, number>, update: Uint8Array) {
      const last = proposals(workspaceId, chatId).findLast((proposal) => appsOf(Object.keys(proposal.files)).has(brimloId))!;
      write(
        "update proposals set files = ?, content = ? where workspace_id = ? and chat_id = ? and sequence = ?",
        JSON.stringify({ ...files, ...last.files }),
        Y.mergeUpdates([last.update, update]),
        workspaceId,
        chatId,
        last.sequence,
      );
    },
    /** Stores discarded changes with the chat entry that reports them, so that they can be restored. */
    keepDiscarded(workspaceId: string, chatId: number, proposal: Proposal) {
      this.propose(workspaceId, chatId, proposal);
      this.settle(workspaceId, chatId, proposal, "reverted");
    },
    settle(workspaceId: string, chatId: number, { sequence }: Proposal, state: "merged" | "reverted") {
      write(
        "update proposals set state = ? where workspace_id = ? and chat_id = ? and sequence = ?",
        state,
        workspaceId,
        chatId,
        sequence,
      );
    },
    /**
     * Whether the chat has its own version of the app, that is, proposals or unsaved edits that touch its files. True until they are
     * accepted or discarded, even if the code is the same again: data entered there belongs to the chat.
     */
    isChanging(workspaceId: string, chatId: number, brimloId: number): boolean {
      const key = `${workspaceId}/${chatId}`;
      let apps = changing.get(key);
      if (!apps) {
        apps = concernedApps(workspaceId, proposals(workspaceId, chatId), drafts(workspaceId, chatId));
        changing.set(key, apps);
      }
      return apps.has(brimloId);
    },
    /** The apps that the chat's proposals before the sequence number change. */
    changedBefore: (workspaceId: string, chatId: number, sequence: number): Set<number> =>
      concernedApps(
        workspaceId,
        proposals(workspaceId, chatId).filter((proposal) => proposal.sequence < sequence),
      ),
    /** The apps created in the chat between the previous merge and this one. */
    createdBy(workspaceId: string, chatId: number, merge: number, mergeThrough: number): number[] {
      const rows = store.all<{ created: string }>(
        `select created from proposals where workspace_id = ?1 and chat_id = ?2 and state = 'merged' and sequence <= ?4
         and sequence > (select coalesce(max(json_extract(body, '$.mergeThrough')), -1) from messages
           where workspace_id = ?1 and chat_id = ?2 and sequence < ?3 and json_extract(body, '$.type') = 'merge')`,
        workspaceId,
        chatId,
        merge,
        mergeThrough,
      );
      return rows.flatMap(({ created }) => JSON.parse(created) as number[]);
    },
    /** The apps that the chat's proposals change. Null if it has none. */
    proposedApps(workspaceId: string, chatId: number): number[] | null {
      const rows = store.all<Pick<ProposalRow, "files" | "base" | "created">>(
        "select files, base, created from proposals where workspace_id = ? and chat_id = ? and state = 'live'",
        workspaceId,
        chatId,
      );
      const apps = rows.flatMap((row) => [...(JSON.parse(row.created) as number[]), ...appsOf(Object.keys(basesIn(row)))]);
      return rows.length ? [...new Set(apps)] : null;
    },
    updateOf(workspaceId: string, chatId: number, sequence: number): Uint8Array {
      const row = store.get<{ content: ArrayBuffer }>(
        "select content from proposals where workspace_id = ? and chat_id = ? and sequence = ?",
        workspaceId,
        chatId,
        sequence,
      );
      return row ? new Uint8Array(row.content) : new Uint8Array();
    },

    drafts,
    keepDraft(workspaceId: string, chatId: number, { time, author, update, base }: DraftEntry) {
      insert("code_drafts", {
        workspace_id: workspaceId,
        chat_id: chatId,
        time: time.getTime(),
        author: JSON.stringify(author),
        content: update,
        base,
      });
    },
    /** Bytes of the unsaved edits in all chats of the workspace. */
    draftBytes: (workspaceId: string): number =>
      store.get<{ bytes: number | null }>(
        "select sum(length(content)) as bytes from code_drafts where workspace_id = ?",
        workspaceId,
      )!.bytes ?? 0,
    /** Deletes the chat's unsaved edits. Returns whether there were any. */
    dropDraft: (workspaceId: string, chatId: number): boolean =>
      write("delete from code_drafts where workspace_id = ? and chat_id = ?", workspaceId, chatId) > 0,

    knownFile: (workspaceId: string, chatId: number, file: string): KnownFile | undefined =>
      store.get<KnownFile>(
        "select digest, since from known_files where workspace_id = ? and chat_id = ? and file = ?",
        workspaceId,
        chatId,
        file,
      ),
    keepKnownFile(workspaceId: string, chatId: number, file: string, { digest, since }: KnownFile) {
      store.replace("known_files", { workspace_id: workspaceId, chat_id: chatId, file, digest, since });
    },
    /** Forgets which files the agent knows, because its messages were removed from the chat. */
    forgetKnownFiles: (workspaceId: string, chatId: number) =>
      void store.run("delete from known_files where workspace_id = ? and chat_id = ?", workspaceId, chatId),
  };
}
