/*
 * Checks the path from a typed URL to the rows of the picker. The first tests cover the pattern
 * functions alone: how much of a pattern is still to be typed, whether a text can become a
 * matching address, and where the placeholders are. The last test runs `connectionRows` on two
 * made-up vendors and reduces its rows to plain strings and arrays, so that order and content are
 * compared together.
 */
import { expect, test } from "vitest";
import type { GatekeeperVendor } from "../../../server-api/index.ts";
import {
  classifyUrlAgainstPattern,
  matchesUrlPattern,
  patternBaseUrl,
  urlPlaceholders,
} from "../connections/resource-patterns.ts";
import { connectionRows, isRefine, itemsOf, refinedUrl } from "./connection-rows.ts";

const pattern = "https://host.example/:team/files/*";

test.each([
  ["", "prefix", "host.example/:team/files/*"],
  ["https://", "prefix", "host.example/:team/files/*"],
  ["https://host.ex", "prefix", "ample/:team/files/*"],
  ["https://host.example", "prefix", "/:team/files/*"],
  ["https://host.example/", "prefix", ":team/files/*"],
  ["https://HOST.example/Ours/fi", "prefix", "les/*"],
  ["https://host.example/ours/files", "prefix", "/*"],
  ["https://host.example/ours/files/a/b", "full", undefined],
  ["https://host.example/ours/other", "none", undefined],
  ["https://elsewhere.example", "none", undefined],
])("%j is completed as %s with %j", (typed, kind, suffix) => {
  expect(classifyUrlAgainstPattern(typed, pattern)).toEqual(suffix === undefined ? { kind } : { kind, suffix });
});

// A part of the host without a scheme is enough, as "sites.exa" shows, and a slash at the end
// makes no difference. An additional segment does, unless the pattern has a place for it.
test.each([
  ["https://a.sites.example/x", "https://*.sites.example/:page", true],
  ["sites.exa", "https://*.sites.example/:page", true],
  ["other.example", "https://*.sites.example/:page", false],
  ["https://host.example/a/files", pattern, true],
  ["https://host.example/a/b", pattern, false],
  ["https://host.example/a/", "https://host.example/a", true],
  ["https://host.example/a/b", "https://host.example/a", false],
])("%j may become an address of %s: %s", (typed, wanted, answer) => expect(matchesUrlPattern(typed, wanted)).toBe(answer));

test("placeholders are whole path segments, and a port isn't one", () => {
  const address = "https://host.example:8080/:team/a:b/*/c/*";
  // Neither ":8080" nor "a:b" counts, and just one of the two asterisks is reported.
  expect(urlPlaceholders(address).map(({ start, end }) => address.slice(start, end))).toEqual([":team", "*"]);
  expect(patternBaseUrl("https://host.example/a/:b")).toBe("https://host.example/a/");
});

const vendor = (id: string, ...urlPatterns: string[]): GatekeeperVendor => ({
  id,
  description: { displayName: id },
  supportedResources: urlPatterns.map((urlPattern) => ({ title: `${id} thing`, description: "", urlPattern })),
});
/**
 * The catch-all vendor comes first here but last in the expected rows, so the result can't simply
 * follow the order of the vendors.
 */
const vendors = [
  vendor("web", "https://*"),
  vendor("drive", "https://drive.example/:file", "https://drive.example/folders/:folder"),
];
/**
 * The id is also the display name, which is the text that the catch-all filter searches.
 */
const account = (id: string, vendorId: string) => ({
  id,
  vendorId,
  vendorDescription: { displayName: vendorId },
  accountDescription: { displayName: id },
  resources: [],
  credentialsValid: true,
});
const accounts = [account("ann", "drive"), account("drive.example fan", "web")];
/**
 * A completion becomes a string with the resulting URL. A group becomes an array of account ids
 * and "connect", so the expected lists also show which type each row has.
 */
const shown = (typed: string) =>
  connectionRows(typed, vendors, accounts).map((row) =>
    isRefine(row)
      ? refinedUrl(typed, row)
      : itemsOf([row]).map((item) => (item.kind === "account" ? item.account.id : item.kind)),
  );

test.each([
  ["https://", ["https://drive.example/:file", "https://drive.example/folders/:folder"]],
  ["https://drive.example/a", [["ann", "connect"]]],
  ["https://elsewhere.example", [["drive.example fan", "connect"]]],
  // The generic web resource matches every URL. Beside other matches, it is offered only if an account's name matches.
  ["drive.example", ["drive.example/:file", "drive.example/folders/:folder", ["drive.example fan"]]],
])("for %j the picker lists %j", (typed, rows) => expect(shown(typed)).toEqual(rows));
