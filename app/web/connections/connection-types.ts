/** Types of new connections: a resource of a service, an AI model, or the permission to start agents. */
import type { BlueprintBinding, ConnectorResource, GatekeeperVendor } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "./connected-accounts.ts";
import { CATCH_ALL, matchesUrlPattern, urlPatternAccepts } from "./resource-patterns.ts";

/**
 * `id` is the React key in the list and must be unique among the types. Types with the same
 * `groupKey` form one group.
 */
type Shown = { id: string; groupKey: string; groupLabel: string; title: string; vendor: string; description: string };
export type ResourceType = Shown & { kind: "resource"; service: GatekeeperVendor; resource: ConnectorResource };
export type ConnectionType = ResourceType | (Shown & { kind: "ai-model" | "agent-spawner" });
export type ConnectionGroup = { key: string; label: string; types: ConnectionType[] };

/**
 * Puts the two built-in types first, then one entry per supported resource of each vendor. A
 * vendor without resources adds nothing.
 */
export function connectionTypes(vendors: readonly GatekeeperVendor[], siteName: string): ConnectionType[] {
  // The kind also serves as the id and as part of the group key, so each built-in type is a group
  // of its own, such as `platform:ai-model`.
  const own = (kind: "ai-model" | "agent-spawner", title: string, description: string): ConnectionType => ({
    kind,
    id: kind,
    groupKey: `platform:${kind}`,
    groupLabel: title,
    title,
    vendor: siteName,
    description,
  });
  return [
    own("ai-model", "AI Model", "Expose a selected model through this connection."),
    own("agent-spawner", "Agent", "Allow this connection to start new AI agent conversations with selected tools."),
    ...vendors.flatMap((service) =>
      service.supportedResources.map((resource): ConnectionType => {
        const vendor = service.description.displayName;
        // The id includes the pattern, because a service can offer several resources. The group
        // key omits it, so that they share one group.
        return {
          kind: "resource",
          id: `resource:${service.id}:${resource.urlPattern}`,
          groupKey: `vendor:${service.id}`,
          groupLabel: vendor,
          title: resource.title,
          vendor,
          description: resource.description,
          service,
          resource,
        };
      }),
    ),
  ];
}

/**
 * A `Map` keeps insertion order, so groups follow the order of their first types. Types of one
 * group needn't be adjacent in the input.
 */
export function groupTypes(types: readonly ConnectionType[]): ConnectionGroup[] {
  const groups = new Map<string, ConnectionGroup>();
  for (const type of types) {
    const group = groups.get(type.groupKey) ?? { key: type.groupKey, label: type.groupLabel, types: [] };
    group.types.push(type);
    groups.set(type.groupKey, group);
  }
  return [...groups.values()];
}

/** Matches words in the title and description, or a URL of the resource. */
export function matchesType(type: ConnectionType, search: string): boolean {
  const query = search.trim().toLowerCase();
  const text = `${type.title} ${type.vendor} ${type.description}`.toLowerCase();
  // Each word must occur somewhere in the text, in any order and even within a longer word: "mod
  // ai" finds "AI Model". An empty search yields one empty word and matches every type.
  if (query.split(/\s+/).every((word) => text.includes(word))) return true;
  if (type.kind !== "resource" || query.length < 3) return false;
  const { urlPattern } = type.resource;
  // A catch-all pattern says nothing about a particular URL, so such a type is found by its words
  // only.
  return urlPattern !== CATCH_ALL && matchesUrlPattern(query, urlPattern);
}

/** Requested connection. The fields are optional and may not identify a type. */
export type Wanted = { type?: BlueprintBinding["type"]; vendorId?: string; resourceUrl?: string; resourceUrlPattern?: string };
/**
 * Tries the most specific match first: the same pattern, a pattern that accepts the URL, the
 * service's catch-all, then its only type. If a service has two specific resources and the request
 * names just the vendor, the result is undefined.
 */
export function findWanted(types: readonly ConnectionType[], wanted: Wanted): ConnectionType | undefined {
  const { type: kind, vendorId, resourceUrl, resourceUrlPattern } = wanted;
  if (kind === "aiModel") return types.find((type) => type.kind === "ai-model");
  if (kind === "agentSpawner") return types.find((type) => type.kind === "agent-spawner");
  const own = types.filter((type): type is ResourceType => type.kind === "resource" && type.service.id === vendorId);
  const byPattern = (accepts: (urlPattern: string) => boolean) => own.find(({ resource }) => accepts(resource.urlPattern));
  return (
    byPattern((urlPattern) => urlPattern === resourceUrlPattern) ??
    byPattern((urlPattern) => resourceUrl !== undefined && isAddressOf(urlPattern, resourceUrl)) ??
    byPattern((urlPattern) => urlPattern === CATCH_ALL) ??
    (own.length === 1 ? own[0] : undefined)
  );
}
/**
 * Excludes the catch-all, so that `findWanted` prefers a specific pattern even if the catch-all
 * comes earlier in the list.
 */
export const isAddressOf = (urlPattern: string, url: string) => urlPattern !== CATCH_ALL && urlPatternAccepts(urlPattern, url);

/** Returns the accounts that can access the resource, or could with further permissions. */
export const accountsFor = ({ service, resource }: ResourceType, accounts: readonly ConnectedAccount[]) =>
  accounts.filter(
    ({ vendorId, resources }) =>
      vendorId.toLowerCase() === service.id.toLowerCase() &&
      (resource.urlPattern === CATCH_ALL || resources.some(({ urlPattern }) => urlPattern === resource.urlPattern)),
  );
