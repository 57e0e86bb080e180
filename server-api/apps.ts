/** The apps of a workspace: the list, each app's object, and the code of all of them. */
import type { RpcStub, RpcTarget } from "capnweb";
import type { BlueprintAnnotation, BlueprintBinding, BlueprintScreenshot } from "./blueprints.ts";
import type { Gatekeeper } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { AcceptedLoss } from "./workspace.ts";

/** How a kind of output is named and drawn. */
export type OutputKind = { id: string; noun: string; plural: string; icon: string };

/** Something that was made in a workspace. */
export type Workpiece = {
  id: number;
  type: "brimlo";
  title: string;
  /** Present while the app exists only in that chat's proposed changes. */
  chatId?: number;
  output?: OutputKind;
  /** The map of the code document that holds its files. */
  filesRoot: string;
  /** Another number once changes to the app were accepted. */
  codeVersion: number;
};

/** Called by the server for as long as the subscription lives: every workpiece, `ready`, then each change. */
export interface WorkpiecesListener extends RpcTarget {
  /** A known id replaces the earlier entry. */
  entry(workpiece: Workpiece): MaybePromise<void>;
  removed(id: number): MaybePromise<void>;
  ready(): MaybePromise<void>;
}

export type ConsoleLogEntry = { level: "debug" | "info" | "log" | "warn" | "error"; message: unknown[] };

/** Hears what the apps' server objects log. */
export interface ConsoleLogListener extends RpcTarget {
  /** The chat whose draft logged it, or null for the app as accepted. */
  event(chatId: number | null, entries: ConsoleLogEntry[]): MaybePromise<void>;
}

/** Names what an app has stored. A page that shows other data than this, or than that of which it was copied, is out of date. */
export type DataIdentity = { id: string; copyOf?: string };

/** Entries of an app that something took the place of, and what of them doesn't stand there now. */
export type SetAside = {
  /** Names them. */
  version: number;
  time: Date;
  /** Who had them set aside. Empty where several people used the app at that moment. */
  by: string;
  /** A few of the texts, and how many more there are. None where only numbers or the like differ. */
  texts: string[];
  more: number;
};

/** The app's page as one module's text. It reaches the app's server object as `brimlo`. */
export type UiBundle = {
  jsCode: string;
  /** Names the page and what it was made for. */
  version: string;
  /** The page's calls may have keys, by which each is done once. An older server doesn't know them. */
  knowsKeys?: true;
  /** It can't start, and others changed files since that the chat changes, too. */
  isClash?: boolean;
  data?: DataIdentity;
  /** It is a chat's version of the app: who works with the accepted app sees neither it nor its data. */
  isChats?: boolean;
};

/**
 * The app's own server object: its methods are whatever the app's code gives it. It outlives the program that runs the app,
 * so it stays good until the session ends. Release it when done.
 */
// biome-ignore lint/suspicious/noExplicitAny: an app's methods are its own.
export type BrimloConnection = RpcTarget & { [method in string]: (...values: any[]) => any };

/** A connection of the workspace, under the name by which the app's code reaches it. */
export type BindingRecord = {
  name: string;
  resourceTitle: string;
  /** Empty for what no outside service gives, such as a model. */
  vendorId: string;
  /** The connection's id; empty while there is none. */
  target: string;
  /** What the app's template says of the connection that the person has yet to make. */
  awaited?: BlueprintBinding;
  /** Present while the binding exists only in that chat's proposed changes. */
  chatId?: number;
  /** Why the connection can't be reached now, in a sentence for people. */
  problem?: string;
  /** What it reached then, as far as that is known. */
  resourceUrl?: string;
};

/** A domain of the person's own that leads to a published site. */
export type SiteDomain = {
  /** In lower case. */
  hostname: string;
  state: "pending" | "attached";
  /** The TXT record that proves whose domain it is. */
  verification?: { name: string; value: string };
  /** "managed": whoever runs the server sees to it. */
  certificate: "issued" | "pending" | "managed";
  /** What the last check found; `error` is a sentence for people. */
  checked?: { txt: "found" | "missing"; dns: "ok" | "elsewhere" | "missing"; error?: string };
};

/** An app as a public website. Every method that changes it answers with all of it. */
export type SiteState = {
  /** Whether this server publishes apps at all. */
  available: boolean;
  /** What follows the address of every site. */
  domain: string;
  published?: {
    slug: string;
    url: string;
    /** By an administrator, unless `byConnection` says that the workspace's own connections keep the site from being served. */
    suspended: boolean;
    byConnection?: boolean;
    reason?: string;
    domains?: SiteDomain[];
  } | null;
  /** The address of a site that was taken down, which stays this app's. */
  lastSlug?: string;
  /** Where people's own domains must point; none can be added without it. */
  domainTarget?: { cname: string; ip?: string };
};

/**
 * One app. Where a chat is named, the app is meant as that chat would change it; without one, or when the chat proposes
 * nothing, as it was accepted.
 */
export interface Brimlo extends RpcTarget {
  getId(): MaybePromise<number>;
  getTitle(): MaybePromise<string>;
  setTitle(title: string): MaybePromise<void>;
  /** Deletes the accepted app with its code, its data and its site. */
  remove(): MaybePromise<void>;
  /** Null while the app has no page. */
  getUiBundle(chatId?: number | null): MaybePromise<UiBundle | null>;
  /** Calls of a page, named by its bundle's version, are refused where the app would take them for those of a newer one. */
  connectToBrimlo(chatId?: number | null, pageVersion?: string): MaybePromise<RpcStub<BrimloConnection>>;
  /** The app with a copy of its data, to try it out: what is done there is gone with the release. */
  connectForTrial(chatId?: number | null): MaybePromise<RpcStub<BrimloConnection>>;
  /**
   * The app's page as a file: all of it on paper, as one picture, or its first seconds as a film. The app works on a copy of its data.
   * `exportMp4` refuses with "nothing to record" where nothing moves.
   */
  exportPdf(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  exportPng(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  exportMp4(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  /** Whether copies of earlier entries are kept. What `listSetAside` lists of them may still stand in the app, too. */
  hasSetAside(): MaybePromise<boolean>;
  /** The newest first. */
  listSetAside(): MaybePromise<SetAside[]>;
  /** They take the place of the app's entries, which are set aside. Refuses with "Entries lost: …" where people have to agree first. */
  bringBack(version: number, agreed?: AcceptedLoss): MaybePromise<void>;
  listBindings(chatId?: number | null): MaybePromise<BindingRecord[]>;
  /** The code that uses the name is changed with it. A binding that only a chat proposes needs that chat. */
  renameBinding(name: string, newName: string, chatId?: number | null): MaybePromise<void>;
  /** The connection stays in the workspace. */
  unbind(name: string, chatId?: number | null): MaybePromise<void>;
  /**
   * Gives the app a connection under a name made of its title, or under that of the binding `inPlaceOf`, and answers the name. With a
   * chat, it is proposed there.
   */
  bindWithSuggestedName(connectionId: string, chatId?: number | null, inPlaceOf?: string | null): MaybePromise<string>;
  /** Null when the accepted app has no binding of that name. */
  getBinding(name: string): MaybePromise<Gatekeeper | null>;
  /** Null until somebody wrote one. */
  getBlueprintAnnotation(name: string): MaybePromise<BlueprintAnnotation | null>;
  setBlueprintAnnotation(name: string, annotation: BlueprintAnnotation): MaybePromise<void>;
  /** Keeps the accepted app as a template, and answers its id. */
  createBlueprint(
    title?: string | null,
    description?: string | null,
    screenshot?: BlueprintScreenshot | null,
  ): MaybePromise<string>;
  getSite(): MaybePromise<SiteState>;
  /** Serves the accepted app to everybody at this address, and no longer at the one before. */
  publishSite(slug: string): MaybePromise<SiteState>;
  /** Releases the site's domains too. */
  unpublishSite(): MaybePromise<SiteState>;
  addSiteDomain(hostname: string): MaybePromise<SiteState>;
  checkSiteDomain(hostname: string): MaybePromise<SiteState>;
  removeSiteDomain(hostname: string): MaybePromise<SiteState>;
}

/** With who made it, where it is told as it happens. */
export type CodeUpdate = { update: Uint8Array; version: number; by?: string };

/** Called by the server for as long as the subscription lives: what the page lacks, `ready`, then each update. */
export interface CodeListener extends RpcTarget {
  update(update: CodeUpdate): MaybePromise<void>;
  ready(): MaybePromise<void>;
}
