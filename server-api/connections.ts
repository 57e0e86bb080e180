/** Outside services: the vendors that can be connected, and the accounts that a person has connected. */
import type { RpcTarget } from "capnweb";
import type { MaybePromise } from "./maybe-promise.ts";

/** Release it to end the subscription. */
export interface Subscription extends RpcTarget {}

/** The page to show the person next. */
export type OpenedPage = { url: string };

export type VendorDescription = {
  displayName: string;
  tagline?: string;
  description?: string;
  logo?: { url: string };
  color?: string;
  /** Its account is made without a sign-in. */
  autoProvisionsAccount?: boolean;
};

/** What a connection can reach: addresses like `https://host/:segment/*`. */
export type ConnectorResource = {
  title: string;
  description: string;
  urlPattern: string;
  category?: string;
  /** The person decides for each account whether it may reach this resource. */
  grantable?: boolean;
  icon?: { url: string };
  /** How people sign in to reach it. */
  auth?: { method: "apiKey" | "none" | "oauth"; optionalApiKey?: boolean };
};

export type GatekeeperVendor = {
  id: string;
  description: VendorDescription;
  supportedResources: ConnectorResource[];
  /** The service can't be reached now. */
  unavailable?: boolean;
};

/** A service that the person could add, and that needs no sign-in. */
export type AddableGatekeeper = Pick<GatekeeperVendor, "id" | "description" | "supportedResources">;

/**
 * A page of a service, which runs in a sandboxed frame of the studio, and the object that it may call. Release the object when
 * the page is gone.
 */
export type GatekeeperFrame = { ui: RpcTarget; iframeHtml: string };

/** A connected service that has a page of its own in the studio. */
export type GatekeeperApp = { id: string; title: string; icon?: { url: string } };

export type AccountDescription = {
  displayName?: string;
  uniqueName?: string;
  avatar?: { url: string };
  /** Missing: nothing is restricted. */
  grantedResourceUrlPatterns?: string[];
};

/** Called by the server for as long as the subscription lives. */
export interface ConnectedAccountsListener extends RpcTarget {
  add(
    accountId: string,
    account: AccountDescription,
    vendor: VendorDescription,
    resources?: ConnectorResource[],
    credentialsValid?: boolean,
    vendorId?: string,
  ): MaybePromise<void>;
  remove(accountId: string): MaybePromise<void>;
  ready(): MaybePromise<void>;
}

/**
 * A connection of a workspace: a resource of a connected account, an AI model, or leave to start agents. Release it when done;
 * the connection itself stays.
 */
export interface Gatekeeper extends RpcTarget {
  getId(): MaybePromise<string>;
  describe(): MaybePromise<GatekeeperDescription>;
  getCreationSpec(): MaybePromise<GatekeeperCreationSpec>;
}

export type GatekeeperCreationSpec = {
  /** "ambient": it came with the person's account, without being made. */
  type: "gatekeeper" | "aiModel" | "agentSpawner" | "ambient";
  vendorId?: string;
};

/** `url` is empty for what has no address, such as a model. */
export type GatekeeperDescription = { title: string; url: string };

export type AgentSpawnerOptions = {
  displayName: string;
  /** Null starts conversations that no agent answers. */
  modelId: string | null;
  /** What a started agent may use, by the name under which it sees it: ids of connections and apps. */
  env: Record<string, string | number>;
};
