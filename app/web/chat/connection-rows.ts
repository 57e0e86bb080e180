/** Rows of the connection picker for a typed URL. */
import type { ConnectorResource, GatekeeperVendor } from "../../../server-api/index.ts";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import {
  CATCH_ALL,
  classifyUrlAgainstPattern,
  containsWords,
  matchesResourceWords,
  patternBaseUrl,
  resourceMatches,
  stripScheme,
} from "../connections/resource-patterns.ts";

/** Completes the typed URL, or replaces it. */
export type RefineItem = {
  kind: "refine";
  resource: ConnectorResource;
  vendor: GatekeeperVendor;
  /**
   * Text that `refinedUrl` appends to the typed URL, or puts in its place if `replaces` is true.
   * It may still contain placeholders such as `:file`.
   */
  suffix: string;
  replaces: boolean;
};
export type AccountItem = {
  kind: "account";
  resource: ConnectorResource;
  vendor: GatekeeperVendor;
  account: ConnectedAccount;
};
export type ConnectItem = { kind: "connect"; resource: ConnectorResource; vendor: GatekeeperVendor };
/** Rows that the keyboard can select, in display order. */
export type PickerItem = RefineItem | AccountItem | ConnectItem;
/**
 * Must not get a `kind` field of its own, because `isRefine` tells the two row types apart by that
 * key.
 */
export type PickerGroup = { resource: ConnectorResource; vendor: GatekeeperVendor; items: (AccountItem | ConnectItem)[] };

/**
 * Sort order of the match kinds: complete URLs come first, then beginnings of a pattern, then
 * resources found only by their words.
 */
const RANK = { full: 0, prefix: 1, none: 2 };

/**
 * Pairs each vendor with each of its resources, drops the pairs that don't fit the typed text, and
 * turns the rest into rows. A complete URL gives a group with accounts, anything less gives a
 * completion. Catch-all resources are handled last, because their rows depend on whether anything
 * more specific was found.
 */
export function connectionRows(
  typed: string,
  vendors: readonly GatekeeperVendor[],
  accounts: readonly ConnectedAccount[],
): (RefineItem | PickerGroup)[] {
  const query = typed.trim().toLowerCase();
  // Accounts belong to a vendor, not to a resource, so the same account can appear in the groups
  // of several resources.
  const accountItems = (vendor: GatekeeperVendor, resource: ConnectorResource) =>
    accounts
      .filter(({ vendorId }) => vendorId === vendor.id)
      .map((account): AccountItem => ({ kind: "account", resource, vendor, account }));

  const pairs = vendors
    .flatMap((vendor) => vendor.supportedResources.map((resource) => ({ vendor, resource })))
    .filter(({ resource }) => !query || resourceMatches(query, resource))
    .map((pair) => ({ ...pair, match: classifyUrlAgainstPattern(typed, pair.resource.urlPattern) }))
    .filter(({ match, resource }) => match.kind !== "none" || matchesResourceWords(query, resource))
    .sort((a, b) => RANK[a.match.kind] - RANK[b.match.kind] || (a.resource.urlPattern < b.resource.urlPattern ? -1 : 1));
  const fitting = pairs.filter(({ resource }) => resource.urlPattern !== CATCH_ALL);
  const anything = pairs.filter(({ resource }) => resource.urlPattern === CATCH_ALL);
  // Without a query or a specific match, the catch-all resources are the main offer, so they get
  // all accounts and the "connect" item.
  const onlyAnything = !query || !fitting.length;

  const rows = fitting.map(({ vendor, resource, match }): RefineItem | PickerGroup => {
    // "connect" comes after the accounts, so the group has an item even if the vendor has no
    // account yet.
    if (match.kind === "full") {
      return { vendor, resource, items: [...accountItems(vendor, resource), { kind: "connect", resource, vendor }] };
    }
    // The resource was found by its words, so the typed text isn't the start of its URL and can't
    // be extended.
    const replaces = match.kind === "none";
    const suffix =
      match.kind === "prefix" ? match.suffix : stripScheme(patternBaseUrl(resource.urlPattern) ?? resource.urlPattern);
    return { kind: "refine", resource, vendor, suffix, replaces };
  });
  // Appended after the sorted rows, so a catch-all group follows every specific row.
  for (const { vendor, resource } of anything) {
    const all = accountItems(vendor, resource);
    if (onlyAnything) rows.push({ vendor, resource, items: [...all, { kind: "connect", resource, vendor }] });
    else {
      // For "drive.example", an account named "drive.example fan" stays, without a "connect" item.
      // If no name matches, the whole group is left out.
      const named = all.filter(({ account: { accountDescription: description } }) =>
        containsWords(`${description.displayName ?? ""} ${description.uniqueName ?? ""}`, query),
      );
      if (named.length) rows.push({ vendor, resource, items: named });
    }
  }
  return rows;
}

export const isRefine = (row: RefineItem | PickerGroup): row is RefineItem => "kind" in row;
/**
 * Flattens the groups in display order, so an index into the result counts selectable items, not
 * rows.
 */
export const itemsOf = (rows: readonly (RefineItem | PickerGroup)[]): PickerItem[] =>
  rows.flatMap((row): PickerItem[] => (isRefine(row) ? [row] : row.items));
/** Index that Tab selects first: the first account, otherwise 0. */
export const firstAccountIndex = (items: readonly PickerItem[]) =>
  Math.max(
    0,
    items.findIndex(({ kind }) => kind === "account"),
  );
/** Applies a completion to the typed URL. */
export const refinedUrl = (typed: string, { suffix, replaces }: RefineItem) =>
  (replaces ? suffix : typed.trim() + suffix).replace(/\*$/, "");
