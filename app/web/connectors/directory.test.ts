import { expect, test } from "vitest";
import type { ConnectedAccount } from "../connections/connected-accounts.ts";
import { directoryAction, groupDirectory, matchesAccount } from "./directory.ts";

const resource = (title: string, category?: string, grantable = true) => ({
  title,
  description: "",
  category,
  grantable,
  urlPattern: `https://x.example/${title}`,
});
const drive = {
  id: "drive",
  description: { displayName: "Drive" },
  supportedResources: [resource("Document", "Files"), resource("Secret"), resource("Public", "Web", false)],
};
const code = { id: "code", description: { displayName: "Code" }, supportedResources: [resource("Notes", "Files")] };

test("the directory groups what has a category, and searches its title, description and category", () => {
  const shown = (search: string) =>
    groupDirectory([drive, code], search).map(({ category, items }) => [category, items.map((item) => item.resource.title)]);
  expect(shown("  ")).toEqual([
    ["Files", ["Document", "Notes"]],
    ["Web", ["Public"]],
  ]);
  expect(shown(" FILES ")).toEqual([["Files", ["Document", "Notes"]]]);
  expect(shown("secret")).toEqual([]);
});

const account = (id: string, granted: string[] | undefined, credentialsValid = true): ConnectedAccount => ({
  id,
  vendorId: "drive",
  vendor: drive.description,
  resources: drive.supportedResources,
  description: { uniqueName: `${id}@example.com`, ...(granted && { grantedResourceUrlPatterns: granted }) },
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
  const ann = account("ann", []);
  expect(["ANN@", "drive", "secret", "notes"].map((search) => matchesAccount(ann, [], search))).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(matchesAccount(ann, [{ ...drive, supportedResources: [resource("Slides")] }], "secret")).toBe(false);
});
