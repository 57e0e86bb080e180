/** A person's cloud workspaces: the list, and the object that one is worked on through. */

import type { RpcStub, RpcTarget } from "capnweb";
import type { ActionKind, ActionsListener, ApprovableKind, ApprovedKind, HookRecord } from "./actions.ts";
import type { Answer } from "./answer.ts";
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
import type { Collaborator, Dependent, ObserverRequirement, ShareLink, WorkspaceRole } from "./sharing.ts";

export type BrimloSummary = {
  id: string;
  /** May be empty. */
  title: string;
  pinned: boolean;
  lastActive: Date;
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
  configure(needs: ObserverNeed[]): Answer<{ gatekeeperId: string; accountId: string }[]>;
}

/** Someone who has the workspace open. A person with two windows is there twice. */
export type PresenceEntry = { key: string; user: { id: string; name: string }; role: WorkspaceRole };

/** Called by the server for as long as the subscription lives. */
export interface PresenceListener extends RpcTarget {
  init(everyone: PresenceEntry[]): Answer<void>;
  /** A known key replaces the earlier entry. */
  add(entry: PresenceEntry): Answer<void>;
  remove(key: string): Answer<void>;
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
};

/** Release it when it is no longer needed; the workspace itself stays. */
export interface Workspace extends RpcTarget {
  getMetadata(): Answer<BrimloMetadata>;
  /**
   * Tells the whole record at once and after every change, until the subscription is released. Another role, or null when the
   * person may no longer come in, is the last word: every subscription of theirs ends with it, and the workspace is opened anew.
   */
  subscribeToMetadata(listener: RpcStub<(metadata: BrimloMetadata | null) => void>): Answer<Subscription>;
  setTitle(title: string): Answer<void>;
  /** For this person alone. */
  setPinned(pinned: boolean): Answer<void>;
  /** Deletes the workspace with its chats and files. */
  deleteSelf(): Answer<void>;

  listCollaborators(): Answer<Collaborator[]>;
  /**
   * By user name or e-mail address; null when nobody has it. Whoever may do more already keeps that, unless it is said to lower it:
   * the answer tells what they may do now.
   */
  addCollaborator(person: string, role: WorkspaceRole, lower?: boolean): Answer<Collaborator | null>;
  /** Everybody who would lose access with this person, who is among them. */
  previewRemoveCollaborator(profileId: string): Answer<Dependent[]>;
  /**
   * Takes back the invitations of a person, or, when they only came by links, shuts those for them alone. The others who lose
   * access stay when they are named. Answers the people who lost it, and none while this person still has another way in.
   */
  removeCollaborator(profileId: string, keepIds: string[]): Answer<Dependent[]>;

  listShareLinks(): Answer<ShareLink[]>;
  /** The key stands in the link's fragment, and lets whoever has it in with that role. */
  createShareLink(role: WorkspaceRole, name?: string | null): Answer<{ key: string; linkId: string }>;
  /** Another key for the same link. All of them work until the link is revoked. */
  newShareLinkKey(linkId: string): Answer<{ key: string }>;
  /** Without a name, it has none. */
  updateShareLink(linkId: string, name?: string | null): Answer<void>;
  previewRevokeShareLink(linkId: string): Answer<Dependent[]>;
  revokeShareLink(linkId: string, keepIds: string[]): Answer<void>;
  /** What people who come in with that role have to reach with accounts of their own. */
  listObserverRequirements(role: WorkspaceRole): Answer<ObserverRequirement[]>;

  /** The person is there for as long as this session of theirs holds the workspace. */
  subscribeToPresence(listener: RpcStub<PresenceListener>): Answer<Subscription>;

  subscribeToWorkpieces(listener: RpcStub<WorkpiecesListener>): Answer<Subscription>;
  subscribeToConsoleLogs(listener: RpcStub<ConsoleLogListener>): Answer<Subscription>;
  /** Makes an empty app at once, without a chat. The kind "SITE" is a website's. */
  createBrimlo(title: string, description?: string | null, kind?: string | null): Answer<Brimlo>;
  /** Calls on the app may be made before this one is answered. */
  getBrimlo(brimloId: number): Answer<Brimlo>;

  /** Tells what the page lacks of the code of all apps, which is everything for version 0, then each update. */
  subscribeToCode(listener: RpcStub<CodeListener>, knownVersion: number): Answer<Subscription>;
  /**
   * With a chat, the update belongs to the draft that people write there; without one, it counts at once. What is written in a chat
   * that was deleted goes on in a new one.
   */
  updateCode(update: Uint8Array, chatId?: number | null): Answer<void>;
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
  ): Answer<void>;
  /** Discards what a chat proposes from the sequence on, with the apps that this would have created. */
  revertChanges(chatId: number, fromSequence: number, agreed?: AcceptedLoss): Answer<void>;
  /** Makes what people wrote, and the entry at the sequence says was discarded, the chat's draft again. */
  putBackDiscarded(chatId: number, sequence: number): Answer<void>;
  /** What people entered in the chat's version of apps, or wrote, and would lose with that, as a sentence. */
  previewRevert(chatId: number, fromSequence: number): Answer<string | null>;
  /** The same for `rewindChat`, which also takes back what an agent changed in the current versions. */
  previewRewind(chatId: number, sequence: number): Answer<string | null>;
  /**
   * Takes back what a chat's accepted changes led to, from one version of the code to the next, and proposes them there again. Code
   * that changed since then stays. The apps' entries go back, too, and those that they replace belong to the proposed changes. Where
   * only entries were changed, they change places with those from before; it fails with "Entries lost: …" where more was entered
   * since, unless the person agreed.
   */
  restoreCode(fromVersion: number, toVersion: number, agreed?: AcceptedLoss): Answer<void>;
  /** Saves the draft that people wrote in a chat as proposed changes. */
  finalizeChatDraft(chatId: number): Answer<void>;
  discardChatDraftChanges(chatId: number, agreed?: AcceptedLoss): Answer<void>;
  /** The names of the other people who wrote something in chats' code and haven't saved it. */
  listUnsaved(): Answer<string[]>;

  /** Tells every action since the given time, `ready`, then each change. */
  subscribeToActions(listener: RpcStub<ActionsListener>, since: Date | number): Answer<Subscription>;
  /** Does what the action says; while that fails, the action stays pending. */
  approveAction(actionId: number): Answer<void>;
  rejectAction(actionId: number): Answer<void>;
  /** From now on actions of this kind need no word on this connection. The waiting one at which that was decided is done at once. */
  setAutoApprovedActionKind(gatekeeperId: string, actionKind: ActionKind, actionId?: number): Answer<void>;
  removeAutoApprovedActionKind(gatekeeperId: string, tag: string): Answer<void>;
  /** What the connections offer. */
  listPreApprovableActions(): Answer<ApprovableKind[]>;
  /** What was approved for all times, also where no connection offers it any more. */
  listAutoApprovedActionKinds(): Answer<ApprovedKind[]>;
  /** Answers an agent that asked for a connection, with the one that the person made. */
  acceptConnectionRequest(requestId: string, answer: { gatekeeperId: string }): Answer<void>;
  denyConnectionRequest(requestId: string): Answer<void>;
  listHooks(): Answer<HookRecord[]>;
  enableHook(hookId: string): Answer<void>;
  disableHook(hookId: string): Answer<void>;
  deleteHook(hookId: string): Answer<void>;

  listModels(): Answer<Model[]>;
  listSlashCommands(): Answer<SlashCommand[]>;
  /** Null when the account is gone or may not reach the address. One that lost its account goes on, for all who have it. */
  newGatekeeper(accountId: string, resourceUrl: string): Answer<Gatekeeper | null>;
  /** Takes a connection out of the workspace: for its owner, and for whoever made the connection. */
  removeGatekeeper(gatekeeperId: string): Answer<void>;
  newAiModelGatekeeper(modelId: string): Answer<Gatekeeper | null>;
  newAgentSpawnerGatekeeper(options: AgentSpawnerOptions): Answer<Gatekeeper | null>;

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
  /** The templates that were made of this workspace's apps. */
  listBlueprints(): Answer<WorkspaceBlueprint[]>;
  updateBlueprint(id: string, changes: BlueprintChanges): Answer<void>;
  /** Publishes again what couldn't be published. */
  retryBlueprintPublish(id: string): Answer<void>;
  deleteBlueprint(id: string): Answer<void>;
  /** Newest first. */
  searchChats(query: string): Answer<ChatSearchHit[]>;
  /** The newest page of a chat, or the page that ends just before a sequence. */
  getChatHistory(chatId: number, beforeSequence?: number): Answer<ChatHistoryPage>;
  /** Replays what came after the given time, then tells every change, until the subscription is released. */
  subscribeToChat(listener: RpcStub<ChatListener>, lastMessageTimestamp?: Date | null): Answer<Subscription>;
  setChatMode(chatId: number, mode: AgentMode): Answer<void>;
  setChatTitle(chatId: number, title: string): Answer<void>;
  /** Deletes the chat with its files, its proposed changes and the apps that exist only there. */
  deleteChat(chatId: number, agreed?: AcceptedLoss): Answer<void>;
  /** Cuts the chat back so that it ends before the sequence. */
  rewindChat(chatId: number, sequence: number, agreed?: AcceptedLoss): Answer<void>;
  /** Lets the model answer the chat's current messages again. */
  retryAgent(chatId: number, modelId: string | null): Answer<void>;
  stopAgent(chatId: number): Answer<void>;
  /** Answers a `verifyApp` event. The first answer counts. */
  reportAppVerification(chatId: number, requestId: string, report: VerificationReport): Answer<void>;
}
