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
import { type Outbox, outboxOf, takeOver } from "./outbox.ts";

export type CodeState = {
  phase: "loading" | "ready" | "failed";
  connectionIssue: boolean;
  /** What isn't saved is too much to be kept beyond this page. */
  endsWithPage: boolean;
  /** Why the server refused edits of the code that is shown. */
  refusal: string | null;
  /** The chat whose changes are shown. */
  chatId: number | null;
  /** With what the chat proposes and what people write there. */
  draft: Y.Doc | null;
  /** With what the chat proposes and what its agent is writing. */
  streaming: Y.Doc | null;
  /** The maps that hold files; null until they are known. */
  roots: readonly string[] | null;
};

/** What changed the code, and who did it, where that is known. */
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
  /** From now on a late call does nothing. */
  disable = () => {
    this.#on = null;
  };
}

/**
 * The code of all apps of a workspace, as this page has it: the accepted code, and on top of it the work of the chat on screen.
 * It follows the server, and what is written in its documents goes there by itself.
 */
export class SharedCode {
  readonly base = new Y.Doc();
  #workspaceId: string;
  #outbox: Outbox;
  #overseer: WorkspaceStub | null = null;
  /** Of the last update that came; 0 is none. */
  #version = 0;
  #stop = () => {};
  #chat = NO_CHAT_CODE;
  #draft: Branch | null = null;
  #streaming: Branch | null = null;
  /** Files that were made here, whose texts somebody else's file of the same name can push out. */
  #created = new WeakMap<Y.Text, { isSaved: boolean }>();
  #renamed = new WeakMap<Y.Text, string>();
  /** The ids of files that ended, perhaps to go on under another name. */
  #ended = new WeakMap<Y.Text, string>();
  /** Who ended them, where that is known. */
  #enders = new WeakMap<Y.Text, string>();
  /** What others did, for as long as it waits. */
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

  /** `edited` hears of each edit of the accepted code that was made here, and of what others changed there since. */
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

  /** Follows the code on this object, another one after each reconnect. What is here stays. */
  follow(overseer: WorkspaceStub) {
    this.#stop();
    this.#overseer = overseer;
    const target = new CodeListener({
      update: ({ update, version, by }) => {
        this.#take(this.base, [{ update, by }]);
        // What people write in a chat stands on the accepted code: it goes on where it is.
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
      // Everything that the server said before its answer is heard by then: of chats, that is at the next frame.
      () => this.#calm.ask(),
    );
    takeOver(this.#workspaceId);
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
  /** Tries to save what the server refused. */
  retryRefused = () => this.#outbox.retry(this.#chat.chatId);
  close() {
    this.#stop();
    this.#stop = () => {};
  }

  #ready() {
    // Written before this page was left, and not saved since.
    if (this.#state.phase !== "ready") applyAll(this.base, this.#outbox.missing(null));
    this.#show({ phase: "ready" });
    this.#follow();
    this.#outbox.retry(null);
    void this.#outbox.sendCodeUpdates();
  }

  /** Lays the work of this chat over the accepted code. */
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
        // It keeps the chat that it was made for, whichever is chosen when somebody writes in it.
        draft.document.on("update", (update: Uint8Array, origin: unknown) => {
          if (origin !== SERVER) void this.#outbox.sendCodeUpdates(update, chatId);
        });
      }
      this.#draft = draft;
      this.#streaming = streaming.length ? branchWith(this.#streaming, this.base, [...proposed, ...streaming]) : null;
    }
    this.#show({ chatId, draft: this.#draft?.document ?? null, streaming: this.#streaming?.document ?? null });
  }

  /** The files as the chat on screen has them, where people wrote there and nobody saved it. */
  unsavedFiles(): string[] {
    const { chatId, drafts } = this.#chat;
    if (!this.#draft || (!drafts.length && !this.#outbox.missing(chatId).length)) return [];
    const accepted = new Map(filesOf(this.base).map(({ files, name, text }) => [`${rootOf(files)}/${name}`, text.toString()]));
    return filesOf(this.#draft.document).flatMap(({ files, name, text }) =>
      accepted.get(`${rootOf(files)}/${name}`) === text.toString() ? [] : [`${name}\n\n${text}`],
    );
  }

  /** A new file in one of the documents that are written in. With an id, that file goes on under this name. */
  create(files: Files, name: string, content = "", id?: string) {
    const text = new Y.Text(content);
    files.set(name, text);
    if (id) keepFileId(text, id);
    this.#created.set(text, { isSaved: false });
  }

  /** Who removed the file that had this text. */
  enderOf = (text: Y.Text | null) => (text ? this.#enders.get(text) : undefined);
  /** The name of the file that goes on with this text, since somebody else renamed its file or took its name. */
  renamedTo(text: Y.Text, files: Files): string | undefined {
    const id = this.#ended.get(text);
    const renamed = id && [...files].find(([, other]) => other instanceof Y.Text && fileId(other) === id);
    return renamed ? renamed[0] : this.#renamed.get(text);
  }

  /**
   * Applies what others did. Of two files that were made under one name at once, everybody keeps the same one: whoever made the
   * other one gives it a free name.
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
    // Whoever is writing in a file that others end goes on in it until the server has their words, and says where they are now.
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
      // Who knew the file and replaced it, meant it.
      const isMeant = taken.some(({ ds }) => Y.isDeleted(ds, text._item!.id));
      if (!created || !content || !now || isMeant || now.toString() === content) continue;
      const free = freeName(files, name);
      // The server gives back what it has under the same name.
      if (!created.isSaved) this.create(files, free, content);
      this.#renamed.set(text, free);
      addToast({ title: `Somebody else made ${name} too`, description: `What you wrote is now in ${free}.`, variant: "warning" });
    }
    if (bringsFiles) this.#joinTwins(document);
  }
  /** A file that two people renamed at once has one of the names: whoever gave it the other takes that back. */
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

/** The code that was opened last: whoever loses the workspace takes along what they were writing. */
let last: { workspaceId: string; code: SharedCode } | null = null;
export const unsavedFiles = (workspaceId: string): string[] =>
  last?.workspaceId === workspaceId ? last.code.unsavedFiles() : [];

/** Whether the update brought the file that has this text. */
function holds({ structs }: ReturnType<typeof Y.decodeUpdate>, { _item }: Y.Text): boolean {
  const { client, clock } = _item!.id;
  return structs.some(({ id, length }) => id.client === client && id.clock <= clock && clock < id.clock + length);
}
/** All files of a document. */
const filesOf = (document: Y.Doc) =>
  [...document.share.keys()].flatMap((root) => {
    const files = filesIn(document, root);
    return [...files].flatMap(([name, text]) => (text instanceof Y.Text ? [{ files, name, text }] : []));
  });
