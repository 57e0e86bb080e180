/** What somebody who starts from a template connects in place of its author's connections. */
import type { BindingAssignment, BlueprintBinding, Model } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { accountsFor, type ConnectionType, findWanted, type ResourceType } from "../connections/connection-types.ts";
import { classifyUrlAgainstPattern, missingGrants, normalizeResourceUrl } from "../connections/resource-patterns.ts";

export type Bindings = Readonly<Record<string, BlueprintBinding>>;
export type Assignments = Readonly<Record<string, BindingAssignment>>;
/** What the person has to connect with. */
export type Means = {
  types: readonly ConnectionType[];
  accounts: readonly ConnectedAccount[];
  models: readonly Model[];
};

/** Those that a person connects, in the template's order. What comes with every account needs nobody. */
export const requiredBindings = (bindings: Bindings) => Object.entries(bindings).filter(([, { type }]) => type !== "ambient");

export const isSameVendor = (one = "", other = "") => one.toLowerCase() === other.toLowerCase();

/** The kind of resource that a binding asks for, where this deployment offers it. */
export function resourceTypeOf(types: readonly ConnectionType[], binding: BlueprintBinding): ResourceType | undefined {
  const { gatekeeperName, typeUrlPattern, resourceUrl } = binding;
  const own = types.filter(
    (type): type is ResourceType => type.kind === "resource" && isSameVendor(type.service.id, gatekeeperName),
  );
  if (typeUrlPattern) return own.find(({ resource }) => resource.urlPattern === typeUrlPattern);
  // Older templates name only an address, or the service alone.
  const found = findWanted(own, { vendorId: own[0]?.service.id, resourceUrl });
  return found?.kind === "resource" ? found : undefined;
}

/** The accounts that reach the resource as they are now. */
export const accountsReaching = (type: ResourceType, accounts: readonly ConnectedAccount[]) =>
  accountsFor(type, accounts).filter(
    ({ credentialsValid, description }) => credentialsValid && !missingGrants(description, type.resource).length,
  );

const only = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined);

/** The one model that a suggestion means, by its exact name or else by a part of it. */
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

function suggestionFor(binding: BlueprintBinding, { types, accounts, models }: Means): BindingAssignment | undefined {
  const { type, resourceUrl, suggestedModel } = binding;
  if (type === "gatekeeper") {
    const wanted = resourceUrl ? resourceTypeOf(types, binding) : undefined;
    const given = normalizeResourceUrl(resourceUrl ?? "");
    if (!wanted || !URL.canParse(given)) return undefined;
    // As it is shown, without characters that hide or turn others.
    const url = new URL(given).href;
    if (classifyUrlAgainstPattern(url, wanted.resource.urlPattern).kind !== "full") return undefined;
    const account = only(accountsReaching(wanted, accounts));
    return account && { type, accountId: account.id, resourceUrl: url };
  }
  if (type === "agentSpawner" && suggestedModel === null) return { type, modelId: null };
  const modelId = suggestedModel ? findSuggestedModel(models, suggestedModel) : undefined;
  return modelId === undefined || type === "ambient" ? undefined : { type, modelId };
}

function stillWorks(binding: BlueprintBinding, chosen: BindingAssignment, { types, accounts, models }: Means): boolean {
  if (chosen.type !== "gatekeeper") return chosen.modelId === null || models.some(({ id }) => id === chosen.modelId);
  const type = resourceTypeOf(types, binding);
  return type !== undefined && accountsReaching(type, accounts).some(({ id }) => id === chosen.accountId);
}

/**
 * Keeps what is connected, lets go of what can't be reached any more, and connects by itself where the template's suggestion fits
 * exactly one account or model. Answers the same object when nothing changed.
 */
export function completeAssignments(bindings: Bindings, assignments: Assignments, means: Means): Assignments {
  const next: Record<string, BindingAssignment> = {};
  for (const [name, binding] of requiredBindings(bindings)) {
    const chosen = assignments[name];
    const assignment = chosen && stillWorks(binding, chosen, means) ? chosen : suggestionFor(binding, means);
    if (assignment) next[name] = assignment;
  }
  const isSame = Object.keys(assignments).length === Object.keys(next).length;
  return isSame && Object.entries(next).every(([name, assignment]) => assignments[name] === assignment) ? assignments : next;
}
