import { RpcTarget } from "capnweb";
import type { ChatListener, ChatMessage, ChatMetadata, ChatStreamEvent } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";

/** One chat as it is now: what was said, and the answer that is being written. */
export type FollowedChat = { title: string; messages: readonly ChatMessage[]; working: boolean; writing: string };

class Listener extends RpcTarget implements ChatListener {
  readonly #chatId: number;
  readonly #change: (change: (chat: FollowedChat) => FollowedChat) => void;
  constructor(chatId: number, change: (change: (chat: FollowedChat) => FollowedChat) => void) {
    super();
    this.#chatId = chatId;
    this.#change = change;
  }
  streamGeneration() {
    this.#change((chat) => ({ ...chat, writing: "" }));
  }
  metadata({ id, title, activeAgent }: ChatMetadata) {
    if (id !== this.#chatId) return;
    const working = activeAgent !== undefined;
    this.#change((chat) => ({ ...chat, title, working, writing: working ? chat.writing : "" }));
  }
  deleted() {}
  draftUpdate() {}
  draftCleared() {}
  message(message: ChatMessage) {
    if (message.chatId === this.#chatId) this.#change((chat) => withMessages(chat, [message]));
  }
  stream(chatId: number, event: ChatStreamEvent) {
    if (chatId !== this.#chatId || event.type !== "textDelta") return;
    this.#change((chat) => ({ ...chat, writing: chat.writing + event.delta }));
  }
}

/** Each message once, in the order they were said. A finished answer takes the place of what was being written. */
function withMessages(chat: FollowedChat, more: readonly ChatMessage[]): FollowedChat {
  const bySequence = new Map([...chat.messages, ...more].map((message) => [message.sequence, message]));
  const messages = [...bySequence.values()].sort((a, b) => a.sequence - b.sequence);
  return { ...chat, messages, writing: more.some(({ author }) => author.type === "agent") ? "" : chat.writing };
}

/** Tells the chat whenever it changes, until the answer is called. */
export function followChat(
  workspace: WorkspaceStub,
  chatId: number,
  show: (chat: FollowedChat) => void,
  fail: (error: unknown) => void,
): () => void {
  let chat: FollowedChat = { title: "", messages: [], working: false, writing: "" };
  let current = true;
  let release = () => {};
  const change = (next: (chat: FollowedChat) => FollowedChat) => {
    if (!current) return;
    chat = next(chat);
    show(chat);
  };
  const failed = (error: unknown) => current && fail(error);
  // Followed first: what is said while the history travels comes twice rather than never.
  workspace.subscribeToChat(new Listener(chatId, change) as never).then((subscription) => {
    release = () => subscription[Symbol.dispose]();
    if (!current) release();
  }, failed);
  (async () => {
    let before: number | undefined;
    do {
      const { messages } = await workspace.getChatHistory(chatId, before);
      // An answer that began after the history was read goes on being written.
      change((now) => ({ ...withMessages(now, messages), writing: now.writing }));
      before = messages[0]?.sequence;
    } while (current && before);
  })().catch(failed);
  return () => {
    current = false;
    release();
  };
}
