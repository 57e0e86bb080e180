/*
 * Answers the calls of one session on one workspace: it checks what the person may do, then hands
 * the call with the workspace id to the service that does the work. The getter through which a
 * method reaches the services decides who may call it: `#listed` asks for a live session, `#used`
 * also for a role and proven access to connections, and `#open` also for the build role. The
 * getters check again at each read. New messages pass through `checkedMessage`, `#keep` and
 * `#answer`, while deleting or rewinding a chat goes through `#stopBeforeLoss` first.
 */
import type { RpcStub } from "capnweb";
import { formatList } from "../../app/common/format-list.ts";
import { mentionsToText } from "../../app/common/mention-text.ts";
import type {
  AcceptedLoss,
  ActionsListener,
  AgentMode,
  AgentSpawnerOptions,
  ApprovableKind,
  ApprovedKind,
  AttachmentRef,
  BlueprintChanges,
  BrimloMetadata,
  ChatAuthor,
  ChatListener,
  CodeListener,
  ConsoleLogListener,
  Dependent,
  FilePart,
  HookRecord,
  MessageCapsule,
  MessageFormat,
  ObserverRequirement,
  PresenceListener,
  SlashCommandRequest,
  Subscription,
  VerificationReport,
  WorkpiecesListener,
  Workspace,
  WorkspaceRole,
} from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { BrimloTarget } from "../apps/brimlo-api.ts";
import { isFolderSite } from "../apps/brimlos.ts";
import { titleOf } from "../chats/chats.ts";
import type { ChatContent } from "../chats/entries.ts";
import { expandSlashCommand, isCompact, listSlashCommands } from "../chats/slash-commands.ts";
import { trimDeletedCode } from "../chats/trim-deleted-code.ts";
import { PageTarget } from "../page-target.ts";
import { PublicError } from "../public-error.ts";
import type { Services } from "../services.ts";
import { keptKind } from "./output-formats.ts";

/**
 * Compared with `length`, which counts UTF-16 units, so an emoji usually counts as two or more.
 * The error text in `checkedMessage` spells this number out and has to change with it.
 */
const MAX_CHARACTERS = 200_000;
const MAX_FILES = 50;
/**
 * The modes a page may ask for. `newChat` turns an unknown one into null, while `setChatMode`
 * refuses it.
 */
const MODES: AgentMode[] = ["chat", "build", "agent"];

/**
 * What a page sends as one message. `#keep` treats null and missing lists alike.
 */
type Sent = {
  message: string | SlashCommandRequest;
  capsules?: MessageCapsule[] | null;
  attachments?: AttachmentRef[] | null;
  formats?: MessageFormat[] | null;
};
// Only known fields of a message are stored. The page that sends them may be a modified one.
const checkedCapsule = ({ position, length, gatekeeperId, description, vendorId }: MessageCapsule): MessageCapsule => ({
  position: Number(position),
  length: Number(length),
  gatekeeperId: String(gatekeeperId),
  description: { title: String(description?.title), url: String(description?.url) },
  ...(vendorId && { vendorId: String(vendorId) }),
});
/**
 * Converts values instead of refusing them: a position sent as "7" is stored as the number 7.
 */
const checkedFormat = ({ position, length, noun, icon }: MessageFormat): MessageFormat => ({
  position: Number(position),
  length: Number(length),
  noun: String(noun),
  icon: String(icon),
});
/** Returns the slash command with its arguments. Throws if they are too long. */
function checkedMessage(message: string | SlashCommandRequest): string | SlashCommandRequest {
  // For a slash command, the limit applies to its arguments. Missing arguments count as empty
  // text.
  const said = typeof message === "string" ? message : String(message?.args ?? "");
  // Exactly 200,000 characters still pass. One more is refused, with the length shown as
  // "200,001".
  if (said.length > MAX_CHARACTERS) {
    const length = said.length.toLocaleString("en-US");
    throw new PublicError(
      `This message is too long to send: ${length} characters, and the limit is 200,000. Attach the long text as a file instead (paste it into a .txt or .md file), or split it into shorter messages.`,
    );
  }
  if (typeof message === "string") return message;
  // The id is rebuilt from its known fields. `builtin` survives only as a real `true`, and the two
  // other ids are cut to 200 characters, so a `commandId` of 250 characters keeps its first 200.
  const { builtin, gatekeeperId, commandId } = message?.id ?? {};
  const id = {
    ...(builtin === true && { builtin }),
    ...(gatekeeperId && { gatekeeperId: String(gatekeeperId).slice(0, 200) }),
    commandId: String(commandId).slice(0, 200),
  };
  // Tests the type and not the truth of the value, because position 0, a command at the very
  // start, has to be kept.
  return { id, args: said, ...(typeof message?.commandPosition === "number" && { commandPosition: message.commandPosition }) };
}

/** The RPC object of a workspace for one person's session. */
export class WorkspaceTarget extends PageTarget implements Workspace {
  /**
   * Each number is the zero-based position of the argument that may be long: `sendChatMessage` has
   * the chat id at 0 and the message at 1. Whoever reorders the parameters of one of these methods
   * must adjust its number.
   */
  static override readonly takesLongTexts = {
    newChat: 0,
    sendChatMessage: 1,
    reportAppVerification: 2,
    updateCode: 0,
    updateBlueprint: 1,
    uploadChatAttachment: 0,
    addToChatAttachment: 2,
  };
  /**
   * Reading this field directly skips the checks of the getters below. `newChat` and `deleteChat`
   * do so only after `#open` has let the caller through.
   */
  #services: Services;
  #session: Session;
  #id: string;

  constructor(services: Services, session: Session, id: string) {
    super();
    this.#services = services;
    this.#session = session;
    this.#id = id;
  }

  /** The services, without the access check for the workspace's connections. For collaborators who must still prove access. */
  get #listed(): Services {
    // A page can hold this object longer than its session lasts. `#role`, `#used` and `#open` all
    // pass through here, so they fail too once the signal is aborted.
    if (this.#session.signal.aborted) throw new PublicError("Invalid session token");
    return this.#services;
  }
  /** The person's role. Throws if they have no access or must still prove access to the workspace's connections. */
  get #role(): WorkspaceRole {
    // The role is looked up before `observers.check`, so a person without access is turned away
    // before the workspace's connections come into play.
    const { observers, workspaces } = this.#listed;
    const { role } = workspaces.describe(this.#session.accountId, this.#id);
    observers.check(this.#session.accountId, this.#id);
    return role;
  }
  /** The services, for everyone who may use the workspace's apps. */
  get #used(): Services {
    // Which role it is doesn't matter here. Reading `#role` runs the checks, and these throw
    // rather than return something empty.
    return this.#role && this.#services;
  }
  /** The services, only for people who may build. */
  get #open(): Services {
    // Runs again at each read of `#open`. Methods therefore take several services from one read,
    // and a new read after an `await` notices a role that has changed in the meantime.
    if (this.#role !== "build") throw new PublicError("You may use this workspace’s apps, but not change them.");
    return this.#services;
  }
  /** A session for subscriptions. Ends when the person's role changes. */
  get #visit(): Session {
    return this.#services.workspaces.visit(this.#session, this.#id);
  }
  /**
   * Looks the name up at each use instead of keeping the one from when this object was made.
   */
  get #me(): ChatAuthor {
    const { id, name } = this.#services.accounts.get(this.#session.accountId)!;
    return { type: "user", id, name };
  }

  /**
   * Turns the page's consent into the form the services expect. Nothing but a literal `true`
   * counts: a missing object, `{}` or `{ acceptLoss: 1 }` all give `acceptLoss: false`.
   */
  #asked(agreed: AcceptedLoss | undefined) {
    return { acceptLoss: agreed?.acceptLoss === true, by: this.#me };
  }

  /**
   * Goes through `#listed`, so people who must still prove access to the connections can already
   * read this.
   */
  getMetadata() {
    return this.#listed.workspaces.describe(this.#session.accountId, this.#id);
  }
  setTitle(title: string) {
    this.#open.workspaces.rename(this.#session.accountId, this.#id, title);
  }
  /**
   * The pin belongs to the calling account, so the build role isn't needed.
   */
  setPinned(pinned: boolean) {
    this.#listed.workspaces.pin(this.#session.accountId, this.#id, pinned);
  }
  /**
   * Needs the build role and ownership. Both services are taken before the removal, because
   * another read of `#open` afterwards would check a role in a workspace that is gone.
   */
  async deleteSelf() {
    const { removeWorkspace, workspaces } = this.#open;
    if (workspaces.describe(this.#session.accountId, this.#id).owner)
      throw new PublicError("Only its owner can delete a workspace.");
    await removeWorkspace(this.#id);
    // Last, so that the calling page gets the result before it is disconnected.
    workspaces.review();
  }

  /**
   * Based on `#open`, so even listing people or links takes the build role.
   */
  get #sharing() {
    return this.#open.workspaces.sharing;
  }
  listCollaborators() {
    return this.#sharing.people(this.#id);
  }
  /**
   * Returns null for a name that no account has, so the page can tell an unknown person from a
   * refused invitation, which throws.
   */
  addCollaborator(person: string, role: WorkspaceRole) {
    const accountId = this.#open.accounts.findByName(person);
    if (accountId === null) return null;
    return this.#open.workspaces.invite(this.#session.accountId, this.#id, accountId, role);
  }
  setCollaboratorRole(profileId: string, role: WorkspaceRole) {
    this.#sharing.setRole(this.#session.accountId, this.#id, profileId, role);
  }
  /**
   * Adds to each person the apps that `appsThrough` finds for them. With no apps the key is left
   * out altogether, because spreading a length of 0 adds nothing.
   */
  #withTheirApps(people: Dependent[]): Dependent[] {
    return people.map(({ profile }) => {
      const apps = this.#open.bindings.appsThrough(this.#id, profile.id);
      return { profile, ...(apps.length && { apps }) };
    });
  }
  previewRemoveCollaborator(profileId: string) {
    return this.#withTheirApps(this.#sharing.lostWithout(this.#id, profileId));
  }
  removeCollaborator(profileId: string, keepIds: string[]) {
    return this.#sharing.remove(this.#session.accountId, this.#id, profileId, keepIds);
  }
  listShareLinks() {
    return this.#sharing.links(this.#id);
  }
  createShareLink(role: WorkspaceRole, name?: string | null) {
    return this.#sharing.createLink(this.#session.accountId, this.#id, role, name);
  }
  newShareLinkKey(linkId: string) {
    return this.#sharing.newKey(this.#id, linkId);
  }
  updateShareLink(linkId: string, name?: string | null) {
    this.#sharing.renameLink(this.#id, linkId, name);
  }
  previewRevokeShareLink(linkId: string) {
    return this.#withTheirApps(this.#sharing.lostWithoutLink(this.#id, linkId));
  }
  revokeShareLink(linkId: string, keepIds: string[]) {
    this.#sharing.revokeLink(this.#session.accountId, this.#id, linkId, keepIds);
  }
  /**
   * Picks the three fields by name, so whatever else `required` returns about a connection isn't
   * sent to the page.
   */
  listObserverRequirements(role: WorkspaceRole): ObserverRequirement[] {
    return this.#open.observers.required(this.#id, role).map(({ gatekeeperId, resourceTitle, resourceUrl }) => {
      return { gatekeeperId, resourceTitle, resourceUrl };
    });
  }

  /**
   * The one subscription here that goes through `#listed`. The others need at least proven access
   * to the connections.
   */
  subscribeToMetadata(listener: RpcStub<(metadata: BrimloMetadata | null) => void>) {
    return this.#listed.workspaces.follow(this.#visit, this.#id, listener);
  }
  subscribeToPresence(listener: RpcStub<PresenceListener>) {
    return this.#used.workspaces.attend(this.#visit, this.#id, this.#me.name, listener);
  }

  /**
   * The role is handed over as a plain value. That is enough, because the visit ends when the role
   * changes.
   */
  subscribeToWorkpieces(listener: RpcStub<WorkpiecesListener>) {
    return this.#used.brimlos.subscribe(this.#visit, this.#id, this.#role, listener);
  }
  subscribeToConsoleLogs(listener: RpcStub<ConsoleLogListener>) {
    return this.#open.apps.subscribeToLogs(this.#visit, this.#id, listener);
  }
  /**
   * Looks the id up within this workspace first, then builds the target with the id from the
   * record that was found.
   */
  getBrimlo(brimloId: number) {
    const { id } = this.#used.brimlos.get(this.#id, brimloId);
    // These are functions so that the target runs the checks anew whenever it calls one. Plain
    // values would freeze the role and the services as they were when the page asked for the app.
    const access = {
      session: () => this.#visit,
      workspaceId: this.#id,
      me: () => this.#me,
      role: () => this.#role,
      used: () => this.#used,
      open: () => this.#open,
    };
    return new BrimloTarget(access, id);
  }
  createBrimlo(title: string, _description?: string | null, kind?: string | null) {
    const { brimlos, workspaces } = this.#open;
    // Just the exact text "SITE" picks a kind. Null, "site" or anything else passes undefined and
    // leaves the matter to `create`.
    const { id } = brimlos.create(this.#id, title, null, kind === "SITE" ? keptKind("site") : undefined);
    workspaces.touch(this.#id, Date.now(), String(title));
    return this.getBrimlo(id);
  }

  listBlueprints() {
    return this.#open.blueprints.listOf(this.#id);
  }
  updateBlueprint(id: string, changes: BlueprintChanges) {
    this.#open.blueprints.update(this.#id, id, changes);
  }
  retryBlueprintPublish(id: string) {
    this.#open.blueprints.publishAgain(this.#id, id);
  }
  deleteBlueprint(id: string) {
    this.#open.blueprints.remove(this.#id, id);
  }

  subscribeToCode(listener: RpcStub<CodeListener>, knownVersion: number) {
    return this.#open.code.subscribe(this.#visit, this.#id, listener, knownVersion);
  }
  /**
   * Takes one of two routes. With a chat id the update becomes part of a draft, and its result is
   * returned; without one it edits the workspace's code directly, after which the observers are
   * reviewed.
   */
  updateCode(update: Uint8Array, chatId?: number | null) {
    const { code, observers, workspaces } = this.#open;
    workspaces.worked(this.#id);
    // Tests for a number, so null and undefined both lead to the direct edit below.
    if (typeof chatId === "number") return code.draft(this.#id, code.placeOf(this.#id, chatId, this.#me), this.#me, update);
    code.edit(this.#id, this.#session.accountId, update, null, this.#me.name);
    observers.review();
  }
  async mergeChanges(
    chatId: number,
    throughSequence: number,
    options: { includeDraft?: boolean; acceptConflicts?: boolean; acceptLoss?: boolean } = {},
  ) {
    const { chats, proposedChanges, workspaces } = this.#open;
    // Passes on the id that `chats.exists` returns for this workspace, as the neighboring methods
    // do. If the merge fails, the line after it doesn't run and the workspace isn't marked as
    // changed.
    await proposedChanges.merge(this.#id, chats.exists(this.#id, chatId), this.#me, throughSequence, options);
    workspaces.changed(this.#id);
  }
  async revertChanges(chatId: number, fromSequence: number, agreed?: AcceptedLoss) {
    const { chats, proposedChanges } = this.#open;
    await proposedChanges.revert(this.#id, chats.exists(this.#id, chatId), Number(fromSequence), this.#asked(agreed));
  }
  putBackDiscarded(chatId: number, sequence: number) {
    const { chats, code } = this.#open;
    code.putBack(this.#id, chats.exists(this.#id, chatId), this.#me, sequence);
  }
  previewRevert(chatId: number, fromSequence: number) {
    const { chats, proposedChanges } = this.#open;
    return proposedChanges.lostWithout(this.#id, chats.exists(this.#id, chatId), Number(fromSequence), this.#me);
  }
  restoreCode(fromVersion: number, toVersion: number, agreed?: AcceptedLoss) {
    return this.#open.proposedChanges.restore(this.#id, this.#me, fromVersion, toVersion, agreed);
  }
  /**
   * Returns live addresses, not apps. Of three changed apps, where one is a folder site and one
   * has no live address, a single address comes back.
   */
  listChangedSites(version: number) {
    const { brimlos, code, sites } = this.#open;
    const changed = code.appsChangedBy(this.#id, Number(version));
    const shown = brimlos.list(this.#id).filter((app) => changed.has(app.id) && !isFolderSite(app));
    // An app without a live address yields an empty array, which `flatMap` drops.
    return shown.flatMap(({ id }) => sites.liveAddress(id) ?? []);
  }
  finalizeChatDraft(chatId: number) {
    const { chats, code } = this.#open;
    code.finalizeDraft(this.#id, chats.exists(this.#id, chatId));
  }
  async discardChatDraftChanges(chatId: number, agreed?: AcceptedLoss) {
    const { chats, proposedChanges } = this.#open;
    await proposedChanges.dropDraft(this.#id, chats.exists(this.#id, chatId), this.#asked(agreed));
  }
  listUnsaved() {
    return this.#open.proposedChanges.unsavedOf(this.#id, this.#me);
  }

  subscribeToActions(listener: RpcStub<ActionsListener>, since: Date | number): Subscription {
    return this.#open.actions.subscribe(this.#visit, this.#id, listener, since);
  }
  async approveAction(actionId: number) {
    await this.#open.actions.approve(this.#id, actionId, this.#me);
  }
  rejectAction(actionId: number) {
    this.#open.actions.reject(this.#id, actionId, this.#me);
  }
  async setAutoApprovedActionKind(gatekeeperId: string, actionKind: { tag: string; label: string }, actionId?: number) {
    const { actions, gatekeepers } = this.#open;
    // The kind must be among those that the workspace's connections offer now. The page's object
    // serves only to find it: the tag passed on comes from the offer, and the page's label is
    // ignored.
    const kind = gatekeepers
      .kindsOfChange(this.#id)
      .find((known) => known.gatekeeperId === gatekeeperId && known.actionKind.tag === actionKind?.tag);
    if (!kind) throw new PublicError("There is no such kind of action.");
    await actions.approveKind(this.#id, gatekeeperId, kind.actionKind.tag, this.#me, actionId);
  }
  removeAutoApprovedActionKind(gatekeeperId: string, tag: string) {
    this.#open.actions.askAboutKind(this.#id, gatekeeperId, tag);
  }
  /**
   * Starts from the offered kinds and marks those with a rule. Connection and tag must both match,
   * so approving a tag for one connection doesn't mark the same tag of another as enabled.
   */
  listPreApprovableActions(): ApprovableKind[] {
    const { actions, gatekeepers } = this.#open;
    const approved = actions.approvedKinds(this.#id);
    return gatekeepers.kindsOfChange(this.#id).map((kind) => {
      const rule = approved.find(({ gatekeeperId, tag }) => gatekeeperId === kind.gatekeeperId && tag === kind.actionKind.tag);
      return { ...kind, alreadyEnabled: rule !== undefined, ...(rule?.by && { by: rule.by }) };
    });
  }
  /**
   * Starts from the rules, unlike `listPreApprovableActions`, so a rule stays visible and
   * removable when its kind is no longer offered. Its tag then doubles as the label: "send" gives
   * `{ tag: "send", label: "send" }`.
   */
  listAutoApprovedActionKinds(): ApprovedKind[] {
    const offered = this.listPreApprovableActions();
    return this.#open.actions.approvedKinds(this.#id).map(({ gatekeeperId, tag, by }) => {
      const known = offered.find((kind) => kind.gatekeeperId === gatekeeperId && kind.actionKind.tag === tag);
      return { gatekeeperId, actionKind: known?.actionKind ?? { tag, label: tag }, ...(by && { by }) };
    });
  }
  acceptConnectionRequest(requestId: string, { gatekeeperId }: { gatekeeperId: string }) {
    const { connectionRequests, gatekeepers } = this.#open;
    // Comes before `accept`, so a request can't be answered with a connection from elsewhere.
    if (!gatekeepers.has(this.#id, gatekeeperId)) throw new PublicError("That connection isn’t one of this workspace.");
    connectionRequests.accept(this.#id, requestId, gatekeeperId);
  }
  denyConnectionRequest(requestId: string) {
    this.#open.connectionRequests.deny(this.#id, requestId);
  }
  listHooks(): HookRecord[] {
    return this.#open.hooks.list(this.#id);
  }
  enableHook(hookId: string) {
    this.#open.hooks.setEnabled(this.#id, hookId, true);
  }
  disableHook(hookId: string) {
    this.#open.hooks.setEnabled(this.#id, hookId, false);
  }
  deleteHook(hookId: string) {
    this.#open.hooks.remove(this.#id, hookId);
  }

  /**
   * The list depends on the person's account and not on the workspace, so two people may see
   * different models here.
   */
  listModels() {
    return this.#open.ai.modelsOf(this.#session.accountId);
  }
  listSlashCommands() {
    return listSlashCommands(this.#open.settings());
  }

  /**
   * Two accounts are involved: `#session.accountId` is the signed-in person, and `accountId` is
   * the one the page names. Both go to `create`, so mind their order.
   */
  newGatekeeper(accountId: string, resourceUrl: string) {
    const { gatekeepers, observers } = this.#open;
    const made = gatekeepers.create(this.#id, this.#session.accountId, accountId, String(resourceUrl));
    // The new connection may replace one that apps already use, and with another person's account.
    observers.review();
    return made;
  }
  removeGatekeeper(gatekeeperId: string) {
    const { gatekeepers, hooks, observers } = this.#open;
    // Goes first, so if the removal is refused, the hooks stay as they are. The review comes last
    // and sees the workspace without the connection.
    gatekeepers.remove(this.#id, this.#session.accountId, gatekeeperId);
    hooks.removeOf(String(gatekeeperId));
    observers.review();
  }
  newAiModelGatekeeper(modelId: string) {
    return this.#open.gatekeepers.createForModel(this.#id, this.#session.accountId, modelId);
  }
  newAgentSpawnerGatekeeper(options: AgentSpawnerOptions) {
    return this.#open.gatekeepers.createSpawner(this.#id, this.#session.accountId, options);
  }

  uploadChatAttachment(file: { mimeType: string; content: Uint8Array; name?: string }) {
    return this.#open.attachments.add(this.#id, file);
  }
  /**
   * Announces a file by its size, without content. The bytes follow in pieces through
   * `addToChatAttachment`, whereas `uploadChatAttachment` takes the whole file in one call.
   */
  beginChatAttachment(file: { mimeType: string; size: number; name?: string }) {
    return this.#open.attachments.begin(this.#id, file);
  }
  addToChatAttachment(id: string, from: number, piece: Uint8Array) {
    return this.#open.attachments.addPiece(this.#id, id, from, piece);
  }
  deleteChatAttachment(id: string) {
    this.#open.attachments.discard(this.#id, id);
  }
  getChatAttachmentContent(_chatId: number, attachmentId: string, part?: FilePart | null) {
    return this.#open.attachments.content(this.#id, attachmentId, part);
  }

  /** Validates a message and stores it. `chatOf` creates the chat only after validation. */
  #keep(chatOf: (title: string) => number, { message, attachments, ...sent }: Sent): number {
    // Counts on `checkedMessage` having run before, since `message.args` is used as text below
    // without another test.
    const { attachments: files, chats, settings, store, workspaces } = this.#open;
    const author = this.#me;
    const said = typeof message === "string" ? message : message.args;
    const capsules = sent.capsules?.map(checkedCapsule);
    const formats = sent.formats?.map(checkedFormat);
    if ((attachments?.length ?? 0) > MAX_FILES) throw new PublicError(`A message carries at most ${MAX_FILES} files.`);
    // The command is expanded before anything is stored. One that isn't offered ends here, and no
    // chat is created for it.
    const command = typeof message === "string" ? null : expandSlashCommand(settings(), message.id, said);
    if (typeof message !== "string" && !command) throw new PublicError("That command isn’t offered here.");
    // Files alone or a command without arguments are enough for a message. Text made of spaces
    // alone isn't.
    if (!said.trim() && !attachments?.length && !command) throw new PublicError("The message is empty.");

    // The title falls back in steps: the text with its mentions written out, then the command,
    // then a fixed phrase. A command named "plan" without arguments gives "/plan", and a lone
    // picture gives "Attached files".
    const title = titleOf(mentionsToText(said, capsules), formats ?? []) || (command ? `/${command.name}` : "Attached files");
    // Above the quota, people can still write in their chats, up to a higher limit.
    this.#services.reserveStorage(this.#id, JSON.stringify([said, capsules, formats]).length, { mayExceed: true });
    // The chat, its files and its entries belong together, so a failure while taking the files
    // must not leave an empty chat behind. `chatOf` has to come first because the files and
    // entries need its id.
    return store.together(() => {
      const chatId = chatOf(title);
      const taken = files.take(this.#id, chatId, attachments ?? []);
      // For a command, the stored text is its expansion. Capsules are left out then, because their
      // positions refer to the text as it was typed.
      const content: ChatContent = {
        type: "message",
        message: command?.text ?? said,
        ...(taken.length && { files: taken }),
        ...(!command && capsules?.length && { capsules }),
        ...(formats?.length && { formats }),
      };
      // A command leaves two entries: the request as the person made it, then the message it
      // expands to. The request goes first because the message carries its sequence: if the
      // request gets 7, `generatedBySlashCommandSequence` is 7.
      if (command) {
        const request = message as SlashCommandRequest;
        const sequence = chats.append(this.#id, chatId, author, {
          type: "slashCommand",
          skillName: command.name,
          request,
        });
        content.generatedBySlashCommandSequence = sequence;
      }
      chats.append(this.#id, chatId, author, content);
      workspaces.touch(this.#id, Date.now(), title);
      return chatId;
    });
  }

  /** Runs a request once per idempotency key. Each workspace has its own keys. */
  #once<Result>(key: string | null | undefined, work: () => Promise<Result>): Promise<Result> {
    // The key "k1" in workspace "w1" becomes "w1/k1", while an empty or missing key is passed on
    // as it is. Reading `#open` here means that a repeated request is checked for access as well.
    return this.#open.runOnce(this.#session.accountId, key && `${this.#id}/${key}`, work);
  }
  newChat(
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentRef[] | null,
    formats?: MessageFormat[] | null,
    agentMode?: AgentMode | null,
    agentId?: string | null,
    key?: string | null,
  ): Promise<number> {
    return this.#once(key, async () => {
      const mode = agentMode && MODES.includes(agentMode) ? agentMode : null;
      // Checked before `#keep` runs, so an agent that this account may not use leaves no chat
      // behind.
      const agent = agentId ? this.#services.agents.check(this.#session.accountId, agentId) : null;
      const create = (title: string) => this.#services.chats.create(this.#id, title, mode, agent);
      const chatId = this.#keep(create, { message: checkedMessage(message), capsules, attachments, formats });
      await this.#answer(chatId, modelId);
      return chatId;
    });
  }
  sendChatMessage(
    chatId: number,
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules?: MessageCapsule[] | null,
    attachments?: AttachmentRef[] | null,
    formats?: MessageFormat[] | null,
    key?: string | null,
  ): Promise<void> {
    return this.#once(key, async () => {
      // Comes before the agent is stopped, so a message that is too long doesn't interrupt the
      // running answer.
      const checked = checkedMessage(message);
      const { agent, chats, workspaces } = this.#open;
      const known = chats.exists(this.#id, chatId);
      // The answer that is still running belongs before the new message.
      await agent.stop(this.#id, known);
      // Compacting bypasses `#keep`: just the request is stored, no message, and `agent.compact`
      // takes the place of an answer. That is why a model is required here, while an ordinary
      // message can be stored without one.
      if (typeof checked === "object" && isCompact(checked.id)) {
        if (!modelId) throw new PublicError("Choose a model: it writes the summary.");
        chats.append(this.#id, known, this.#me, { type: "slashCommand", skillName: "compact", request: checked });
        workspaces.touch(this.#id, Date.now(), "");
        return agent.compact(this.#session.accountId, this.#id, known, modelId);
      }
      // The chat exists already, so the function ignores the title that `#keep` offers and returns
      // the known id.
      this.#keep(() => known, { message: checked, capsules, attachments, formats });
      await this.#answer(known, modelId);
    });
  }
  /** Starts an answer, unless no model was chosen. */
  async #answer(chatId: number, modelId: string | null) {
    // Reads `#open` anew, so a person who lost the build role during an earlier `await` doesn't
    // start an answer.
    if (modelId) await this.#open.agent.answer(this.#session.accountId, this.#id, chatId, modelId);
  }

  listChats() {
    return this.#open.chats.list(this.#id);
  }
  searchChats(query: string) {
    return this.#open.chats.search(this.#id, String(query));
  }
  getChatHistory(chatId: number, beforeSequence?: number) {
    return this.#open.chats.history(this.#id, chatId, beforeSequence);
  }
  subscribeToChat(listener: RpcStub<ChatListener>, lastMessageTimestamp?: Date | null) {
    return this.#open.chats.subscribe(this.#visit, this.#id, listener, lastMessageTimestamp);
  }
  setChatMode(chatId: number, mode: AgentMode) {
    // The declared type doesn't bind what a page sends, so the value is tested here at run time.
    if (!MODES.includes(mode)) throw new PublicError("There is no such mode.");
    this.#open.chats.setMode(this.#id, chatId, mode);
  }
  setChatTitle(chatId: number, title: string) {
    this.#open.chats.rename(this.#id, chatId, title);
  }
  getChatSharing(chatId: number) {
    const { chats, sharedChats } = this.#open;
    return sharedChats.describe(this.#session.accountId, this.#id, chats.exists(this.#id, chatId));
  }
  shareChat(chatId: number) {
    const { chats, sharedChats } = this.#open;
    return sharedChats.share(this.#session.accountId, this.#id, chats.exists(this.#id, chatId));
  }
  stopSharingChat(chatId: number) {
    const { chats, sharedChats } = this.#open;
    sharedChats.stop(this.#id, chats.exists(this.#id, chatId));
  }
  /** Stops the chat's agent before entries are deleted. Throws if accepted data or undone changes would be lost without consent. */
  async #stopBeforeLoss(chatId: number, sequence: number, agreed?: AcceptedLoss) {
    const { agent, chats, proposedChanges } = this.#open;
    const known = chats.exists(this.#id, chatId);
    if (chats.holdsUndone(this.#id, known, sequence))
      throw new PublicError("Changes that you undid wait in this chat. Accept or discard them first.");
    proposedChanges.refuseLoss(this.#id, known, sequence, this.#asked(agreed));
    // Comes after both refusals, so a call that is turned down leaves the agent running.
    await agent.stop(this.#id, known);
    return known;
  }
  async deleteChat(chatId: number, agreed?: AcceptedLoss) {
    const { chats, code, proposedChanges, store } = this.#open;
    // Sequence 0 stands for the whole chat, so accepted data and undone changes are looked for
    // from its first entry on.
    const known = await this.#stopBeforeLoss(chatId, 0, agreed);
    await proposedChanges.dropAll(this.#id, known, this.#asked(agreed), (unsaved) => {
      // Has to be read before `chats.remove`, while the chat is still there to ask about.
      const isHeir = chats.isHeir(this.#id, known);
      chats.remove(this.#id, known, unsaved);
      // Continue other people's unsaved code in a new chat, where they find it later. Not if this chat is itself such a continuation.
      const other = unsaved?.wrote.find(({ id }) => id !== this.#me.id);
      if (other && !isHeir) code.placeOf(this.#id, known, other);
      trimDeletedCode(store, this.#id);
    });
    // Uses the field and not `#open`, which would throw if the role had changed during the awaits
    // above. The chat is gone by then, and the review is still due.
    this.#services.observers.review();
  }
  async previewRewind(chatId: number, sequence: number) {
    const { chats, entries, proposedChanges } = this.#open;
    // The same three arguments go to three services. `as const` makes them a tuple of fixed
    // length, which TypeScript needs to accept the spread.
    const place = [this.#id, chats.exists(this.#id, chatId), Number(sequence)] as const;
    const others = chats.othersSince(...place, this.#me.id);
    const sentences = [
      others.length ? `The messages that ${formatList(others)} wrote since then go, too.` : null,
      proposedChanges.lostWithout(...place, this.#me),
      ...(await entries.usedSince(...place)),
    ];
    // Joins what applies into one text, so two sentences are separated by a space. If nothing
    // would be lost the result is null, which `#rewind` takes as leave to go on.
    return sentences.filter(Boolean).join(" ") || null;
  }
  rewindChat(
    chatId: number,
    sequence: number,
    agreed?: AcceptedLoss | null,
    key?: string | null,
    seen?: Date | null,
  ): Promise<void> {
    return this.#once(key, async () => {
      // Runs before anything is stopped or taken back, so a refused call leaves the chat as it
      // was.
      this.#open.chats.refuseUnseen(this.#id, chatId, seen);
      await this.#rewind(chatId, Number(sequence), agreed ?? undefined);
    });
  }
  async #rewind(chatId: number, from: number, agreed?: AcceptedLoss) {
    const { chats, entries, proposedChanges } = this.#open;
    const id = chats.exists(this.#id, chatId);
    // With consent the preview is skipped. Otherwise any sentence from it stops the rewind and
    // reaches the page in the error, and a call with `acceptLoss: true` then gets past this point.
    const lost = agreed?.acceptLoss ? null : await this.previewRewind(id, from);
    if (lost) throw new PublicError(`Entries lost: ${lost}`);
    await this.#stopBeforeLoss(id, from, agreed);
    const tellOfWords = await proposedChanges.takeBack(this.#id, id, from, this.#asked(agreed));
    // Works on the entries while they still exist, so it must precede `chats.rewind`. What it
    // returns is written to the chat afterwards.
    const told = await entries.takeBack(this.#id, id, from, this.#me);
    chats.rewind(this.#id, id, from);
    // Appended after the rewind, which would otherwise sweep these new entries away with the old
    // ones.
    for (const content of told) chats.append(this.#id, id, this.#me, content);
    tellOfWords();
  }
  retryAgent(
    chatId: number,
    modelId: string | null,
    sequence?: number | null,
    agreed?: AcceptedLoss | null,
    key?: string | null,
    seen?: Date | null,
  ): Promise<void> {
    return this.#once(key, async () => {
      const { ai, chats } = this.#open;
      const known = chats.exists(this.#id, chatId);
      chats.refuseUnseen(this.#id, known, seen);
      // Throws if no model can answer, before the old answer is deleted.
      if (modelId) ai.modelOf(this.#session.accountId, modelId);
      // Without a sequence nothing is deleted, and the chat simply gets another answer. A missing
      // model skips the check above and the answer below, so the call then does no more than
      // rewind.
      if (typeof sequence === "number") await this.#rewind(known, sequence, agreed ?? undefined);
      await this.#answer(known, modelId);
    });
  }
  async stopAgent(chatId: number, seen?: Date | null) {
    const { agent, chats } = this.#open;
    chats.refuseUnseen(this.#id, chatId, seen);
    // Passes on who stopped the agent, unlike the stops that precede a new message or a deletion.
    await agent.stop(this.#id, chatId, this.#me);
  }
  beginAppVerification(chatId: number, requestId: string) {
    this.#open.appChecks.begin(this.#id, chatId, requestId);
  }
  /**
   * Delivers the result for a check under the same kind of `requestId` that `beginAppVerification`
   * takes.
   */
  reportAppVerification(chatId: number, requestId: string, report: VerificationReport) {
    this.#open.appChecks.answer(this.#id, chatId, requestId, report);
  }
}
