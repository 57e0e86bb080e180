/** What the page of connectors lists, and what each entry of it does. */
import type { ConnectorResource, GatekeeperVendor } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { defineList } from "../foundation/list.ts";

export type Connector = Pick<GatekeeperVendor, "id" | "description" | "supportedResources">;
export type DirectoryItem = { vendorId: string; resource: ConnectorResource };
export const directoryKey = ({ vendorId, resource }: DirectoryItem) => `${vendorId}\0${resource.urlPattern}`;

/** The single resources that belong to a category. */
export const directoryOf = (vendors: readonly Connector[]): DirectoryItem[] =>
  vendors.flatMap(({ id, supportedResources }) =>
    supportedResources.filter(({ category }) => category).map((resource) => ({ vendorId: id, resource })),
  );
export const directoryList = defineList({
  words: ({ resource }: DirectoryItem) => [resource.title, resource.description, resource.category],
  filters: { category: ({ resource }) => resource.category ?? "" },
});

const wordsOf = ({ description, supportedResources }: Omit<Connector, "id">) => [
  description.displayName,
  description.tagline,
  ...supportedResources.map(({ title }) => title),
];
export const connectorList = defineList({ words: wordsOf });
/** An account is also found by what its service offers now. */
export const accountListOf = (connectors: readonly Connector[]) =>
  defineList({
    words({ vendorId, vendor, resources, description }: ConnectedAccount) {
      const supportedResources = connectors.find(({ id }) => id === vendorId)?.supportedResources ?? [...resources];
      return [description.displayName, description.uniqueName, ...wordsOf({ description: vendor, supportedResources })];
    },
  });

/** The connector as it is offered, else as one of its accounts knows it. */
export function findConnector(
  id: string,
  connectors: readonly Connector[],
  accounts: readonly ConnectedAccount[],
): Connector | null {
  const offered = connectors.find((connector) => connector.id === id);
  if (offered) return offered;
  const account = accounts.find(({ vendorId }) => vendorId === id);
  return account ? connectorOf(account) : null;
}
export const connectorOf = ({ vendorId, vendor, resources }: ConnectedAccount): Connector => ({
  id: vendorId,
  description: vendor,
  supportedResources: [...resources],
});

/** The account that reaches a resource; one that works comes first. What needs no grant is reached by every account. */
export function findResourceAccount(accounts: readonly ConnectedAccount[], { vendorId, resource }: DirectoryItem) {
  const reaching = accounts.filter(({ vendorId: own, description: { grantedResourceUrlPatterns: granted } }) => {
    return own === vendorId && (!resource.grantable || !granted || granted.includes(resource.urlPattern));
  });
  return reaching.find(({ credentialsValid }) => credentialsValid) ?? reaching[0];
}

export type DirectoryAction = { kind: "manage" | "reconnect"; account: ConnectedAccount } | { kind: "connect" };
export function directoryAction(accounts: readonly ConnectedAccount[], item: DirectoryItem): DirectoryAction {
  const account = findResourceAccount(accounts, item);
  if (!account) return { kind: "connect" };
  return { kind: account.credentialsValid ? "manage" : "reconnect", account };
}

/** How people sign in to reach a resource, in a few words. */
export function resourceAuthLabel({ auth }: ConnectorResource): string | null {
  switch (auth?.method) {
    case "apiKey":
      return "API key";
    case "none":
      return auth.optionalApiKey ? "No sign-in, optional API key" : "No sign-in";
    case "oauth":
      return auth.optionalApiKey ? "Sign in, optional API key" : "Sign in with the vendor";
    default:
      return null;
  }
}
