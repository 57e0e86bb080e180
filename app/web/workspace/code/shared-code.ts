import { RpcStub, RpcTarget } from "capnweb";
import * as Y from "yjs";
import type { CodeUpdate } from "../../../../server-api/index.ts";
import { fileId, keepFileId } from "../../../common/code-document.ts";
import { createListeners } from "../../../common/listeners.ts";
import { type ChatCode, NO_CHAT_CODE } from "../../conversation/chat-code.ts";
import { oncePerFrame } from "../../foundation/next-frame.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { addToast } from "../../ui/index.ts";
import { applyAll, type Branch, branchWith, SERVER } from "./branch.ts";
import { type Files, filesIn, freeName } from "./files.ts";
import { adoptStoredEdits, type Outbox, outboxOf } from "./outbox.ts";

export type CodeState = {
  phase: "loading" | "ready" | "failed";
  connectionIssue: boolean;
  /** The unsaved edits are too large to persist, so closing the page would lose them. */
  endsWithPage: boolean;
  /** Why the server refused edits of the shown code. */
  refusal: string | null;
  /** The chat whose changes are shown. */
  chatId: number | null;
  /** The accepted code with the chat's proposed changes and the edits of people in this chat. */
  draft: Y.Doc | null;
  /** The accepted code with the chat's proposed changes and the text that its agent is writing. */
  streaming: Y.Doc | null;
  /** Names of the maps that contain files. Null until loaded. */
  roots: readonly string[] | null;
};

/** An update of the code and its author, if known. */
type CodeStep = Pick<CodeUpdate, "update" | "by">;

class CodeListener extends RpcTarget {
  #on: { update: (update: CodeUpdate) => void; ready: () => void } | null;
  constructor(on: { update: (update: CodeUpdate) => void; ready: () => void }) {
    super();
    this.#on = on;
  }
  update(update: CodeUpdate) {
    this.#on?.update(update);
  }
  ready() {
    this.#on?.ready();
  }
  /** Ignores all later calls. */
  disable = () => {
    this.#on = null;
  };
}

/**
 * The code of all apps in a workspace: the accepted version, and the version of the open chat. Receives changes from the server, and sends
 * edits of its documents to the server automatically.
 */
export class SharedCode {
  readonly base = new Y.Doc();
  #workspaceId: string;
  #outbox: Outbox;
  #overseer: WorkspaceStub | null = null;
  /** Version of the last update received. 0 if there was none. */
  #version = 0;
  #stop = () => {};
  #chat = NO_CHAT_CODE;
  #draft: Branch | null = null;
  #streaming: Branch | null = null;
  /** Files created on this page. A collaborator's file of the same name can replace them. */
  #created = new WeakMap<Y.Text, { isSaved: boolean }>();
  #renamed = new WeakMap<Y.Text, string>();
  /** Ids of files that were deleted or renamed, by their last text. */
  #ended = new WeakMap<Y.Text, string>();
  /** Who deleted or renamed them, if known. */
  #enders = new WeakMap<Y.Text, string>();
  /** Updates that are applied later, by document. */
  #late = new Map<Y.Doc, CodeStep[]>();
  #calm = oncePerFrame(() => {
    for (const document of [...this.#late.keys()]) this.#take(document, []);
  });
  #listeners = createListeners();
  #state: CodeState = {
    phase: "loading",
    connectionIssue: false,
    endsWithPage: false,
    refusal: null,
    chatId: null,
    draft: null,
    streaming: null,
    roots: null,
  };

  /** `edited` is called after each change of the accepted code, except during the first load. */
  constructor(workspaceId: string, edited: () => void) {
    this.#workspaceId = workspaceId;
    this.#outbox = outboxOf(workspaceId);
    last = { workspaceId, code: this };
    this.base.on("update", (update: Uint8Array, origin: unknown) => {
      if (origin !== SERVER) void this.#outbox.sendCodeUpdates(update, null);
      if (origin !== SERVER || this.#state.phase === "ready") edited();
      this.#show({});
    });
  }

  subscribe = this.#listeners.subscribe;
  get = () => this.#state;
  #show(change: Partial<CodeState>) {
    const before = this.#state;
    const next: CodeState = {
      ...before,
      ...change,
      connectionIssue: this.#outbox.connectionIssue,
      endsWithPage: this.#outbox.endsWithPage,
      refusal: this.#outbox.refusals.get(this.#chat.chatId) ?? null,
    };
    if (next.phase === "ready") {
      const roots = [...this.base.share.keys()].filter((root) => this.base.getMap(root).size > 0).sort();
      if (roots.join("/") !== before.roots?.join("/")) next.roots = roots;
    }
    if (Object.entries(next).every(([key, value]) => value === before[key as keyof CodeState])) return;
    this.#state = next;
    this.#listeners.tell();
  }

  /** Subscribes to the code. Called again with a new stub after each reconnect. The documents stay. */
  follow(overseer: WorkspaceStub) {
    this.#stop();
    if (this.#overseer) this.#outbox.forgetAccepted();
    this.#overseer = overseer;
    const target = new CodeListener({
      update: ({ update, version, by }) => {
        this.#take(this.base, [{ update, by }]);
        // The chat's documents are based on the accepted code, so they need this update, too.
        for (const branch of [this.#draft, this.#streaming]) if (branch) this.#take(branch.document, [{ update, by }]);
        this.#version = version;
      },
      ready: () => this.#ready(),
    });
    const listener = new RpcStub(target);
    let held: Disposable | null = null;
    let over = false;
    this.#stop = () => {
      over = true;
      target.disable();
      held?.[Symbol.dispose]();
      listener[Symbol.dispose]();
      this.#outbox.connect(null);
    };
    this.#outbox.connect(
      (update, chatId) => overseer.updateCode(update, ...(chatId === null ? [] : [chatId])) as unknown as Promise<void>,
      () => this.#show({}),
      // Waits one frame, so that updates which the server sent before its response are applied first.
      () => this.#calm.ask(),
    );
    adoptStoredEdits(this.#workspaceId);
    const isFirst = this.#version === 0;
    if (isFirst) this.#show({ phase: "loading" });
    (overseer.subscribeToCode(listener as never, this.#version) as unknown as Promise<Disposable>).then(
      (subscription) => {
        if (over) return subscription[Symbol.dispose]();
        held = subscription;
        if (!isFirst) this.#show({ phase: "ready" });
      },
      (error) => {
        if (over) return;
        console.error("Failed to subscribe to code updates:", error);
        if (this.#state.phase === "ready") return;
        addToast({ title: "Failed to load code files", variant: "error" });
        this.#show({ phase: "failed" });
      },
    );
  }
  retry = () => {
    if (this.#overseer) this.follow(this.#overseer);
  };
  /** Sends refused edits again. */
  retryRefused = () => this.#outbox.retry(this.#chat.chatId);
  close() {
    this.#stop();
    this.#stop = () => {};
  }

  #ready() {
    // Restores edits that were made before the page was left and that the server hasn't accepted.
    if (this.#state.phase !== "ready") applyAll(this.base, this.#outbox.missing(null));
    this.#show({ phase: "ready" });
    this.#follow();
    this.#outbox.retry(null);
    void this.#outbox.sendCodeUpdates();
  }

  /** Shows the accepted code with the changes of this chat. */
  showChat = (chat: ChatCode) => {
    if (chat.chatId !== this.#chat.chatId) this.#draft = this.#streaming = null;
    this.#chat = chat;
    this.#follow();
  };
  #follow() {
    const { chatId, proposed, drafts, streaming } = this.#chat;
    this.#outbox.heard(drafts);
    if (this.#state.phase !== "ready") return this.#show({ chatId });
    if (chatId === null) {
      this.#draft = this.#streaming = null;
    } else {
      const apply = (document: Y.Doc, updates: readonly Uint8Array[]) => {
        const steps = updates.map((update) => ({ update }));
        this.#take(document, steps);
      };
      const own = () => this.#outbox.missing(chatId);
      const draft = branchWith(this.#draft, this.base, [...proposed, ...drafts], { own, apply });
      if (draft !== this.#draft) {
        // Edits in this document always belong to this chat, even if another chat is open by then.
        draft.document.on("update", (update: Uint8Array, origin: unknown) => {
          if (origin !== SERVER) void this.#outbox.sendCodeUpdates(update, chatId);
        });
      }
      this.#draft = draft;
      this.#streaming = streaming.length ? branchWith(this.#streaming, this.base, [...proposed, ...streaming]) : null;
    }
    this.#show({ chatId, draft: this.#draft?.document ?? null, streaming: this.#streaming?.document ?? null });
  }

  /** Names and texts of files with unsaved edits in the open chat. */
  unsavedFiles(): string[] {
    const { chatId, drafts } = this.#chat;
    if (!this.#draft || (!drafts.length && !this.#outbox.missing(chatId).length)) return [];
    const accepted = new Map(filesOf(this.base).map(({ files, name, text }) => [`${rootOf(files)}/${name}`, text.toString()]));
    return filesOf(this.#draft.document).flatMap(({ files, name, text }) =>
      accepted.get(`${rootOf(files)}/${name}`) === text.toString() ? [] : [`${name}\n\n${text}`],
    );
  }

  /** Creates a file. With `id`, it is a renamed file and keeps its identity. */
  create(files: Files, name: string, content = "", id?: string) {
    const text = new Y.Text(content);
    files.set(name, text);
    if (id) keepFileId(text, id);
    this.#created.set(text, { isSaved: false });
  }

  /** Who deleted the file that had this text. */
  enderOf = (text: Y.Text | null) => (text ? this.#enders.get(text) : undefined);
  /** Returns the new name of a file that was renamed, or whose name was taken by a collaborator's file. */
  renamedTo(text: Y.Text, files: Files): string | undefined {
    const id = this.#ended.get(text);
    const renamed = id && [...files].find(([, other]) => other instanceof Y.Text && fileId(other) === id);
    return renamed ? renamed[0] : this.#renamed.get(text);
  }

  /**
   * Applies updates of collaborators. If two people create files with the same name, Yjs keeps one of them on every client, and the author
   * of the other one renames it.
   */
  #take(document: Y.Doc, more: readonly CodeStep[]) {
    const steps = [...(this.#late.get(document) ?? []), ...more];
    this.#late.delete(document);
    const updates = steps.map(({ update }) => update);
    const taken = updates.map((update) => Y.decodeUpdate(update));
    const bringsFiles = taken.some(({ structs }) =>
      structs.some((struct) => struct instanceof Y.Item && struct.content instanceof Y.ContentType),
    );
    const there = filesOf(document);
    const endsFiles = there.some(({ text }) => taken.some(({ ds }) => Y.isDeleted(ds, text._item!.id)));
    // Delays updates that delete files while edits are being sent. The person can keep typing until the server has the edits and reports
    // the file's new name.
    if (endsFiles && this.#outbox.isSending) return void this.#late.set(document, steps);
    const before =
      bringsFiles || endsFiles ? there.map((file) => ({ ...file, id: fileId(file.text), content: file.text.toString() })) : [];
    applyAll(document, updates);
    for (const { files, name, text, content, id } of before) {
      const created = this.#created.get(text);
      if (created && document === this.base && taken.some((update) => holds(update, text))) created.isSaved = true;
      const now = files.get(name);
      if (now === text) continue;
      this.#ended.set(text, id);
      const ender = steps[taken.findIndex(({ ds }) => Y.isDeleted(ds, text._item!.id))]?.by;
      if (ender) this.#enders.set(text, ender);
      // The author of the update knew this file and replaced it on purpose.
      const isMeant = taken.some(({ ds }) => Y.isDeleted(ds, text._item!.id));
      if (!created || !content || !now || isMeant || now.toString() === content) continue;
      const free = freeName(files, name);
      // Otherwise the server has this text and restores the file under the same name.
      if (!created.isSaved) this.create(files, free, content);
      this.#renamed.set(text, free);
      addToast({ title: `Somebody else made ${name} too`, description: `What you wrote is now in ${free}.`, variant: "warning" });
    }
    if (bringsFiles) this.#joinTwins(document);
  }
  /**
   * If two people rename a file at the same time, it exists under both names. The page that created the later name in the alphabet deletes
   * it.
   */
  #joinTwins(document: Y.Doc) {
    const all = filesOf(document);
    for (const { files, name, text } of all) {
      if (!this.#created.has(text)) continue;
      const twin = all.find((other) => other.files === files && other.name < name && fileId(other.text) === fileId(text));
      if (!twin || twin.text.toString() !== text.toString()) continue;
      this.#renamed.set(text, twin.name);
      files.delete(name);
      addToast({
        title: "Somebody else renamed this file too",
        description: `It is called ${twin.name} now.`,
        variant: "warning",
      });
    }
  }
}

const rootOf = (files: Files) => Y.findRootTypeKey(files);

/** The last opened code. If the person loses access to the workspace, their unsaved edits are read from here. */
let last: { workspaceId: string; code: SharedCode } | null = null;
export const unsavedFiles = (workspaceId: string): string[] =>
  last?.workspaceId === workspaceId ? last.code.unsavedFiles() : [];

/** Returns whether the update created the file with this text. */
function holds({ structs }: ReturnType<typeof Y.decodeUpdate>, { _item }: Y.Text): boolean {
  const { client, clock } = _item!.id;
  return structs.some(({ id, length }) => id.client === client && id.clock <= clock && clock < id.clock + length);
}
const filesOf = (document: Y.Doc) =>
  [...document.share.keys()].flatMap((root) => {
    const files = filesIn(document, root);
    return [...files].flatMap(([name, text]) => (text instanceof Y.Text ? [{ files, name, text }] : []));
  });
