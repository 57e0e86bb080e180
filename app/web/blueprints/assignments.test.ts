/*
 * Checks how a new app's bindings get their accounts and models. The fixtures describe one vendor
 * with one folder resource, and `chosenFor` runs `completeAssignments` on a single binding and
 * returns what it chose. The cases cover when an account is picked without asking, when an earlier
 * choice survives, how a suggested model is found, and which bindings need no choice.
 */
import { expect, test } from "vitest";
import type { BlueprintBinding } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { connectionTypes } from "../connections/connection-types.ts";
import { type Assignments, type AvailableConnections, completeAssignments, findSuggestedModel } from "./assignments.ts";

const urlPattern = "https://drive.example/folders/:folder";
const resource = { title: "Folder", description: "", urlPattern, grantable: true };
const vendor = { id: "drive", description: { displayName: "Drive" }, supportedResources: [resource] };
/**
 * By default the account has valid credentials and a grant for the whole pattern, so it can reach
 * the resource; `changes` takes one of these away.
 */
const account = (id: string, changes: Partial<ConnectedAccount> = {}): ConnectedAccount => ({
  id,
  accountDescription: { grantedResourceUrlPatterns: [urlPattern] },
  vendorId: "drive",
  vendorDescription: vendor.description,
  resources: [resource],
  credentialsValid: true,
  ...changes,
});
const binding: BlueprintBinding = {
  type: "gatekeeper",
  title: "Recipes",
  description: "",
  gatekeeperName: "Drive",
  typeUrlPattern: urlPattern,
  resourceUrl: "drive.example/folders/recipes",
};
const means = (...accounts: ConnectedAccount[]): AvailableConnections => ({
  types: connectionTypes([vendor], "Velmo"),
  accounts,
  models: [],
});
/**
 * `before` holds the earlier assignments; empty means that the choice rests on the suggestion
 * alone.
 */
const chosenFor = (given: BlueprintBinding, known: AvailableConnections, before: Assignments = {}) =>
  completeAssignments({ RECIPES: given }, before, known).RECIPES;

test("a resource is assigned automatically if exactly one account can access it", () => {
  const made = { type: "gatekeeper", accountId: "ann", resourceUrl: "https://drive.example/folders/recipes" };
  expect(chosenFor(binding, means(account("ann")))).toEqual(made);
  const refused = account("eve", { accountDescription: { grantedResourceUrlPatterns: [] } });
  expect(chosenFor(binding, means(refused))).toBeUndefined();
  // Accounts that lack the grant or have invalid credentials aren't counted, so "ann" is still the
  // only candidate.
  expect(chosenFor(binding, means(account("ann"), refused, account("old", { credentialsValid: false })))).toEqual(made);
  expect(chosenFor(binding, means(account("ann"), account("eve")))).toBeUndefined();
  // A URL that doesn't match the template's pattern.
  expect(chosenFor({ ...binding, resourceUrl: "https://drive.example/everything" }, means(account("ann")))).toBeUndefined();
  // Without a URL there is nothing to open, even though one account fits the type.
  expect(chosenFor({ ...binding, resourceUrl: undefined }, means(account("ann")))).toBeUndefined();
});

test("an assignment is kept while its account works, whatever else is connected", () => {
  const first = completeAssignments({ RECIPES: binding }, {}, means(account("ann")));
  // `toBe` checks for the same object, not an equal one. With two fitting accounts a fresh
  // suggestion would be undefined, so "ann" can only come from the earlier choice.
  expect(completeAssignments({ RECIPES: binding }, first, means(account("ann"), account("eve")))).toBe(first);
  // The account chosen before is gone, so the binding falls back to the suggestion, which now has
  // one candidate.
  expect(chosenFor(binding, means(account("eve")), first)).toMatchObject({ accountId: "eve" });
  expect(chosenFor(binding, means(), first)).toBeUndefined();
});

test.each([
  ["its whole name", "openai", "gpt-5", "openai/gpt-5"],
  ["a part that only one has", "anthropic", "opus", "anthropic/opus-4"],
  ["the provider alone, where it has several", "openai", "gpt", undefined],
  ["a model that isn't there", "mistral", "large", undefined],
])("a model is suggested by %s", (_, provider, modelName, found) => {
  // "gpt-5" is also part of "gpt-5-mini", so the first case passes only because exact matches are
  // tried before partial ones.
  const models = ["openai/gpt-5", "openai/gpt-5-mini", "anthropic/opus-4"].map((id) => ({ id, name: id }));
  expect(findSuggestedModel(models, { provider, modelName })).toBe(found);
});

test("a suggestion to use no agent needs no choice, and ambient connections need none", () => {
  const text = { title: "", description: "" };
  const bindings: Record<string, BlueprintBinding> = {
    HELPER: { type: "agentSpawner", ...text, suggestedModel: null },
    TASKS: { type: "ambient", ...text, gatekeeperName: "scheduler" },
  };
  // Null is a finished choice and needs no model in the list, while the ambient binding gets no
  // entry at all.
  expect(completeAssignments(bindings, {}, means())).toEqual({ HELPER: { type: "agentSpawner", modelId: null } });
});
