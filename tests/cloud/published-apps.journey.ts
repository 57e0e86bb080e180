/*
 * Takes apps from draft to public website, then through buying domains and sharing as a template,
 * with one browser page and one server for all tests. The setup publishes a bakery app whose
 * address, model connection and workspace path the tests reuse. The tests depend on their order:
 * the domains bought in two of them are listed when the workspace is about to be deleted, and
 * routes set on the page in one test stay until the last one removes them. Payments run in a frame
 * inside the studio or, if that can't load, on a page in the browser.
 */
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, killServer, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

/**
 * The keys are the exact labels of the form's fields, as the test fills the form by looping over
 * these entries.
 */
const DETAILS = {
  "Full name": "Ada Park",
  Email: "ada@example.com",
  "Phone number": "98765 43210",
  Address: "1 Mill Lane",
  City: "Pune",
  State: "Maharashtra",
  Postcode: "411001",
};
let app: Running;
let model: ModelServer;
let ada: Awaited<ReturnType<typeof newPerson>>;

/**
 * Empty until the setup has created the workspace; the tests that return to the bakery navigate by
 * it.
 */
let workspacePath = "";

beforeAll(async () => {
  model = await startModelServer();
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  // The second test adds this account as a collaborator by the same name, and the template test
  // relies on its right to feature templates.
  ada = await newPerson(app, "testadmin");
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  // Whether the visitor is known is read before the ID is stored, so the first visit says "Fresh
  // bread" and a reload says "Good to see you again". Access to localStorage can throw where
  // storage is blocked; the catch then leaves the visitor unknown, and the greeting still appears.
  const greet = `let isKnown = false;
try { isKnown = "visitor" in localStorage; localStorage.visitor ??= crypto.randomUUID(); } catch {}
document.body.append(isKnown ? "Good to see you again" : "Fresh bread");`;
  const bakery = await writeApp(workspace, "Bakery", { "client.js": greet });
  // Taking "bakery" here is also what makes the address unavailable to the shop in the next test.
  await bakery.publishSite("bakery");
  const [first] = await workspace.listModels();
  const connection = (await workspace.newAiModelGatekeeper(first!.id))!;
  // The template test finds this connection under its suggested name, VELMO_PRO.
  await bakery.bindWithSuggestedName(await connection.getId());
  workspacePath = `/workspace/${(await workspace.getMetadata()).id}?w=1`;
  await signIn(app, ada.token);
  await goTo(app.page, workspacePath);
});

/** The focused frame may be removed before it confirms the key press: don't wait forever. */
const leavePayment = () => Promise.race([app.page.keyboard.press("Escape"), app.page.waitForTimeout(3_000)]);

test("a website by the agent goes live when it is accepted, shows its URL, and each accepted change", async () => {
  const { page } = app;
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await goTo(page, `/workspace/${(await workspace.getMetadata()).id}`);
  // The replies are queued before the message is sent, and the final text comes after the tool
  // calls, so the files are written once this returns. Each message needs its own wording, or the
  // wait would match an earlier turn.
  const ask = async (said: string, ...calls: { name: string; args: Record<string, unknown> }[]) => {
    model.say({ calls }, { text: `Done: ${said}.` });
    await page.getByRole("combobox", { name: "Message" }).fill(said);
    await page.getByRole("combobox", { name: "Message" }).press("Enter");
    await page.getByText(`Done: ${said}.`).waitFor();
  };
  // JSON.stringify turns the text into a string literal, so quotes in it can't break the generated
  // script.
  const write = (text: string) => ({
    name: "writeFile",
    args: { filename: "client.js", content: `document.body.append(${JSON.stringify(text)});` },
  });
  // A locator is looked up at each use, so this one also serves the later changes.
  const accept = page.getByRole("button", { name: "Accept changes" });
  // Both calls belong to one turn: the app is created first, and the file then goes into it.
  await ask("A website for my shop", { name: "createBrimlo", args: { title: "Crumb & Co" } }, write("Rye bread"));
  await page.getByRole("button", { name: "Publish as a website" }).click();
  const dialog = page.getByRole("dialog", { name: "Publish as a website" });
  await dialog.getByText("This app is still a draft.").waitFor();
  // A count doesn't wait; the text awaited just before ensures that the dialog is rendered when
  // the missing address field is checked.
  expect(await dialog.getByRole("textbox").count()).toBe(0);
  await takeSizeScreenshots(page, "1-draft");
  await page.keyboard.press("Escape");
  await accept.click();
  await page.getByText("Everyone here uses it").waitFor();
  await takeSizeScreenshots(page, "1-accepted");

  await page.getByRole("button", { name: "Publish as a website" }).click();
  // This address already belongs to the bakery, so publishing must be refused and the dialog must
  // stay open for another one.
  await dialog.getByLabel("Address").fill("bakery");
  await takeSizeScreenshots(page, "2-publish");
  await dialog.getByRole("button", { name: "Publish", exact: true }).click();
  await dialog.getByText("Another app is published as “bakery”.").waitFor();
  await takeSizeScreenshots(page, "3-taken");
  await dialog.getByLabel("Address").fill("crumb");
  await dialog.getByRole("button", { name: "Publish", exact: true }).click();
  const url = await page.getByRole("region", { name: "Notifications" }).getByRole("link").getAttribute("href");
  await takeSizeScreenshots(page, "4-live");
  // Only the host is compared, since the port depends on the running server.
  expect(url).toContain("//crumb.localhost");

  await ask("Say cakes", { name: "readFile", args: { filename: "client.js" } });
  await ask("Yes, cakes", write("Cakes"));
  // The website follows the accepted version, not the preview: visitors keep "Rye bread" until the
  // change is accepted.
  await page.getByText("Others still use the current version, as does your website").waitFor();
  await takeSizeScreenshots(page, "5-changed");
  await page.getByRole("button", { name: "Manage published site" }).click();
  await page.getByText("Visitors see the current version.").waitFor();
  await takeSizeScreenshots(page, "6-manage");
  await page.keyboard.press("Escape");
  await accept.click();
  await page.getByText("Everyone here uses it, as does your website").waitFor();
  await takeSizeScreenshots(page, "7-accepted");
  await page.getByRole("button", { name: "Undo" }).last().click();
  await page.getByText("Until then, visitors of crumb.localhost see what was there before.").waitFor();
  await takeSizeScreenshots(page, "7-undo");
  // Leaves without confirming the undo, so "Cakes" stays the current version.
  await page.keyboard.press("Escape");

  // An app that doesn't start is accepted only after a warning, and its visitors see an explanation.
  await page.getByRole("button", { name: /^Mode:/ }).click();
  await page.getByRole("menuitemradio", { name: /^Agent/ }).click();
  // Calling an undefined function throws as soon as the script loads, and that error is what the
  // question quotes.
  await ask("Only pies", { name: "writeFile", args: { filename: "client.js", content: "pies();" } });
  // In the mode chosen above, the question comes without a click on "Accept changes".
  const question = page.getByRole("dialog", { name: "Accept an app that doesn't start?" });
  await question.getByText("pies is not defined").waitFor();
  await question.getByRole("button", { name: "Accept anyway" }).click();
  await page.getByText("Changes accepted").waitFor();
  // A second tab plays the visitor, so the studio's page keeps its state for the repair that
  // follows.
  const visitor = await page.context().newPage();
  await visitor.goto(url!);
  await visitor.getByText("This site doesn’t work at the moment").waitFor();
  await visitor.close();
  await ask("Pies and cakes", write("Pies and cakes"));
  await page.frameLocator("iframe[title='App UI']").getByText("Pies and cakes").waitFor();
  await goTo(page, "/creations");
  await page
    .getByRole("list", { name: "Websites" })
    .getByRole("link", { name: /^crumb\.localhost/ })
    .waitFor();
  await takeSizeScreenshots(page, "8-websites");
});

test("a collaborator who wants to buy a domain reads who can buy it", async () => {
  const { page } = app;
  const noor = await newPerson(app, "noor");
  const workspace = (await noor.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const stall = await writeApp(workspace, "Stall", { "client.js": "document.body.append('Figs');" });
  await stall.publishSite("stall");
  // The page is still signed in as testadmin, who can now open this workspace but doesn't own it.
  await workspace.addCollaborator("testadmin", "build");
  await goTo(page, `/workspace/${(await workspace.getMetadata()).id}?w=1`);
  await page.getByRole("button", { name: "Manage published site" }).click();
  const shop = page.getByRole("region", { name: "Buy a domain" });
  await shop.getByLabel("Name to look for").fill("figs");
  await page.keyboard.press("Enter");
  // The offer can be clicked by a collaborator too; the refusal comes after the click and names
  // the owner.
  await shop.getByRole("button", { name: "Buy figs-shop.localhost" }).click();
  await shop.getByRole("alert").getByText("Only noor, who owns this workspace, can buy domains for its sites.").waitFor();
  await takeSizeScreenshots(page, "9-collaborator");
});

test("a domain is bought and renewed inside the studio, and the site opens under it", async () => {
  const { page } = app;
  // The payment can be repeated.
  await goTo(page, workspacePath);
  await page.getByRole("button", { name: "Manage published site" }).click();
  const dialog = page.getByRole("dialog", { name: "Published site" });
  const shop = dialog.getByRole("region", { name: "Buy a domain" });
  // The frame is looked up again at each use, so these locators hold for each payment window
  // opened below.
  const till = page.frameLocator("iframe[title=Payment]");
  const buy = shop.getByRole("button", { name: "Buy harbour-shop.localhost" });
  await shop.getByLabel("Name to look for").fill("harbour");
  await page.keyboard.press("Enter");
  await shop.getByText("₹999/yr").waitFor();

  // No registrant details are stored yet, so the first attempt leads to the form. Once they are
  // saved, the same button goes straight to the payment.
  await buy.click();
  await shop.getByRole("button", { name: "Save and pay" }).click();
  await shop.getByRole("alert").getByText("Enter the registrant’s full name.").waitFor();
  // Exact labels keep a field from matching another whose label merely contains the word.
  for (const [label, value] of Object.entries(DETAILS)) await shop.getByLabel(label, { exact: true }).fill(value);
  // Neither Escape nor another URL discards what was typed.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Keep editing" }).click();
  // The registrant's form, which lies inside this dialog, has an "Address" field too; the site's
  // own comes first.
  const address = dialog.getByLabel("Address", { exact: true }).first();
  // When the test is repeated, the site already has this address, so the update and its
  // notification are skipped.
  if ((await address.inputValue()) !== "bakery-lane") {
    await address.fill("bakery-lane");
    await dialog.getByRole("button", { name: "Update address" }).click();
    // The notification of the earlier address may still be shown.
    await page.getByRole("listitem").filter({ hasText: "bakery-lane" }).getByText("Site published").waitFor();
  }
  // The typed details must have survived both the Escape key and the new address, or this would
  // stop at the form again.
  await shop.getByRole("button", { name: "Save and pay" }).click();
  await till.getByRole("button", { name: "Cancel" }).waitFor();
  // The dialog below leaves the focus in the payment window.
  await until(async () => expect(await page.evaluate(() => document.activeElement?.localName)).toBe("iframe"));
  // On a busy machine, the payment window shows its buttons before it handles keys.
  await until(async () => {
    // Both steps are limited to about three seconds: a key press that is never confirmed loses the
    // race, and a frame that stays makes the wait throw, which starts the next attempt.
    await leavePayment();
    await page.locator("iframe[title=Payment]").waitFor({ state: "detached", timeout: 3_000 });
  });
  // Leaving the payment is no error, and it must not yield a domain.
  expect(await shop.getByRole("alert").count()).toBe(0);
  expect(await shop.getByRole("list", { name: "Your domains" }).count()).toBe(0);

  await shop.getByRole("button", { name: "Change details" }).click();
  // The details were saved before the payment, so they outlast its cancellation.
  expect(await shop.getByLabel("City").inputValue()).toBe("Pune");
  await shop.getByLabel("Full name").fill("Ada Park-Lee");
  await shop.getByRole("button", { name: "Save" }).click();
  await shop.getByText("registered to Ada Park-Lee.").waitFor();

  // The person's details are stored now. A payment page that fails to load can be closed, and says what to do.
  const pages = "**/gatekeeper/checkout/*";
  const pay = till.getByRole("button", { name: "Pay", exact: true });
  await buy.click();
  await pay.waitFor();
  // Set only once the payment window shows its buttons, so the window itself loads and just the
  // page behind "Pay" is refused.
  await page.route(pages, (route) => route.abort("connectionrefused"));
  await pay.click();
  await page.getByRole("alert").getByText("The payment page can’t be reached.").waitFor();
  await leavePayment();
  // The message first appears in the payment window's place; after leaving, the shop has to repeat
  // it, or the person would lose the advice.
  await shop.getByRole("alert").getByText("The payment page can’t be reached.").waitFor();
  // Without this, the next purchase would fail in the same way.
  await page.unroute(pages);

  await buy.click();
  await till.getByRole("button", { name: "Try a card that is declined" }).click();
  await till.getByText("The bank declined this payment.").waitFor();
  // A declined card leaves the payment open, so it is paid in the same window.
  await pay.click();
  await page.getByText("harbour-shop.localhost is yours").waitFor();
  await shop.getByText("Attached to this site.").waitFor();
  await dialog.getByRole("button", { name: "Remove harbour-shop.localhost" }).waitFor();

  const [bought] = (await ada.account.getDomainShop())!.domains;
  // The renewal has to extend the old end by a year instead of counting from today: an end on 10
  // March 2030 becomes 10 March 2031.
  const end = new Date(bought!.expiresAt!);
  end.setFullYear(end.getFullYear() + 1);
  await takeSizeScreenshots(page, "10-bought");
  await shop.getByRole("button", { name: "Renew harbour-shop.localhost" }).click();
  await shop.getByRole("button", { name: "Paying…" }).waitFor();
  await pay.click();
  await page.getByText("harbour-shop.localhost is renewed for one year.").waitFor();
  // Formatted inside the page, because the browser's language and time zone can differ from those
  // of the test process.
  const later = await page.evaluate((time) => new Date(time).toLocaleDateString(), end.getTime());
  await shop.getByText(`Registered until ${later}. Attached to this site.`).waitFor();

  // A separate browser shares no cookies or storage with the studio, so the site meets a visitor
  // it doesn't know.
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // Registered right after the launch, so the browser is also closed when a later expectation
  // fails.
  onTestFinished(() => browser.close());
  const visitor = await browser.newPage();
  // The same server answers for the bought domain, told apart by host name, so only its port is
  // taken over.
  await visitor.goto(`http://harbour-shop.localhost:${new URL(app.server).port}`);
  await visitor.getByText("Fresh bread").waitFor();
  // The site recognizes returning visitors by its own storage, as the agent's instructions say.
  await visitor.reload();
  await visitor.getByText("Good to see you again").waitFor();
});

test("if the payment window can't be loaded, the payment page opens in the browser, and the studio detects the payment", async () => {
  const { page } = app;
  await page.route("**/gatekeeper/checkout.js", (route) => route.abort());
  // As long as this is false, the page never learns the URL of the payment page, so neither way to
  // pay can open.
  let hasPage = false;
  // Affects only sockets opened from now on, hence the reload below. Messages from the page to the
  // server still pass by themselves; only the other direction is rewritten.
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    server.onMessage((message) =>
      socket.send(hasPage ? message : String(message).replace(/"url":(?="[^"]+checkout)/, '"gone":')),
    );
  });
  await page.reload();
  await page.getByRole("button", { name: "Manage published site" }).click();
  const shop = page.getByRole("region", { name: "Buy a domain" });
  await shop.getByLabel("Name to look for").fill("pier.site");
  await page.keyboard.press("Enter");
  await shop.getByRole("button", { name: "Buy pier-site.localhost" }).click();
  await shop.getByText("Domain checkout could not open. Try again in a moment.").waitFor();
  // From here on messages pass unchanged, but the script of the payment window is still blocked,
  // so the second attempt has to use the browser.
  hasPage = true;
  await shop.getByRole("button", { name: "Buy pier-site.localhost" }).click();
  await page.getByText("Opening the payment page…").waitFor();
  // The rejection makes the retry go on until a line with the payment page's address has been
  // recorded.
  const address = await until(() => app.opened().find((line) => line.includes("/gatekeeper/checkout/")) ?? Promise.reject());
  // Pays by posting the page's form directly; the studio isn't told of it by this request's
  // sender.
  await fetch(/http\S+/.exec(address)![0], { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  // Stands for the person coming back to the studio's window after paying elsewhere.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await shop.getByText("pier-site.localhost").waitFor();
});

test("a template lists its connections, and an administrator features it on Explore", async () => {
  const { page } = app;
  await page.reload();
  await page.getByRole("button", { name: "Templates" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Create template" }).click();
  // The new name has to be entered first, because the label of the help text below is built from
  // it.
  await dialog.getByLabel("Name for VELMO_PRO").fill("Recipe writer");
  await dialog.getByLabel("Help text for Recipe writer").fill("Any model that writes well.");
  // A click outside the dialog must ask before it discards what was typed.
  await page.mouse.click(5, 5);
  await page.getByRole("button", { name: "Keep editing" }).click();
  // This suggestion is why the template's page later says "Using: Velmo Pro" without a choice
  // being made.
  await dialog.getByLabel('Suggest "Velmo Pro" by default').click();
  await dialog.getByRole("button", { name: "Create", exact: true }).click();
  await page.getByText("Blueprint created.").waitFor();

  // This account has created just one template, so the first is the one made above.
  const [made] = await ada.account.listOwnBlueprints();
  await goTo(page, `/blueprint/${made!.id}`);
  await page.getByText("Using: Velmo Pro").waitFor();
  await page.getByRole("button", { name: "Change Recipe writer" }).click();
  await page.getByRole("dialog").getByText("Any model that writes well.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "More blueprint actions" }).click();
  await page.getByRole("menuitem", { name: "Feature template" }).click();
  await page.getByText("Featured", { exact: true }).waitFor();
  await goTo(page, "/explore");
  // The spaces and the lower case are deliberate: the search has to find "Bakery" regardless of
  // both.
  await page.getByLabel("Search blueprints").fill(" bakery ");
  const card = page.getByRole("link", { name: "Open featured blueprint Bakery" });
  await card.getByText("AI Model").waitFor();
  expect(await page.getByRole("list", { name: "Featured" }).getByRole("listitem").count()).toBe(1);

  // An app that was created from the template without a model requests one, in its author's words.
  const { id: copy } = await ada.account.newBrimloFromBlueprint(made!.id).getMetadata();
  await goTo(page, `/workspace/${copy}`);
  await page.getByRole("tab", { name: "Connections" }).click();
  // The entry is identified by the author's help text and disappears once a connection fills it,
  // so its absence confirms the success.
  const awaited = page.getByRole("listitem").filter({ hasText: "Any model that writes well." });
  await awaited.getByText("Recipe writer").waitFor();
  await awaited.getByRole("button", { name: "Add connection" }).click();
  await page.getByRole("dialog", { name: "AI Model" }).getByRole("button", { name: "Create connection" }).click();
  await awaited.waitFor({ state: "detached" });
  // The display name "Recipe writer" doesn't replace the name in code, on which the copied app
  // relies.
  await page.getByText("Referenced in code as: VELMO_PRO").waitFor();

  await goTo(page, workspacePath);
  await page.getByRole("button", { name: "Delete workspace" }).click();
  const question = page.getByRole("dialog", { name: "Delete workspace?" });
  // The address and both domains come from the two payment tests, so this text holds only after
  // they have run.
  const lost = "Nobody can open bakery-lane.localhost any more. It also lets go of harbour-shop.localhost, pier-site.localhost.";
  await question.getByText(lost).waitFor();
  // The question is left unanswered, because the next test still needs this workspace.
  await question.getByText("still start from the template “Bakery”").waitFor();
});

test("a payment that the server no longer knows is reported as not paid", async () => {
  const { page } = app;
  // Lifts the block on the payment script, and the reload then fetches it again. The socket route
  // isn't covered by this call, but it passes messages unchanged by now.
  await page.unrouteAll();
  await page.reload();
  await page.getByRole("button", { name: "Manage published site" }).click();
  const shop = page.getByRole("region", { name: "Buy a domain" });
  await shop.getByLabel("Name to look for").fill("quay");
  await page.keyboard.press("Enter");
  await shop.getByRole("button", { name: "Buy quay-shop.localhost" }).click();
  const pay = page.frameLocator("iframe[title=Payment]").getByRole("button", { name: "Pay", exact: true });
  // The payment must be open before the server is killed, so that the window refers to one from
  // before the restart.
  await pay.waitFor();
  killServer(app);
  // Any HTTP response ends this wait, so the click below reaches a running server and tests a
  // forgotten payment, not a lost connection.
  await until(() => fetch(app.server));
  await pay.click();
  await shop.getByRole("alert").getByText("Nothing was paid").waitFor();
});
