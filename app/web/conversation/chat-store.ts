/**
 * State of all chats of an open workspace. The state is mutated in place, and subscribers are notified at most once per animation frame.
 * This keeps fast streaming cheap in long chats.
 */
import { RpcStub, RpcTarget } from "capnweb";
import type {
  ActionRecord,
  ChatAuthor,
  ChatHistoryPage,
  ChatListener,
  ChatMessage,
  ChatMetadata,
  ChatStreamEvent,
  CompactionBoundary,
  OutputKind,
  WorkpieceFile,
} from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { holdSubscription } from "../foundation/subscriptions.ts";
import { addToast } from "../ui/index.ts";
import { isKnownMessage } from "./known-messages.ts";

export type StreamingToolCall = {
  toolCallId: string;
  toolName?: string;
  code: string;
  output: string;
  finished: boolean;
  outputFormat?: OutputKind;
  target?: string;
};

/** Partial answer of a running turn: text, reasoning and tool calls that the server hasn't saved as messages yet. */
export type ChatStreamState = {
  text: string;
  reasoning: string;
  reasoningStartedAt: number | null;
  /** Thinking time in ms; null while the agent is still thinking. */
  reasoningMs: number | null;
  compacting: boolean;
  /** Time in ms at which a busy model is retried; 0 if the model isn't busy. */
  busyUntil: number;
  toolCalls: StreamingToolCall[];
  /** Updates of the code that the agent is writing, applied after the proposed changes. */
  codeUpdates: Uint8Array[];
  activeEditingFile: WorkpieceFile | null;
};
export const newStream = (): ChatStreamState => ({
  text: "",
  reasoning: "",
  reasoningStartedAt: null,
  reasoningMs: null,
  compacting: false,
  busyUntil: 0,
  toolCalls: [],
  codeUpdates: [],
  activeEditingFile: null,
});

/** Unsaved code edits in a chat. */
export type DraftEntry = { timestamp: Date; author: ChatAuthor; update: Uint8Array };

/** Chat entry for discarded changes. */
export type Discarded = Extract<ChatMessage, { type: "revert" }>;

export type Chat = {
  metadata: ChatMetadata | null;
  /** Messages by sequence. Null until the first page is requested or a message arrives through the subscription. */
  messages: Map<number, ChatMessage> | null;
  /** The newest page of messages has loaded. */
  loaded: boolean;
  loadingEarlier: boolean;
  compactions: CompactionBoundary[];
  drafts: DraftEntry[];
  stream: ChatStreamState | null;
  /** Names of the files that the agent has written in its current or last turn. */
  writtenFiles: Set<string>;
  /** Thinking time in seconds by message sequence. */
  thought: Map<number, number>;
  /** Incremented whenever the messages change. Use it as the cache key for values computed from them. */
  revision: number;
};

export type ChatEvents = {
  /** A chat was deleted. It may be the one on screen. */
  deleted: (chatId: number, drafts: DraftEntry[]) => void;
  /** A person discarded changes. */
  discarded: (entry: Discarded) => void;
  code: (chatId: number, code: string | null) => void;
  /** A tool call finished that may have changed what apps show. */
  appsChanged: () => void;
  /** A turn ended in which the agent worked on apps. */
  appsWorkedOn: (chatId: number) => void;
  verify: (chatId: number, requestId: string, brimloId: number) => void;
};

const CHANGES_APPS = new Set(["executeCode", "generateImage", "drawDiagram", "findImage"]);
const WORKS_ON_APPS = new Set([...CHANGES_APPS, "writeFile", "editFile", "setBrimloBinding"]);

/** RPC target for the server. It exposes only the methods of `ChatListener`, not the whole store. */
class Listener extends RpcTarget implements ChatListener {
  #on: ChatListener | null;
  constructor(on: ChatListener) {
    super();
    this.#on = on;
  }
  /** Ignores calls that arrive after the subscription has ended. */
  cancel() {
    this.#on = null;
  }
  streamGeneration(generation: number) {
    this.#on?.streamGeneration(generation);
  }
  metadata(chat: ChatMetadata) {
    this.#on?.metadata(chat);
  }
  deleted(chatId: number) {
    this.#on?.deleted(chatId);
  }
  draftUpdate(chatId: number, timestamp: Date, author: ChatAuthor, update: Uint8Array) {
    this.#on?.draftUpdate(chatId, timestamp, author, update);
  }
  draftCleared(chatId: number) {
    this.#on?.draftCleared(chatId);
  }
  message(message: ChatMessage) {
    this.#on?.message(message);
  }
  stream(chatId: number, event: ChatStreamEvent) {
    this.#on?.stream(chatId, event);
  }
}

export class ChatStore {
  readonly chats = new Map<number, Chat>();
  /** The list of chats has loaded. */
  listed = false;
  listFailed = false;
  /** Workspace stub of the current session; replaced after each reconnect. */
  overseer: WorkspaceStub | null = null;
  #events: () => ChatEvents;
  #listeners = createListeners();
  #version = 0;
  #actions: ReadonlyMap<number, ActionRecord> = new Map();
  #generation: number | null = null;
  #newest: Date | null = null;
  /**
   * Counter value of the last pushed event for each chat and message. A response whose request started before that event is older and must
   * not overwrite it.
   */
  #told = new Map<string, number>();
  #tellings = 0;
  #release = () => {};
  #frame = oncePerFrame(() => {
    this.#version++;
    this.#listeners.tell();
  });

  constructor(events: () => ChatEvents) {
    this.#events = events;
  }

  subscribe = this.#listeners.subscribe;
  version = () => this.#version;
  #changed(chat?: Chat) {
    if (chat) chat.revision++;
    this.#frame.ask();
  }

  chat(id: number): Chat {
    let chat = this.chats.get(id);
    if (!chat) {
      chat = {
        metadata: null,
        messages: null,
        loaded: false,
        loadingEarlier: false,
        compactions: [],
        drafts: [],
        stream: null,
        writtenFiles: new Set(),
        thought: new Map(),
        revision: 0,
      };
      this.chats.set(id, chat);
    }
    return chat;
  }

  /**
   * Subscribes to the chats of this workspace stub and ends the previous subscription. Loaded chats stay visible while the new subscription
   * starts.
   */
  follow(overseer: WorkspaceStub) {
    this.close();
    this.overseer = overseer;
    const target = new Listener(this.#heard);
    const listener = new RpcStub(target);
    const subscription = overseer.subscribeToChat(listener as never, this.#newest);
    const known = new Set([...this.chats.values()].flatMap(({ drafts }) => drafts));
    const onOpened = () => {
      // The server has sent the current drafts again. The others were discarded while this page was disconnected.
      for (const chat of this.chats.values())
        if (chat.drafts.length) chat.drafts = chat.drafts.filter((draft) => !known.has(draft));
      this.#changed();
    };
    this.#release = holdSubscription({ listener, subscription, onOpened, stop: () => target.cancel() }, (error) => {
      console.error("Failed to subscribe to chats:", error);
      addToast({ title: "Unable to load conversations", variant: "error" });
    });
    void this.loadList();
  }
  close() {
    this.#release();
    this.#release = () => {};
    this.#frame.cancel();
  }

  #hear(what: string) {
    this.#told.set(what, ++this.#tellings);
  }
  #wasToldSince(asked: number, what: string) {
    return (this.#told.get(what) ?? 0) > asked;
  }

  async loadList() {
    const { overseer } = this;
    if (!overseer) return;
    const asked = this.#tellings;
    const before = new Set(this.chats.keys());
    this.listFailed = false;
    try {
      const list = await overseer.listChats();
      if (overseer !== this.overseer) return;
      const there = new Set(list.map(({ id }) => id));
      // Chats that were deleted while there was no subscription.
      for (const id of before) if (!there.has(id)) this.#delete(id);
      for (const metadata of list) if (!this.#wasToldSince(asked, `${metadata.id}`)) this.#metadata(metadata);
      this.listed = true;
    } catch (error) {
      if (overseer !== this.overseer) return;
      console.error("Failed to list chats:", error);
      // After a connection error, the next session loads the list again.
      this.listFailed = !isConnectionError(error) && !this.listed;
    }
    this.#changed();
  }

  /** Loads the newest page of a chat. Rejects if the chat doesn't exist. */
  async open(id: number) {
    const chat = this.chat(id);
    if (chat.loaded || !this.overseer) return;
    const asked = this.#tellings;
    const page = await this.overseer.getChatHistory(id);
    this.#merge(chat, page, asked);
    chat.loaded = true;
    const last = page.messages.at(-1)?.timestamp;
    if (last && (!this.#newest || last > this.#newest)) this.#newest = last;
    this.#changed(chat);
  }

  static earliest = (chat: Chat) => Math.min(...(chat.messages?.keys() ?? []), Number.POSITIVE_INFINITY);
  hasEarlier(chat: Chat) {
    const first = ChatStore.earliest(chat);
    return chat.loaded && Number.isFinite(first) && first > 0;
  }
  async loadEarlier(id: number) {
    const chat = this.chat(id);
    if (chat.loadingEarlier || !this.overseer || !this.hasEarlier(chat)) return;
    chat.loadingEarlier = true;
    this.#changed();
    const asked = this.#tellings;
    try {
      this.#merge(chat, await this.overseer.getChatHistory(id, ChatStore.earliest(chat)), asked);
    } catch (error) {
      console.error("Failed to load earlier messages:", error);
      if (!isConnectionError(error)) addToast({ title: "Failed to load earlier messages", variant: "error" });
      throw error;
    } finally {
      chat.loadingEarlier = false;
      this.#changed(chat);
    }
  }
  async #reload(id: number) {
    const asked = this.#tellings;
    try {
      const page = await this.overseer?.getChatHistory(id);
      const chat = this.chats.get(id);
      if (!page || !chat) return;
      this.#merge(chat, page, asked);
      this.#changed(chat);
    } catch {
      // Keep the loaded messages. The next session refreshes them.
    }
  }
  #merge(chat: Chat, { messages, compacted }: ChatHistoryPage, asked: number) {
    chat.messages ??= new Map();
    for (const message of messages) {
      if (!this.#wasToldSince(asked, `${message.chatId}/${message.sequence}`)) chat.messages.set(message.sequence, message);
    }
    if (!compacted) return;
    const others = chat.compactions.filter(({ to }) => to !== compacted.to);
    chat.compactions = [...others, compacted].sort((a, b) => a.to - b.to);
  }

  /** Returns the loaded messages in order, each action with its current state. Skips messages that this page can't show. */
  messagesOf(chat: Chat): ChatMessage[] {
    return [...(chat.messages?.values() ?? [])]
      .filter(isKnownMessage)
      .sort((a, b) => a.sequence - b.sequence)
      .map((message) => this.#asDecided(message));
  }
  #asDecided(message: ChatMessage): ChatMessage {
    const known = message.type === "action" && this.#actions.get(message.actionId);
    // The chat and the list of actions update independently. Once either says that an action is decided, it never becomes pending again.
    if (!known || (known.state === "pending" && message.actionLog.state !== "pending")) return message;
    return { ...message, actionLog: known };
  }
  /** Applies the workspace's list of actions. The server reports every decision there, but not always in the chat. */
  showActions(records: readonly ActionRecord[]) {
    this.#actions = new Map(records.map((record) => [record.id, record]));
    for (const chat of this.chats.values()) this.#changed(chat);
  }

  /** Applies a change that this page made itself, without waiting for the server. */
  patch(id: number, change: Partial<ChatMetadata>) {
    const chat = this.chats.get(id);
    if (chat?.metadata) chat.metadata = { ...chat.metadata, ...change };
    this.#changed();
  }

  async rename(id: number, title: string) {
    if (!this.overseer) return;
    try {
      await this.overseer.setChatTitle(id, title);
      this.patch(id, { title });
      addToast({ title: "Chat title updated successfully", variant: "success" });
    } catch (error) {
      console.error("Failed to update chat title:", error);
      addToast({ title: "Failed to update chat title", variant: "error" });
    }
  }

  #delete(id: number) {
    const drafts = this.chats.get(id)?.drafts ?? [];
    this.chats.delete(id);
    this.#events().deleted(id, drafts);
    this.#changed();
  }

  /** Removes the unfinished tool calls of an answer, and clears the streamed code that is on screen for them. */
  #endCalls(id: number) {
    const stream = this.chats.get(id)?.stream;
    if (!stream) return;
    const calls = stream.toolCalls;
    stream.toolCalls = [];
    if (calls.some(({ toolName, finished }) => toolName === "executeCode" && !finished)) this.#events().code(id, null);
  }

  #endAnswer(id: number) {
    this.#endCalls(id);
    this.chat(id).stream = null;
  }

  #metadata(next: ChatMetadata) {
    const chat = this.chat(next.id);
    const before = chat.metadata;
    if (!before?.activeAgent && next.activeAgent) chat.writtenFiles.clear();
    if (before?.activeAgent && !next.activeAgent) {
      this.#endAnswer(next.id);
      const said = this.messagesOf(chat);
      const turn = said.slice(said.findLastIndex(({ type, author }) => type === "message" && author.type === "user") + 1);
      const calls = turn.flatMap((entry) => (entry.type === "message" && entry.toolCalls) || []);
      if (calls.some(({ toolName }) => WORKS_ON_APPS.has(toolName))) this.#events().appsWorkedOn(next.id);
    }
    const { compactedTo = -1 } = next;
    const known = chat.compactions.some(({ to }) => to === compactedTo);
    chat.compactions = chat.compactions.filter(({ to }) => to <= compactedTo);
    let reload = chat.loaded && (next.compactedTo === undefined ? before?.compactedTo !== undefined : !known);
    const { historyRevision, rewoundFrom } = next;
    if (before && historyRevision !== undefined && historyRevision !== before.historyRevision && rewoundFrom !== undefined) {
      for (const sequence of chat.messages?.keys() ?? []) if (sequence >= rewoundFrom) chat.messages?.delete(sequence);
      this.#endAnswer(next.id);
      reload = chat.loaded;
    }
    chat.metadata = next;
    this.#changed(chat);
    if (reload) void this.#reload(next.id);
  }

  #heard = {
    streamGeneration: (generation) => {
      // The server restarted: partial answers of the previous run will never be completed.
      if (this.#generation !== null && this.#generation !== generation) {
        for (const id of this.chats.keys()) this.#endAnswer(id);
      }
      this.#generation = generation;
      this.#changed();
    },
    metadata: (next) => {
      this.#hear(`${next.id}`);
      this.#metadata(next);
    },
    deleted: (id) => {
      this.#hear(`${id}`);
      this.#delete(id);
    },
    draftUpdate: (id, timestamp, author, update) => {
      const chat = this.chat(id);
      const others = chat.drafts.filter((entry) => entry.timestamp.getTime() !== timestamp.getTime());
      chat.drafts = [...others, { timestamp, author, update }].sort((a, b) => Number(a.timestamp) - Number(b.timestamp));
      this.#changed();
    },
    draftCleared: (id) => {
      this.chat(id).drafts = [];
      this.#changed();
    },
    message: (message) => {
      this.#hear(`${message.chatId}/${message.sequence}`);
      this.#message(message);
    },
    stream: (id, event) => this.#stream(id, event),
  } as ChatListener;

  #message(message: ChatMessage) {
    const chat = this.chat(message.chatId);
    chat.messages ??= new Map();
    const isKnown = chat.messages.has(message.sequence);
    chat.messages.set(message.sequence, message);
    if (!this.#newest || message.timestamp > this.#newest) this.#newest = message.timestamp;
    if (message.type === "changes" && message.author.type === "user") {
      chat.drafts = chat.drafts.filter(({ timestamp }) => timestamp > message.timestamp);
    }
    // The saved message replaces the streamed text.
    const { stream } = chat;
    if (stream && (message.type === "message" || message.type === "error")) {
      if (message.type === "message" && message.reasoning) {
        closeReasoning(stream);
        if (stream.reasoningMs !== null) chat.thought.set(message.sequence, stream.reasoningMs / 1000);
      }
      this.#endCalls(message.chatId);
      const empty: Partial<ChatStreamState> = { text: "", reasoning: "", reasoningStartedAt: null, reasoningMs: null };
      Object.assign(stream, empty);
    }
    if (stream && (message.type === "changes" || message.type === "error")) {
      stream.codeUpdates = [];
      stream.activeEditingFile = null;
    }
    this.#changed(chat);
    if (message.type === "revert") {
      this.#events().appsChanged();
      if (!isKnown) this.#events().discarded(message);
    }
  }

  #stream(id: number, event: ChatStreamEvent) {
    if (event.type === "verifyApp") return this.#events().verify(id, event.requestId, event.brimloId);
    const chat = this.chat(id);
    chat.stream ??= newStream();
    const { stream } = chat;
    stream.busyUntil = 0;
    const call = (toolCallId: string, toolName?: string) => {
      let found = stream.toolCalls.find((item) => item.toolCallId === toolCallId);
      if (!found) {
        found = { toolCallId, code: "", output: "", finished: false };
        stream.toolCalls.push(found);
      }
      if (toolName) found.toolName = toolName;
      return found;
    };
    switch (event.type) {
      case "modelBusy":
        this.#endCalls(id);
        Object.assign(stream, newStream(), { compacting: stream.compacting, busyUntil: Date.now() + event.seconds * 1_000 });
        break;
      case "compacting":
        stream.compacting = true;
        break;
      case "compacted":
        stream.compacting = false;
        if (event.nothingToCompact) addToast({ title: "Nothing to compact — there are no earlier messages to summarize." });
        break;
      case "textDelta":
        stream.text += event.delta;
        closeReasoning(stream);
        break;
      case "reasoningDelta":
        stream.reasoning += event.delta;
        stream.reasoningStartedAt ??= Date.now();
        break;
      case "toolCallStarted":
        closeReasoning(stream);
        call(event.toolCallId, event.toolName);
        break;
      case "toolCodeDelta": {
        const running = call(event.toolCallId);
        running.code += event.delta;
        if (running.toolName === "executeCode") this.#events().code(id, running.code);
        break;
      }
      case "toolOutputDelta":
        call(event.toolCallId).output += event.delta;
        break;
      case "toolCallFinished": {
        const done = call(event.toolCallId);
        done.finished = true;
        if (done.toolName === "executeCode") this.#events().code(id, null);
        if (CHANGES_APPS.has(done.toolName ?? "")) this.#events().appsChanged();
        break;
      }
      case "toolCallOutputFormat":
        call(event.toolCallId).outputFormat = event.output;
        break;
      case "toolCallTarget":
        call(event.toolCallId).target = event.file.filename;
        break;
      case "setActiveFile":
        stream.activeEditingFile = event.file ?? null;
        if (event.file) chat.writtenFiles.add(event.file.filename);
        break;
      case "codeReset":
        stream.codeUpdates = [];
        break;
      case "codeUpdate":
        stream.codeUpdates = [...stream.codeUpdates, event.update];
        break;
    }
    this.#changed();
  }
}

function closeReasoning(stream: ChatStreamState) {
  if (stream.reasoningStartedAt !== null) stream.reasoningMs ??= Date.now() - stream.reasoningStartedAt;
}
