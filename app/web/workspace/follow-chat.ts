/*
 * Turns the server's calls about one chat into complete snapshots for the page. A listener on the
 * subscription, the chat list and the paged history all feed the same follower, which merges them
 * in maps and hands over a new snapshot after a change. Code of running tool calls takes a
 * separate path and goes straight to its own callback. Once the returned function is called,
 * nothing more is told, even if requests are still under way.
 */
import { RpcStub, RpcTarget } from "capnweb";
import type { ChatListener, ChatMessage, ChatMetadata, ChatStreamEvent, WorkpieceFile } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { ChatReports } from "./chat-reports.ts";

/** One chat as it is now: what was said, the answer that is being written, and what the page beside it follows. */
export type FollowedChat = { title: string; messages: readonly ChatMessage[]; writing: string; reports: ChatReports };

type Told = {
  show: (chat: FollowedChat) => void;
  fail: (error: unknown) => void;
  /** All the code of the agent's running call; null when it is over. */
  code: (code: string | null) => void;
};

class Follower extends RpcTarget implements ChatListener {
  readonly #chatId: number;
  readonly #told: Told;
  #chats = new Map<number, ChatMetadata>();
  #listed = false;
  #messages = new Map<number, ChatMessage>();
  #writing = "";
  /**
   * Code received so far, by tool call id, so that deltas of parallel calls don't mix.
   */
  #code = new Map<string, string>();
  #activeFile: WorkpieceFile | null = null;
  #over = false;

  constructor(chatId: number, told: Told) {
    super();
    this.#chatId = chatId;
    this.#told = told;
  }
  /** The chats that there were when the page came. */
  list(chats: readonly ChatMetadata[]) {
    for (const chat of chats) this.#chats.set(chat.id, chat);
    this.#listed = true;
    this.#show();
  }
  end() {
    this.#over = true;
  }
  add(messages: readonly ChatMessage[]) {
    // Keyed by sequence, so a message that comes from both the history and the subscription is
    // kept once. Pages may arrive in any order, because the snapshot is sorted.
    for (const message of messages) this.#messages.set(message.sequence, message);
    this.#show();
  }
  streamGeneration() {
    this.#writing = "";
  }
  metadata(chat: ChatMetadata) {
    // Other chats are stored too, since the reports cover the ids and proposed changes of all
    // chats.
    this.#chats.set(chat.id, chat);
    if (chat.id === this.#chatId && !chat.activeAgent) this.#stopped();
    this.#show();
  }
  deleted(chatId: number) {
    this.#chats.delete(chatId);
    this.#show();
  }
  draftUpdate() {}
  draftCleared() {}
  message(message: ChatMessage) {
    if (message.chatId !== this.#chatId) return;
    // A finished answer takes the place of what was being written.
    if (message.author.type === "agent") this.#writing = "";
    this.add([message]);
  }
  stream(chatId: number, event: ChatStreamEvent) {
    // The check for the end is needed here because code deltas don't pass through the one in
    // #show.
    if (chatId !== this.#chatId || this.#over) return;
    switch (event.type) {
      case "textDelta":
        this.#writing += event.delta;
        break;
      case "toolCodeDelta": {
        // The listener gets the whole code each time: deltas "ab" and "c" are told as "ab", then
        // "abc".
        const code = (this.#code.get(event.toolCallId) ?? "") + event.delta;
        this.#code.set(event.toolCallId, code);
        this.#told.code(code);
        return;
      }
      case "toolCallFinished":
        // Only a call that has streamed code reports null. Other finished calls change nothing.
        if (this.#code.delete(event.toolCallId)) this.#told.code(null);
        return;
      case "setActiveFile":
        this.#activeFile = event.file ?? null;
        break;
      default:
        return;
    }
    this.#show();
  }
  #stopped() {
    this.#writing = "";
    this.#activeFile = null;
  }
  #show() {
    if (this.#over) return;
    // Undefined until the list or the chat's metadata arrives; until then the title is empty and
    // the agent counts as inactive.
    const chat = this.#chats.get(this.#chatId);
    this.#told.show({
      title: chat?.title ?? "",
      messages: [...this.#messages.values()].sort((a, b) => a.sequence - b.sequence),
      writing: this.#writing,
      reports: {
        chatIds: this.#listed ? [...this.#chats.keys()] : null,
        agentActive: chat?.activeAgent !== undefined,
        activeFile: this.#activeFile,
        anyProposed: [...this.#chats.values()].some(({ hasProposedChanges }) => hasProposedChanges),
        proposed: Boolean(chat?.hasProposedChanges),
      },
    });
  }
}

/** Tells the chat whenever it changes, until the answer is called. */
export function followChat(workspace: WorkspaceStub, chatId: number, told: Told): () => void {
  const follower = new Follower(chatId, told);
  const listener = new RpcStub(follower);
  let over = false;
  // Does nothing until the subscription exists. If the chat is closed earlier, the subscription is
  // disposed as soon as it arrives.
  let release = () => {};
  const failed = (error: unknown) => !over && told.fail(error);
  // Followed first: what is said while the history travels comes twice rather than never.
  workspace.subscribeToChat(listener as never).then((subscription) => {
    release = () => subscription[Symbol.dispose]();
    if (over) release();
  }, failed);
  workspace.listChats().then((chats) => follower.list(chats), failed);
  (async () => {
    // Sequence of the last page's first message: after a page with 41 to 60, the next request
    // passes 41. An empty page leaves it undefined and ends the loop, as does sequence 0.
    let before: number | undefined;
    do {
      const { messages } = await workspace.getChatHistory(chatId, before);
      follower.add(messages);
      before = messages[0]?.sequence;
    } while (!over && before);
  })().catch(failed);
  return () => {
    over = true;
    follower.end();
    release();
    listener[Symbol.dispose]();
  };
}
