/** Chooses accounts and models for a new app in place of the template author's connections. */
import type { BindingAssignment, BlueprintBinding, Model } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { accountsFor, type ConnectionType, findWanted, type ResourceType } from "../connections/connection-types.ts";
import { classifyUrlAgainstPattern, missingGrants, normalizeResourceUrl } from "../connections/resource-patterns.ts";

export type Bindings = Readonly<Record<string, BlueprintBinding>>;
export type Assignments = Readonly<Record<string, BindingAssignment>>;
/** The accounts and models that the person can use. */
export type AvailableConnections = {
  types: readonly ConnectionType[];
  accounts: readonly ConnectedAccount[];
  models: readonly Model[];
};

/** The bindings that the person must connect, in the template's order. `ambient` ones come with every account. */
export const requiredBindings = (bindings: Bindings) => Object.entries(bindings).filter(([, { type }]) => type !== "ambient");

export const isSameVendor = (one = "", other = "") => one.toLowerCase() === other.toLowerCase();

/** The resource type of a binding; undefined if this deployment doesn't offer it. */
export function resourceTypeOf(types: readonly ConnectionType[], binding: BlueprintBinding): ResourceType | undefined {
  const { gatekeeperName, typeUrlPattern, resourceUrl } = binding;
  const own = types.filter(
    (type): type is ResourceType => type.kind === "resource" && isSameVendor(type.service.id, gatekeeperName),
  );
  if (typeUrlPattern) return own.find(({ resource }) => resource.urlPattern === typeUrlPattern);
  // Older templates contain only a URL, or only the service.
  const found = findWanted(own, { vendorId: own[0]?.service.id, resourceUrl });
  return found?.kind === "resource" ? found : undefined;
}

/** The accounts that can access the resource without further grants. */
export const accountsReaching = (type: ResourceType, accounts: readonly ConnectedAccount[]) =>
  accountsFor(type, accounts).filter(
    ({ credentialsValid, accountDescription: description }) =>
      credentialsValid && !missingGrants(description, type.resource).length,
  );

const only = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined);

/** The id of the suggested model: by exact name, else by partial name if only one model matches. */
export function findSuggestedModel(
  models: readonly Pick<Model, "id" | "name">[],
  suggested: NonNullable<BlueprintBinding["suggestedModel"]>,
): string | undefined {
  const [provider, name] = [suggested.provider, suggested.modelName].map((text) => text.trim().toLowerCase()) as [string, string];
  const known = models.map((model) => ({ id: model.id, key: model.id.toLowerCase(), name: model.name.toLowerCase() }));
  const exact = known.filter(
    (model) => [name, `${provider}/${name}`, `${provider}:${name}`].includes(model.key) || model.name === name,
  );
  const loose = known.filter((model) => [provider, name].every((part) => `${model.key} ${model.name}`.includes(part)));
  return (only(exact) ?? only(loose))?.id;
}

function suggestionFor(
  binding: BlueprintBinding,
  { types, accounts, models }: AvailableConnections,
): BindingAssignment | undefined {
  const { type, resourceUrl, suggestedModel } = binding;
  if (type === "gatekeeper") {
    const wanted = resourceUrl ? resourceTypeOf(types, binding) : undefined;
    const given = normalizeResourceUrl(resourceUrl ?? "");
    if (!wanted || !URL.canParse(given)) return undefined;
    // Normalized, so that invisible or bidirectional characters can't disguise the URL.
    const url = new URL(given).href;
    if (classifyUrlAgainstPattern(url, wanted.resource.urlPattern).kind !== "full") return undefined;
    const account = only(accountsReaching(wanted, accounts));
    return account && { type, accountId: account.id, resourceUrl: url };
  }
  if (type === "agentSpawner" && suggestedModel === null) return { type, modelId: null };
  const modelId = suggestedModel ? findSuggestedModel(models, suggestedModel) : undefined;
  return modelId === undefined || type === "ambient" ? undefined : { type, modelId };
}

function stillWorks(
  binding: BlueprintBinding,
  chosen: BindingAssignment,
  { types, accounts, models }: AvailableConnections,
): boolean {
  if (chosen.type !== "gatekeeper") return chosen.modelId === null || models.some(({ id }) => id === chosen.modelId);
  const type = resourceTypeOf(types, binding);
  return type !== undefined && accountsReaching(type, accounts).some(({ id }) => id === chosen.accountId);
}

/**
 * Keeps working assignments, removes those that no longer work, and assigns a suggestion if exactly one account or model fits it. Returns
 * the same object if nothing changed.
 */
export function completeAssignments(bindings: Bindings, assignments: Assignments, means: AvailableConnections): Assignments {
  const next: Record<string, BindingAssignment> = {};
  for (const [name, binding] of requiredBindings(bindings)) {
    const chosen = assignments[name];
    const assignment = chosen && stillWorks(binding, chosen, means) ? chosen : suggestionFor(binding, means);
    if (assignment) next[name] = assignment;
  }
  const isSame = Object.keys(assignments).length === Object.keys(next).length;
  return isSame && Object.entries(next).every(([name, assignment]) => assignments[name] === assignment) ? assignments : next;
}
