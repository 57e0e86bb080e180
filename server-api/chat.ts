/** The records of a workspace's chats, as the server sends them. */
import type { RpcTarget } from "capnweb";
import type { Answer } from "./account.ts";
import type { GatekeeperDescription } from "./connections.ts";

export type AgentMode = "chat" | "build" | "agent";

export type ChatAuthor = { type: "user" | "agent" | "brimlo"; id: string; name: string };

export type ChatMetadata = {
  /** Chat 0 is the workspace's first. */
  id: number;
  title: string;
  lastActive: Date;
  mode?: AgentMode;
  /** Present while an agent works in the chat; its `id` is the model's. */
  activeAgent?: { id: string };
  hasProposedChanges?: boolean;
  /** Messages from here on are kept in full; the ones before are summarised. */
  compactedTo?: number;
  /** A new revision that comes with `rewoundFrom` says that the chat now ends before that sequence. */
  historyRevision?: number;
  rewoundFrom?: number;
  totalTokens?: number;
  totalCost?: number;
  agentName?: string;
  spawnerName?: string;
};

/** A connection mentioned in a message; position and length are those of its "[0]", "[1]", … in the text. */
export type MessageCapsule = {
  position: number;
  length: number;
  gatekeeperId: string;
  description: GatekeeperDescription;
  vendorId?: string;
};

/** An output format mentioned in a message; position and length are those of its noun in the text. */
export type MessageFormat = { position: number; length: number; noun: string; icon: string };

export type SlashSelection = { builtin?: boolean; gatekeeperId?: string; commandId: string };

export type SlashCommand = {
  /** Shown after "/". */
  name: string;
  description: string;
  providerLabel: string;
  resourceLabel?: string;
  selection: SlashSelection;
};

export type SlashCommandRequest = { id: SlashSelection; args: string; commandPosition?: number };

/** What `uploadChatAttachment` answers and a message passes on. */
export type AttachmentReference = { id: string };

/** Pictures carry their content while an answer has room; any other is asked for with `getChatAttachmentContent`. */
export type ChatAttachment = { id: string; name: string; mimeType: string; size: number; content?: Uint8Array };

export type AgentToolCall = { toolCallId: string; toolName: string; input: unknown; output?: unknown; error?: string };

type ChatEntry = { chatId: number; sequence: number; timestamp: Date; author: ChatAuthor };

export type ChatMessage = ChatEntry &
  (
    | {
        type: "message";
        message: string;
        reasoning?: string;
        toolCalls?: AgentToolCall[];
        capsules?: MessageCapsule[];
        formats?: MessageFormat[];
        attachments?: ChatAttachment[];
        /** The slash command whose text for the agent this is. */
        generatedBySlashCommandSequence?: number;
      }
    | { type: "slashCommand"; skillName: string; request: SlashCommandRequest }
    /** `code` "usage_limit": the account is out of AI tokens. */
    | { type: "error"; message: string; code?: string }
  );

export type ChatHistoryPage = {
  /** Ascending by sequence. */
  messages: ChatMessage[];
};

/** What is told of an answer while it is being written. */
export type ChatStreamEvent = { type: "textDelta"; delta: string } | { type: "reasoningDelta"; delta: string };

/** Called by the server for every chat of the workspace, for as long as the subscription lives. */
export interface ChatListener extends RpcTarget {
  /** A number other than the last one says that partial answers are gone. */
  streamGeneration(generation: number): Answer<void>;
  metadata(chat: ChatMetadata): Answer<void>;
  deleted(chatId: number): Answer<void>;
  message(message: ChatMessage): Answer<void>;
  stream(chatId: number, event: ChatStreamEvent): Answer<void>;
}
