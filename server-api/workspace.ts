/** Cloud workspaces: the list, and the RPC object of an open workspace. */

import type { RpcStub, RpcTarget } from "capnweb";
import type { ActionKind, ActionsListener, ApprovableKind, ApprovedKind, HookRecord } from "./actions.ts";
import type { Brimlo, CodeListener, ConsoleLogListener, OutputKind, WorkpiecesListener } from "./apps.ts";
import type { BlueprintChanges, WorkspaceBlueprint } from "./blueprints.ts";
import type {
  AgentMode,
  AttachmentRef,
  ChatHistoryPage,
  ChatListener,
  ChatMetadata,
  FilePart,
  MessageCapsule,
  MessageFormat,
  Model,
  SlashCommand,
  SlashCommandRequest,
  VerificationReport,
} from "./chat.ts";
import type { AgentSpawnerOptions, Gatekeeper, Subscription } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { ChatShare, ChatSharing } from "./shared-chat.ts";
import type { Collaborator, Dependent, ObserverRequirement, ShareLink, WorkspaceRole } from "./sharing.ts";

export type BrimloSummary = {
  id: string;
  /** May be empty. */
  title: string;
  pinned: boolean;
  lastActive: Date;
  /** An agent is working in one of the workspace's chats. */
  working?: boolean;
  created?: Date;
  /** Total cost of AI models in US dollars. */
  totalCost?: number;
  /** Set if the workspace belongs to another person. */
  owner?: { id: string; name: string; username?: string };
  /** Set together with `owner`. */
  role?: WorkspaceRole;
};

export type BrimloMetadata = BrimloSummary & {
  role: WorkspaceRole;
  /** The app to show first. */
  defaultBrimloId?: number;
  /** The workspace has read private data of its owner and can't be shared. */
  sharingProhibited?: boolean;
};

/**
 * Discarding a chat's changes also deletes the data entered in its version of an app, and code that other people wrote there. Methods with
 * this option then fail with "Entries lost: …" until the caller passes `acceptLoss`.
 */
export type AcceptedLoss = { acceptLoss?: boolean };

/** Why a workspace or an app couldn't be opened. */
export type WorkspaceErrorCode = "WORKSPACE_NOT_FOUND" | "WORKSPACE_ACCESS_DENIED" | "BRIMLO_NOT_FOUND";

/** A resource that the workspace has read. To see the workspace, the person must be able to reach it with their own account. */
export type ObserverNeed = {
  gatekeeperId: string;
  vendorId: string;
  resourceTitle: string;
  resourceUrl?: string;
  /** The account that was tried, and why it didn't work. */
  failure?: { accountId: string; reason: string };
  /** Only chats have read this resource. Without an account for it, the person can still use the apps. */
  toBuild?: true;
};

/** Implemented by the page: prompts the person to choose an account for each resource. */
export interface ObserverConfigurator extends RpcTarget {
  /** Returns one choice for each need, in the same order. */
  configure(needs: ObserverNeed[]): MaybePromise<{ gatekeeperId: string; accountId: string }[]>;
}

/** A window in which a person has the workspace open. Two windows of one person are two entries. */
export type PresenceEntry = { key: string; user: { id: string; name: string }; role: WorkspaceRole };

/** Receives all entries, then each change. */
export interface PresenceListener extends RpcTarget {
  init(everyone: PresenceEntry[]): MaybePromise<void>;
  /** Replaces an earlier entry with the same key. */
  add(entry: PresenceEntry): MaybePromise<void>;
  remove(key: string): MaybePromise<void>;
}

/** An output format: a kind of app that this deployment offers, created from a blueprint. */
export type OutputFormat = { blueprintId: string; requiresSetup: boolean; description?: string; output: OutputKind };

/** A blueprint that the person created. */
export type OwnBlueprint = { id: string; title?: string; description?: string; pinned?: boolean; lastUpdated: Date };
export type LibraryBlueprint = {
  id: string;
  metadata: { title: string; description?: string };
  pinned?: boolean;
  addedAt: Date;
};

/** A message that matches the search. */
export type ChatSearchHit = { chatId: number; sequence: number; title: string; snippet: string; lastActive: Date };

/** An app in one of the person's workspaces. */
export type OutputEntry = {
  workspaceId: string;
  workpieceId: number;
  title: string;
  workspaceTitle: string;
  /** Last activity of anybody in the workspace. */
  lastActive: Date;
  /** Set if the workspace belongs to another person. */
  owner?: { name: string };
  role?: WorkspaceRole;
  output?: OutputKind;
  /** URL of the published site, while it is online. */
  address?: string;
  /** The app exists only in a chat's proposed changes. Hidden from people with the role "use". */
  draft?: true;
};

/** RPC object of an open workspace. Releasing it doesn't delete the workspace. */
export interface Workspace extends RpcTarget {
  getMetadata(): MaybePromise<BrimloMetadata>;
  /**
   * Sends the whole record now and after each change. If the person's role changes, or null is sent because they lost access, all
   * subscriptions of this object end: reopen the workspace.
   */
  subscribeToMetadata(listener: RpcStub<(metadata: BrimloMetadata | null) => void>): MaybePromise<Subscription>;
  setTitle(title: string): MaybePromise<void>;
  /** Affects only the signed-in person's list. */
  setPinned(pinned: boolean): MaybePromise<void>;
  /** Deletes the workspace with its chats and files. */
  deleteSelf(): MaybePromise<void>;

  listCollaborators(): MaybePromise<Collaborator[]>;
  /**
   * Invites a person by username or email address. Returns null if no account matches. Never lowers an existing role: the result contains
   * the role that applies.
   */
  addCollaborator(person: string, role: WorkspaceRole): MaybePromise<Collaborator | null>;
  /** Sets the role, however the person got access. People whom they invited keep their access. */
  setCollaboratorRole(profileId: string, role: WorkspaceRole): MaybePromise<void>;
  /** Returns everybody who would lose access, including this person. */
  previewRemoveCollaborator(profileId: string): MaybePromise<Dependent[]>;
  /**
   * Revokes all invitations of a person and blocks the share links for them. People who would lose access too keep it if `keepIds` contains
   * them. Returns everybody who lost access, or an empty list if this person still has access through another invitation.
   */
  removeCollaborator(profileId: string, keepIds: string[]): MaybePromise<Dependent[]>;

  listShareLinks(): MaybePromise<ShareLink[]>;
  /** The key is part of the link's URL fragment. Everybody with the key gets this role. */
  createShareLink(role: WorkspaceRole, name?: string | null): MaybePromise<{ key: string; linkId: string }>;
  /** Returns another key for the same link. All keys work until the link is revoked. */
  newShareLinkKey(linkId: string): MaybePromise<{ key: string }>;
  /** Without `name`, the link's name is removed. */
  updateShareLink(linkId: string, name?: string | null): MaybePromise<void>;
  previewRevokeShareLink(linkId: string): MaybePromise<Dependent[]>;
  revokeShareLink(linkId: string, keepIds: string[]): MaybePromise<void>;
  /** Resources that new collaborators with this role must be able to reach with their own accounts. */
  listObserverRequirements(role: WorkspaceRole): MaybePromise<ObserverRequirement[]>;

  /** Also marks the person as present, until this session releases the workspace. */
  subscribeToPresence(listener: RpcStub<PresenceListener>): MaybePromise<Subscription>;

  subscribeToWorkpieces(listener: RpcStub<WorkpiecesListener>): MaybePromise<Subscription>;
  subscribeToConsoleLogs(listener: RpcStub<ConsoleLogListener>): MaybePromise<Subscription>;
  /** Creates an empty app without a chat. The `kind` "SITE" marks it as a website. */
  createBrimlo(title: string, description?: string | null, kind?: string | null): MaybePromise<Brimlo>;
  /** Supports pipelining: call the app's methods before this promise resolves. */
  getBrimlo(brimloId: number): MaybePromise<Brimlo>;

  /** Sends all code updates after `knownVersion` (0 for all of the code), then each new update. */
  subscribeToCode(listener: RpcStub<CodeListener>, knownVersion: number): MaybePromise<Subscription>;
  /**
   * Applies an edit to the code. With `chatId`, the edit belongs to the chat's draft. Without it, the edit is accepted immediately. If the
   * chat was deleted, its draft continues in a new chat.
   */
  updateCode(update: Uint8Array, chatId?: number | null): MaybePromise<void>;
  /**
   * Accepts a chat's proposed changes up to the sequence. Fails with "Merge conflict: …" if the accepted code of the same files changed
   * meanwhile, unless `acceptConflicts` is set. Fails with "Entries lost: …" if the accepted app has new data too, so that the data from
   * the chat's version would be lost, unless `acceptLoss` is set. If both apply, the message contains both.
   */
  mergeChanges(
    chatId: number,
    throughSequence: number,
    options?: { includeDraft?: boolean; acceptConflicts?: boolean } & AcceptedLoss,
  ): MaybePromise<void>;
  /** Discards a chat's proposed changes from the sequence on, including apps that exist only there. */
  revertChanges(chatId: number, fromSequence: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Restores the code that people wrote and that the `revert` message at the sequence discarded, as the chat's draft. */
  putBackDiscarded(chatId: number, sequence: number): MaybePromise<void>;
  /** Returns a sentence about data and code of people that `revertChanges` would delete, or null. */
  previewRevert(chatId: number, fromSequence: number): MaybePromise<string | null>;
  /**
   * Like `previewRevert`, but for `rewindChat`. That method also undoes an agent's changes to accepted apps and deletes messages of other
   * people.
   */
  previewRewind(chatId: number, sequence: number): MaybePromise<string | null>;
  /**
   * Undoes accepted changes of a chat, from one code version to the next, and proposes them in the chat again. Code that was changed later
   * is preserved. The apps' data is preserved too, unless the earlier code can't read it: then the earlier data is restored, and the
   * current data moves to the proposed changes. If the version changed only data, the current and the earlier data are swapped. This fails
   * with "Entries lost: …" if data was added since, unless `acceptLoss` is set.
   */
  restoreCode(fromVersion: number, toVersion: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** URLs of the published sites that changed with this code version. */
  listChangedSites(version: number): MaybePromise<string[]>;
  /** Turns the code that people wrote in a chat's draft into proposed changes. */
  finalizeChatDraft(chatId: number): MaybePromise<void>;
  discardChatDraftChanges(chatId: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Names of other people with unsaved code edits in chats. */
  listUnsaved(): MaybePromise<string[]>;

  /** Sends all actions since the given time, then `ready`, then each change. */
  subscribeToActions(listener: RpcStub<ActionsListener>, since: Date | number): MaybePromise<Subscription>;
  /** Runs the action. If it fails, the action stays pending. */
  approveAction(actionId: number): MaybePromise<void>;
  rejectAction(actionId: number): MaybePromise<void>;
  /**
   * Approves all future actions of this kind on this connection. `actionId` is the pending action where the person decided this: it runs
   * immediately.
   */
  setAutoApprovedActionKind(gatekeeperId: string, actionKind: ActionKind, actionId?: number): MaybePromise<void>;
  removeAutoApprovedActionKind(gatekeeperId: string, tag: string): MaybePromise<void>;
  /** Kinds of actions that the workspace's connections offer. */
  listPreApprovableActions(): MaybePromise<ApprovableKind[]>;
  /** Approved kinds of actions, including those that no connection offers any more. */
  listAutoApprovedActionKinds(): MaybePromise<ApprovedKind[]>;
  /** Grants an agent's request for a connection. `gatekeeperId` is the connection that the person made. */
  acceptConnectionRequest(requestId: string, answer: { gatekeeperId: string }): MaybePromise<void>;
  denyConnectionRequest(requestId: string): MaybePromise<void>;
  listHooks(): MaybePromise<HookRecord[]>;
  enableHook(hookId: string): MaybePromise<void>;
  disableHook(hookId: string): MaybePromise<void>;
  deleteHook(hookId: string): MaybePromise<void>;

  listModels(): MaybePromise<Model[]>;
  listSlashCommands(): MaybePromise<SlashCommand[]>;
  /**
   * Returns null if the account was removed or has no access to the URL. If the workspace has a connection to this URL whose account was
   * removed, that connection is repaired for everybody.
   */
  newGatekeeper(accountId: string, resourceUrl: string): MaybePromise<Gatekeeper | null>;
  /** Only the workspace's owner and the person who made the connection can remove it. */
  removeGatekeeper(gatekeeperId: string): MaybePromise<void>;
  newAiModelGatekeeper(modelId: string): MaybePromise<Gatekeeper | null>;
  newAgentSpawnerGatekeeper(options: AgentSpawnerOptions): MaybePromise<Gatekeeper | null>;

  uploadChatAttachment(
    file: { mimeType: string; content: Uint8Array; name?: string },
    modelId?: string | null,
  ): MaybePromise<AttachmentRef>;
  /** Like `uploadChatAttachment`, but the content follows with `addToChatAttachment`. Older servers don't have these two methods. */
  beginChatAttachment(
    file: { mimeType: string; size: number; name?: string },
    modelId?: string | null,
  ): MaybePromise<AttachmentRef>;
  /** Adds the next piece of the file, which begins at the byte `from`. Can be repeated after a lost connection. */
  addToChatAttachment(id: string, from: number, piece: Uint8Array): MaybePromise<void>;
  /** Deletes an uploaded file that no message contains. Ignores other files. */
  deleteChatAttachment(id: string): MaybePromise<void>;
  /** Returns the whole file, or only a part of it. Older servers always return the whole file. */
  getChatAttachmentContent(chatId: number, attachmentId: string, part?: FilePart | null): MaybePromise<Uint8Array>;

  // The `key` of the following methods is an idempotency key: if a call is repeated with the same key, because the connection was lost
  // before its response arrived, the server returns the first result and does nothing else.

  /** Creates a chat with its first message and returns its id. */
  newChat(
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentRef[] | null,
    formats?: MessageFormat[] | null,
    agentMode?: AgentMode | null,
    agentId?: string | null,
    key?: string | null,
  ): MaybePromise<number>;
  sendChatMessage(
    chatId: number,
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentRef[] | null,
    formats?: MessageFormat[] | null,
    key?: string | null,
  ): MaybePromise<void>;
  listChats(): MaybePromise<ChatMetadata[]>;
  /** Blueprints made from this workspace's apps. */
  listBlueprints(): MaybePromise<WorkspaceBlueprint[]>;
  updateBlueprint(id: string, changes: BlueprintChanges): MaybePromise<void>;
  /** Retries a failed publication. */
  retryBlueprintPublish(id: string): MaybePromise<void>;
  deleteBlueprint(id: string): MaybePromise<void>;
  /** Newest first. */
  searchChats(query: string): MaybePromise<ChatSearchHit[]>;
  /** Returns the newest page of messages, or the page before `beforeSequence`. */
  getChatHistory(chatId: number, beforeSequence?: number): MaybePromise<ChatHistoryPage>;
  /** Sends all messages after `lastMessageTimestamp`, then each change until the subscription is released. */
  subscribeToChat(listener: RpcStub<ChatListener>, lastMessageTimestamp?: Date | null): MaybePromise<Subscription>;
  setChatMode(chatId: number, mode: AgentMode): MaybePromise<void>;
  setChatTitle(chatId: number, title: string): MaybePromise<void>;
  getChatSharing(chatId: number): MaybePromise<ChatSharing>;
  /** Copies the chat as it is now. If it is shared already, returns the existing link. */
  shareChat(chatId: number): MaybePromise<ChatShare>;
  /** Deletes the copy and its link. */
  stopSharingChat(chatId: number): MaybePromise<void>;
  /** Also deletes the chat's files, its proposed changes, and apps that exist only there. */
  deleteChat(chatId: number, agreed?: AcceptedLoss): MaybePromise<void>;

  // Calls of the next three methods may arrive long after the person's click. `seen` is the timestamp of the last message that was on screen
  // at the click. If the chat has a newer message that isn't from its agent, the methods fail and change nothing.

  /** Deletes all messages from the sequence on. */
  rewindChat(
    chatId: number,
    sequence: number,
    agreed?: AcceptedLoss | null,
    key?: string | null,
    seen?: Date | null,
  ): MaybePromise<void>;
  /** Runs the model again on the chat's messages. With `sequence`, first deletes all messages from there on, like `rewindChat`. */
  retryAgent(
    chatId: number,
    modelId: string | null,
    sequence?: number | null,
    agreed?: AcceptedLoss | null,
    key?: string | null,
    seen?: Date | null,
  ): MaybePromise<void>;
  stopAgent(chatId: number, seen?: Date | null): MaybePromise<void>;

  /** Reports that this page has begun the smoke test of a `verifyApp` request. The server then waits for the result. */
  beginAppVerification(chatId: number, requestId: string): MaybePromise<void>;
  /** Sends the result of a `verifyApp` request. The server uses only the first result. */
  reportAppVerification(chatId: number, requestId: string, report: VerificationReport): MaybePromise<void>;
}
