/*
 * Gives one person's session access to one app over RPC, passing each call on to the workspace's
 * services. The object holds only the app's id and the `Access` functions, and looks up app, role
 * and services on each call, so a changed role takes effect on an object already handed out.
 * `used()` covers what every member may do and `open()` what only builders may; the private
 * getters choose between them. `#chat` and `#version` turn the chat id sent by the caller into the
 * version of the app that the call works on.
 */
import { type RpcStub, serialize } from "capnweb";
import type {
  AcceptedLoss,
  BlueprintAnnotation,
  BlueprintScreenshot,
  Brimlo,
  BrimloConnection,
  ChatAuthor,
  WorkspaceRole,
} from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { streamInPieces } from "../exports/stream-in-pieces.ts";
import { PageTarget } from "../page-target.ts";
import { PublicError } from "../public-error.ts";
import type { Services } from "../services.ts";
import type { Branch } from "./app-data.ts";
import { callable } from "./app-proxy.ts";
import { isFolderSite } from "./brimlos.ts";

/**
 * These are functions and not values so that each use checks the person's rights at that moment.
 * Keeping a result across an `await` would skip that check.
 */
type Access = {
  /** A session that ends when the person's role in the workspace changes. */
  session: () => Session;
  workspaceId: string;
  me: () => ChatAuthor;
  role: () => WorkspaceRole;
  /** The services, as long as the person may use the workspace's apps. */
  used: () => Services;
  /** The services, as long as the person may build. */
  open: () => Services;
};

/** Restricts a folder's site to its `status` method, for people who may not change it. */
const onlyStatus = (site: BrimloConnection) =>
  callable(
    (name, values) => {
      // The check is made at each call by the method's name. Disposing the wrapper disposes the
      // site's connection behind it, so the holder can still release it.
      if (name !== "status") throw new PublicError("You can see this website and not change it.");
      return site.status!(...values);
    },
    () => (site as unknown as Disposable)[Symbol.dispose](),
  );

/** The RPC object of an app for one person's session. */
export class BrimloTarget extends PageTarget implements Brimlo {
  static override readonly takesLongTexts = { createBlueprint: 2 };
  #access: Access;
  #id: number;
  constructor(access: Access, id: number) {
    super();
    this.#access = access;
    this.#id = id;
  }

  /**
   * Looked up anew each time, so title and `chatId` are current: an app's `chatId` disappears once
   * its proposal is accepted.
   */
  get #app() {
    return this.#access.used().brimlos.get(this.#access.workspaceId, this.#id);
  }
  /** Proposed apps are available only to builders. */
  get #apps() {
    return (this.#app.chatId === undefined ? this.#access.used() : this.#access.open()).apps;
  }
  get #exports() {
    return (this.#app.chatId === undefined ? this.#access.used() : this.#access.open()).exports;
  }
  #wanted(chatId?: number | null) {
    const { session, workspaceId } = this.#access;
    return { session: session(), workspaceId, brimloId: this.#id, chatId: this.#chat(chatId) };
  }
  /** People with the role "use" always see the accepted version. */
  #chat(chatId?: number | null) {
    // A chat id from someone who can't build is ignored without an error, so they simply get the
    // accepted version.
    return this.#access.role() === "build" ? chatId : null;
  }
  /**
   * Reading connections needs the right to build as well, so a person with the role "use" is
   * refused before any lookup.
   */
  get #bindings() {
    return this.#access.open().bindings;
  }
  /** The chat's version of the app. A proposed app exists only in its own chat. */
  #version(chatId?: number | null): Branch {
    const { workspaceId, used } = this.#access;
    const chat = this.#app.chatId ?? chatId ?? null;
    // A proposed app's own chat takes precedence over the id that the caller sent. The id is
    // passed through `chats.exists` together with the workspace, so it isn't used as it came.
    return { workspaceId, brimloId: this.#id, chatId: chat === null ? null : used().chats.exists(workspaceId, chat) };
  }
  /** The app's website settings, only for builders. */
  get #sites() {
    return this.#access.open().sites;
  }

  getId() {
    return this.#id;
  }
  getTitle() {
    return this.#app.title;
  }
  setTitle(title: string) {
    this.#access.open().brimlos.rename(this.#access.workspaceId, this.#id, title);
  }
  async remove() {
    await this.#access.open().removeApp(this.#access.workspaceId, this.#access.me().id, this.#id);
    // `open()` is asked again after the wait, since the person's role may have changed while the
    // app was being removed.
    this.#access.open().observers.review();
  }
  getUiBundle(chatId?: number | null) {
    return this.#apps.page(this.#access.workspaceId, this.#id, this.#chat(chatId));
  }
  connectForTrial(chatId?: number | null) {
    const { open, session, workspaceId } = this.#access;
    // The chat id needs no `#chat` here, because `open()` already refuses everyone who can't
    // build.
    return open().apps.connectForTrial(session(), workspaceId, this.#id, chatId) as Promise<unknown> as Promise<
      RpcStub<BrimloConnection>
    >;
  }
  async exportData(method: string, chatId?: number | null) {
    // `using` releases the connection when the method ends. That is early enough, because the
    // result is fetched and serialized before the stream is returned. Going through
    // `connectToBrimlo` also applies its limits, so on a folder's site a person who can't build
    // can export only `status`.
    using app = (await this.connectToBrimlo(chatId)) as unknown as BrimloConnection & Disposable;
    return streamInPieces(serialize(await app[String(method)]!()), this.#access.session().accountId);
  }
  exportPdf(chatId?: number | null) {
    return this.#exports.pdf(this.#wanted(chatId));
  }
  exportPng(chatId?: number | null) {
    return this.#exports.png(this.#wanted(chatId));
  }
  exportMp4(chatId?: number | null) {
    return this.#exports.mp4(this.#wanted(chatId));
  }
  hasNewerEntries(chatId?: number | null) {
    return this.#apps.hasNewerEntries(this.#access.workspaceId, this.#id, this.#chat(chatId));
  }
  hasSetAside() {
    return this.#access.open().entries.mayList(this.#access.workspaceId, this.#id);
  }
  listSetAside() {
    return this.#access.open().entries.list(this.#access.workspaceId, this.#id);
  }
  async bringBack(version: number, agreed?: AcceptedLoss) {
    const { me, open, workspaceId } = this.#access;
    await open().entries.bringBack({ workspaceId, brimloId: this.#id }, Number(version), me(), agreed);
  }
  listBindings(chatId?: number | null) {
    return this.#bindings.list(this.#version(chatId));
  }
  renameBinding(name: string, newName: string, chatId?: number | null) {
    // Arguments arrive over RPC, where the TypeScript types aren't enforced, hence `String`. Only
    // the new name is trimmed; the old one must match exactly.
    this.#bindings.rename(this.#version(chatId), this.#access.me(), String(name), String(newName).trim());
  }
  unbind(name: string, chatId?: number | null) {
    this.#bindings.unbind(this.#version(chatId), this.#access.me(), String(name));
  }
  bindWithSuggestedName(connectionId: string, chatId?: number | null, inPlaceOf?: string | null) {
    // `bind` tests for null alone, so an omitted `inPlaceOf` has to become null or it would be
    // looked up as a name.
    return this.#bindings.bind(this.#version(chatId), this.#access.me(), String(connectionId), inPlaceOf ?? null);
  }
  getBinding(name: string) {
    // Without a chat id this means the accepted version, or for a proposed app the version in its
    // own chat.
    return this.#bindings.find(this.#version(), String(name));
  }
  getBlueprintAnnotation(name: string) {
    // Descriptions belong to the app and not to a version, so the id is enough here.
    return this.#bindings.annotation(this.#id, String(name));
  }
  setBlueprintAnnotation(name: string, annotation: BlueprintAnnotation) {
    this.#bindings.annotate(this.#version(), String(name), annotation);
  }
  createBlueprint(title?: string | null, description?: string | null, screenshot?: BlueprintScreenshot | null) {
    const { open, session, workspaceId } = this.#access;
    return open().blueprints.create(session().accountId, workspaceId, this.#id, { title, description, screenshot });
  }
  getSite() {
    return this.#sites.stateOf(this.#id);
  }
  async publishSite(slug: string) {
    const { open, session, workspaceId } = this.#access;
    // Asking for the services first refuses a person who can't build before any page is built.
    const { apps, sites } = open();
    if (this.#app.chatId !== undefined) throw new PublicError("This app is still a draft. Accept its changes, then publish it.");
    // No chat is given, so the accepted page is checked. No page at all and a page that fails to
    // build are told apart, because the person has to do something different in each case.
    const page = await apps.page(workspaceId, this.#id);
    if (!page) throw new PublicError("This app has no page yet, so there is nothing to publish.");
    if (page.failure)
      throw new PublicError(`This app’s page can’t be built. Ask Velmo to repair it, then publish it.\n${page.failure}`);
    return sites.publish(session().accountId, workspaceId, this.#id, slug);
  }
  unpublishSite() {
    return this.#sites.takeDown(this.#id);
  }
  addSiteDomain(hostname: string) {
    return this.#sites.addDomain(this.#access.session().accountId, this.#id, hostname);
  }
  checkSiteDomain(hostname: string) {
    return this.#sites.checkDomain(this.#access.session().accountId, this.#id, hostname);
  }
  removeSiteDomain(hostname: string) {
    return this.#sites.removeDomain(this.#id, hostname);
  }
  async connectToBrimlo(chatId?: number | null, pageVersion?: string) {
    const { me, role, session, workspaceId } = this.#access;
    const app = await this.#apps.connect(session(), me(), workspaceId, this.#id, this.#chat(chatId), pageVersion);
    // The role is read after connecting, so a change during the wait counts. Only a folder's site
    // is restricted; other apps are passed on whole, whatever the role.
    const mayCall = role() === "build" || !isFolderSite(this.#app);
    return (mayCall ? app : onlyStatus(app)) as unknown as RpcStub<BrimloConnection>;
  }
}
