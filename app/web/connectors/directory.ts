/** What the page of connectors lists, and what each entry of it does. */
import type { ConnectorResource, GatekeeperVendor } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";

export type Connector = Pick<GatekeeperVendor, "id" | "description" | "supportedResources">;
export type DirectoryItem = { vendorId: string; resource: ConnectorResource };
export type DirectoryGroup = { category: string; items: DirectoryItem[] };

export const directoryKey = ({ vendorId, resource }: DirectoryItem) => `${vendorId}\0${resource.urlPattern}`;

/** Single resources by category, in the order in which the categories first occur. */
export function groupDirectory(vendors: readonly Connector[], search: string): DirectoryGroup[] {
  const query = search.trim().toLowerCase();
  const groups = new Map<string, DirectoryItem[]>();
  for (const { id, supportedResources } of vendors) {
    for (const resource of supportedResources) {
      const { title, description, category } = resource;
      if (!category || !`${title} ${description} ${category}`.toLowerCase().includes(query)) continue;
      groups.set(category, [...(groups.get(category) ?? []), { vendorId: id, resource }]);
    }
  }
  return [...groups].map(([category, items]) => ({ category, items }));
}

const contains = (text: string | undefined, query: string) => (text ?? "").toLowerCase().includes(query);

export function matchesConnector({ description, supportedResources }: Connector, search: string): boolean {
  const query = search.toLowerCase();
  const { displayName, tagline } = description;
  return [displayName, tagline, ...supportedResources.map(({ title }) => title)].some((text) => contains(text, query));
}
export function matchesAccount(account: ConnectedAccount, connectors: readonly Connector[], search: string): boolean {
  const query = search.toLowerCase();
  const { displayName, uniqueName } = account.description;
  const supportedResources = connectors.find(({ id }) => id === account.vendorId)?.supportedResources ?? [...account.resources];
  return (
    contains(displayName, query) ||
    contains(uniqueName, query) ||
    matchesConnector({ id: "", description: account.vendor, supportedResources }, search)
  );
}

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
