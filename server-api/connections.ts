/** Outside services: the vendors that can be connected, and the accounts that a person has connected. */
import type { RpcTarget } from "capnweb";
import type { Answer } from "./account.ts";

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
};

export type GatekeeperVendor = {
  id: string;
  description: VendorDescription;
  supportedResources: ConnectorResource[];
  /** The service can't be reached now. */
  unavailable?: boolean;
};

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
  ): Answer<void>;
  remove(accountId: string): Answer<void>;
  ready(): Answer<void>;
}

/** A connection of a workspace: one account, reaching one resource. Release it when done. */
export interface Gatekeeper extends RpcTarget {
  getId(): Answer<string>;
  describe(): Answer<GatekeeperDescription>;
  getCreationSpec(): Answer<{ type: string; vendorId?: string }>;
}

export type GatekeeperDescription = { title: string; url: string };
