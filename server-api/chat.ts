/** Chats of a workspace: metadata, messages and live events. */
import type { RpcTarget } from "capnweb";
import type { ActionRecord } from "./actions.ts";
import type { OutputKind } from "./apps.ts";
import type { GatekeeperDescription } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";

export type Model = {
  id: string;
  name: string;
  type: string;
  /** False for models that the person added. */
  builtIn?: boolean;
};

export type AgentMode = "chat" | "build" | "agent";

export type ChatAuthor = { type: "user" | "agent" | "brimlo"; id: string; name: string };

export type ChatMetadata = {
  /** 0 is the workspace's first chat. */
  id: number;
  title: string;
  lastActive: Date;
  mode?: AgentMode;
  /** Set while an agent is working in the chat. `id` is the id of its model. */
  activeAgent?: { id: string };
  hasProposedChanges?: boolean;
  /** Ids of the apps that the proposed changes affect. */
  changedApps?: number[];
  /** Compaction: messages before this sequence were replaced by a summary. */
  compactedTo?: number;
  /** Changes when messages are removed. Together with `rewoundFrom`, all messages from that sequence on were deleted. */
  historyRevision?: number;
  rewoundFrom?: number;
  totalTokens?: number;
  totalCost?: number;
  agentName?: string;
  spawnerName?: string;
};

/** A connection mentioned in a message. `position` and `length` locate its placeholder ("[0]", "[1]", …) in the text. */
export type MessageCapsule = {
  position: number;
  length: number;
  gatekeeperId: string;
  description: GatekeeperDescription;
  vendorId?: string;
};

/** An output format mentioned in a message. `position` and `length` locate its noun in the text. */
export type MessageFormat = { position: number; length: number; noun: string; icon: string };

export type SlashSelection = { builtin?: boolean; gatekeeperId?: string; commandId: string };

export type SlashCommand = {
  /** Typed after "/" to call the command. */
  name: string;
  description: string;
  providerLabel: string;
  resourceLabel?: string;
  selection: SlashSelection;
};

export type SlashCommandRequest = { id: SlashSelection; args: string; commandPosition?: number };

/** Part of a file, in bytes. */
export type FilePart = { from: number; length: number };

/** Returned by `uploadChatAttachment`, passed to `sendChatMessage`. */
export type AttachmentRef = { id: string };

/** Load the content with `getChatAttachmentContent`. Older servers include it for images. */
export type ChatAttachment = { id: string; name: string; mimeType: string; size: number; content?: Uint8Array };

/** A finished tool call. `error` is set if the call failed. */
export type AgentToolCall = {
  toolCallId: string;
  toolName: string;
  input: Record<string, unknown>;
  /** Text. For `createBrimlo`, the id of the new app. */
  output?: string | { brimloId: number };
  error?: string;
};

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
        /** Sequence of the slash command that this message was expanded from. */
        generatedBySlashCommandSequence?: number;
      }
    | { type: "slashCommand"; skillName: string; request: SlashCommandRequest }
    /**
     * Proposed code changes, as an update of the workspace's code document. They take effect when a `merge` accepts them. `wereAccepted`:
     * an undone `merge` turned them back into proposed changes.
     */
    | {
        type: "changes";
        update: Uint8Array;
        createdBrimlos?: { brimloId: number; title: string }[];
        wereAccepted?: true;
      }
    /** All proposed changes up to `mergeThrough` were accepted. `version` is the resulting version of the code. */
    | { type: "merge"; mergeThrough: number; version: number; undone?: true; entries?: ChangedEntries }
    /**
     * All proposed changes from `revertFrom` on were discarded. `wrote` lists people whose own edits were among them and can be restored
     * once.
     */
    | { type: "revert"; revertFrom: number; wrote?: ChatAuthor[]; undone?: true }
    | { type: "action"; actionId: number; actionLog: ActionRecord }
    | {
        type: "connectionRequest";
        requestId: string;
        state: "pending" | "accepted" | "denied";
        /** Only with "denied": the agent was stopped or the server ended before the person decided. */
        interrupted?: boolean;
        vendorId: string;
        vendorName: string;
        vendorLogoUrl?: string;
        resourceUrl?: string;
        resourceUrlPattern?: string;
        resourceTitle?: string;
        reason?: string;
      }
    /** An app called the agent. */
    | { type: "agentCallback"; methodName: string; argsSummary?: string }
    | { type: "useBrimlo" }
    /** `code` is "usage_limit" if the account has no AI tokens left. */
    | { type: "error"; message: string; code?: string }
  );

/**
 * Part of a `merge` without code changes: an agent changed an app's data, or the data was replaced. Undoing the merge restores the previous
 * data, and undoing it again redoes the change.
 */
export type ChangedEntries = {
  brimloId: number;
  title: string;
  /** The data belongs to the chat's version of the app. */
  ofChat?: true;
  setAside?: true;
};

/** Compaction: the agent reads `summary` instead of all messages before `to`. */
export type CompactionBoundary = {
  /** The first sequence that wasn't summarised. */
  to: number;
  summary: string;
  /** Code changes from the summarised messages that are still only proposed, as one update. */
  proposedChanges?: Uint8Array;
};

export type ChatHistoryPage = {
  /** Ascending by sequence. */
  messages: ChatMessage[];
  compacted?: CompactionBoundary;
};

export type WorkpieceFile = { workpieceId: number; filename: string };

/** Live events of an agent's turn. The server doesn't repeat events whose result is already stored as a message. */
export type ChatStreamEvent =
  | { type: "textDelta"; delta: string }
  | { type: "reasoningDelta"; delta: string }
  | { type: "toolCallStarted"; toolCallId: string; toolName: string }
  /** A piece of the code that the tool call will run. */
  | { type: "toolCodeDelta"; toolCallId: string; delta: string }
  | { type: "toolOutputDelta"; toolCallId: string; delta: string }
  | { type: "toolCallFinished"; toolCallId: string }
  /** Output format of the app that the tool call creates. */
  | { type: "toolCallOutputFormat"; toolCallId: string; output: OutputKind }
  | { type: "toolCallTarget"; toolCallId: string; file: WorkpieceFile }
  /** The file that the agent is writing. Missing when it stops writing. */
  | { type: "setActiveFile"; file?: WorkpieceFile }
  /** A piece of the code being written, as an update on top of the proposed changes. */
  | { type: "codeUpdate"; update: Uint8Array }
  /** Discard all `codeUpdate`s so far: the agent starts writing this code again. */
  | { type: "codeReset" }
  /** Requests a smoke test from a page that shows the app. The page returns the result with `reportAppVerification`. */
  | { type: "verifyApp"; requestId: string; brimloId: number }
  /** The model is overloaded. The server retries after `seconds`; discard the partial answer. */
  | { type: "modelBusy"; seconds: number }
  | { type: "compacting" }
  | { type: "compacted"; nothingToCompact?: boolean };

/** Result of a smoke test of a running app. */
export type VerificationReport = {
  /** False if the app didn't respond at all. */
  ran: boolean;
  ok: boolean;
  /** No button was clicked, or the effect of the click is unclear. */
  skipped?: boolean;
  reason?: string;
  /** Label of the clicked button. */
  label?: string;
  /** Problems found, as whole sentences. */
  findings: string[];
};

/** Receives the events of all chats in the workspace until the subscription is released. */
export interface ChatListener extends RpcTarget {
  /** If `generation` differs from the previous value, discard all partial answers. */
  streamGeneration(generation: number): MaybePromise<void>;
  metadata(chat: ChatMetadata): MaybePromise<void>;
  deleted(chatId: number): MaybePromise<void>;
  /** Unsaved code edits of a person in the chat. Replaces an earlier update with the same timestamp. */
  draftUpdate(chatId: number, timestamp: Date, author: ChatAuthor, update: Uint8Array): MaybePromise<void>;
  /** Discard the draft updates: they became a message, or the server sends them again. */
  draftCleared(chatId: number): MaybePromise<void>;
  message(message: ChatMessage): MaybePromise<void>;
  stream(chatId: number, event: ChatStreamEvent): MaybePromise<void>;
}
