import { createHash } from "node:crypto";
import type { RpcStub } from "capnweb";
import * as Y from "yjs";
import { MAX_CODE_LENGTH, MAX_CODE_MESSAGE, MAX_EDIT_BYTES } from "../../app/common/code-document.ts";
import type { ChatAuthor, CodeListener, CodeUpdate, OutputKind, Workpiece } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { Chats } from "../chats/chats.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError } from "../public-error.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import type { Store } from "../store.ts";
import type { Brimlos } from "./brimlos.ts";
import { createCodeConflicts } from "./code-conflicts.ts";
import type { CodeStore, KnownFile, Proposal } from "./code-store.ts";
import { createConnectionAuthors } from "./connection-authors.ts";
import {
  appsOf,
  changedFiles,
  changeOf,
  documentOf,
  documentWithout,
  type Files,
  fileKey,
  filesOf,
  filesOfApp,
  sizeOf,
  textsOf,
  unreadableIn,
  withoutPending,
  writeFile,
  writeText,
} from "./document.ts";
import { recoverDeletedText } from "./recover-deleted-text.ts";

type Listener = RpcStub<CodeListener>;
type NewApp = { title: string; output?: OutputKind; files: Record<string, string> };
type MergeOptions = { includeDraft?: boolean };
/** Who changes the code in a chat. If the author is an agent, it works for the account. */
type Writer = { workspaceId: string; chatId: number; author: ChatAuthor; accountId: string };
export type Code = ReturnType<typeof createCode>;

/** Size limit in characters. Twice the pages' own limit, because several pages may write at the same time. */
const MAX_KEPT = 2 * MAX_CODE_LENGTH;
/** Maximum bytes of edits that wait for others, which Yjs merges again with each edit. */
const MAX_PENDING_BYTES = 1024 * 1024;
/**
 * Maximum bytes of the unsaved edits in all chats of a workspace, including deleted text. Each page that opens the workspace gets all of
 * them at once. If they filled the memory quota, the server would disconnect it.
 */
const MAX_UNSAVED_BYTES = 40 * 1024 * 1024;
/** Maximum bytes of one update to a page. Larger code is sent in steps. */
const MAX_TOLD_BYTES = 64 * 1024 * 1024;

function partition<Item>(items: Item[], belongs: (item: Item) => boolean): [Item[], Item[]] {
  return [items.filter(belongs), items.filter((item) => !belongs(item))];
}
/** The distinct people among the authors. */
const people = (authors: ChatAuthor[]) => [
  ...new Map(authors.flatMap((author) => (author.type === "user" ? [[author.id, author] as const] : []))).values(),
];
/** Prefix for the title of a chat that continues the unsaved code of a deleted one. */
const UNSAVED = "Unsaved code of";
/** Digest of a file's text that an agent knows. Empty if the file doesn't exist. */
const digestOf = (text: string | undefined) => (text === undefined ? "" : createHash("sha256").update(text).digest("base64"));
/** Without having read anything, an agent may create new files only. */
const UNKNOWN: KnownFile = { digest: "", since: -1 };

/**
 * Changes the code of workspaces. Agents and people propose changes in a chat; accepted changes become the next code version. Each change
 * is stored before pages are notified.
 */
export function createCode(store: Store, codeStore: CodeStore, brimlos: Brimlos, chats: Chats, reserve: ReserveStorage) {
  const audiences = new ListenersByTopic<Listener>();
  const { standingHere, onEarlier, conflicts } = createCodeConflicts(codeStore);
  const connectionAuthors = createConnectionAuthors(store, codeStore);

  /**
   * Throws if the update, already applied to the document, makes the code too large, or if there is no storage left for it. Shortening the
   * code is still possible then. `before` is the code's previous size.
   */
  function checkSize(workspaceId: string, document: Y.Doc, before: number, update: Uint8Array) {
    const now = sizeOf(document);
    if (now > MAX_KEPT && now > before) throw new PublicError(`${MAX_CODE_MESSAGE} Delete files, or make them shorter.`);
    reserve(workspaceId, update.length, { mayExceed: now <= before });
  }
  /** Applies a page's update to the document. Throws if it is invalid or adds anything but text files. */
  function checked(workspaceId: string, document: Y.Doc, update: unknown): Uint8Array {
    const refusal = new PublicError("That isn’t a change of the code.");
    if (!(update instanceof Uint8Array) || update.length > MAX_EDIT_BYTES) throw refusal;
    const [before, size] = [unreadableIn(document), sizeOf(document)];
    try {
      Y.applyUpdate(document, update);
    } catch {
      throw refusal;
    }
    if (unreadableIn(document).some((file) => !before.includes(file))) throw refusal;
    checkSize(workspaceId, document, size, update);
    return update;
  }
  const tell = (workspaceId: string, told: CodeUpdate) =>
    store.afterwards(() => audiences.of(workspaceId).tell((listener) => releaseCall(listener.update(told))));
  /** Adds the update as the next version, and notifies pages. */
  function accept(workspaceId: string, update: Uint8Array, files: string[], chatId: number | null): number {
    const version = codeStore.accept(workspaceId, update, files, chatId);
    tell(workspaceId, { update, version });
    return version;
  }
  /**
   * Applies a change to the accepted code. Restores text that would be lost although its author didn't delete it, for example because
   * another person deleted the file. `seen` is the Yjs state that the change's author had seen, if not all. `accountId` makes the change.
   */
  function applyToAccepted(
    workspaceId: string,
    chatId: number | null,
    accountId: string,
    change: (document: Y.Doc) => Uint8Array,
    { files, seen, by, from }: { files?: string[]; seen?: () => Map<number, number>; by?: string; from?: number } = {},
  ): number {
    return store.together(() => {
      const document = documentOf([codeStore.accepted(workspaceId).state], { gc: false });
      const [texts, before] = [textsOf(document), filesOf(document)];
      const applyPending = withoutPending(document);
      const update = change(document);
      const own = filesOf(document);
      connectionAuthors.record(workspaceId, null, before, own, { accountId, from });
      applyPending();
      const after = filesOf(document);
      const version = codeStore.accept(workspaceId, update, files ?? changedFiles(before, after), chatId);
      const earlier = () => codeStore.steps(workspaceId, 0).flatMap((step) => (step.version < version ? [step.update] : []));
      const kept = recoverDeletedText(document, { update, before: texts.values(), earlier, seen });
      const last = kept ? codeStore.accept(workspaceId, kept, changedFiles(after, filesOf(document)), chatId) : version;
      // Pending and restored text may be another person's.
      connectionAuthors.record(workspaceId, null, own, filesOf(document), { accountId: null });
      // Send both as one update, so that no page shows the text without the restored part.
      tell(workspaceId, { update: kept ? Y.mergeUpdates([update, kept]) : update, version: last, ...(by && { by }) });
      return version;
    });
  }
  function propose(
    workspaceId: string,
    chatId: number,
    author: ChatAuthor,
    change: Omit<Proposal, "sequence">,
    origin: { wereAccepted?: true } = {},
  ) {
    const created = change.createdBrimlos.map((id) => ({ brimloId: id, title: brimlos.get(workspaceId, id).title }));
    const content = { type: "changes" as const, ...origin, ...(created.length && { createdBrimlos: created }) };
    return chats.append(workspaceId, chatId, author, content, (sequence) =>
      codeStore.propose(workspaceId, chatId, { ...change, sequence }),
    );
  }
  /** The code with the chat's changes, but without changes that other chats had accepted since that version. */
  function ownCode(workspaceId: string, chatId: number, since: number, changes: Uint8Array[]): Y.Doc {
    const own = codeStore.steps(workspaceId, 0).filter((step) => step.version <= since || step.chatId === chatId);
    return documentOf([...own.map(({ update }) => update), ...changes]);
  }
  /** The update that replaces all files of these apps. */
  function replaced(workspaceId: string, chatId: number | null, apps: ReadonlyMap<number, Record<string, string>>) {
    const branch = codeStore.branch(workspaceId, chatId);
    const before = filesOf(branch);
    const update = changeOf(branch, () => {
      for (const [brimloId, files] of apps)
        for (const name of new Set([...filesOfApp(before, brimloId).keys(), ...Object.keys(files)]))
          writeText(branch, brimloId, name, files[name] ?? null);
    });
    return { update, changed: changedFiles(before, filesOf(branch)) };
  }
  /** The unsaved edits in the chat's code, as one change. Null if there are none. */
  function draftOf(workspaceId: string, chatId: number) {
    const entries = codeStore.drafts(workspaceId, chatId);
    if (!entries.length) return null;
    const proposals = codeStore.proposals(workspaceId, chatId).map(({ update }) => update);
    const { version, state } = codeStore.accepted(workspaceId);
    const files: Record<string, number> = {};
    const note = (document: Y.Doc, updates: Uint8Array[], base: number) => {
      const before = filesOf(document);
      for (const update of updates) Y.applyUpdate(document, update);
      for (const file of changedFiles(before, filesOf(document))) files[file] ??= base;
    };
    const document = documentOf([state, ...proposals]);
    for (const base of new Set(entries.map((entry) => entry.base))) {
      const updates = entries.flatMap((entry) => (entry.base === base ? [entry.update] : []));
      note(document, updates, base);
      // Edits in a file that another person deleted are visible only in the chat's own code.
      if (base < version) note(ownCode(workspaceId, chatId, base, proposals), updates, base);
    }
    const update = Y.mergeUpdates(entries.map((entry) => entry.update));
    return { author: entries.at(-1)!.author, files: onEarlier(workspaceId, chatId, files), update };
  }
  /** Turns the unsaved edits in the chat's code into proposed changes. */
  function finalizeDraft(workspaceId: string, chatId: number) {
    const draft = draftOf(workspaceId, chatId);
    if (!draft) return;
    const { author, files, update } = draft;
    store.together(() => {
      propose(workspaceId, chatId, author, { files, update, createdBrimlos: [] });
      chats.dropDraft(workspaceId, chatId);
    });
  }

  /** Records files that the agent wrote as known to it. A file that it didn't know completely before stays unknown. */
  function wasWritten(workspaceId: string, chatId: number, before: Files, after: Files, files: string[]) {
    for (const file of files) {
      const known = codeStore.knownFile(workspaceId, chatId, file) ?? UNKNOWN;
      if (known.digest === digestOf(before.get(file)))
        codeStore.keepKnownFile(workspaceId, chatId, file, { ...known, digest: digestOf(after.get(file)) });
    }
  }

  /** The people whose edits the chat proposes from the sequence number on. With `drafts`, also those with unsaved edits. */
  function writersSince(workspaceId: string, chatId: number, from: number, { drafts = false } = {}): ChatAuthor[] {
    const proposed = codeStore.proposals(workspaceId, chatId).flatMap(({ sequence }) => (sequence >= from ? [sequence] : []));
    const writing = drafts ? codeStore.drafts(workspaceId, chatId).map(({ author }) => author) : [];
    return people([...chats.authorsOf(workspaceId, chatId, proposed), ...writing]);
  }
  /** Adds an entry about discarded changes to the chat. If people wrote some of them, they can be restored from there. */
  function tellDiscarded(
    workspaceId: string,
    chatId: number,
    author: ChatAuthor,
    from: number,
    gone: Proposal[],
    wrote: ChatAuthor[],
  ) {
    if (!gone.length) return;
    const content = { type: "revert" as const, revertFrom: from, ...(wrote.length && { wrote }) };
    chats.append(workspaceId, chatId, author, content, (sequence) => {
      if (!wrote.length) return;
      const update = Y.mergeUpdates(gone.map((proposal) => proposal.update));
      const files = Object.assign({}, ...gone.map((proposal) => proposal.files));
      codeStore.keepDiscarded(workspaceId, chatId, { sequence, files, update, createdBrimlos: [] });
    });
  }

  /**
   * The changes that accepting up to the sequence number includes. Unsaved edits are based on all proposals, so they are included only if
   * all of them are.
   */
  function changesToAccept(workspaceId: string, chatId: number, through: unknown, { includeDraft }: MergeOptions) {
    const [proposals, later] = partition(codeStore.proposals(workspaceId, chatId), ({ sequence }) => sequence <= Number(through));
    return { proposals, draft: includeDraft && !later.length ? draftOf(workspaceId, chatId) : null };
  }
  /** For example: "server.js of “Guest book”". */
  function nameOf(workspaceId: string, file: string): string {
    const [root, ...name] = file.split("/");
    const app = brimlos.list(workspaceId).find(({ filesRoot }) => filesRoot === root);
    return app ? `${name.join("/")} of “${app.title}”` : name.join("/");
  }

  return {
    writersSince,
    /** The account that gave an app one of its connections. */
    connectionAuthor: connectionAuthors.of,
    subscribe({ signal }: Session, workspaceId: string, listener: Listener, knownVersion: unknown) {
      return audiences.of(workspaceId).add(listener, signal, (newcomer) => {
        const { version, state } = codeStore.accepted(workspaceId);
        const known = Number(knownVersion) || 0;
        // The page knows a version that this server doesn't have, for example after restoring a backup: send everything.
        const isNew = known <= 0 || known > version;
        if (isNew && state.length <= MAX_TOLD_BYTES) releaseCall(newcomer.update({ update: state, version }));
        else
          for (const step of codeStore.steps(workspaceId, isNew ? 0 : known))
            releaseCall(newcomer.update({ update: step.update, version: step.version }));
        releaseCall(newcomer.ready());
      });
    },
    /** Applies a person's manual edit to the accepted code. `chatId` is the chat in which the person made it, if any. */
    edit(workspaceId: string, accountId: string, update: unknown, chatId: number | null = null, by?: string) {
      const apply = (document: Y.Doc) => {
        const applied = checked(workspaceId, document, update);
        // Otherwise the rest would be applied later, as part of another person's edit.
        if (document.store.pendingStructs) throw new PublicError("This change is based on code that isn’t accepted.");
        return applied;
      };
      applyToAccepted(workspaceId, chatId, accountId, apply, { by });
    },
    /** Stores a manual edit in a chat's code as unsaved. `connectionAuthor` is the account for which added connections act. */
    draft(workspaceId: string, chatId: number, author: ChatAuthor, update: unknown, connectionAuthor: string | null = author.id) {
      const document = documentOf([Y.encodeStateAsUpdate(codeStore.branch(workspaceId, chatId))], { gc: false });
      const [before, files] = [[...textsOf(document).values()], filesOf(document)];
      const hadPending = document.store.pendingStructs !== null;
      const written = checked(workspaceId, document, update);
      const { pendingStructs } = document.store;
      if ((pendingStructs?.update.length ?? 0) > MAX_PENDING_BYTES)
        throw new PublicError("This change is based on code that was discarded.");
      if (codeStore.draftBytes(workspaceId) + written.length > MAX_UNSAVED_BYTES)
        throw new PublicError("The chats of this workspace have too many unsaved edits. Accept or discard some of them first.");
      const earlier = () => {
        const drafts = codeStore.drafts(workspaceId, chatId).slice(0, -1);
        return [codeStore.steps(workspaceId, 0), codeStore.proposals(workspaceId, chatId), drafts]
          .flat()
          .map((step) => step.update);
      };
      store.together(() => {
        connectionAuthors.record(workspaceId, chatId, files, filesOf(document), { accountId: connectionAuthor });
        // Edits that wait for others may change any app later, when another person makes a change.
        if (hadPending || pendingStructs) connectionAuthors.forget(workspaceId, chatId);
        const follow = () => recoverDeletedText(document, { update: written, before, earlier });
        chats.draft(workspaceId, chatId, author, written, undefined, follow);
      });
    },
    finalizeDraft,

    /**
     * Records that the agent was shown the file, so it knows the text in its next answer. `read` is the last chat position known to its
     * previous answer.
     */
    wasRead(workspaceId: string, chatId: number, read: number, file: string, text: string | undefined) {
      const digest = digestOf(text);
      if (codeStore.knownFile(workspaceId, chatId, file)?.digest === digest) return;
      codeStore.keepKnownFile(workspaceId, chatId, file, { digest, since: read + 1 });
    },
    /**
     * Whether the agent knew the current text of the file when it wrote its last answer. `read` is the last chat position known to that
     * answer.
     */
    isKnown(workspaceId: string, chatId: number, read: number, file: string): boolean {
      const text = filesOf(codeStore.branch(workspaceId, chatId)).get(file);
      const known = codeStore.knownFile(workspaceId, chatId, file) ?? UNKNOWN;
      // A missing file can't be overwritten.
      return text === undefined || (known.since <= read && known.digest === digestOf(text));
    },
    /**
     * Proposes changes to an app's files in a chat. Null deletes a file. Saves unsaved edits first, because the changes are based on them.
     * Returns whether anything changed.
     */
    write({ workspaceId, chatId, author, accountId }: Writer, brimloId: number, files: Record<string, string | null>): boolean {
      finalizeDraft(workspaceId, chatId);
      const branch = codeStore.branch(workspaceId, chatId);
      const [before, size] = [filesOf(branch), sizeOf(branch)];
      const update = changeOf(branch, () => {
        for (const [name, text] of Object.entries(files)) writeText(branch, brimloId, name, text);
      });
      if (!update) return false;
      checkSize(workspaceId, branch, size, update);
      const after = filesOf(branch);
      const changed = changedFiles(before, after);
      store.together(() => {
        const isRead = (file: string) =>
          author.type === "agent" &&
          before.has(file) &&
          codeStore.knownFile(workspaceId, chatId, file)?.digest === digestOf(before.get(file));
        const files = onEarlier(workspaceId, chatId, standingHere(workspaceId, changed), isRead);
        connectionAuthors.record(workspaceId, chatId, before, after, { accountId });
        propose(workspaceId, chatId, author, { files, update, createdBrimlos: [] });
        if (author.type === "agent") wasWritten(workspaceId, chatId, before, after, changed);
      });
      return true;
    },
    /** Replaces all files of accepted apps, as part of the steps that last changed them. */
    renew(workspaceId: string, apps: ReadonlyMap<number, Record<string, string>>) {
      const { update, changed } = replaced(workspaceId, null, apps);
      if (!update) return;
      store.together(() => {
        codeStore.extendSteps(workspaceId, changed);
        accept(workspaceId, update, [], null);
        brimlos.changed(workspaceId, appsOf(changed));
      });
    },
    /** The same for an app that a chat proposes. */
    renewProposed(workspaceId: string, chatId: number, brimloId: number, files: Record<string, string>) {
      const { update, changed } = replaced(workspaceId, chatId, new Map([[brimloId, files]]));
      if (update) codeStore.extendProposal(workspaceId, chatId, brimloId, standingHere(workspaceId, changed), update);
    },
    /** Creates an app that exists only in the chat until its changes are accepted. */
    create(workspaceId: string, chatId: number, author: ChatAuthor, { title, output, files }: NewApp): Workpiece {
      const branch = codeStore.branch(workspaceId, chatId);
      const size = sizeOf(branch);
      return store.together(() => {
        const app = brimlos.create(workspaceId, title, chatId, output);
        const update = changeOf(branch, () => {
          for (const [name, text] of Object.entries(files)) writeText(branch, app.id, name, text);
        });
        if (update) checkSize(workspaceId, branch, size, update);
        propose(workspaceId, chatId, author, {
          files: standingHere(
            workspaceId,
            Object.keys(files).map((name) => fileKey(app.id, name)),
          ),
          update: update ?? Y.encodeStateAsUpdate(new Y.Doc()),
          createdBrimlos: [app.id],
        });
        return app;
      });
    },

    /** The files with conflicts that accepting the chat's changes up to `through` would include. Null if there is nothing to accept. */
    mergeable(workspaceId: string, chatId: number, through: unknown, options: MergeOptions): string[] | null {
      const { proposals, draft } = changesToAccept(workspaceId, chatId, through, options);
      const all = draft ? [...proposals, draft] : proposals;
      if (!all.length) return null;
      const combined = filesOf(codeStore.branch(workspaceId, chatId));
      // Skip files whose current, combined text the agent has read: it may have found nothing to change.
      const isRead = (file: string) =>
        combined.has(file) && codeStore.knownFile(workspaceId, chatId, file)?.digest === digestOf(combined.get(file));
      return conflicts(workspaceId, chatId, all).flatMap((file) => (isRead(file) ? [] : [nameOf(workspaceId, file)]));
    },
    /** Accepts the changes that `mergeable` checked. Returns the new code version. */
    merge(workspaceId: string, chatId: number, author: ChatAuthor, through: unknown, options: MergeOptions): number {
      return store.together(() => {
        let { proposals, draft } = changesToAccept(workspaceId, chatId, through, options);
        if (draft) {
          finalizeDraft(workspaceId, chatId);
          proposals = codeStore.proposals(workspaceId, chatId);
        }
        const files = [...new Set(proposals.flatMap((proposal) => Object.keys(proposal.files)))];
        const mergeThrough = proposals.at(-1)!.sequence;
        const update = Y.mergeUpdates(proposals.map((proposal) => proposal.update));
        const apply = (document: Y.Doc) => {
          const size = sizeOf(document);
          Y.applyUpdate(document, update);
          checkSize(workspaceId, document, size, update);
          return update;
        };
        const since = Math.min(...proposals.flatMap((proposal) => Object.values(proposal.files)));
        const seen = () => Y.decodeStateVector(Y.encodeStateVector(ownCode(workspaceId, chatId, since, [])));
        const version = applyToAccepted(workspaceId, chatId, author.id, apply, { files, seen, by: author.name, from: chatId });
        for (const proposal of proposals) codeStore.settle(workspaceId, chatId, proposal, "merged");
        brimlos.accept(
          workspaceId,
          proposals.flatMap((proposal) => proposal.createdBrimlos),
        );
        brimlos.changed(workspaceId, appsOf(files));
        chats.append(workspaceId, chatId, author, { type: "merge", mergeThrough, version });
        return version;
      });
    },
    /** Creates a version without code changes, as a reference for changed app data. */
    mark: (workspaceId: string, chatId: number | null): number =>
      accept(workspaceId, Y.encodeStateAsUpdate(new Y.Doc()), [], chatId),
    /** The chat entry that reports this version. Null if there is none. */
    mergeOf(workspaceId: string, version: unknown) {
      const step = codeStore.steps(workspaceId, Number(version) - 1).find((step) => step.version === Number(version));
      const merge = step && step.chatId !== null && chats.mergeOf(workspaceId, step.chatId, step.version);
      return merge ? { ...merge, chatId: step.chatId!, files: step.files } : null;
    },
    /** Discards the unsaved edits in the chat's code. */
    discardDraft(workspaceId: string, chatId: number, author: ChatAuthor) {
      const wrote = people(codeStore.drafts(workspaceId, chatId).map((entry) => entry.author));
      if (!wrote.length) return;
      store.together(() => {
        finalizeDraft(workspaceId, chatId);
        this.revert(workspaceId, chatId, author, codeStore.proposals(workspaceId, chatId).at(-1)!.sequence, wrote);
      });
    },
    /** Restores people's edits from the chat entry that reports their discarding. */
    putBack(workspaceId: string, chatId: number, author: ChatAuthor, sequence: unknown) {
      const content = chats.contentAt(workspaceId, chatId, sequence);
      if (content?.type !== "revert" || !content.wrote) throw new PublicError("There is nothing here to put back.");
      if (content.undone) return;
      const update = codeStore.updateOf(workspaceId, chatId, Number(sequence));
      const now = Y.encodeStateAsUpdate(codeStore.branch(workspaceId, chatId));
      if (documentOf([now, update]).store.pendingStructs)
        throw new PublicError("This was written on changes that were discarded, too. Put those back first.");
      // The restored edits keep their author, whoever restores them.
      const writer = content.wrote.find(({ id }) => id !== author.id) ?? author;
      store.together(() => {
        this.draft(workspaceId, chatId, writer, update, null);
        chats.amend(workspaceId, chatId, Number(sequence), { ...content, undone: true });
      });
    },
    /** For `takeBack`: returns a function that adds an entry to the chat about the people whose edits were discarded. */
    wordsSince(workspaceId: string, chatId: number, author: ChatAuthor, from: number) {
      const wrote = writersSince(workspaceId, chatId, from);
      const gone = codeStore.proposals(workspaceId, chatId).filter(({ sequence }) => sequence >= from);
      return () => void (wrote.length && tellDiscarded(workspaceId, chatId, author, from, gone, wrote));
    },
    /** All changes in the chat's code that aren't accepted, and the people who wrote some of them. Null if there are none. */
    unsavedIn(workspaceId: string, chatId: number) {
      const [proposals, drafts] = [codeStore.proposals(workspaceId, chatId), codeStore.drafts(workspaceId, chatId)];
      if (!proposals.length && !drafts.length) return null;
      const bases = [...proposals.flatMap(({ files }) => Object.values(files)), ...drafts.map(({ base }) => base)];
      const update = Y.mergeUpdates([...proposals, ...drafts].map((entry) => entry.update));
      return { update, base: Math.min(...bases), wrote: writersSince(workspaceId, chatId, 0, { drafts: true }) };
    },
    /** The chat in which a person's edits continue: the given one or, if it was deleted, a new one with its unsaved code. */
    placeOf(workspaceId: string, chatId: unknown, author: ChatAuthor): number {
      const deleted = chats.deleted(workspaceId, chatId);
      if (!deleted) return chats.exists(workspaceId, chatId);
      if (deleted.heir !== null) return this.placeOf(workspaceId, deleted.heir, author);
      return store.together(() => {
        const title = deleted.title ?? "a deleted conversation";
        const heir = chats.create(workspaceId, title.startsWith(UNSAVED) ? title : `${UNSAVED} “${title}”`, null);
        chats.inherit(workspaceId, chatId, heir);
        if (deleted.unsaved) chats.draft(workspaceId, heir, author, deleted.unsaved.update, deleted.unsaved.base);
        // Pages load proposed changes only with their chat.
        if (codeStore.draftBytes(workspaceId) > MAX_UNSAVED_BYTES) finalizeDraft(workspaceId, heir);
        chats.changed(workspaceId, heir);
        return heir;
      });
    },
    /** Discards the chat's proposals from the sequence number on. Returns the ids of the apps deleted with them. */
    revert(
      workspaceId: string,
      chatId: number,
      author: ChatAuthor | null,
      from: number,
      wrote = writersSince(workspaceId, chatId, from),
    ): number[] {
      const [kept, gone] = partition(codeStore.proposals(workspaceId, chatId), ({ sequence }) => sequence < from);
      const apps = gone.flatMap((proposal) => proposal.createdBrimlos);
      const draft = draftOf(workspaceId, chatId);
      const updates = (proposals: Proposal[]) => proposals.map(({ update }) => update);
      const state = codeStore.accepted(workspaceId).state;
      const written = draft && filesOf(codeStore.branch(workspaceId, chatId));
      const left = draft && filesOf(documentWithout(updates(gone), [state, ...updates(kept)], draft.update));
      store.together(() => {
        chats.dropDraft(workspaceId, chatId);
        for (const proposal of gone) codeStore.settle(workspaceId, chatId, proposal, "reverted");
        brimlos.remove(workspaceId, apps);
        if (author) tellDiscarded(workspaceId, chatId, author, from, gone, wrote);
        if (!draft) return;
        // Unsaved edits stay, without the discarded changes that they were based on. They may be another person's.
        connectionAuthors.forget(workspaceId, chatId);
        const branch = codeStore.branch(workspaceId, chatId);
        const update = changeOf(branch, () => {
          for (const file of Object.keys(draft.files)) {
            if (apps.includes(Number(file.split("/", 1)[0]))) continue;
            writeFile(branch, file, left!.get(file) ?? written!.get(file) ?? null);
          }
        });
        if (update) chats.draft(workspaceId, chatId, draft.author, update, Math.min(...Object.values(draft.files)));
      });
      return apps;
    },

    appsChangedBy: (workspaceId: string, version: number) =>
      appsOf(codeStore.steps(workspaceId, version - 1).find((step) => step.version === version)?.files ?? []),

    /**
     * Undoes the acceptance of a chat's changes. Later changes stay, and the undone ones are proposed in their chat again. Throws if the
     * same files were changed since, or have pending changes in any chat.
     */
    restore(workspaceId: string, author: ChatAuthor, from: unknown, to: unknown) {
      const steps = codeStore.steps(workspaceId, 0);
      const step = steps.find(({ version }) => version === Number(to));
      const chatId = step?.chatId ?? null;
      const merge = step && this.mergeOf(workspaceId, step.version);
      if (chatId === null || !merge || Number(from) !== step.version - 1)
        throw new PublicError("That change can’t be undone from here.");
      if (merge.content.undone) throw new PublicError("These changes were undone already.");
      if ([...appsOf(step.files)].some((id) => !brimlos.exists(workspaceId, id)))
        throw new PublicError(
          "An app of these changes was removed since then, and an undo doesn’t bring it back. Ask for it anew.",
        );
      const overlap = (files: string[]) => {
        const names = step.files.filter((file) => files.includes(file)).map((file) => nameOf(workspaceId, file));
        return names.join(", ");
      };
      const later = overlap(steps.flatMap(({ version, files }) => (version > step.version ? files : [])));
      if (later)
        throw new PublicError(`These files were changed again since then: ${later}. Ask for the change you want instead.`);
      for (const { id, title } of chats.list(workspaceId)) {
        const proposed = codeStore.proposals(workspaceId, id).flatMap(({ files }) => Object.keys(files));
        const pending = overlap([...proposed, ...Object.keys(draftOf(workspaceId, id)?.files ?? {})]);
        if (pending)
          throw new PublicError(
            `The chat “${title}” has pending changes to the same files: ${pending}. Discard those first, or ask for the change you want instead.`,
          );
      }

      const document = codeStore.branch(workspaceId, null);
      const write = (files: Files) =>
        changeOf(document, () => {
          for (const file of step.files) writeFile(document, file, files.get(file) ?? null);
        });
      const after = filesOf(document);
      const earlier = steps.filter(({ version }) => version < step.version);
      const undo = write(filesOf(documentOf(earlier.map(({ update }) => update))));
      const undone = filesOf(document);
      const again = undo && write(after);
      if (!again) throw new PublicError("These changes brought no code, so there is nothing to undo.");
      store.together(() => {
        for (const app of appsOf(step.files)) connectionAuthors.copyAccepted(workspaceId, chatId, app);
        connectionAuthors.record(workspaceId, null, after, undone, { accountId: author.id, from: chatId });
        accept(workspaceId, undo, step.files, null);
        brimlos.changed(workspaceId, appsOf(step.files));
        chats.amend(workspaceId, chatId, merge.sequence, { ...merge.content, undone: true });
        // Apps created by these changes belong to the chat again, unless other changes added files to them.
        const used = appsOf([...codeStore.accepted(workspaceId).files.keys()]);
        const createdBrimlos = codeStore
          .createdBy(workspaceId, chatId, merge.sequence, merge.content.mergeThrough)
          .filter((id) => !used.has(id) && brimlos.exists(workspaceId, id));
        brimlos.handBack(workspaceId, createdBrimlos, chatId);
        const files = standingHere(workspaceId, step.files);
        propose(workspaceId, chatId, author, { files, update: again, createdBrimlos }, { wereAccepted: true });
      });
    },
  };
}
