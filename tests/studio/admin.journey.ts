/*
 * Operates the administration page as one person and checks each change from the other side:
 * through API sessions of the administrator and of an ordinary account, or in a visitor's browser.
 * One application and both accounts are prepared once and shared, so saved settings remain for
 * later tests. Each test therefore opens the page anew and changes things of its own. The
 * connection of the application's page can be dropped or held back, to reach states that a fast
 * local server would hardly show.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import type { AdminApi, Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { slowConnection } from "../slow-connection.ts";

let app: Running;
let boss: Awaited<ReturnType<typeof newPerson>>;
let ann: Awaited<ReturnType<typeof newPerson>>;
/**
 * Controls the connection of the application's page only. The API sessions of `boss` and `ann`
 * still answer while a reply to the page is held.
 */
let line: Awaited<ReturnType<typeof slowConnection>>;
beforeAll(async () => {
  app = await launch();
  [boss, ann] = [await newPerson(app, "testadmin"), await newPerson(app, "ann")];
  line = await slowConnection(app.page);
  await signIn(app, boss.token);
});

/** Opens the administration page on its first tab. */
async function openAdmin() {
  // Leaves the page first, so that the tab on which an earlier test ended doesn't decide where the
  // next one begins.
  await goTo(app.page, "/");
  await goTo(app.page, "/admin");
}
const tab = (name: string) => app.page.getByRole("tab", { name, exact: true }).click();
/**
 * Reads the inline style of the root element. It is empty unless the page has set an accent there,
 * which tells a preview from the stylesheet's own colour.
 */
const accent = () => app.page.evaluate(() => document.documentElement.style.getPropertyValue("--accent"));

test("texts and colours are previewed, saved, and shown to the next visitor", async () => {
  const { page } = app;
  await openAdmin();
  await tab("General");
  // The settings each have a section with buttons of the same names, such as "Save", so every
  // search has to start from its section.
  const part = (name: string) => page.getByRole("region", { name, exact: true });
  await part("Theme").getByRole("button", { name: "Teal" }).click();
  await until(async () => expect(await accent()).toContain("#0d9488"));
  // Leaves without saving: the previewed colour has to disappear with the page.
  await page.getByRole("link", { name: "Connectors" }).click();
  await page.getByRole("heading", { name: "Connectors" }).waitFor();
  await until(async () => expect(await accent()).toBe(""));

  await page.goBack();
  await tab("General");
  await part("Agent instructions").getByRole("textbox").fill("Prices are in rupees.");
  // After a lost connection, unsaved text is preserved.
  line.drop();
  await part("Site name").getByRole("textbox").fill("Harbour");
  const save = part("Site name").getByRole("button", { name: "Save" });
  // The save may fail while the connection is being restored. Each round clicks again if the
  // button is enabled, and the loop ends when it is disabled.
  await until(async () => {
    if (await save.isEnabled()) await save.click();
    expect(await save.isEnabled()).toBe(false);
  });
  await part("Banner").getByRole("textbox").fill("Closed on **Friday**");
  await part("Banner").getByRole("button", { name: "Save" }).click();
  await page.getByText("Banner saved").waitFor();

  // Unsaved text also survives a reload, and doesn't overwrite another administrator's text without a notice.
  const admin = (await boss.account.getAdminApi()) as unknown as RpcStub<AdminApi>;
  await page.reload();
  await tab("General");
  const instructions = part("Agent instructions");
  // The button appears only once the page has recognised the restored text as unsaved; then the
  // field can be read.
  await instructions.getByRole("button", { name: "Reset" }).waitFor();
  expect(await instructions.getByRole("textbox").inputValue()).toBe("Prices are in rupees.");
  // Changes the same text behind the page's back, as a second administrator would.
  await admin.setInstanceInstructions("Write to Ann first.");
  // The first click only shows the other text and leaves it on the server. The second one, after
  // the notice, overwrites it.
  await instructions.getByRole("button", { name: "Save" }).click();
  await instructions.getByText("Write to Ann first.").waitFor();
  expect((await admin.getSettings()).instanceInstructions).toBe("Write to Ann first.");
  await instructions.getByRole("button", { name: "Save" }).click();
  await page.getByText("System prompt instructions saved").waitFor();
  expect((await admin.getSettings()).instanceInstructions).toBe("Prices are in rupees.");

  // The person continues to type during a slow save: their own saved text isn't reported as another administrator's.
  const notice = part("Top-bar notice");
  await notice.getByRole("textbox").fill("Back");
  // Has to be set before the click, so that the reply to this save is the one held back.
  const letGo = line.hold("setAnnouncement");
  await notice.getByRole("button", { name: "Save" }).click();
  // The server already has the new text while the page still waits for its answer. Typing in
  // exactly this gap is what the test is about.
  await until(async () => expect((await admin.getSettings()).announcement).toBe("Back"));
  await notice.getByRole("textbox").fill("Back on Monday");
  letGo();
  await page.getByText("Announcement saved").waitFor();
  expect(await notice.getByRole("textbox").inputValue()).toBe("Back on Monday");
  expect(await notice.getByText("Somebody else changed this meanwhile").count()).toBe(0);
  // Returns to the last saved text, "Back", and not to the one from before the save.
  await notice.getByRole("button", { name: "Reset" }).click();
  expect(await notice.getByRole("textbox").inputValue()).toBe("Back");

  const logo = part("Logo").getByLabel("Logo file");
  // Both files have the same name and type, so only the content decides whether the logo is
  // accepted.
  const svg = (content: string) => ({
    name: "logo.svg",
    mimeType: "image/svg+xml",
    buffer: Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${content}</svg>`),
  });
  await logo.setInputFiles(svg("<script>alert(1)</script>"));
  await page.getByText("SVG logos cannot contain embedded images or external resources.").waitFor();
  await logo.setInputFiles(svg('<rect width="9" height="9"/>'));
  await part("Logo").getByRole("button", { name: "Restore default" }).waitFor();

  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // Registered directly after the launch, so that the browser is closed even if a later step
  // fails.
  onTestFinished(() => browser.close());
  const visitor = await browser.newPage();
  await visitor.addInitScript((token) => localStorage.setItem("authToken", token), ann.token);
  // Ann may not administer anything, yet the banner and the new site name reach her on this page
  // too. The asterisks of "**Friday**" have become formatting.
  await visitor.goto(`${app.server}/admin`);
  await visitor.getByRole("complementary", { name: "Notice" }).getByText("Closed on Friday").waitFor();
  await visitor.getByText("You don't have access to this page.").waitFor();
  await until(async () => expect(await visitor.title()).toBe("Admin - Harbour"));
});

test("one account's plan is changed, and never to an end date in the past", async () => {
  const { page } = app;
  await openAdmin();
  await page.getByLabel("Search users").fill("EXAMPLE  ann");
  // The heading counts as a row, so 2 means one account.
  await until(async () => expect(await page.getByRole("row").count()).toBe(2));
  await page.getByRole("button", { name: "Change plan for ann" }).click();
  const dialog = page.getByRole("dialog", { name: "Change plan" });
  const apply = dialog.getByRole("button", { name: "Apply" });
  await dialog.getByText("ann is already on Free.").waitFor();
  await dialog.getByText("Studio", { exact: true }).click();
  await dialog.getByRole("combobox", { name: "Ends" }).click();
  await page.getByRole("option", { name: "On a date…" }).click();
  await dialog.getByLabel("End date").fill("2020-01-31");
  await dialog.getByText("The end date has to be in the future.").waitFor();
  // The message alone wouldn't keep the change from being sent; the button is disabled as well.
  expect(await apply.isDisabled()).toBe(true);
  await dialog.getByRole("combobox", { name: "Ends" }).click();
  await page.getByRole("option", { name: "No end date" }).click();
  const admin = (await boss.account.getAdminApi()) as unknown as RpcStub<AdminApi>;
  // Changes the plan while the dialog is open and still assumes Free. The first "Apply" therefore
  // only reports the new state, and the second one replaces it.
  await admin.setUserBillingPlan("ann@example.com", "pro", "ann", { kind: "grant", endsAt: null });
  await apply.click();
  await dialog.getByText("It is now Pro · Complimentary · no end date.").waitFor();
  await apply.click();
  await page.getByText("ann@example.com is now Studio with no end date, complimentary, on ann (password).").waitFor();
  await page.getByRole("row", { name: /ann .*Studio Complimentary · no end date/ }).waitFor();
  // Shows the other account again, which has to be on Free still.
  await page.getByRole("button", { name: "Clear filters" }).click();
  await page.getByRole("row", { name: /testadmin .*Free/ }).waitFor();
});

test("connectors and formats change for everyone, and a failed change is reverted", async () => {
  const { page } = app;
  await openAdmin();
  await tab("Connectors");
  const drive = page.getByRole("switch", { name: "Offer the Sample Drive connector" });
  await drive.click();
  await page.getByText("2 resources hidden while disabled.").waitFor();
  // Ann's list comes from her own session, so the change applies beyond the administrator's page.
  await until(async () => expect((await ann.account.listGatekeeperVendors()).map(({ id }) => id)).not.toContain("sample-drive"));

  const file = join(app.home, "config/Velmo Test/Local Server Data/settings.json");
  // Kept as bytes, so that the file can be put back exactly.
  const settings = readFileSync(file);
  // A lone brace isn't valid JSON, so the next change fails on the server.
  writeFileSync(file, "{");
  // The switch is disabled while the first change is in progress; a click before its end would
  // test nothing.
  await until(async () => expect(await drive.isEnabled()).toBe(true));
  await drive.click();
  await page.getByText("The server’s settings.json has a mistake").waitFor();
  // The click tried to turn the connector on again. After the failure, the switch shows the state
  // that still applies: off.
  await until(async () => expect(await drive.isChecked()).toBe(false));
  // Has to be restored before the formats are changed, since the file is still unreadable until
  // then.
  writeFileSync(file, settings);

  await tab("Formats");
  await page.getByRole("button", { name: "Promote a blueprint" }).click();
  await page.getByRole("menuitem", { name: /^Checklist/ }).click();
  await page.getByRole("button", { name: /Checklist Needs a name/ }).click();
  // Leaves the focus in the field. The name is stored only through the click that follows.
  await page.getByLabel("Name", { exact: true }).fill("List");
  // The click that leaves a field counts, even if the button is held as long as by a person.
  const up = page.getByRole("listitem").filter({ hasText: "Checklist" }).getByRole("button", { name: "Move up" });
  // The field loses the focus when the mouse button goes down, and the click counts when it comes
  // up 100 ms later. If storing the name replaced the button in between, the click would be lost.
  await up.click({ delay: 100 });
  await page.getByRole("region", { name: "What people will see" }).getByText("New List").waitFor();
  // A button used by keyboard keeps the focus while it is busy.
  await up.focus();
  // Places count from the end of Ann's list. The mouse click has already moved "List" to the last
  // but one, -2; each Enter moves it one further, to -3 and -4.
  for (const place of [-2, -3, -4]) {
    if (place < -2) await page.keyboard.press("Enter");
    await until(async () => expect((await ann.account.listOutputFormats()).at(place)?.output.noun).toBe("List"));
    await until(async () => expect(await up.evaluate((button) => button === document.activeElement)).toBe(true));
  }
});

test("a site is suspended with a reason, and keeps its domain when another one is rejected", async () => {
  const { page } = app;
  const workspace = (await ann.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const shop = await writeApp(workspace, "Shop", { "client.js": "document.body.append('Open');" });
  await shop.publishSite("gift-cards");
  const details = {
    name: "Ann",
    company: "",
    email: "ann@example.com",
    phoneCountryCode: "91",
    phone: "98765 43210",
    postcode: "400001",
  };
  await ann.account.setRegistrant({ ...details, address: "1 Quay", city: "Mumbai", state: "MH", country: "IN" });
  const order = { domain: "gifts-in.localhost", years: 1, siteSlug: "gift-cards" };
  // Buys the domain for the site, so that it has one to keep. The test sends the payment page's
  // form itself instead of opening the page.
  const { url } = await ann.account.startCheckout({ kind: "domain", ...order });
  await fetch(url!, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  const admin = (await boss.account.getAdminApi()) as unknown as RpcStub<AdminApi>;
  await openAdmin();
  await tab("Sites");
  const site = page.getByRole("listitem").filter({ hasText: "gift-cards" });
  await site.getByText(/^Published by ann/).waitFor();
  await site.getByRole("button", { name: "Suspend" }).click();
  await page.getByLabel("Suspend gift-cards. Reason (shown to the owner):").fill("It collects card numbers.");
  await page.keyboard.press("Enter");
  await site.getByText("It collects card numbers.").waitFor();
  // Read through the owner's own access to the app, to whom the reason is promised.
  expect((await shop.getSite()).published).toMatchObject({ suspended: true, reason: "It collects card numbers." });
  await site.getByRole("button", { name: "Restore" }).click();
  await site.getByRole("button", { name: "Suspend" }).waitFor();

  // The same domain in another notation stays.
  await site.getByRole("button", { name: "Domains (1)" }).click();
  // Upper case and a final dot don't make another domain name, so the stored entry has to remain
  // as it was.
  await page.getByLabel('Custom domains for "gift-cards", comma-separated.').fill("Gifts-in.localhost.");
  await page.keyboard.press("Enter");
  await page.getByText("Domains updated").waitFor();
  expect((await admin.listSites())[0]!.domains).toEqual(["gifts-in.localhost"]);

  await site.getByRole("button", { name: "Domains (1)" }).click();
  // The blank entry before the comma is ignored, and the message concerns only the second. The
  // text also omits the present domain, which would be lost if the change were applied in part.
  await page.getByLabel('Custom domains for "gift-cards", comma-separated.').fill(" , other.localhost");
  await page.keyboard.press("Enter");
  await page.getByText("“other.localhost” is a name of this server.").waitFor();
  // The rejected text is there again, to be corrected.
  await site.getByRole("button", { name: "Domains (1)" }).click();
  // The text is there exactly as typed, including the space and the comma, while the server keeps
  // the old list.
  expect(await page.getByLabel(/^Custom domains/).inputValue()).toBe(" , other.localhost");
  expect((await admin.listSites())[0]!.domains).toEqual(["gifts-in.localhost"]);
});
