/** Lists, filters and lookups for the connectors page. */
import type { ConnectorResource, GatekeeperVendor } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { defineList } from "../foundation/list.ts";

export type Connector = Pick<GatekeeperVendor, "id" | "description" | "supportedResources">;
export type DirectoryItem = { vendorId: string; resource: ConnectorResource };
export const directoryKey = ({ vendorId, resource }: DirectoryItem) => `${vendorId}\0${resource.urlPattern}`;

/** Resources that have a category and are therefore listed individually. */
export const directoryOf = (vendors: readonly Connector[]): DirectoryItem[] =>
  vendors.flatMap(({ id, supportedResources }) =>
    supportedResources.filter(({ category }) => category).map((resource) => ({ vendorId: id, resource })),
  );
export const directoryList = defineList({
  words: ({ resource }: DirectoryItem) => [resource.title, resource.description, resource.category],
  filters: { category: ({ resource }) => resource.category ?? "" },
});

const searchTexts = ({ description, supportedResources }: Omit<Connector, "id">) => [
  description.displayName,
  description.tagline,
  ...supportedResources.map(({ title }) => title),
];
export const connectorList = defineList({ words: searchTexts });
/** The search for accounts includes the resources that their service offers now. */
export const accountListOf = (connectors: readonly Connector[]) =>
  defineList({
    words({ vendorId, vendorDescription: vendor, resources, accountDescription: description }: ConnectedAccount) {
      const supportedResources = connectors.find(({ id }) => id === vendorId)?.supportedResources ?? [...resources];
      return [description.displayName, description.uniqueName, ...searchTexts({ description: vendor, supportedResources })];
    },
  });

/** Returns the connector as it is offered, else as one of the accounts describes it; null if neither exists. */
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
export const connectorOf = ({ vendorId, vendorDescription: vendor, resources }: ConnectedAccount): Connector => ({
  id: vendorId,
  description: vendor,
  supportedResources: [...resources],
});

/** The account that can access a resource, preferring valid credentials. Every account can access resources that need no grant. */
export function findResourceAccount(accounts: readonly ConnectedAccount[], { vendorId, resource }: DirectoryItem) {
  const reaching = accounts.filter(({ vendorId: own, accountDescription: { grantedResourceUrlPatterns: granted } }) => {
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

/** The authentication method of a resource as a short label; null if there is nothing to say. */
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
