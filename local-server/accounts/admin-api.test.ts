/*
 * Runs the administrator's API end to end: each test starts its own server, signs up an
 * administrator and ordinary people, and calls both sides over RPC. An administrator's change is
 * checked mostly by its effect on the other side, such as what a visitor reads, what a person may
 * still buy or what a model is sent. Steps within a test build on each other's server state, so
 * their order matters. Payments and OAuth sign-ins are completed by posting the form that a
 * browser would post.
 */
import { type RpcStub, RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import type { AdminApi, Workpiece, Workspace } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { connectDrive, idle, serve, writeApp } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

/**
 * Receives workpieces from a subscription. Cap'n Web passes an `RpcTarget` by reference, so calls
 * to `entry` run in the test's process. Entries are appended and never replaced: a second call for
 * the same workpiece would make `all` longer.
 */
class Made extends RpcTarget {
  all: Workpiece[] = [];
  entry(workpiece: Workpiece) {
    this.all.push(workpiece);
  }
  /**
   * Nothing to do here, because the test polls `all` instead of waiting for this call.
   */
  ready() {}
}
const BILLED = { billingEnabled: true, hostedAiLimitsEnabled: true };
const DAY = 24 * 60 * 60_000;

/**
 * The name "testadmin" matters: `getAdminApi` gives this account an API, but gives null to one
 * signed up under the default name. The cast drops that null.
 */
async function begin(settings: object = {}) {
  const server = await serve(settings);
  const boss = await server.signUp("testadmin");
  return { server, boss, admin: (await boss.api.getAdminApi()) as unknown as RpcStub<AdminApi> };
}

test("texts that administrators write are visible to the next visitor, and others can't write them", async () => {
  const { server, admin } = await begin({ signupsEnabled: true });
  expect(await (await server.signUp()).api.getAdminApi()).toBeNull();
  await admin.setSiteName("Harbour");
  await admin.setAccentColor("#0d9488");
  await admin.setBanner("Closed on **Friday**", "warning");
  // The eight-byte PNG signature and one more byte. The server accepts this as a logo, so no
  // complete image is needed.
  const png = Buffer.from("89504e470d0a1a0a00", "hex");
  const { url } = (await admin.setSiteLogo(new Uint8Array(png)))!;
  expect(Buffer.from(await (await fetch(server.url + url)).arrayBuffer())).toEqual(png);

  const shown = { siteName: "Harbour", accentColor: "#0d9488", bannerColor: "warning", siteLogo: { url }, signupsEnabled: true };
  // A new connection that hasn't signed in, so this is what any visitor gets.
  expect(await server.connect().getServerConfig()).toMatchObject(shown);
  await admin.setSiteLogo(null);
  expect((await server.connect().getServerConfig()).siteLogo).toBeNull();

  await expect(admin.setSiteLogo(new TextEncoder().encode("<svg/>"))).rejects.toThrow("must be a PNG");
  await expect(admin.setAccentColor("red;}")).rejects.toThrow("#rrggbb");
  // The limit is 2,000 characters, and the error tells by how many the text exceeds it: 2,001 -
  // 2,000 = 1.
  await expect(admin.setBanner("x".repeat(2_001), "info")).rejects.toThrow("too long by 1");
});

test("a granted plan applies to one account, until its end date or until the person buys a plan", async () => {
  const { server, admin } = await begin(BILLED);
  const { api } = await server.signUp();
  // Fetches the list anew at each call, so that every check sees the state after the latest
  // change.
  const find = async (name: string) => (await admin.listUsers()).users.find(({ username }) => username === name)!;
  const { id, email } = await find("Ann");
  const change = (plan: "free" | "pro" | "studio", rest: object) => admin.setUserBillingPlan(email, plan, "Ann", { id, ...rest });

  await expect(change("pro", { endsAt: Date.now() - 1 })).rejects.toThrow("in the future");
  // Only a payment needs an end date. A grant may have none, as the studio plan below shows.
  await expect(change("pro", { kind: "payment", endsAt: null })).rejects.toThrow("needs an end date");
  const endsAt = Date.now() + 5 * DAY;
  expect(await change("pro", { kind: "payment", endsAt })).toMatchObject({
    accounts: [{ username: "Ann" }],
    endsAt,
    kind: "payment",
  });
  expect(await find("Ann")).toMatchObject({ plan: "Pro", renewal: { kind: "one_time", endsAt }, dailyAiLimit: 100_000_000 });
  expect(await find("testadmin")).toMatchObject({ plan: "Free" });
  expect(await api.getBillingStatus()).toMatchObject({ plan: "pro", renewal: { kind: "one_time" } });

  // Buying the same plan adds a month after the granted time.
  const { url } = (await api.startCheckout({ kind: "plan", plan: "pro" }))!;
  // The checkout is visible to administrators before anything is paid.
  expect(await find("Ann")).toMatchObject({ subscription: { state: "checkout_started", plan: "Pro" } });
  await fetch(url!, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  const paid = await find("Ann");
  expect(paid).toMatchObject({ plan: "Pro", subscription: { state: "renewing" }, renewal: { kind: "subscription" } });
  // Tells apart a month added to the granted time and a month counted from today. The grant ends
  // in 5 days, so the bound is 32 days from now. A month from today is at most 31 days and would
  // fail; a month after the grant is at least 5 + 28 = 33 days and passes.
  expect(paid.subscription!.renewsAt!).toBeGreaterThan(endsAt + 27 * DAY);

  // The administrator's plan takes precedence over the paid one, but leaves the subscription
  // renewing.
  await change("studio", { kind: "grant", endsAt: null });
  expect(await find("Ann")).toMatchObject({ plan: "Studio", renewal: { kind: "manual" }, subscription: { state: "renewing" } });
  await change("free", {});
  // The person can still cancel the paid subscription.
  expect(await api.getBillingStatus()).toMatchObject({ plan: "free", renewal: { kind: "subscription", state: "renewing" } });
  expect(await find("Ann")).toMatchObject({ plan: "Free", subscription: { state: "renewing" } });
  // One millisecond after the renewal date, the paid plan applies again instead of the free one
  // set above. Only `Date` is faked, so that real timers, which RPC and network calls may need,
  // keep running.
  vi.useFakeTimers({ now: paid.subscription!.renewsAt! + 1, toFake: ["Date"] });
  expect(await find("Ann")).toMatchObject({ plan: "Pro" });
  vi.useRealTimers();
});

test("an account without an e-mail address can get a plan, and a one-time plan ends", async () => {
  const { server, admin } = await begin(BILLED);
  // Comes before the OAuth sign-in to take the e-mail address: `outside` in accounts.ts stores
  // none if another account already has it.
  await server.signUp();
  const { url, attempt } = await server.connect().startGatekeeperLogin("sample");
  await fetch(url, { method: "POST", body: new URLSearchParams({ email: "ann@example.com", name: "Ann" }) });
  const google = await server.connect().authenticate(await attempt.wait());
  const listed = (await admin.listUsers()).users.find(({ signInMethod }) => signInMethod === "oauth")!;
  expect(listed).toMatchObject({ username: "ann@example.com", email: "", plan: "Free" });
  await admin.setUserBillingPlan("", "starter", listed.username, { id: listed.id, kind: "grant", endsAt: null });
  // Exactly one of the three accounts has changed, so the empty e-mail address matched no other
  // account. Sorting makes the check independent of the list's order.
  expect((await admin.listUsers()).users.map(({ plan }) => plan).sort()).toEqual(["Free", "Free", "Starter"]);

  expect(await admin.setAutoRenewPlans(false)).toMatchObject({ available: true, autoRenew: false });
  const order = await google.startCheckout({ kind: "plan", plan: "pro" });
  expect(order.note).toContain("Pro costs ₹2,099, paid once, for 30 days.");
  await fetch(order.url!, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  expect(await google.getBillingStatus()).toMatchObject({ plan: "pro", autoRenew: false, renewal: { kind: "one_time" } });
  // One day past the 30 paid days. The plan falls to free and not back to the open-ended starter
  // grant, so the purchase has replaced that grant.
  vi.useFakeTimers({ now: Date.now() + 31 * DAY, toFake: ["Date"] });
  expect(await google.getBillingStatus()).toMatchObject({ plan: "free" });
  vi.useRealTimers();
});

test("a disabled service can't be newly connected, and existing connections stay", async () => {
  const { server, admin } = await begin();
  const { api } = await server.signUp();
  const account = await connectDrive(api);
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const plan = "https://drive.example/documents/spring-launch-plan";
  const kept = await workspace.newGatekeeper(account, plan);
  // Disables one kind of resource by its URL pattern. The service itself stays listed, with
  // folders as its only remaining kind.
  await admin.setResourceEnabled("sample-drive", "https://drive.example/documents/:document", false);
  const drive = (await api.listGatekeeperVendors()).find(({ id }) => id === "sample-drive")!;
  expect(drive.supportedResources.map(({ title }) => title)).toEqual(["Folder"]);
  await expect(workspace.newGatekeeper(account, plan)).rejects.toThrow("can’t be connected");
  await admin.setGatekeeperMode("sample-drive", "disabled");
  expect((await api.listGatekeeperVendors()).map(({ id }) => id)).not.toContain("sample-drive");
  await expect(api.connectAccount("sample-drive")).rejects.toThrow("doesn’t offer");
  // This connection was made before both restrictions and still answers.
  expect((await kept!.describe()).url).toBe(plan);

  await admin.setGatekeeperMode("scheduler", "disabled");
  expect(await api.listAddableGatekeepers()).toEqual([]);
  await admin.setGatekeeperMode("scheduler", "enabled");
  // Even when enabled, the scheduler isn't among the addable gatekeepers. It appears in the list
  // of apps instead.
  expect(await api.listAddableGatekeepers()).toEqual([]);
  expect(await api.listGatekeeperApps()).toMatchObject([{ title: "Scheduled Tasks" }]);
});

test("a blueprint promoted to a format is offered by its name, and agents start from it", async () => {
  const model = await startModel();
  const { server, admin } = await begin({ instanceInstructions: "Prices are in rupees." });
  const { api } = await server.signUp();
  const author = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(author, "Quote", { "client.js": "document.body.append('A quote');" });
  const id = await app.createBlueprint("Quote for a customer", "");
  await admin.promoteFormat(id);
  // An app made by an agent can't be a format for folders: it would receive files from its visitors.
  const folder = await (await writeApp(author, "Bakery website", { "client.js": "" }, "SITE")).createBlueprint("Bakery", "");
  await expect(admin.promoteFormat(folder)).rejects.toThrow("comes from a folder");
  const offered = async () => (await api.listOutputFormats()).map(({ output }) => output.noun);
  // Promotion alone doesn't offer the format under this noun; the override below sets it.
  expect(await offered()).not.toContain("Quote");
  await admin.updateFormat(id, { overrides: { noun: "Quote" }, agentHint: "For customers" });
  await admin.updateFormat("format.slides", { enabled: false });
  const order = (await admin.getSettings()).formats.map(({ blueprintId }) => blueprintId);
  // The filter keeps the promoted format from being listed twice, as it is already part of the
  // current order.
  await admin.setFormatOrder([id, ...order.filter((other) => other !== id)]);
  expect(await offered()).toEqual(["Quote", "Doc", "Sheet", "Design", "Site", "Diagram", "Building"]);

  // Queued before the chat starts, since the agent asks the model at once: the first answer calls
  // the tool, the second ends the turn.
  model.say({ calls: [{ name: "createBrimlo", args: { title: "Offer", format: id } }] }, { text: "Done." });
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.newChat("A Quote for Noor", "velmo/pro");
  await idle(workspace);
  const [asked] = model.work();
  expect(JSON.stringify(asked!.body.messages)).toContain("Prices are in rupees.");
  expect(JSON.stringify(asked!.body.tools)).toContain("“Quote” — a standard format on this deployment -- For customers");
  const made = new Made();
  await workspace.subscribeToWorkpieces(made as never);
  // Entries arrive through callbacks, so this polls for up to 10 seconds. The array must match in
  // length, too: exactly one workpiece was announced.
  await vi.waitFor(() => expect(made.all).toMatchObject([{ title: "Offer", output: { noun: "Quote" } }]), 10_000);

  await author.deleteBlueprint(id);
  // Deleting the blueprint keeps the format's place in the settings, marked as missing, while
  // people are no longer offered it.
  expect((await admin.getSettings()).formats[0]).toMatchObject({ blueprintId: id, missing: true });
  expect(await offered()).not.toContain("Quote");
});

test("publishing is paused for all, a site is suspended with a reason for its owner, and its domains change", async () => {
  const { server, admin } = await begin();
  const { api } = await server.signUp();
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Shop", { "client.js": "" });
  await app.publishSite("shop-one");
  await admin.setSitesDisabled(true);
  expect((await app.getSite()).published).toMatchObject({ suspended: true, reason: expect.stringContaining("paused") });
  await expect(app.publishSite("shop-two")).rejects.toThrow("paused");
  await admin.setSitesDisabled(false);

  await admin.setSiteSuspended("shop-one", true, "It sells what isn’t there.");
  // Publishing under another name moves the site and doesn't lift its suspension: the list still
  // has one entry, with the same reason.
  await app.publishSite("shop-two");
  expect(await admin.listSites()).toMatchObject([
    { slug: "shop-two", ownerId: "Ann", suspended: true, reason: "It sells what isn’t there." },
  ]);
  await admin.setSiteSuspended("shop-two", false);
  expect((await app.getSite()).published).toMatchObject({ suspended: false });

  await expect(admin.setSiteDomain("shop-two", "velmo-app.localhost", true)).rejects.toThrow("name of this server");
  await expect(admin.setSiteDomain("shop-two", "not a domain", true)).rejects.toThrow("is no domain");
  // Neither rejected domain was stored.
  expect((await admin.listSites())[0]!.domains).toEqual([]);
});
