/** The apps of a workspace: the list of apps, the RPC object of each app, and updates of their code. */
import type { RpcStub, RpcTarget } from "capnweb";
import type { BlueprintAnnotation, BlueprintBinding, BlueprintScreenshot } from "./blueprints.ts";
import type { Gatekeeper } from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { AcceptedLoss } from "./workspace.ts";

export type OutputKind = { id: string; noun: string; plural: string; icon: string };

/** An app in a workspace. */
export type Workpiece = {
  id: number;
  type: "brimlo";
  title: string;
  /** Set if the app exists only in this chat's proposed changes. */
  chatId?: number;
  output?: OutputKind;
  /** Key of the app's files in the shared code document. */
  filesRoot: string;
  /** Changes whenever changes to the app are accepted. */
  codeVersion: number;
};

/** Receives all apps, then `ready`, then each change. */
export interface WorkpiecesListener extends RpcTarget {
  /** Replaces an earlier entry with the same id. */
  entry(workpiece: Workpiece): MaybePromise<void>;
  removed(id: number): MaybePromise<void>;
  ready(): MaybePromise<void>;
}

export type ConsoleLogEntry = { level: "debug" | "info" | "log" | "warn" | "error"; message: unknown[] };

/** Receives the console output of the apps' server code. */
export interface ConsoleLogListener extends RpcTarget {
  /** `chatId` is the chat whose version of the app logged the entries, or null for the accepted version. */
  event(chatId: number | null, entries: ConsoleLogEntry[]): MaybePromise<void>;
}

/** Identifies an app's database. A page is outdated if the database it was loaded with is neither `id` nor `copyOf`. */
export type DataIdentity = { id: string; copyOf?: string };

/** An earlier version of an app's data that was replaced, with what is missing from the current data. */
export type SetAside = {
  /** Id of this data version. */
  version: number;
  time: Date;
  /** Name of the person whose action replaced the data. Empty if several people were using the app. */
  by: string;
  /** Examples of texts missing from the current data. Empty if only numbers or similar values differ. `more` counts the other texts. */
  texts: string[];
  more: number;
};

/** The app's page as the source of one JavaScript module. The module calls the app's server object as `brimlo`. */
export type UiBundle = {
  jsCode: string;
  /** Identifies the page, the server code and the data that it was made for. */
  version: string;
  /** The server accepts idempotency keys on the page's calls. Missing on older servers. */
  knowsKeys?: true;
  /** The page can't be built, and the accepted code changed files that this chat also changes. */
  isClash?: boolean;
  data?: DataIdentity;
  /** This is a chat's version of the app, with its own data. It is hidden from people who use the accepted version. */
  isChats?: boolean;
};

/**
 * RPC object of the app's server code; the app defines its methods. Stays valid until the session ends, also if the app's process restarts.
 * Release it after use.
 */
// biome-ignore lint/suspicious/noExplicitAny: an app's methods are its own.
export type BrimloConnection = RpcTarget & { [method in string]: (...values: any[]) => any };

/** A connection that the app's code can use, and its name in that code. */
export type BindingRecord = {
  name: string;
  resourceTitle: string;
  /** Empty for connections without an external service, such as AI models. */
  vendorId: string;
  /** Id of the connection. Empty until the person has connected one. */
  target: string;
  /** What the app's blueprint says about a connection that the person hasn't made yet. */
  awaited?: BlueprintBinding;
  /** Set if the binding exists only in this chat's proposed changes. */
  chatId?: number;
  /** Sentence for the person: why the connection doesn't work now. */
  problem?: string;
  /** Resource that the broken connection reached before, if known. */
  resourceUrl?: string;
};

/** The person's own domain for a published site. */
export type SiteDomain = {
  /** Lowercase. */
  hostname: string;
  state: "pending" | "attached";
  /** TXT record that proves who owns the domain. */
  verification?: { name: string; value: string };
  /** "managed": the server's administrator provides the certificate. */
  certificate: "issued" | "pending" | "managed";
  /** Result of the last DNS check. `error` is a sentence for the person. */
  checked?: { txt: "found" | "missing"; dns: "ok" | "elsewhere" | "missing"; error?: string };
};

/** An app published as a public website. Methods that change it return the whole new state. */
export type SiteState = {
  /** False if this server can't publish apps. */
  available: boolean;
  /** Parent domain of all site addresses. */
  domain: string;
  published?: {
    slug: string;
    url: string;
    /** An administrator suspended the site or, with `byConnection`, one of the workspace's connections prevents serving it. */
    suspended: boolean;
    byConnection?: boolean;
    reason?: string;
    domains?: SiteDomain[];
  } | null;
  /** Address of the unpublished site. It stays reserved for this app. */
  lastSlug?: string;
  /** DNS target for custom domains. Without it, no domain can be added. */
  domainTarget?: { cname: string; ip?: string };
};

/**
 * RPC object of one app. `chatId` selects that chat's proposed version. Without it, or if the chat proposes no changes, methods use the
 * accepted version.
 */
export interface Brimlo extends RpcTarget {
  getId(): MaybePromise<number>;
  getTitle(): MaybePromise<string>;
  setTitle(title: string): MaybePromise<void>;
  /** Deletes the accepted app with its code, data and published site. */
  remove(): MaybePromise<void>;
  /** Null if the app has no page. */
  getUiBundle(chatId?: number | null): MaybePromise<UiBundle | null>;
  /**
   * `pageVersion` is `UiBundle.version`. The server rejects calls of an outdated page if they could mean something else in the app's
   * current code.
   */
  connectToBrimlo(chatId?: number | null, pageVersion?: string): MaybePromise<RpcStub<BrimloConnection>>;
  /** Connects to a temporary copy of the app and its data. Releasing the object deletes the copy. */
  connectForTrial(chatId?: number | null): MaybePromise<RpcStub<BrimloConnection>>;
  /**
   * Calls a method of the app without arguments, and streams its result as text, for `deserialize` of the RPC library. Other messages are
   * sent between the pieces, also on a slow line. Missing on older servers.
   */
  exportData(method: string, chatId?: number | null): MaybePromise<ReadableStream<string>>;
  /**
   * Export the app's page: `exportPdf` prints all of it, `exportPng` takes one screenshot, `exportMp4` records the first seconds. The app
   * runs on a copy of its data. `exportMp4` fails with "nothing to record" if nothing moves.
   */
  exportPdf(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  exportPng(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  exportMp4(chatId?: number | null): MaybePromise<ReadableStream<Uint8Array>>;
  /** Whether the accepted app has newer entries that the chat's version lacks, because something was entered there. */
  hasNewerEntries(chatId?: number | null): MaybePromise<boolean>;
  /** Whether the app has stored earlier data versions. `listSetAside` can still be empty: it lists only data that is missing now. */
  hasSetAside(): MaybePromise<boolean>;
  /** Newest first. */
  listSetAside(): MaybePromise<SetAside[]>;
  /**
   * Restores an earlier data version. The current data becomes an earlier version. Fails with "Entries lost: …" if the person must confirm
   * first.
   */
  bringBack(version: number, agreed?: AcceptedLoss): MaybePromise<void>;
  listBindings(chatId?: number | null): MaybePromise<BindingRecord[]>;
  /** Also renames the binding in the app's code. A binding that only a chat proposes needs its `chatId`. */
  renameBinding(name: string, newName: string, chatId?: number | null): MaybePromise<void>;
  /** Removes the binding. The connection stays in the workspace. */
  unbind(name: string, chatId?: number | null): MaybePromise<void>;
  /**
   * Binds a connection and returns the binding's name: the name of the binding `inPlaceOf`, or one made from the connection's title. With
   * `chatId`, the binding is only proposed.
   */
  bindWithSuggestedName(connectionId: string, chatId?: number | null, inPlaceOf?: string | null): MaybePromise<string>;
  /** Null if the accepted app has no binding with this name. */
  getBinding(name: string): MaybePromise<Gatekeeper | null>;
  /** Null if the binding has no annotation. */
  getBlueprintAnnotation(name: string): MaybePromise<BlueprintAnnotation | null>;
  setBlueprintAnnotation(name: string, annotation: BlueprintAnnotation): MaybePromise<void>;
  /** Creates a blueprint from the accepted app and returns its id. */
  createBlueprint(
    title?: string | null,
    description?: string | null,
    screenshot?: BlueprintScreenshot | null,
  ): MaybePromise<string>;
  getSite(): MaybePromise<SiteState>;
  /** Publishes the accepted app at `<slug>.<domain>` and stops serving the previous address. */
  publishSite(slug: string): MaybePromise<SiteState>;
  /** Also releases the site's custom domains. */
  unpublishSite(): MaybePromise<SiteState>;
  addSiteDomain(hostname: string): MaybePromise<SiteState>;
  checkSiteDomain(hostname: string): MaybePromise<SiteState>;
  removeSiteDomain(hostname: string): MaybePromise<SiteState>;
}

/** `by` is the author. It is set only on live updates. */
export type CodeUpdate = { update: Uint8Array; version: number; by?: string };

/** Receives the updates that the page misses, then `ready`, then each new update. */
export interface CodeListener extends RpcTarget {
  update(update: CodeUpdate): MaybePromise<void>;
  ready(): MaybePromise<void>;
}
