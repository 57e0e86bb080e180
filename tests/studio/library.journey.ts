/*
 * Tests the pages for outputs, websites and templates in the running application, and compares
 * some of them with an ordinary browser. The tests share one application window, signed in as ada,
 * and the workspaces that beforeAll creates for her and noor. Changes are made either in the page
 * or directly through an account, and then checked on the other side. Since the window and the
 * data carry over from test to test, a test that signs in somebody else has to sign ada in again,
 * and bulky data belongs to an account of its own.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { STARTER_OUTPUT_FORMATS } from "../../app/common/starter-formats.ts";
import { connectDrive, writeApp } from "../../local-server/testing.ts";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";

type Person = Awaited<ReturnType<typeof newPerson>>;
let app: Running;
let ada: Person;
let noor: Person;

/**
 * The keys of outputs are titles. A kind of "SITE" makes a website, and null an ordinary app. An
 * empty object gives a workspace to which the caller adds its own app.
 */
async function make({ account }: Person, title: string, outputs: Record<string, "SITE" | null>) {
  const workspace = (await account.newBrimlo()) as unknown as RpcStub<Workspace>;
  for (const [name, kind] of Object.entries(outputs)) await workspace.createBrimlo(name, null, kind);
  await workspace.setTitle(title);
  return workspace;
}
const open = (path: string) => goTo(app.page, path);
const outputs = () => app.page.getByRole("list", { name: "Outputs" }).getByRole("listitem");
/**
 * Both sides are sorted, so the order on the page doesn't matter, but an additional or absent
 * title fails.
 */
const shown = async (...titles: string[]) =>
  until(async () => expect((await outputs().getByRole("strong").allTextContents()).sort()).toEqual(titles.sort()));

beforeAll(async () => {
  app = await launch();
  [ada, noor] = [await newPerson(app, "ada"), await newPerson(app, "noor")];
  // Ada ends up with four outputs: two of her own, one that she may only use, and one in a
  // workspace where she may build.
  await make(ada, "Harbour Bakery", { "Bread orders": null, "Harbour site": "SITE" });
  await (await make(noor, "Finance", { "Quarterly review": null })).addCollaborator("ada", "use");
  const kitchen = await make(noor, "Kitchen", {});
  await kitchen.addCollaborator("ada", "build");
  await (await writeApp(kitchen, "Kitchen rota", { "client.js": "document.body.append('Sunday');" })).publishSite("rota");
  // Signing in comes last, when all the workspaces exist.
  await signIn(app, ada.token);
});

test("the library finds outputs by kind, owner and text, and changes them in their workspaces", async () => {
  const { page } = app;
  await open("/outputs");
  await shown("Bread orders", "Harbour site", "Quarterly review", "Kitchen rota");
  await page.getByRole("tab", { name: "Apps" }).click();
  await page.getByRole("button", { name: "Yours and shared" }).click();
  // The number of apps for each choice.
  await page.getByRole("menuitemradio", { name: "Created by you 1" }).waitFor();
  // Among the apps, "Bread orders" is ada's own and "Quarterly review" is shared. The other two
  // outputs count as sites, "Kitchen rota" because it was published.
  await page.getByRole("menuitemradio", { name: "Shared with you 1" }).click();
  await shown("Quarterly review");
  // Websites are listed as sites, whatever their author named them.
  expect(await page.getByRole("tab", { name: "Sites" }).getAttribute("title")).toBe("1");
  // The words are matched separately and not just against the title: "noor" is the owner and "fin"
  // begins the workspace title "Finance".
  await page.getByLabel("Search files").fill("noor fin");
  await shown("Quarterly review");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Open workspace" }).waitFor();
  // Ada may only use this workspace, so renaming and removing are not offered. In "Kitchen", where
  // she may build, they are.
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Open", "Open workspace"]);
  await page.keyboard.press("Escape");

  await page.getByRole("tab", { name: "Sites" }).click();
  await page.getByLabel("Search files").fill("rota");
  await shown("Kitchen rota");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Rename" }).click();
  // The new title still contains "rota", so the output keeps matching the search that is filled
  // in.
  await page.getByLabel("Name", { exact: true }).fill("Sunday rota");
  await page.keyboard.press("Enter");
  await shown("Sunday rota");
  // Read through the owner's account, which shows that ada's change reached the workspace and not
  // just her page.
  const titles = async () => (await noor.account.listOutputs()).outputs.map(({ title }) => title);
  expect(await titles()).toContain("Sunday rota");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  // The warning names the address under which the app was published in beforeAll.
  await page.getByRole("alertdialog").getByText("visitors lose it: rota.localhost").waitFor();
  await page.getByRole("alertdialog").getByRole("button", { name: "Remove" }).click();
  await page.getByText("No outputs match").waitFor();
  expect(await titles()).toEqual(["Quarterly review"]);

  // Leaving the library and coming back drops the filters, which would hide "Bread orders".
  await open("/");
  await open("/outputs");
  await page.getByRole("link", { name: "Bread orders" }).click();
  await page.getByRole("heading", { name: "Harbour Bakery" }).waitFor();
});

test("returning to a long library restores the scroll position", async () => {
  const { page } = app;
  // An account of her own keeps these 300 outputs out of the lists that the other tests compare.
  const lea = await newPerson(app, "lea");
  // More outputs than the server searches at once.
  await Promise.all(Array.from({ length: 300 }, (_, number) => make(lea, "Archive", { [`Menu ${number}`]: null })));
  await signIn(app, lea.token);
  // The window is shared, so ada is signed in again even if this test fails.
  onTestFinished(() => signIn(app, ada.token));
  await page.getByRole("link", { name: "Library" }).click();
  // Waits until the count covers all outputs, so that the list doesn't grow while positions are
  // measured.
  await until(async () => expect(await page.getByRole("tab", { name: "All" }).getAttribute("title")).toBe("300"));
  await page.getByLabel("Search files").fill("menu 2");
  await outputs().first().waitFor();
  // The wheel scrolls whatever is under the pointer, so the pointer is first moved onto the list.
  await outputs().first().hover();
  await page.mouse.wheel(0, 5_000);
  // Matches "Menu 270" to "Menu 279". The space after the digit excludes "Menu 27", and shows that
  // the link's name goes on after the title.
  const found = page.getByRole("link", { name: /^Menu 27\d / });
  const place = () => found.first().evaluate((link) => Math.round(link.getBoundingClientRect().top));
  await found.first().scrollIntoViewIfNeeded();
  // Measured from the top of the viewport after scrolling has ended, so the value can be compared
  // with the one after the return.
  const before = await place();
  await found.first().click();
  await page.getByRole("heading", { name: "Archive" }).waitFor();
  // Uses the browser history, as a person would. The search text has to come back too, or the list
  // would have other entries at this position.
  await page.goBack();
  // Cards that weren't rendered before change their height by a few pixels.
  await until(async () => expect(Math.abs((await place()) - before)).toBeLessThan(60));
  expect(await page.getByLabel("Search files").inputValue()).toBe("menu 2");
});

test("the page for websites exists only in the application", async () => {
  const { page } = app;
  const workspace = await make(ada, "Kiln House", { Shop: "SITE" });
  await open("/creations");
  const websites = page.getByRole("list", { name: "Websites" }).getByRole("listitem");
  // Here the order counts, unlike in shown: the site that was just created comes first.
  await until(async () => expect(await websites.getByRole("strong").allTextContents()).toEqual(["Shop", "Harbour site"]));
  await page.getByRole("button", { name: "Favorites only" }).click();
  await page.getByText("Nothing matches").waitFor();
  await workspace.setPinned(true);
  // The workspace was pinned outside the page. The focus event makes the page fetch its list
  // again, as if the person had returned to the window.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await websites.getByText("Shop").waitFor();
  expect(await websites.count()).toBe(1);

  const elsewhere = await browserPage(ada.token);
  await elsewhere.goto(`${app.server}/explore`);
  // The same account in an ordinary browser is led to the library instead.
  await goTo(elsewhere, "/creations");
  await elsewhere.waitForURL(/outputs/);
  await elsewhere.getByRole("link", { name: "Harbour site" }).waitFor();
  // Going back reaches the page before the redirect. If "/creations" had stayed in the history,
  // this step would lead to the library again.
  await elsewhere.goBack();
  await elsewhere.waitForURL(/explore/);
});

/**
 * Starts a separate browser, apart from the application window. Without a token the visitor is
 * signed out.
 */
async function browserPage(token?: string) {
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 1200, height: 760 } });
  if (token) await page.addInitScript((token) => localStorage.setItem("authToken", token), token);
  return page;
}

test("a template is downloaded, uploaded into a library, and becomes an app with the person's own connections", async () => {
  const { page } = app;
  const folder = "https://drive.example/folders/recipes";
  const workspace = await make(noor, "Bakehouse", {});
  const book = await writeApp(workspace, "Recipe book", { "client.js": "document.body.append('Sourdough');" });
  const connection = await workspace.newGatekeeper(await connectDrive(noor.account), folder);
  const name = await book.bindWithSuggestedName(await connection!.getId());
  // The suggested value carries noor's folder into the template. That is why ada later sees it as
  // suggested, and is asked about it by its address.
  await book.setBlueprintAnnotation(name, { title: "Recipe folder", description: "", suggestValue: true });
  const id = await book.createBlueprint("Recipe book", "Scales each recipe.");

  // Without an account, the template can be read and downloaded; everything else leads to the sign-in.
  const guest = await browserPage();
  await guest.goto(`${app.server}/blueprint/${id}`);
  await guest.getByText("By noor • v1").waitFor();
  // Without the file picker the page falls back to an ordinary download, which the test can
  // observe. The picker belongs to the system and can't be operated from here.
  await guest.evaluate(() => Object.assign(window, { showSaveFilePicker: undefined }));
  await guest.getByRole("button", { name: "More blueprint actions" }).click();
  // Waiting starts before the click, as the event could otherwise pass unnoticed. The promise is
  // awaited further down.
  const download = guest.waitForEvent("download");
  await guest.getByRole("menuitem", { name: "Download archive" }).click();
  const file = await download;
  expect(file.suggestedFilename()).toBe("Recipe-book-v1.brimlo");
  const path = join(app.home, "recipes.brimlo");
  await file.saveAs(path);
  // Configuring needs an account, so the dialog that opens asks for a password.
  await guest.getByRole("button", { name: "Configure Recipe folder" }).click();
  await guest.getByRole("dialog").getByRole("textbox", { name: "Password" }).waitFor();
  await guest.keyboard.press("Escape");
  await guest.getByRole("navigation", { name: "Places" }).getByRole("link", { name: "Home" }).click();
  await guest.getByRole("heading", { name: "Velmo Intelligence that finishes." }).waitFor();
  // After the sign-in, the requested page opens, unless the visitor went back to a public one.
  const explore = guest.getByRole("navigation", { name: "Places" }).getByRole("link", { name: "Explore" });
  await guest.goBack();
  await explore.click();
  await guest.getByText("Sign in to open the page you asked for").waitFor();
  await guest.goBack();
  // After going back, the sign-in speaks of no particular page: the request for Explore has been
  // dropped.
  await guest.getByRole("button", { name: "Sign in", exact: true }).click();
  await guest.getByText("Sign in to continue").waitFor();
  await guest.keyboard.press("Escape");
  await explore.click();
  await guest.getByText("Sign in to open the page you asked for").waitFor();
  // The guest's browser was started without a token, so it is stored by hand. The reload makes the
  // application read it and go on to the page requested last.
  await guest.evaluate((token) => localStorage.setItem("authToken", token), ada.token);
  await guest.reload();
  await guest.waitForURL("**/explore");

  await open("/blueprints");
  const chooser = page.locator("input[type=file][accept='.brimlo']");
  const damaged = join(app.home, "damaged.brimlo");
  // The file has the right extension but no valid content, so it passes the chooser and is
  // rejected on upload.
  writeFileSync(damaged, "no template");
  await chooser.setInputFiles(damaged);
  await page.getByText("Failed to upload template").waitFor();
  await chooser.setInputFiles(path);
  const rows = page.getByRole("list", { name: "Templates" }).getByRole("listitem");
  await rows.getByText("Recipe book").waitFor();
  // Added through the account and not in the page, hence the reload.
  await ada.account.addBlueprintToLibrary("checklist");
  await page.reload();
  await until(async () => expect(await rows.getByRole("strong").allTextContents()).toEqual(["Checklist", "Recipe book"]));
  await rows.getByRole("button", { name: "Options for Recipe book" }).click();
  await page.getByRole("menuitem", { name: "Favorite" }).click();
  // A favorite moves to the front, before the alphabetical order seen above.
  await until(async () => expect(await rows.getByRole("strong").allTextContents()).toEqual(["Recipe book", "Checklist"]));

  await rows.getByText("Recipe book").click();
  await page.getByText("Suggested", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Configure 1 remaining connection" }).waitFor();
  // Until now ada had no drive connected. The page has to notice the new connection by itself, as
  // it isn't reloaded.
  await connectDrive(ada.account);
  await page.getByText("Ready", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Create App" }).click();
  // Another author's code gets access to the person's folder.
  const question = page.getByRole("dialog", { name: "Let this app use your accounts?" });
  await question.getByText(folder).waitFor();
  await question.getByRole("button", { name: "Create App" }).click();
  await page.getByRole("tab", { name: "Connections" }).click();
  // The connection keeps the name that noor's code uses, although it now belongs to ada's account.
  await page.getByText(`Referenced in code as: ${name}`).waitFor();
  // Counting doesn't wait, so it comes after the text above has shown that the list is there.
  expect(await page.getByText("Not connected").count()).toBe(0);

  // The template was uploaded as a file, so deleting it is permanent.
  await open("/blueprints");
  await rows.getByRole("button", { name: "Options for Recipe book" }).click();
  await page.getByRole("menuitem", { name: "Remove from library" }).click();
  await page.getByRole("alertdialog").getByText("cannot be recovered").waitFor();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await until(async () => expect(await rows.getByRole("strong").allTextContents()).toEqual(["Checklist"]));
});

test("a format that needs configuration starts on its template's page, and a home page without formats shows the default ones", async () => {
  const kim = await newPerson(app, "kim");
  const workspace = await make(kim, "Oven", {});
  const book = await writeApp(workspace, "Oven book", {});
  const connection = await workspace.newGatekeeper(await connectDrive(kim.account), "https://drive.example/folders/oven");
  // No value is suggested for this connection, so whoever uses the template has to configure it
  // first.
  await book.bindWithSuggestedName(await connection!.getId());
  const blueprintId = await book.createBlueprint("Oven book", "");
  // Overwrites the settings file with the given formats, followed by all the built-in ones
  // switched off. Called without arguments, it leaves no format enabled.
  const offer = (...formats: object[]) => {
    const hidden = [...STARTER_OUTPUT_FORMATS.keys()].map((id) => ({ blueprintId: id, enabled: false }));
    const file = join(app.home, "config/Velmo Test/Local Server Data/settings.json");
    writeFileSync(file, JSON.stringify({ formats: [...formats, ...hidden] }));
  };
  // The override changes the word for the output, so the menu shows "Recipe" and not the
  // template's title "Oven book".
  offer({ blueprintId, overrides: { noun: "Recipe" } });
  const page = await browserPage(ada.token);
  await page.goto(app.server);
  await page.getByRole("button", { name: "Open chat options" }).click();
  await page.getByRole("menuitem", { name: "Recipe" }).click();
  await page.waitForURL(`**/blueprint/${blueprintId}`);

  offer();
  await page.goto(app.server);
  // Every built-in format is switched off in the settings, yet "Docs" is offered, because an empty
  // choice falls back to the defaults.
  await page.getByRole("list", { name: "Output formats" }).getByRole("button", { name: "Docs" }).click();
  await page.getByText("What should this Doc be for?").waitFor();
});
