/** A person's cloud workspaces: the list, and the object that one is worked on through. */
import type { RpcStub, RpcTarget } from "capnweb";
import type { Answer, Model } from "./account.ts";
import type {
  AgentMode,
  AttachmentReference,
  ChatHistoryPage,
  ChatListener,
  ChatMetadata,
  MessageCapsule,
  MessageFormat,
  SlashCommand,
  SlashCommandRequest,
} from "./chat.ts";
import type { Gatekeeper, Subscription } from "./connections.ts";

export type BrimloSummary = {
  id: string;
  /** May be empty. */
  title: string;
  pinned: boolean;
  lastActive: Date;
  /** Present when another person shares the workspace. */
  owner?: { id: string; name: string };
};

export type BrimloMetadata = { id: string; title: string; pinned: boolean; created: Date; lastActive: Date };

/** How a kind of output is named and drawn. */
export type OutputKind = { id: string; noun: string; plural: string; icon: string };

/** A kind of output that this deployment offers, backed by a blueprint. */
export type OutputFormat = { blueprintId: string; requiresSetup: boolean; description?: string; output: OutputKind };

/** A template that this person made, or keeps in their library. */
export type OwnBlueprint = { id: string; title?: string; lastUpdated: Date };
export type LibraryBlueprint = { id: string; metadata: { title: string }; addedAt: Date };

/** A message in which the searched words occur. */
export type ChatSearchHit = { chatId: number; sequence: number; title: string; snippet: string; lastActive: Date };

/** Something that an agent made in a workspace. */
export type OutputEntry = {
  workspaceId: string;
  workpieceId: number;
  title: string;
  workspaceTitle: string;
  lastActive: Date;
  owner?: { name: string };
  role?: string;
  output?: OutputKind;
};

/** Release it when it is no longer needed; the workspace itself stays. */
export interface Workspace extends RpcTarget {
  getMetadata(): Answer<BrimloMetadata>;
  setTitle(title: string): Answer<void>;
  setPinned(pinned: boolean): Answer<void>;
  /** Deletes the workspace with its chats and files. */
  deleteSelf(): Answer<void>;

  listModels(): Answer<Model[]>;
  listSlashCommands(): Answer<SlashCommand[]>;
  /** Null when the account is gone or may not reach the address. */
  newGatekeeper(accountId: string, resourceUrl: string): Answer<Gatekeeper | null>;

  uploadChatAttachment(
    file: { mimeType: string; content: Uint8Array; name?: string },
    modelId?: string | null,
  ): Answer<AttachmentReference>;
  /** Deletes a file that no message carries yet; any other stays. */
  deleteChatAttachment(id: string): Answer<void>;
  getChatAttachmentContent(chatId: number, attachmentId: string): Answer<Uint8Array>;

  /** Starts a chat with its first message, and answers its number. */
  newChat(
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentReference[] | null,
    formats?: MessageFormat[] | null,
    agentMode?: AgentMode | null,
    agentId?: string | null,
  ): Answer<number>;
  sendChatMessage(
    chatId: number,
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentReference[] | null,
    formats?: MessageFormat[] | null,
  ): Answer<void>;
  listChats(): Answer<ChatMetadata[]>;
  /** Newest first. */
  searchChats(query: string): Answer<ChatSearchHit[]>;
  /** The newest page of a chat, or the page that ends just before a sequence. */
  getChatHistory(chatId: number, beforeSequence?: number): Answer<ChatHistoryPage>;
  /** Replays what came after the given time, then tells every change, until the subscription is released. */
  subscribeToChat(listener: RpcStub<ChatListener>, lastMessageTimestamp?: Date | null): Answer<Subscription>;
  setChatMode(chatId: number, mode: AgentMode): Answer<void>;
  /** Cuts the chat back so that it ends before the sequence. */
  rewindChat(chatId: number, sequence: number): Answer<void>;
  /** Lets the model answer the chat's current messages again. */
  retryAgent(chatId: number, modelId: string | null): Answer<void>;
  stopAgent(chatId: number): Answer<void>;
}
