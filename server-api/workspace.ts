/** A person's cloud workspaces: the list, and the object that one is worked on through. */

import type { RpcStub, RpcTarget } from "capnweb";
import type { ActionKind, ActionsListener, ApprovableKind, ApprovedKind, HookRecord } from "./actions.ts";
import type { Brimlo, CodeListener, ConsoleLogListener, OutputKind, WorkpiecesListener } from "./apps.ts";
import type { BlueprintChanges, WorkspaceBlueprint } from "./blueprints.ts";
import type {
  AgentMode,
  AttachmentReference,
  ChatHistoryPage,
  ChatListener,
  ChatMetadata,
  MessageCapsule,
  MessageFormat,
  Model,
  SlashCommand,
  SlashCommandRequest,
  VerificationReport,
} from "./chat.ts";
import type { AgentSpawnerOptions, Gatekeeper, Subscription } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { Collaborator, Dependent, ObserverRequirement, ShareLink, WorkspaceRole } from "./sharing.ts";

export type BrimloSummary = {
  id: string;
  /** May be empty. */
  title: string;
  pinned: boolean;
  lastActive: Date;
  /** An agent is at work in one of its chats. */
  working?: boolean;
  created?: Date;
  /** What its agents cost so far, in US dollars. */
  totalCost?: number;
  /** Present when another person shares the workspace. */
  owner?: { id: string; name: string; username?: string };
  /** Present with `owner`. "use": this person may only use the apps. */
  role?: WorkspaceRole;
};

export type BrimloMetadata = BrimloSummary & {
  role: WorkspaceRole;
  /** The app that is shown first. */
  defaultBrimloId?: number;
  /** It has read data that only its owner may see. */
  sharingProhibited?: boolean;
};

/**
 * What people enter in a chat's version of an app, and what others wrote there, goes when its changes are discarded. Whatever would do that fails with
 * "Entries lost: …", unless the person agreed.
 */
export type AcceptedLoss = { acceptLoss?: boolean };

/** Why a workspace, or an app in it, could not be opened. */
export type WorkspaceErrorCode = "WORKSPACE_NOT_FOUND" | "WORKSPACE_ACCESS_DENIED" | "BRIMLO_NOT_FOUND";

/** A resource that the workspace reads, and that the person has to reach with an account of their own. */
export type ObserverNeed = {
  gatekeeperId: string;
  vendorId: string;
  resourceTitle: string;
  resourceUrl?: string;
  /** That account was tried and didn't work. */
  failure?: { accountId: string; reason: string };
  /** It was only read in chats: whoever doesn't choose an account still gets to use the apps. */
  toBuild?: true;
};

/** Implemented by the page: asks the person which accounts to use. */
export interface ObserverConfigurator extends RpcTarget {
  /** One choice for each need, in the same order. */
  configure(needs: ObserverNeed[]): MaybePromise<{ gatekeeperId: string; accountId: string }[]>;
}

/** Someone who has the workspace open. A person with two windows is there twice. */
export type PresenceEntry = { key: string; user: { id: string; name: string }; role: WorkspaceRole };

/** Called by the server for as long as the subscription lives. */
export interface PresenceListener extends RpcTarget {
  init(everyone: PresenceEntry[]): MaybePromise<void>;
  /** A known key replaces the earlier entry. */
  add(entry: PresenceEntry): MaybePromise<void>;
  remove(key: string): MaybePromise<void>;
}

/** A kind of output that this deployment offers, backed by a blueprint. */
export type OutputFormat = { blueprintId: string; requiresSetup: boolean; description?: string; output: OutputKind };

/** A template that this person made, or keeps in their library. */
export type OwnBlueprint = { id: string; title?: string; description?: string; pinned?: boolean; lastUpdated: Date };
export type LibraryBlueprint = {
  id: string;
  metadata: { title: string; description?: string };
  pinned?: boolean;
  addedAt: Date;
};

/** A message in which the searched words occur. */
export type ChatSearchHit = { chatId: number; sequence: number; title: string; snippet: string; lastActive: Date };

/** Something that an agent made in a workspace. */
export type OutputEntry = {
  workspaceId: string;
  workpieceId: number;
  title: string;
  workspaceTitle: string;
  /** When somebody last worked in the workspace. */
  lastActive: Date;
  /** Present when the workspace is another person's. */
  owner?: { name: string };
  role?: WorkspaceRole;
  output?: OutputKind;
  /** Where visitors find it, while they do. */
  address?: string;
  /** It exists only in a chat's proposed changes. Who uses the apps alone hears nothing of it. */
  draft?: true;
};

/** Release it when it is no longer needed; the workspace itself stays. */
export interface Workspace extends RpcTarget {
  getMetadata(): MaybePromise<BrimloMetadata>;
  /**
   * Tells the whole record at once and after every change, until the subscription is released. Another role, or null when the
   * person may no longer come in, is the last word: every subscription of theirs ends with it, and the workspace is opened anew.
   */
  subscribeToMetadata(listener: RpcStub<(metadata: BrimloMetadata | null) => void>): MaybePromise<Subscription>;
  setTitle(title: string): MaybePromise<void>;
  /** For this person alone. */
  setPinned(pinned: boolean): MaybePromise<void>;
  /** Deletes the workspace with its chats and files. */
  deleteSelf(): MaybePromise<void>;

  listCollaborators(): MaybePromise<Collaborator[]>;
  /**
   * By user name or e-mail address; null when nobody has it. Whoever may do more already keeps that: the answer tells what they
   * may do now.
   */
  addCollaborator(person: string, role: WorkspaceRole): MaybePromise<Collaborator | null>;
  /** Says what somebody may do from now on, however they came in. Whom they let in stays. */
  setCollaboratorRole(profileId: string, role: WorkspaceRole): MaybePromise<void>;
  /** Everybody who would lose access with this person, who is among them. */
  previewRemoveCollaborator(profileId: string): MaybePromise<Dependent[]>;
  /**
   * Takes back the invitations of a person, or, when they only came by links, shuts those for them alone. The others who lose
   * access stay when they are named. Answers the people who lost it, and none while this person still has another way in.
   */
  removeCollaborator(profileId: string, keepIds: string[]): MaybePromise<Dependent[]>;

  listShareLinks(): MaybePromise<ShareLink[]>;
  /** The key stands in the link's fragment, and lets whoever has it in with that role. */
  createShareLink(role: WorkspaceRole, name?: string | null): MaybePromise<{ key: string; linkId: string }>;
  /** Another key for the same link. All of them work until the link is revoked. */
  newShareLinkKey(linkId: string): MaybePromise<{ key: string }>;
  /** Without a name, it has none. */
  updateShareLink(linkId: string, name?: string | null): MaybePromise<void>;
  previewRevokeShareLink(linkId: string): MaybePromise<Dependent[]>;
  revokeShareLink(linkId: string, keepIds: string[]): MaybePromise<void>;
  /** What people who come in with that role have to reach with accounts of their own. */
  listObserverRequirements(role: WorkspaceRole): MaybePromise<ObserverRequirement[]>;

  /** The person is there for as long as this session of theirs holds the workspace. */
  subscribeToPresence(listener: RpcStub<PresenceListener>): MaybePromise<Subscription>;

  subscribeToWorkpieces(listener: RpcStub<WorkpiecesListener>): MaybePromise<Subscription>;
  subscribeToConsoleLogs(listener: RpcStub<ConsoleLogListener>): MaybePromise<Subscription>;
  /** Makes an empty app at once, without a chat. The kind "SITE" is a website's. */
  createBrimlo(title: string, description?: string | null, kind?: string | null): MaybePromise<Brimlo>;
  /** Calls on the app may be made before this one is answered. */
  getBrimlo(brimloId: number): MaybePromise<Brimlo>;

  /** Tells what the page lacks of the code of all apps, which is everything for version 0, then each update. */
  subscribeToCode(listener: RpcStub<CodeListener>, knownVersion: number): MaybePromise<Subscription>;
  /**
   * With a chat, the update belongs to the draft that people write there; without one, it counts at once. What is written in a chat
   * that was deleted goes on in a new one.
   */
  updateCode(update: Uint8Array, chatId?: number | null): MaybePromise<void>;
  /**
   * Accepts what a chat proposes up to the sequence. Where the accepted code changed the same files meanwhile, it fails with
   * "Merge conflict: …", unless conflicts are accepted too. Where the accepted app was used, too, and so wouldn't
   * get what was entered in the chat's version, it fails with "Entries lost: …", unless that is accepted; when both is so, it says
   * both.
   */
  mergeChanges(
    chatId: number,
    throughSequence: number,
    options?: { includeDraft?: boolean; acceptConflicts?: boolean } & AcceptedLoss,
  ): MaybePromise<void>;
  /** Discards what a chat proposes from the sequence on, with the apps that this would have created. */
  revertChanges(chatId: number, fromSequence: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Makes what people wrote, and the entry at the sequence says was discarded, the chat's draft again. */
  putBackDiscarded(chatId: number, sequence: number): MaybePromise<void>;
  /** What people entered in the chat's version of apps, or wrote, and would lose with that, as a sentence. */
  previewRevert(chatId: number, fromSequence: number): MaybePromise<string | null>;
  /** The same for `rewindChat`, which also takes back what an agent changed in the current versions, and deletes what others said. */
  previewRewind(chatId: number, sequence: number): MaybePromise<string | null>;
  /**
   * Takes back what a chat's accepted changes led to, from one version of the code to the next, and proposes them there again. Code
   * that changed since then stays. The apps' entries stay, too, unless the earlier code can't work with them: then those from before
   * come back, and the others belong to the proposed changes. Where only entries were changed, they change places with those from
   * before; it fails with "Entries lost: …" where more was entered since, unless the person agreed.
   */
  restoreCode(fromVersion: number, toVersion: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Where visitors find the apps that became another version with that one of the workspace's code. */
  listChangedSites(version: number): MaybePromise<string[]>;
  /** Saves the draft that people wrote in a chat as proposed changes. */
  finalizeChatDraft(chatId: number): MaybePromise<void>;
  discardChatDraftChanges(chatId: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** The names of the other people who wrote something in chats' code and haven't saved it. */
  listUnsaved(): MaybePromise<string[]>;

  /** Tells every action since the given time, `ready`, then each change. */
  subscribeToActions(listener: RpcStub<ActionsListener>, since: Date | number): MaybePromise<Subscription>;
  /** Does what the action says; while that fails, the action stays pending. */
  approveAction(actionId: number): MaybePromise<void>;
  rejectAction(actionId: number): MaybePromise<void>;
  /** From now on actions of this kind need no word on this connection. The waiting one at which that was decided is done at once. */
  setAutoApprovedActionKind(gatekeeperId: string, actionKind: ActionKind, actionId?: number): MaybePromise<void>;
  removeAutoApprovedActionKind(gatekeeperId: string, tag: string): MaybePromise<void>;
  /** What the connections offer. */
  listPreApprovableActions(): MaybePromise<ApprovableKind[]>;
  /** What was approved for all times, also where no connection offers it any more. */
  listAutoApprovedActionKinds(): MaybePromise<ApprovedKind[]>;
  /** Answers an agent that asked for a connection, with the one that the person made. */
  acceptConnectionRequest(requestId: string, answer: { gatekeeperId: string }): MaybePromise<void>;
  denyConnectionRequest(requestId: string): MaybePromise<void>;
  listHooks(): MaybePromise<HookRecord[]>;
  enableHook(hookId: string): MaybePromise<void>;
  disableHook(hookId: string): MaybePromise<void>;
  deleteHook(hookId: string): MaybePromise<void>;

  listModels(): MaybePromise<Model[]>;
  listSlashCommands(): MaybePromise<SlashCommand[]>;
  /** Null when the account is gone or may not reach the address. One that lost its account goes on, for all who have it. */
  newGatekeeper(accountId: string, resourceUrl: string): MaybePromise<Gatekeeper | null>;
  /** Takes a connection out of the workspace: for its owner, and for whoever made the connection. */
  removeGatekeeper(gatekeeperId: string): MaybePromise<void>;
  newAiModelGatekeeper(modelId: string): MaybePromise<Gatekeeper | null>;
  newAgentSpawnerGatekeeper(options: AgentSpawnerOptions): MaybePromise<Gatekeeper | null>;

  uploadChatAttachment(
    file: { mimeType: string; content: Uint8Array; name?: string },
    modelId?: string | null,
  ): MaybePromise<AttachmentReference>;
  /** Deletes a file that no message carries yet; any other stays. */
  deleteChatAttachment(id: string): MaybePromise<void>;
  getChatAttachmentContent(chatId: number, attachmentId: string): MaybePromise<Uint8Array>;

  /** Starts a chat with its first message, and answers its number. */
  newChat(
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentReference[] | null,
    formats?: MessageFormat[] | null,
    agentMode?: AgentMode | null,
    agentId?: string | null,
  ): MaybePromise<number>;
  sendChatMessage(
    chatId: number,
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentReference[] | null,
    formats?: MessageFormat[] | null,
  ): MaybePromise<void>;
  listChats(): MaybePromise<ChatMetadata[]>;
  /** The templates that were made of this workspace's apps. */
  listBlueprints(): MaybePromise<WorkspaceBlueprint[]>;
  updateBlueprint(id: string, changes: BlueprintChanges): MaybePromise<void>;
  /** Publishes again what couldn't be published. */
  retryBlueprintPublish(id: string): MaybePromise<void>;
  deleteBlueprint(id: string): MaybePromise<void>;
  /** Newest first. */
  searchChats(query: string): MaybePromise<ChatSearchHit[]>;
  /** The newest page of a chat, or the page that ends just before a sequence. */
  getChatHistory(chatId: number, beforeSequence?: number): MaybePromise<ChatHistoryPage>;
  /** Replays what came after the given time, then tells every change, until the subscription is released. */
  subscribeToChat(listener: RpcStub<ChatListener>, lastMessageTimestamp?: Date | null): MaybePromise<Subscription>;
  setChatMode(chatId: number, mode: AgentMode): MaybePromise<void>;
  setChatTitle(chatId: number, title: string): MaybePromise<void>;
  /** Deletes the chat with its files, its proposed changes and the apps that exist only there. */
  deleteChat(chatId: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Cuts the chat back so that it ends before the sequence. */
  rewindChat(chatId: number, sequence: number, agreed?: AcceptedLoss): MaybePromise<void>;
  /** Lets the model answer the chat's current messages again. */
  retryAgent(chatId: number, modelId: string | null): MaybePromise<void>;
  stopAgent(chatId: number): MaybePromise<void>;
  /** Answers a `verifyApp` event. The first answer counts. */
  reportAppVerification(chatId: number, requestId: string, report: VerificationReport): MaybePromise<void>;
}
