/** External services (vendors) and the accounts that a person has connected to them. */
import type { RpcTarget } from "capnweb";
import type { MaybePromise } from "./maybe-promise.ts";

/** Releasing the object ends the subscription. */
export interface Subscription extends RpcTarget {}

/** URL of a page that the studio must open for the person. */
export type OpenedPage = { url: string };

export type VendorDescription = {
  displayName: string;
  tagline?: string;
  description?: string;
  logo?: { url: string };
  color?: string;
  /** The account is created without a sign-in. */
  autoProvisionsAccount?: boolean;
};

/** A kind of resource that a connection can reach. `urlPattern` looks like `https://host/:segment/*`. */
export type ConnectorResource = {
  title: string;
  description: string;
  urlPattern: string;
  category?: string;
  /** The person allows or denies this resource for each account. */
  grantable?: boolean;
  icon?: { url: string };
  auth?: { method: "apiKey" | "none" | "oauth"; optionalApiKey?: boolean };
};

export type GatekeeperVendor = {
  id: string;
  description: VendorDescription;
  supportedResources: ConnectorResource[];
  /** The service is temporarily unreachable. */
  unavailable?: boolean;
};

/** A service without sign-in that the person hasn't added yet. */
export type AddableGatekeeper = Pick<GatekeeperVendor, "id" | "description" | "supportedResources">;

/** HTML page of a service for a sandboxed iframe, and the RPC object that this page may call. Release `ui` after closing the page. */
export type GatekeeperFrame = { ui: RpcTarget; iframeHtml: string };

/** A connected service that has its own page in the studio. */
export type GatekeeperApp = { id: string; title: string; icon?: { url: string } };

export type AccountDescription = {
  displayName?: string;
  uniqueName?: string;
  avatar?: { url: string };
  /** Missing if the account has access to all resources. */
  grantedResourceUrlPatterns?: string[];
};

/** Receives all connected accounts, then `ready`, then each change. */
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
 * A connection of a workspace: a resource of a connected account, an AI model, or the permission to start agents. Releasing the object
 * doesn't delete the connection.
 */
export interface Gatekeeper extends RpcTarget {
  getId(): MaybePromise<string>;
  describe(): MaybePromise<GatekeeperDescription>;
  getCreationSpec(): MaybePromise<GatekeeperCreationSpec>;
}

export type GatekeeperCreationSpec = {
  /** "ambient": created automatically with the person's account. */
  type: "gatekeeper" | "aiModel" | "agentSpawner" | "ambient";
  vendorId?: string;
};

/** `url` is empty for connections without an address, such as AI models. */
export type GatekeeperDescription = { title: string; url: string };

export type AgentSpawnerOptions = {
  displayName: string;
  /** Null starts chats without an agent. */
  modelId: string | null;
  /** Connections and apps that the started agent can use: name in the agent's code → id. */
  env: Record<string, string | number>;
};
