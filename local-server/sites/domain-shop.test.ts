/*
 * Follows domains through search, purchase, renewal, removal and expiry on a test server, with
 * several accounts that compete for them. A purchase needs the registrant's details, then
 * `startCheckout`, then a choice posted to the payment page; `confirmCheckout` takes the proof
 * that this page hands over. It is one long test whose steps build on each other: later parts rely
 * on sites, collaborators and purchases made earlier, so moving a step can change what the
 * following ones find.
 */
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import Database from "libsql";
import { expect, test } from "vitest";
import type { Registrant, Workspace } from "../../server-api/index.ts";
import { serve, writeApp } from "../testing.ts";

const PAGE = { "client.js": "document.body.append('Fresh bread');" };
const REGISTRANT: Registrant = {
  name: "Ann Baker",
  company: "",
  email: "ann@example.com",
  phoneCountryCode: "91",
  phone: "98765 43210",
  address: "1 Mill Lane",
  city: "Pune",
  state: "Maharashtra",
  country: "IN",
  postcode: "411001",
};
/**
 * What the shop offers for "bakery.shop": the dot becomes a hyphen, and the name ends in
 * ".localhost".
 */
const DOMAIN = "bakery-shop.localhost";

test("a domain belongs to the account that pays first, and leads to its site", async () => {
  const server = await serve();
  const [ann, eve] = [(await server.signUp()).api, (await server.signUp("Eve")).api];
  const workspace = (await ann.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Bakery", PAGE);
  await app.publishSite("bakery");
  // Plays the payer: posts a choice to the payment page and returns the text of the answer.
  const press = async (url: string | undefined, choice: string) =>
    (await fetch(url!, { method: "POST", body: new URLSearchParams({ choice }) })).text();
  const order = { kind: "domain", domain: DOMAIN, years: 1, siteSlug: "bakery" } as const;

  expect(await ann.searchDomains("https://www.Bakery.shop/bread")).toContainEqual({
    domain: DOMAIN,
    pricePaise: 99_900,
    availability: "available",
  });
  expect((await ann.searchDomains("Café Blå"))[0]!.domain).toBe("cafebla-shop.localhost");
  // Must run before the details are saved below, as this error depends on their absence.
  await expect(ann.startCheckout(order)).rejects.toThrow("registrant’s details first");
  await expect(ann.setRegistrant({ ...REGISTRANT, email: "ann" })).rejects.toThrow("email address");
  expect((await ann.setRegistrant(REGISTRANT)).registrant).toEqual(REGISTRANT);
  // Each case spoils one field of an otherwise valid order, so the message shows which check
  // refused it.
  for (const [wrong, why] of [
    [{ domain: "google.com" }, "doesn’t sell"],
    [{ years: -1 }, "1 to 10 years"],
    [{ siteSlug: "other" }, "Publish the app first"],
  ] as const)
    await expect(ann.startCheckout({ ...order, ...wrong })).rejects.toThrow(why);
  await eve.setRegistrant(REGISTRANT);
  // Eve now has her details on file, so the refusal comes from her missing access. As a
  // collaborator she gets further, but buying is still up to the workspace's owner.
  await expect(eve.startCheckout(order)).rejects.toThrow("access to this workspace");
  await workspace.addCollaborator("Eve", "build");
  await expect(eve.startCheckout(order)).rejects.toThrow("Only Ann, who owns this workspace, can buy domains");

  // A cancelled or declined payment buys nothing.
  const closed = await ann.startCheckout(order);
  expect(await press(closed.url, "decline")).toContain("declined");
  // The order survived the declined payment and could still be cancelled. Cancelling ends it, so
  // the attempt to pay on the next line finds nothing to pay.
  expect(await press(closed.url, "cancel")).toContain("Nothing was paid");
  expect(await press(closed.url, "pay")).toContain("Nothing to pay");
  expect((await ann.getDomainShop())!.domains).toEqual([]);

  const stall = await writeApp((await eve.newBrimlo()) as unknown as RpcStub<Workspace>, "Stall", PAGE);
  await stall.publishSite("stall");
  // Both checkouts begin before anybody pays, which shows that starting one doesn't reserve the
  // domain. The first payment decides.
  const [first, second] = [await ann.startCheckout(order), await eve.startCheckout({ ...order, siteSlug: "stall" })];
  // Takes the proof from the script in the answer, which would post it to the shop's window. The
  // pattern stops at the first "}}", where the nested proof object and the message end together.
  const { proof } = JSON.parse(/postMessage\((\{.*?\}\})/.exec(await press(first.url, "pay"))![1]!);
  const sent = {
    razorpayPaymentId: proof.razorpay_payment_id,
    razorpaySignature: proof.razorpay_signature,
    razorpayOrderId: first.orderId!,
  };
  // A wrong signature and a valid proof from another account get the same answer, so neither
  // reveals that the order exists.
  await expect(ann.confirmCheckout({ ...sent, razorpaySignature: "made up" })).rejects.toThrow("isn’t known");
  await expect(eve.confirmCheckout(sent)).rejects.toThrow("isn’t known");
  expect(await ann.confirmCheckout(sent)).toMatchObject({ state: "applied" });
  // Eve pays after Ann has the domain, so she gets her money back. Her purchase stays listed as
  // refunded, without a site.
  expect(await press(second.url, "pay")).toContain("refunded");
  expect((await eve.getDomainShop())!.domains).toMatchObject([{ state: "refunded", attached: false }]);
  const theirs = { domain: DOMAIN, state: "registered", siteSlug: "bakery", attached: true };
  expect((await ann.getDomainShop())!.domains).toMatchObject([theirs]);
  // The buyer can renew the domain, and nobody else can buy it. It stays at its site.
  const market = await writeApp(workspace, "Market", PAGE);
  await market.publishSite("market");
  const expiresAt = (await ann.getDomainShop())!.domains[0]!.expiresAt!;
  // Two years are added to the present expiry, not to today, so the renewal must not shorten the
  // time already paid for.
  expiresAt.setFullYear(expiresAt.getFullYear() + 2);
  // Names another published site on purpose. The check below still expects "bakery", since a
  // renewal doesn't move the domain.
  const renewal = await ann.startCheckout({ ...order, years: 2, siteSlug: "market" });
  expect(await press(renewal.url, "pay")).toContain(`${DOMAIN} is renewed for 2 years.`);
  // Comparing the whole list shows that the renewal extends the existing entry and adds no second
  // one.
  expect((await ann.getDomainShop())!.domains).toEqual([expect.objectContaining({ ...theirs, expiresAt })]);
  await expect(eve.startCheckout({ ...order, siteSlug: "stall" })).rejects.toThrow("is taken");
  expect(await eve.searchDomains(DOMAIN)).toContainEqual(expect.objectContaining({ domain: DOMAIN, availability: "taken" }));
  // Site addresses and sold domains share one namespace.
  await expect(stall.publishSite("bakery-shop")).rejects.toThrow("is taken");
  // The opposite direction: publishing a site under this address makes the matching domain
  // unavailable.
  await stall.publishSite("stall-shop");
  expect((await ann.searchDomains("stall.shop"))[0]).toMatchObject({ domain: "stall-shop.localhost", availability: "taken" });

  const { port } = new URL(server.url);
  expect((await app.getSite()).published!.domains).toMatchObject([{ hostname: DOMAIN, state: "attached" }]);
  const { request } = await import("node:http");
  const open = () =>
    new Promise<string>((resolve) =>
      request({ port, host: "127.0.0.1", headers: { host: `${DOMAIN}:${port}` } }, async (answer) => {
        let text = "";
        for await (const part of answer) text += part;
        resolve(text);
      }).end(),
    );
  expect(await open()).toContain("<title>Bakery</title>");

  // A removed domain still belongs to its buyer, who can add it again without DNS records.
  await app.removeSiteDomain(DOMAIN);
  expect((await ann.getDomainShop())!.domains[0]).toMatchObject({ state: "registered", attached: false });
  expect((await app.addSiteDomain(DOMAIN)).published!.domains).toMatchObject([{ state: "attached" }]);
  expect((await app.checkSiteDomain(DOMAIN)).published!.domains).toMatchObject([{ state: "attached" }]);

  // A domain that its buyer added to another person's site isn't for sale after the buyer's account was deleted.
  const lent = "rye-shop.localhost";
  await press((await eve.startCheckout({ ...order, domain: lent, siteSlug: "stall-shop" })).url, "pay");
  // Eve can do this because she became a collaborator in Ann's workspace earlier. The domain then
  // serves Ann's app while Eve is still its buyer.
  await (await eve.openBrimlo((await workspace.getMetadata()).id)).getBrimlo(await app.getId()).addSiteDomain(lent);
  await eve.deleteAccount("Eve");
  expect((await ann.searchDomains("rye.shop"))[0]).toMatchObject({ domain: lent, availability: "taken" });
  // With the buyer gone, its place on Ann's site was what kept the domain taken. Removing it there
  // makes it available again.
  await app.removeSiteDomain(lent);
  expect((await ann.searchDomains("rye.shop"))[0]).toMatchObject({ domain: lent, availability: "available" });

  // After the paid time, the domain no longer leads to the site.
  const database = new Database(join(server.dataDir, "server.db"));
  // Sets both expiry times to one millisecond after the epoch, which `new Date(1)` below expects.
  // This ends the paid time without waiting, for the site's link and for the purchase.
  database.exec("update site_domains set expires = 1; update bought_domains set expires_at = 1");
  database.close();
  expect(await open()).not.toContain("Bakery");
  expect((await app.getSite()).published!.domains).toMatchObject([{ state: "pending" }]);
  // The expired purchase keeps its "registered" state; the past expiry and the missing site show
  // that it ended. The same object is compared again after Sam's purchase, where just `canRenew`
  // differs.
  const ended = { domain: DOMAIN, boughtAt: expect.any(Date), state: "registered", expiresAt: new Date(1), attached: false };
  expect((await ann.getDomainShop())!.domains).toEqual([{ ...ended, canRenew: true }]);
  // Then somebody else can buy it. The earlier owner can't renew it, and doesn't see its new site.
  const { api: sam } = await server.signUp("Sam");
  await sam.setRegistrant(REGISTRANT);
  await (await writeApp((await sam.newBrimlo()) as unknown as RpcStub<Workspace>, "Kiosk", PAGE)).publishSite("kiosk");
  await press((await sam.startCheckout({ ...order, siteSlug: "kiosk" })).url, "pay");
  expect((await sam.getDomainShop())!.domains).toMatchObject([{ siteSlug: "kiosk", attached: true, canRenew: true }]);
  expect((await ann.getDomainShop())!.domains).toEqual([{ ...ended, canRenew: false }]);
});
