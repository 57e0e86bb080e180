/*
 * Checks the labels and the DNS record choice as plain functions, without a server or a rendered
 * page. The tests for domain status and purchases start from a complete base object and override
 * single fields, so each expected text shows what those fields change.
 */
import { expect, test } from "vitest";
import type { DomainPurchase, SiteDomain } from "../../../../server-api/index.ts";
import { describeDomain, describeDomainPurchase, dnsRecordFor, suggestSiteSlug } from "./site-labels.ts";

// The 70 letters are cut to 63, the longest label that DNS permits. "!!!" leaves nothing for a
// slug, so the result is empty.
test.each([
  ["My Cool App!", "my-cool-app"],
  ["Café Weißbrot", "cafe-weissbrot"],
  ["!!!", ""],
  ["x".repeat(70), "x".repeat(63)],
])("the title %j suggests %j", (title, slug) => expect(suggestSiteSlug(title)).toBe(slug));

test("a bare domain gets an A record if there is an IP address, every other name gets a CNAME record", () => {
  const target = { cname: "sites.velmo.site", ip: "203.0.113.7" };
  expect(dnsRecordFor("shop.example", target)).toEqual({ type: "A", value: target.ip });
  // Without an IP address, even a bare name falls back to CNAME.
  expect(dnsRecordFor("shop.example", { cname: target.cname }).type).toBe("CNAME");
  for (const name of ["www.example", "www.shop.example", "a.shop.example"]) expect(dnsRecordFor(name, target).type).toBe("CNAME");
});

test("the status of a domain is described", () => {
  const domain: SiteDomain = { hostname: "shop.example", state: "pending", certificate: "issued" };
  // "missing" has no entry in the table of DNS phrases, so the text falls back to "DNS record not
  // found yet".
  const checked = { txt: "found", dns: "missing" } as const;
  expect(describeDomain(domain)).toContain("DNS changes can take a while");
  expect(describeDomain({ ...domain, checked })).toBe("Last check: verification record found; DNS record not found yet.");
  // Once a domain is attached, the found and missing records no longer show; only an error is
  // appended.
  expect(describeDomain({ ...domain, state: "attached", checked })).toBe("Connected, certificate issued.");
  expect(describeDomain({ ...domain, state: "attached", checked: { ...checked, error: "No answer." } })).toBe(
    "Connected, certificate issued. No answer.",
  );
});

// Date 0 lies in the past, so that purchase counts as ended. The expected text calls
// toLocaleDateString itself, to match in any locale and time zone.
test.each<[Partial<DomainPurchase>, string]>([
  [{ siteSlug: "here", attached: true }, "Registered. Attached to this site."],
  [{ siteSlug: "other", attached: true }, "Registered. Attached to other."],
  [{ siteSlug: "here" }, "Registered. Being attached to this site."],
  [{}, "Registered."],
  [{ expiresAt: new Date(0) }, `Ended on ${new Date(0).toLocaleDateString()}.`],
  [{ state: "failed", problem: "no answer" }, "Could not be registered: no answer. The payment is being refunded."],
])("a purchase of %j is told as %j", (known, words) => {
  const purchase: DomainPurchase = { domain: "a.example", boughtAt: new Date(), state: "registered", attached: false, ...known };
  expect(describeDomainPurchase(purchase, "here")).toBe(words);
});
