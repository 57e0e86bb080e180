/** The records of a workspace's chats, as the server sends them. */
import type { RpcTarget } from "capnweb";
import type { ActionRecord } from "./actions.ts";
import type { OutputKind } from "./apps.ts";
import type { GatekeeperDescription } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";

/** A model that answers in chats. */
export type Model = {
  id: string;
  name: string;
  type: string;
  /** It comes with the deployment; false for one that the person added. */
  builtIn?: boolean;
};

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
  /** The apps that these concern. */
  changedApps?: number[];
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

/** A finished step of an agent. A failed one says in `error` what went wrong. */
export type AgentToolCall = {
  toolCallId: string;
  toolName: string;
  input: Record<string, unknown>;
  /** Text, or for `createBrimlo` the new app's id. */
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
        /** The slash command whose text for the agent this is. */
        generatedBySlashCommandSequence?: number;
      }
    | { type: "slashCommand"; skillName: string; request: SlashCommandRequest }
    /**
     * Proposed changes of the workspace's code, as an update of its document. They count once a `merge` accepts them.
     * With `wereAccepted`, somebody undid an earlier `merge` of them.
     */
    | {
        type: "changes";
        update: Uint8Array;
        createdBrimlos?: { brimloId: number; title: string }[];
        wereAccepted?: true;
      }
    /** Everything proposed up to that sequence was accepted; `version` is the code's version since then. */
    | { type: "merge"; mergeThrough: number; version: number; undone?: true; entries?: ChangedEntries }
    /**
     * Everything proposed from that sequence on was discarded. What people `wrote` of it can be put back, until somebody did.
     */
    | { type: "revert"; revertFrom: number; wrote?: ChatAuthor[]; undone?: true }
    | { type: "action"; actionId: number; actionLog: ActionRecord }
    | {
        type: "connectionRequest";
        requestId: string;
        state: "pending" | "accepted" | "denied";
        /** With "denied": nobody decided. The agent was stopped, or the server ended. */
        interrupted?: boolean;
        vendorId: string;
        vendorName: string;
        vendorLogoUrl?: string;
        resourceUrl?: string;
        resourceUrlPattern?: string;
        resourceTitle?: string;
        reason?: string;
      }
    /** An app called the agent back. */
    | { type: "agentCallback"; methodName: string; argsSummary?: string }
    | { type: "useBrimlo" }
    /** `code` "usage_limit": the account is out of AI tokens. */
    | { type: "error"; message: string; code?: string }
  );

/**
 * In a `merge` that accepted no code: an agent changed what is entered in an app, or entries were set aside. Undoing it brings back
 * those from before, and undoing it again the others.
 */
export type ChangedEntries = {
  brimloId: number;
  title: string;
  /** They are those of the chat's own version. */
  ofChat?: true;
  setAside?: true;
};

/** Where a chat was summarised: the agent reads the summary in place of everything before `to`. */
export type CompactionBoundary = {
  /** The first sequence that is kept in full. */
  to: number;
  /** Markdown */
  summary: string;
  /** What was still proposed when the earlier messages were summarised, as one update. */
  proposedChanges?: Uint8Array;
};

export type ChatHistoryPage = {
  /** Ascending by sequence. */
  messages: ChatMessage[];
  compacted?: CompactionBoundary;
};

/** A file of an app. */
export type WorkpieceFile = { workpieceId: number; filename: string };

/** What is told of an agent's turn while it goes on. What a finished entry of the chat says is not told again. */
export type ChatStreamEvent =
  | { type: "textDelta"; delta: string }
  | { type: "reasoningDelta"; delta: string }
  | { type: "toolCallStarted"; toolCallId: string; toolName: string }
  /** More of the code that a call will run. */
  | { type: "toolCodeDelta"; toolCallId: string; delta: string }
  | { type: "toolOutputDelta"; toolCallId: string; delta: string }
  | { type: "toolCallFinished"; toolCallId: string }
  /** The kind of app that a call creates. */
  | { type: "toolCallOutputFormat"; toolCallId: string; output: OutputKind }
  | { type: "toolCallTarget"; toolCallId: string; file: WorkpieceFile }
  /** The file that the agent is writing; missing when it stopped. */
  | { type: "setActiveFile"; file?: WorkpieceFile }
  /** More of the code being written, as an update on top of what is proposed. */
  | { type: "codeUpdate"; update: Uint8Array }
  /** The updates so far don't count: the code that follows is written anew. */
  | { type: "codeReset" }
  /** Asks a page that shows the app to try it out, and to answer with `reportAppVerification`. */
  | { type: "verifyApp"; requestId: string; brimloId: number }
  /** The model can't answer now, and is asked again after these seconds. What it has said of this answer doesn't count. */
  | { type: "modelBusy"; seconds: number }
  | { type: "compacting" }
  | { type: "compacted"; nothingToCompact?: boolean };

/** What a page found when it tried out a running app. */
export type VerificationReport = {
  /** The app answered the page at all. */
  ran: boolean;
  ok: boolean;
  /** Nothing was pressed, or what it did can't be told. */
  skipped?: boolean;
  reason?: string;
  /** The button that was pressed. */
  label?: string;
  /** Whole sentences. */
  findings: string[];
};

/** Called by the server for every chat of the workspace, for as long as the subscription lives. */
export interface ChatListener extends RpcTarget {
  /** A number other than the last one says that partial answers are gone. */
  streamGeneration(generation: number): MaybePromise<void>;
  metadata(chat: ChatMetadata): MaybePromise<void>;
  deleted(chatId: number): MaybePromise<void>;
  /** Code that a person is writing in the chat; the same time replaces the earlier entry. */
  draftUpdate(chatId: number, timestamp: Date, author: ChatAuthor, update: Uint8Array): MaybePromise<void>;
  /** What it was has come as a message, or comes again. */
  draftCleared(chatId: number): MaybePromise<void>;
  message(message: ChatMessage): MaybePromise<void>;
  stream(chatId: number, event: ChatStreamEvent): MaybePromise<void>;
}
