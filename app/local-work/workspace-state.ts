/** Stored state of local work: folders, approvals, pinned chats, and data about each project. */

import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { PublishedSite } from "../bridge/workspace-actions.ts";
import type { GitOutcome, PendingOperation, RecentFolder } from "../bridge/workspace-records.ts";
import { namesIn } from "../common/file-stats.ts";
import { folderKey, folderName, isPlainAbsoluteFolder, sameFolder } from "../common/folders.ts";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import type { MovedFolder } from "./moved-folders.ts";
import type { Home } from "./project/runner.ts";
import type { SiteBuild } from "./site-publish.ts";

const MAX_RECENT = 12;
/** Time in ms after which the app data of a deleted folder is deleted. */
const MAX_GONE_MS = 90 * 24 * 60 * 60_000;
export const DEFAULT_SETTINGS = Object.freeze({ autoBuildApk: false });
export type Settings = { autoBuildApk: boolean };

export type ProjectMemory = {
  lastRun?: {
    status: "running" | "failed";
    url?: string;
    command?: string;
    at: number;
    error?: { stage: string; summary: string };
  };
  /** Address of the project's page. It stays the same, because the browser storage of the page belongs to this origin. */
  port?: number | undefined;
  host?: string | undefined;
  /** Last URL of the page, for projects that choose their port themselves. */
  pageAt?: string | undefined;
  /** Name of the browser partition that contains the app's data. */
  storage?: string | undefined;
  /** Identity of the folder, independent of its path: see `folderIdentity`. */
  place?: string | undefined;
  /** Identity of the folder that was at this path before. If it turns up elsewhere, it gets the app back. */
  formerPlace?: string | undefined;
  /** Time in ms at which the folder was first missing. */
  goneSince?: number | undefined;
  /** Result of the last completed build, with the names of the files that it created. */
  lastBuild?: { status: "succeeded" | "failed"; kind?: string; at: number; files: string[] };
  /** Set while packages are being installed. Still set after a crash in between. */
  installing?: true | undefined;
  /** Fingerprint of the commands and scripts that the person has permanently allowed. */
  runAllowed?: string;
  /** Filter programs from the repository's settings that the person lets Git run. */
  filtersAllowed?: string;
  lastGitOp?: GitOutcome;
  site?: PublishedSite | null;
  /** The site may belong to another folder, so the person must confirm it before this folder replaces it. */
  siteUncertain?: true | undefined;
  /** The published build. */
  siteBuild?: SiteBuild | undefined;
  updatedAt?: number;
  [key: string]: unknown;
};
type Pin = { pinnedAt: number; title: string; dir: string };
type Document = {
  version: 1;
  currentFolder: string | null;
  lastCodePath: string | null;
  recentFolders: Omit<RecentFolder, "exists">[];
  pinned: Record<string, Pin>;
  projects: Record<string, ProjectMemory>;
  /** At most one per folder. */
  pendingPushes: PendingOperation[];
  approvedFolders: string[];
  approvedSeeded: boolean;
  settings: Partial<Settings>;
};

type Session = { id: string; time?: { updated?: number } };
/** Sorts a chat list: pinned chats first, latest pin on top, then by last activity. */
export function orderSessions<T extends Session>(sessions: T[], pinned: Record<string, { pinnedAt: number }>) {
  return sessions
    .map((session) => {
      const pin = Object.hasOwn(pinned, session.id) ? pinned[session.id] : undefined;
      return { ...session, pinned: Boolean(pin), pinnedAt: pin?.pinnedAt ?? 0 };
    })
    .sort(
      (a, b) =>
        Number(b.pinned) - Number(a.pinned) ||
        (a.pinned ? b.pinnedAt - a.pinnedAt : (b.time?.updated ?? 0) - (a.time?.updated ?? 0)),
    );
}

const records = <T>(value: unknown): Record<string, T> =>
  isRecord(value) ? (Object.fromEntries(Object.entries(value).filter(([, item]) => isRecord(item))) as Record<string, T>) : {};
/**
 * Returns the identity of a folder: inode number and creation time, since inode numbers are reused. The device number isn't part of it,
 * because it may change at each restart.
 */
function folderIdentity(dir: string): string | undefined {
  const found = statSync(dir, { throwIfNoEntry: false });
  return found && `:${found.ino}:${found.birthtimeMs}`;
}
const timeOf = (place: string) => place.slice(place.lastIndexOf(":"));
const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);

/** Validates each field separately, so that a damaged field doesn't affect the others. */
function readDocument(stored: Record<string, unknown>): Document {
  const list = (value: unknown) => (Array.isArray(value) ? value : []);
  return {
    ...stored,
    version: 1,
    currentFolder: textOrNull(stored.currentFolder),
    lastCodePath: textOrNull(stored.lastCodePath),
    recentFolders: list(stored.recentFolders).filter((item) => typeof item?.dir === "string" && typeof item.name === "string"),
    pinned: records<Pin>(stored.pinned),
    projects: records<ProjectMemory>(stored.projects),
    pendingPushes: list(stored.pendingPushes).filter(
      (item) => typeof item?.dir === "string" && typeof item.attempts === "number",
    ),
    approvedFolders: list(stored.approvedFolders).filter((item) => typeof item === "string"),
    approvedSeeded: stored.approvedSeeded === true,
    settings: isRecord(stored.settings) ? stored.settings : {},
  };
}

/** Reads and writes `workspace.json`. Each change is saved immediately and atomically. If saving fails, the change remains in memory. */
export class WorkspaceStore {
  readonly data: Document;
  readonly #file: JsonFile<Document>;

  constructor(file: string) {
    this.#file = new JsonFile(file, {
      what: "the list of your projects",
      understand: (stored) => (isRecord(stored) && stored.version === 1 ? readDocument(stored) : null),
    });
    this.data = this.#file.load() ?? readDocument({});
  }

  #savesLater = false;
  #save() {
    if (!this.#savesLater) this.#file.save(this.data);
  }

  get currentFolder() {
    return this.data.currentFolder;
  }

  setCurrentFolder(dir: string) {
    const folder = resolve(dir);
    const others = this.data.recentFolders.filter((item) => folderKey(item.dir) !== folderKey(folder));
    this.data.currentFolder = folder;
    this.data.recentFolders = [{ dir: folder, name: folderName(folder), lastOpened: Date.now() }, ...others].slice(0, MAX_RECENT);
    this.#save();
  }

  recentFolders(): RecentFolder[] {
    return this.data.recentFolders.map((item) => ({ ...item, exists: existsSync(item.dir) }));
  }

  /** Removes the folder from the recent folders. It stays approved. */
  forgetFolder(dir: string) {
    const key = folderKey(dir);
    this.data.recentFolders = this.data.recentFolders.filter((item) => folderKey(item.dir) !== key);
    if (this.data.currentFolder && folderKey(this.data.currentFolder) === key) this.data.currentFolder = null;
    this.#save();
  }

  #approve(dir: unknown): boolean {
    if (!isPlainAbsoluteFolder(dir) || this.isApprovedFolder(dir)) return false;
    this.data.approvedFolders.push(resolve(dir));
    return true;
  }

  approveFolder(dir: string) {
    if (this.#approve(dir)) this.#save();
  }

  /** Migration: approves the folders of earlier work, once for installations that are older than approvals. */
  seedApprovedFolders(dirs: unknown[]) {
    for (const dir of dirs) this.#approve(dir);
    this.data.approvedSeeded = true;
    this.#save();
  }

  get approvedSeeded() {
    return this.data.approvedSeeded;
  }

  isApprovedFolder(dir: unknown): boolean {
    if (!isPlainAbsoluteFolder(dir)) return false;
    const key = folderKey(dir);
    return this.data.approvedFolders.some((item) => folderKey(item) === key);
  }

  pin(sessionId: string, title = "", dir = "") {
    this.data.pinned[sessionId] = { pinnedAt: Date.now(), title, dir };
    this.#save();
  }

  unpin(sessionId: string) {
    delete this.data.pinned[sessionId];
    this.#save();
  }

  project(dir: string): ProjectMemory {
    return this.data.projects[folderKey(dir)] ?? {};
  }

  updateProject(dir: string, patch: ProjectMemory) {
    this.data.projects[folderKey(dir)] = { ...this.project(dir), ...patch, updatedAt: Date.now() };
    this.#save();
  }

  /** Returns all folders with stored data. */
  knownFolders(): string[] {
    const { projects, approvedFolders, recentFolders } = this.data;
    return [...Object.keys(projects), ...approvedFolders, ...recentFolders.map(({ dir }) => dir)].filter(isPlainAbsoluteFolder);
  }

  /** Returns folders whose packages are being installed, or were when the last run was interrupted. */
  installing(): string[] {
    return Object.keys(this.data.projects).filter((dir) => this.data.projects[dir]!.installing);
  }

  /** Returns where a folder was published and which build is online, also after the folder was renamed. */
  publication(dir: string): Pick<ProjectMemory, "site" | "siteUncertain" | "siteBuild"> {
    if (existsSync(dir)) this.app(dir);
    return this.project(dir);
  }

  /** Stores where a folder was published. Other folders with the same site must ask before they replace it. */
  setSite(dir: string, site: PublishedSite | null, siteBuild: SiteBuild | undefined) {
    for (const other of Object.values(this.data.projects)) {
      const isSame = site && other.site?.workspaceId === site.workspaceId && other.site.brimloId === site.brimloId;
      if (isSame) other.siteUncertain = true;
    }
    this.updateProject(dir, { site, siteBuild, siteUncertain: undefined });
  }

  /**
   * Called when the person has said that a project folder is now at `picked`. Approvals, apps and published sites move with it, and with the
   * folders that were moved together with it. `replacesApp`: the app that has run in `picked` continues with the data of the old folder.
   */
  moveFolders(moved: readonly MovedFolder[], picked: string, replacesApp = false) {
    this.#savesLater = true;
    try {
      for (const { from, to } of moved) {
        if (this.isApprovedFolder(from)) this.#approve(to);
        const isPicked = sameFolder(to, picked);
        this.movePublication(from, to, isPicked);
        this.#moveApp(from, to, isPicked && replacesApp);
        for (const recent of this.data.recentFolders) if (sameFolder(recent.dir, from)) recent.dir = to;
      }
    } finally {
      this.#savesLater = false;
    }
    const isFirst = ({ dir }: { dir: string }, at: number, all: { dir: string }[]) =>
      all.findIndex((other) => sameFolder(other.dir, dir)) === at;
    this.data.recentFolders = this.data.recentFolders.filter(isFirst);
    this.#save();
  }

  /** Moves the record of a published site to the project's new folder, unless that folder has its own. */
  movePublication(from: string, to: string, isPicked: boolean) {
    const { site, siteBuild, siteUncertain } = this.project(from);
    if (!site || this.publication(to).site) return;
    this.data.projects[folderKey(from)] = { ...this.project(from), site: null, siteBuild: undefined };
    this.updateProject(to, { site, siteBuild, siteUncertain: isPicked ? siteUncertain : true });
  }

  /** Returns whether an app has run in both folders, each with its own data. */
  haveOwnApps(from: string, to: string): boolean {
    // A renamed folder takes over its app here.
    this.app(to);
    return [from, to].every((dir) => this.project(dir).port || this.project(dir).pageAt);
  }

  /**
   * Moves the address and the browser partition of an app to the project's new folder. If an app has run there, only `replacesApp` replaces
   * its data.
   */
  #moveApp(from: string, to: string, replacesApp: boolean) {
    const { port, host, pageAt, storage, ...others } = this.project(from);
    const there = storage && this.app(to);
    if (!there || there.storage === storage || ((there.home || there.pageAt) && !replacesApp)) return;
    this.data.projects[folderKey(from)] = others;
    this.updateProject(to, { port, host, pageAt, storage });
  }

  /**
   * Returns the address and the browser partition of a folder's app. Like the published site, they belong to the folder's identity, so they
   * survive renaming.
   */
  app(dir: string): { home: Home | undefined; pageAt: string | undefined; storage: string } {
    const own = this.project(dir);
    const place = folderIdentity(dir);
    if (place && own.goneSince) this.updateProject(dir, { goneSince: undefined });
    const isReplaced = place && own.place && timeOf(place) !== timeOf(own.place);
    const isOther = isReplaced && this.#isOtherProject(dir, place, own.place!);
    // Store the app data by identity, so that the old folder gets it back under its new name.
    if (isOther) this.data.projects[own.place!] = this.#takeApp(folderKey(dir));
    else if (isReplaced) this.updateProject(dir, { place, formerPlace: own.place, ...(own.site && { siteUncertain: true }) });
    const { port, host, pageAt, storage } = own.storage && !isOther ? own : this.#settle(dir, place);
    return { home: port ? { port, ...(host ? { host } : {}) } : undefined, pageAt, storage: storage! };
  }

  /**
   * Returns whether the folder that is now at a path is another project than the one before: either of them is known at another path.
   * Otherwise the folder was restored from a backup, or moved to this computer, and has a new creation time.
   */
  #isOtherProject(dir: string, place: string, before: string): boolean {
    const known = this.#keyOfApp(place);
    return (known !== undefined && known !== folderKey(dir)) || this.#isElsewhere(dir, before);
  }

  /** Returns the key of the record that contains the app of the folder with this identity. */
  #keyOfApp(identity: string): string | undefined {
    const { projects } = this.data;
    return Object.keys(projects).find((key) => {
      const { storage, place, formerPlace } = projects[key]!;
      return storage && (place?.endsWith(identity) || formerPlace?.endsWith(identity));
    });
  }

  /** Returns whether a folder that was at this path exists under another name beside it, or at another known path. */
  #isElsewhere(dir: string, place: string): boolean {
    const key = folderKey(dir);
    const parent = dirname(key);
    const siblings = namesIn(parent).map((name) => join(parent, name));
    return [...this.knownFolders(), ...siblings].some((other) => {
      const identity = folderKey(other) !== key && folderIdentity(other);
      return identity && timeOf(identity) === timeOf(place);
    });
  }

  /**
   * Removes the apps of folders that were deleted more than `MAX_GONE_MS` ago. `deleteStorage` deletes what was entered in an app. If the
   * parent folder is missing, too, the folder may be on a drive that isn't connected, so its app is preserved.
   */
  async removeDeletedApps(deleteStorage: (storage: string) => Promise<unknown>, now = Date.now()) {
    for (const dir of Object.keys(this.data.projects).filter(isPlainAbsoluteFolder)) {
      const { storage, place, goneSince } = this.project(dir);
      const isGone = storage && !existsSync(dir) && existsSync(dirname(dir));
      if (!isGone) {
        if (goneSince) this.updateProject(dir, { goneSince: undefined });
      } else if (!goneSince) this.updateProject(dir, { goneSince: now });
      else if (now - goneSince > MAX_GONE_MS && !(place && this.#isElsewhere(dir, place))) {
        await deleteStorage(storage);
        this.updateProject(dir, {
          port: undefined,
          host: undefined,
          pageAt: undefined,
          storage: undefined,
          goneSince: undefined,
        });
      }
    }
  }

  /**
   * Removes the app from a record and returns it. If another folder is at the old path now, it may be a restored backup, so it may update the
   * published site after a question.
   */
  #takeApp(key: string): ProjectMemory {
    const { port, host, pageAt, storage, place, formerPlace, site, siteUncertain, siteBuild, ...others } =
      this.data.projects[key]!;
    if (existsSync(key)) this.data.projects[key] = { ...others, ...(site && { site, siteUncertain: true }) };
    else delete this.data.projects[key];
    return { port, host, pageAt, storage, place, formerPlace, ...(site && { site, siteUncertain, siteBuild }) };
  }

  #settle(dir: string, place: string | undefined): ProjectMemory {
    const { projects } = this.data;
    const key = folderKey(dir);
    const before = place && this.#keyOfApp(place);
    if (before) {
      const app = this.#takeApp(before);
      // The folder that was at the old path in the meantime may have published its own site.
      const isUncertain = app.site && !app.place?.endsWith(place);
      this.updateProject(dir, { ...app, place, ...(isUncertain && { siteUncertain: true }) });
    } else {
      // Older versions named the partition after the folder.
      const isNamed = this.project(dir).lastRun && !Object.values(projects).some(({ storage }) => storage === key);
      this.updateProject(dir, { place, storage: isNamed ? key : randomUUID() });
    }
    return this.project(dir);
  }

  /** Returns whether the page of any project is assigned to this port. */
  isHome(port: number): boolean {
    return Object.values(this.data.projects).some((project) => project.port === port);
  }

  setting<Name extends keyof Settings>(name: Name, fallback: Settings[Name]): Settings[Name] {
    return this.data.settings[name] ?? fallback;
  }

  get settings(): Settings {
    return { ...DEFAULT_SETTINGS, ...this.data.settings };
  }

  setSetting<Name extends keyof Settings>(name: Name, value: Settings[Name]) {
    this.data.settings[name] = value;
    this.#save();
  }

  /** Pushes to retry when the network is reachable again. */
  get pendingPushes(): readonly PendingOperation[] {
    return this.data.pendingPushes;
  }

  pendingPush(dir: string): PendingOperation | null {
    return this.data.pendingPushes.find((push) => folderKey(push.dir) === folderKey(dir)) ?? null;
  }

  setPendingPush(dir: string, push: Pick<PendingOperation, "attempts" | "branch" | "address"> | null) {
    const others = this.data.pendingPushes.filter((other) => folderKey(other.dir) !== folderKey(dir));
    if (!push && others.length === this.data.pendingPushes.length) return;
    this.data.pendingPushes = push ? [...others, { action: "push", dir, at: Date.now(), ...push }] : others;
    this.#save();
  }
}
