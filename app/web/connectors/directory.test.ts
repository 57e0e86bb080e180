/*
 * Checks the directory helpers against two small in-memory connectors: which resources are listed
 * and found by a search, which action an entry offers for a given set of accounts, and which words
 * find an account. The builders create resources and accounts in which only the properties under
 * test vary, and the tests call the functions directly, without rendering anything.
 */
import { expect, test } from "vitest";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { accountListOf, type Connector, directoryAction, directoryList, directoryOf } from "./directory.ts";

const resource = (title: string, category?: string, grantable = true) => ({
  title,
  description: "",
  category,
  grantable,
  urlPattern: `https://x.example/${title}`,
});
/**
 * The order of the resources matters, because the table below picks them by index: 0 needs a grant
 * and 2 doesn't. Secret has no category, so the directory leaves it out.
 */
const drive = {
  id: "drive",
  description: { displayName: "Drive" },
  supportedResources: [resource("Document", "Files"), resource("Secret"), resource("Public", "Web", false)],
};
const code = { id: "code", description: { displayName: "Code" }, supportedResources: [resource("Notes", "Files")] };

test("the directory lists resources with a category, and searches titles, descriptions and categories", () => {
  const titles = (search: string) => directoryList.find(directoryOf([drive, code]), search).map(({ resource }) => resource.title);
  expect(titles("  ")).toEqual(["Document", "Public", "Notes"]);
  expect(titles(" FILES ")).toEqual(["Document", "Notes"]);
  expect(titles("secret")).toEqual([]);
});

/**
 * Passing undefined for `granted` omits the property, which differs from an empty list: the lookup
 * treats a missing list as access, but an empty one as no grant.
 */
const account = (id: string, granted: string[] | undefined, credentialsValid = true): ConnectedAccount => ({
  id,
  vendorId: "drive",
  vendorDescription: drive.description,
  resources: drive.supportedResources,
  accountDescription: { uniqueName: `${id}@example.com`, ...(granted && { grantedResourceUrlPatterns: granted }) },
  credentialsValid,
});
const document = "https://x.example/Document";

test.each([
  ["nobody", [], 0, "connect", undefined],
  ["an account without that grant", [account("a", [])], 0, "connect", undefined],
  ["an account of which no list is known", [account("a", undefined)], 0, "manage", "a"],
  ["a resource that needs no grant", [account("a", [])], 2, "manage", "a"],
  ["an expired account and one that works", [account("old", [document], false), account("new", [document])], 0, "manage", "new"],
  ["an expired account alone", [account("old", [document], false)], 0, "reconnect", "old"],
] as const)("with %s, an entry offers the right thing", (_who, accounts, index, kind, id) => {
  const action = directoryAction(accounts, { vendorId: "drive", resource: drive.supportedResources[index]! });
  expect([action.kind, action.kind === "connect" ? undefined : action.account.id]).toEqual([kind, id]);
});

test("an account is found by its own name and by what its service offers now", () => {
  const searches = (connectors: Connector[]) =>
    ["ANN@", "drive", "secret", "notes"].filter((search) => accountListOf(connectors).find([account("ann", [])], search).length);
  expect(searches([])).toEqual(["ANN@", "drive", "secret"]);
  // The resources offered now replace those stored with the account, so "notes" matches and
  // "secret" no longer does.
  expect(searches([{ ...drive, supportedResources: [resource("Notes")] }])).toEqual(["ANN@", "drive", "notes"]);
});
