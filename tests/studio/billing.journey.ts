import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WebSocketRoute } from "playwright-core";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";

const PLANS = [
  { id: "free", label: "Free", pricePaise: 0, monthlyCredits: 100, dailyCredits: 0 },
  { id: "starter", label: "Starter", pricePaise: 59_900, monthlyCredits: 500_000, dailyCredits: 50_000 },
  { id: "pro", label: "Pro", pricePaise: 209_900, monthlyCredits: 2_000_000, dailyCredits: 0 },
  { id: "studio", label: "Studio", pricePaise: 599_900, monthlyCredits: 8_000_000, dailyCredits: 0 },
];
const TOP_UP = { credits: 250_000, pricePaise: 29_900 };
const home = newHome();
const data = join(home, "config/Velmo Test/Local Server Data");
const setUpServer = (more = {}) => {
  const settings = { billingEnabled: true, hostedAiLimitsEnabled: true, plans: PLANS, topUp: TOP_UP, ...more };
  writeFileSync(join(data, "settings.json"), JSON.stringify(settings));
};

let app: Running;
let model: ModelServer;
/** A server method that fails for now. */
let lacking = "nothing";
let isCut = false;
/** Messages of the server that are held back, to be delivered at once. */
let heldBack: (() => void)[] | null = null;
const lines = new Set<WebSocketRoute>();

beforeAll(async () => {
  mkdirSync(data, { recursive: true });
  setUpServer();
  model = await startModelServer();
  app = await launch({ home, env: { VELMO_TEST_MODEL_URL: model.url } });
  await app.page.routeWebSocket(/\/api$/, (socket) => {
    if (isCut) return void socket.close();
    lines.add(socket);
    const server = socket.connectToServer();
    socket.onMessage((message) => server.send(String(message).replaceAll(lacking, "missing")));
    server.onMessage((message) => {
      if (heldBack) heldBack.push(() => socket.send(message));
      else socket.send(message);
    });
  });
});
beforeEach(() => {
  lacking = "nothing";
  isCut = false;
});

let people = 0;
async function newcomer() {
  const person = await newPerson(app, `ada${++people}`);
  await signIn(app, person.token);
  return person;
}
const button = (name: string | RegExp) => app.page.getByRole("button", { name, exact: true });
const till = () => app.page.frameLocator("iframe[title=Payment]");
const payment = () => app.page.locator("iframe[title=Payment]");
const press = (name: string | RegExp) => till().getByRole("button", { name, exact: true }).click();
async function order(name: string) {
  await button(name).click();
  await button("Continue").click();
  await till().getByRole("button", { name: "Pay", exact: true }).waitFor();
}

test("a person changes their photo and name, and an invalid photo keeps the old one", async () => {
  const { account } = await newcomer();
  const { page } = app;
  await goTo(page, "/profile");
  const choose = (name: string, mimeType: string, buffer: Buffer) =>
    page.locator('input[type="file"][aria-label="Photo"]').setInputFiles({ name, mimeType, buffer });
  const photo = page.locator("#settings-account img");
  await button("Remove photo").waitFor({ state: "detached" });
  await choose("notes.txt", "text/plain", Buffer.from("notes"));
  await page.getByText("Please select an image file").waitFor();

  await choose("me.png", "image/png", await page.screenshot());
  await page.getByText("Avatar updated").waitFor();
  const { id } = await account.whoami();
  const kept = await account.getAvatar(id);
  expect([kept[0], kept.length < 50 * 1024]).toEqual([0xff, true]);
  await page.reload();
  await photo.waitFor();
  const before = await photo.getAttribute("src");
  lacking = "setAvatar";
  await choose("other.png", "image/png", await page.screenshot());
  await page.getByText("Failed to upload avatar").waitFor();
  await until(async () => expect(await photo.getAttribute("src")).toBe(before));
  lacking = "nothing";
  await button("Remove photo").click();
  await photo.waitFor({ state: "detached" });
  expect((await account.getAvatar(id)).length).toBe(0);

  await button("Edit display name").click();
  await page.getByLabel("Display name", { exact: true }).fill("  ");
  await page.keyboard.press("Enter");
  await page.getByText("Display name cannot be empty").waitFor();
  await page.getByLabel("Display name", { exact: true }).fill(" Ada Park ");
  await page.keyboard.press("Enter");
  // Everywhere the name is shown.
  await page.getByRole("navigation", { name: "Primary" }).getByText("Ada Park").waitFor();
});

test("a plan is bought once and can be cancelled, whatever happens during the payment", async () => {
  await newcomer();
  const { page } = app;
  const toasts = page.getByRole("region", { name: "Notifications" });
  await goTo(page, "/profile#billing");
  await page.locator("[aria-current]", { hasText: "Plan and team" }).waitFor();
  await button("Upgrade: Starter").click();
  await page.getByText("again each month until you cancel").waitFor();
  await button("Cancel").click();
  await order("Upgrade: Starter");
  await button("Close payment").click();
  await payment().waitFor({ state: "detached" });
  await until(async () => expect(await button("Upgrade: Starter").getAttribute("aria-busy")).toBeNull());
  expect(await toasts.textContent()).toBe("");
  await order("Upgrade: Starter");
  await press("Try a card that is declined");
  await till().getByText("The bank declined this payment.").waitFor();
  await button("Close payment").click();
  await toasts.getByText("The bank declined this payment.").waitFor();

  // The payment window is closed while the bank processes the payment: the payment is confirmed, and can't be made twice.
  await page.route("**/gatekeeper/checkout/*", async (route) => {
    if (route.request().method() !== "POST") return route.continue();
    await route.fetch();
    await button("Close payment").click();
    await route.abort();
  });
  await button(/^Buy 250k/).click();
  // The message disappears after a few seconds, which a click can take on a busy computer.
  await Promise.all([toasts.getByText("250,000 AI tokens are yours.").waitFor(), press("Pay")]);
  await page.getByText("250,100 tokens remaining").waitFor();
  await page.unroute("**/gatekeeper/checkout/*");

  // The connection is lost while the payment window is open.
  await order("Upgrade: Starter");
  isCut = true;
  for (const line of lines) line.close();
  await press("Pay");
  await payment().waitFor({ state: "detached" });
  isCut = false;
  await toasts.getByText("You’re on Starter now.").waitFor();
  await page.getByText("750,000 tokens remaining").waitFor();
  await page.getByText(/^Renews automatically on /).waitFor();

  await button("Cancel plan").click();
  lacking = "cancelPlan";
  await button("Stop renewing").click();
  await toasts.getByText("missing").waitFor();
  lacking = "nothing";
  await button("Stop renewing").click();
  await page.getByText(/^Cancelled\. You keep it until .+, and will not be charged again\.$/).waitFor();
  expect(await button("Cancel plan").count()).toBe(0);

  // The payment succeeded, but the server can't confirm it.
  await order("Switch: Pro");
  lacking = "confirmCheckout";
  const received = toasts.getByText("Payment received. Your account updates in a few minutes.");
  await Promise.all([received.waitFor(), press("Pay")]);
  await page.getByText("Plan: Pro").waitFor();
  lacking = "nothing";

  // A pending payment: the person can't pay twice by accident, and the purchase appears automatically, also on pages opened later.
  await button(/^Buy 250k/).click();
  await press(/^Pay by bank transfer/);
  const checking = page.getByText("Checking for a payment you have just made…");
  await checking.waitFor();
  await page.reload();
  await checking.waitFor();
  await button(/^Buy 250k/).click();
  await page.getByText("Your last payment is still on its way.").waitFor();
  await button("Cancel").click();
  await page.getByText("+ 500k top-up").waitFor();
  await checking.waitFor({ state: "detached" });

  // Without the present plan, nothing is offered.
  lacking = "getBillingStatus";
  await page.reload();
  await page.getByText("Your plan could not be loaded.").waitFor();
  expect(await button(/^(Upgrade|Switch|Renew|Buy)/).count()).toBe(0);
  lacking = "nothing";
  await button("Try again").click();
  await button("Cancel plan").waitFor();

  // Subscribers can always cancel, even if the deployment no longer limits or sells anything.
  setUpServer({ billingEnabled: false, hostedAiLimitsEnabled: false });
  await page.reload();
  await button("Cancel plan").waitFor();
  expect(await page.getByText("AI tokens").count()).toBe(0);
  setUpServer();
});

test("a person without tokens buys some in the chat, and the agent continues", async () => {
  const { account } = await newcomer();
  const { page } = app;
  const workspace = account.newBrimlo();
  const { id } = await workspace.getMetadata();
  await goTo(page, `/workspace/${id}`);
  const say = async (words: string) => {
    await page.getByRole("combobox", { name: "Message" }).fill(words);
    await button("Send message").click();
  };
  await button("Plan usage: 0% used").waitFor();
  model.say({ text: "Hello, Ada." });
  await say("Hello");
  await page.getByText("Hello, Ada.").waitFor();
  // The turn used more tokens than there were.
  await button("Plan usage: 100% used").click();
  await page.getByRole("dialog", { name: "Plan usage limits" }).getByText("120 of 100 tokens").waitFor();
  await page.keyboard.press("Escape");

  // The person has paid for a team, then continues with their own tokens.
  setUpServer({ teamSeat: { pricePaise: 100, dailyCredits: 10 } });
  await account.createOrg("Tide Club");
  const { orgId } = await account.createOrg("Harbour Bakery");
  const { url } = await account.createOrgCheckoutSession(orgId, 2);
  await fetch(url, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await say("And now?");
  const dialog = page.getByRole("dialog", { name: "You've run out of AI tokens" });
  await dialog.getByText("The grant resets next month UTC in").waitFor();
  expect(await dialog.getByRole("button").allTextContents()).toEqual([
    "Use Harbour Bakery’s AI",
    "Top up 250k (₹299)",
    "Starter ₹599",
    "Pro ₹2,099",
    "Got it",
    "Go on",
    "",
  ]);
  await dialog.getByRole("button", { name: "Top up" }).click();
  await press("Pay");
  await dialog.waitFor({ state: "detached" });
  model.say({ text: "Now we build." });
  await page.getByRole("region", { name: "Notifications" }).getByRole("button", { name: "Go on" }).click();
  await page.getByText("Now we build.").waitFor();

  // Purchases of a person don't increase a team's allowance.
  await button(/^Open profile menu/).click();
  // The team has no paid seats.
  expect(await page.getByRole("menuitemradio", { name: "Tide Club" }).isDisabled()).toBe(true);
  await page.getByRole("menuitemradio", { name: "Harbour Bakery" }).click();
  await button("Plan usage: 0% used").waitFor();
  model.say({ text: "The team pays." });
  // The turn begins and ends between two renders of the page.
  const spent = async () => (await workspace.listChats())[0]!.totalTokens!;
  const before = await spent();
  heldBack = [];
  await say("Who pays?");
  await until(async () => expect(await spent()).toBeGreaterThan(before));
  const busy = page.evaluate(() => {
    const end = performance.now() + 500;
    while (performance.now() < end);
  });
  for (const tell of heldBack) tell();
  heldBack = null;
  await busy;
  await page.getByText("The team pays.").waitFor();
  await button("Plan usage: 100% used").waitFor();
  await say("And now?");
  await dialog.getByRole("link", { name: "Add seats for a larger team allowance" }).waitFor();
  expect(await dialog.getByRole("button", { name: /₹/ }).count()).toBe(0);
  await dialog.getByRole("button", { name: "Use personal AI" }).click();
  const over = page.getByRole("dialog", { name: "The AI tokens had run out" });
  model.say({ text: "On we go." });
  await over.getByRole("button", { name: "Go on" }).click();
  await page.getByText("On we go.").waitFor();
  setUpServer();
});

test("a local task without tokens continues with a team's, then with bought ones", async () => {
  setUpServer({ teamSeat: { pricePaise: 100, dailyCredits: 10 } });
  const { account, token } = await newcomer();
  const { page } = app;
  model.say({ text: "Hello." });
  const question = JSON.stringify({ model: "velmo/pro", messages: [{ role: "user", content: "Hello" }] });
  const headers = { authorization: `Bearer ${token}` };
  await (await fetch(`${app.server}/api/code/v1/chat/completions`, { method: "POST", headers, body: question })).text();
  const { orgId } = await account.createOrg("Harbour Bakery");
  await fetch((await account.createOrgCheckoutSession(orgId, 2)).url, {
    method: "POST",
    body: new URLSearchParams({ choice: "pay" }),
  });

  const box = await openNewTask(page, "Menu");
  await box.fill("Write a menu");
  await box.press("Enter");
  await page.getByRole("alert").getByText("The AI tokens have run out.").waitFor();
  await button("Continue").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("The grant resets next month UTC in").waitFor();
  await dialog.getByRole("button", { name: "Use Harbour Bakery’s AI" }).click();
  await dialog.getByText("The agent can go on now.").waitFor();
  model.say({ text: "Here is the menu." });
  await dialog.getByRole("button", { name: "Go on" }).click();
  await page.getByText("Here is the menu.").waitFor();

  // The team pays until the person chooses another way to pay.
  await page.getByRole("textbox", { name: "Message" }).fill("Add soups");
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("Harbour Bakery has used today’s AI tokens.").waitFor();
  await button("Continue").click();
  const topUp = dialog.getByRole("button", { name: "Top up personal AI by 250k (₹299)" });
  await topUp.click();
  await payment().waitFor();
  expect((await account.listOrgs()).activeOrgId).toBe(orgId);
  await press("Pay");
  await topUp.waitFor({ state: "detached" });
  expect((await account.listOrgs()).activeOrgId).toBeNull();
  setUpServer();
});

test("if the payment script can't be loaded, the payment provider's own page opens", async () => {
  await newcomer();
  const { page } = app;
  await page.route("**/gatekeeper/checkout.js", (route) => route.abort());
  await goTo(page, "/profile");
  await button(/^Buy 250k/).click();
  await page.getByText("Opening the payment page…").waitFor();
  const address = await until(() => app.opened().find((line) => line.includes("/gatekeeper/checkout/")) ?? Promise.reject());
  await fetch(/http\S+/.exec(address)![0], { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  await page.getByText("250,100 tokens remaining").waitFor();
});

test("the account that pays beyond the free tokens is chosen by the person, and only when the server asks", async () => {
  const { account } = await newcomer();
  const { page } = app;
  setUpServer({ cloudflareLimitsEnabled: true });
  await page.reload();
  const dialog = page.getByRole("alertdialog", { name: "Choose a billing account" });
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  expect(await button("Continue").isDisabled()).toBe(true);
  await dialog.getByText("Harbour Studio").click();
  lacking = "selectCloudflareAccount";
  await button("Continue").click();
  await dialog.getByRole("button", { name: "Dismiss" }).waitFor();
  lacking = "nothing";
  await button("Continue").click();
  await dialog.waitFor({ state: "detached" });
  expect(await account.getCloudflareUsage()).toMatchObject({ connected: true, needsAccountSelection: false });
  await page.reload();
  await button(/^Plan usage/).waitFor();
  expect(await dialog.count()).toBe(0);
});
