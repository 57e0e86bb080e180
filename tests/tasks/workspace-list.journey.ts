/*
 * Follows people through the list of workspaces, in the application and in an ordinary browser:
 * search, pinning, sharing, removal, attachments and a start from a template. The setup creates
 * workspaces for two people directly on the server and signs one of them in. The tests share this
 * data and run in order: the renamed workspace and the 200 drafts stay, and later counts include
 * them.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium, type Page } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";

type Person = Awaited<ReturnType<typeof newPerson>>;
let app: Running;
let ada: Person;
let noor: Person;
/**
 * Ids by the title given at creation. Renaming a workspace in the page doesn't change its key
 * here.
 */
const ids = new Map<string, string>();

/**
 * Creates a workspace without using the page, with a first chat only if a message is given. The
 * result is returned so that the caller can go on with it, such as to add a collaborator.
 */
async function make({ account }: Person, title: string, message?: string) {
  const workspace = (await account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle(title);
  if (message) await workspace.newChat(message, null);
  ids.set(title, (await workspace.getMetadata()).id);
  return workspace;
}

beforeAll(async () => {
  app = await launch();
  // The people are created one after the other, and both before the workspaces, because Noor's is
  // shared with Ada by name.
  [ada, noor] = [await newPerson(app, "ada"), await newPerson(app, "noor")];
  await make(ada, "Quarterly review");
  await make(ada, "Kitchen rota", "Who opens on Sunday? The sourdough needs feeding.");
  await make(ada, "Old menu");
  await (await make(noor, "Supplier portal")).addCollaborator("ada", "use");
  await signIn(app, ada.token);
});

/**
 * Limited to the main area, since the sidebar links to workspaces as well.
 */
const rowsIn = (page: Page) => page.getByRole("main").getByRole("listitem");
const rows = () => rowsIn(app.page);
async function choose(title: string, item: string) {
  await app.page
    .getByRole("main")
    .getByRole("button", { name: `Options for ${title}` })
    .click();
  await app.page.getByRole("menuitem", { name: item, exact: true }).click();
}

test("workspaces are searched, pinned, renamed, shared and removed in one list", async () => {
  const { page } = app;
  await goTo(page, "/workspaces");
  // Three workspaces are Ada's own, and the fourth is shared with her by Noor.
  await until(async () => expect(await rows().count()).toBe(4));
  await choose("Old menu", "Favorite");
  await until(async () => expect(await rows().first().textContent()).toContain("Old menu"));
  await choose("Quarterly review", "Rename");
  await page.getByLabel("Workspace title").fill("Yearly review");
  await page.keyboard.press("Enter");
  await rows().filter({ hasText: "Yearly review" }).waitFor();

  await page.getByLabel("Search workspaces").fill("sourdough");
  // The word is in a chat, not in the title, so the row has to show the passage that was found.
  await rows().filter({ hasText: "Kitchen rota" }).getByText("The sourdough needs feeding.").waitFor();
  expect(await rows().count()).toBe(1);
  // The search is emptied because the next steps need rows that it would hide.
  await page.getByLabel("Search workspaces").fill("");

  await choose("Kitchen rota", "Share");
  await page.getByRole("dialog", { name: "Share “Kitchen rota”" }).getByText("ada (you)").waitFor();
  await page.keyboard.press("Escape");
  await choose("Supplier portal", "Dismiss");
  await page.getByRole("alertdialog").or(page.getByRole("dialog")).getByRole("button", { name: "Remove" }).click();
  await page.getByText("Workspace removed from list").waitFor();
  await until(async () => expect(await rows().count()).toBe(3));

  // Opening a removed workspace by its link adds it to the list again.
  await goTo(page, `/workspace/${ids.get("Supplier portal")}`);
  await page.getByRole("heading", { name: "Supplier portal" }).waitFor();
  await goTo(page, "/workspaces");
  await until(async () => expect(await rows().count()).toBe(4));
});

test("the command palette finds a word in a chat and opens the message", async () => {
  const { page } = app;
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").fill("sourdough");
  await page.getByRole("option", { name: /Kitchen rota/ }).click();
  // Chats are numbered from zero, so the only chat of this workspace is 0.
  await until(() => expect(page.url()).toContain(`/workspace/${ids.get("Kitchen rota")}?chat=0`));
  await page.getByText("The sourdough needs feeding.").last().waitFor();
});

test("an attachment is saved where the person chooses, and cancelling shows no error", async () => {
  const { page } = app;
  const workspace = (await ada.account.openBrimlo(ids.get("Kitchen rota")!)) as unknown as RpcStub<Workspace>;
  const file = { mimeType: "text/plain", content: new TextEncoder().encode("Flour, water, salt"), name: "dough.txt" };
  // The file is uploaded first, and the chat then refers to the result. As the second chat of the
  // workspace it is opened with chat=1.
  await workspace.newChat("The recipe", null, null, [await workspace.uploadChatAttachment(file)]);
  await goTo(page, `/workspace/${ids.get("Kitchen rota")}?chat=1`);
  await page.getByRole("button", { name: "Preview dough.txt" }).click();
  const download = page.getByRole("button", { name: "Download" });
  await download.click();
  // The first download is cancelled and the second saved. One notification at the end therefore
  // shows that cancelling added none.
  await (await app.dialog()).getByRole("button", { name: "Cancel" }).click();
  await download.click();
  const dialog = await app.dialog();
  const target = join(app.home, "recipe.txt");
  await dialog.getByRole("textbox").fill(target);
  await dialog.getByRole("button", { name: "Save" }).click();
  await until(() => expect(readFileSync(target, "utf8")).toBe("Flour, water, salt"));
  // Only the successful save shows a toast.
  const told = page.getByRole("region", { name: "Notifications" }).getByRole("listitem");
  await until(async () => expect(await told.allTextContents()).toEqual([expect.stringContaining("Saved")]));
});

test("an ordinary browser has its own sidebar, which folds in a narrow window", async () => {
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // Registered right after the launch, so the browser is closed even if a later step fails.
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 1200, height: 760 } });
  // The script runs before the page's own scripts on every load, so the person is already signed
  // in at the first one and after the reload.
  await page.addInitScript((token) => localStorage.setItem("authToken", token), ada.token);
  await page.goto(`${app.server}/`);
  await page.getByRole("button", { name: "Sheets" }).click();
  await page.getByRole("heading", { name: "Sheets" }).waitFor();
  await page.getByRole("complementary", { name: "Primary" }).getByRole("link", { name: "Workspaces", exact: true }).click();
  const sidebar = page.getByRole("complementary", { name: "Primary" });
  await sidebar.getByRole("link", { name: "Kitchen rota" }).waitFor();
  await until(async () => expect(await rowsIn(page).count()).toBe(4));
  await sidebar.getByRole("button", { name: "Collapse sidebar" }).click();
  // The reload shows that the folded state is remembered.
  await page.reload();
  await sidebar.getByRole("button", { name: "Expand sidebar" }).waitFor();
  // At this width the sidebar leaves the page entirely and is opened from a menu. Following a link
  // in it closes it again.
  await page.setViewportSize({ width: 700, height: 760 });
  await sidebar.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Open menu" }).click();
  await sidebar.getByRole("link", { name: "Kitchen rota" }).click();
  await page.getByRole("heading", { name: "Kitchen rota" }).waitFor();
  await sidebar.waitFor({ state: "detached" });
});

test("a search ignores trailing spaces, and says if older workspaces were omitted", async () => {
  const { page } = app;
  await goTo(page, "/workspaces");
  await page.getByLabel("Search workspaces").fill("Old menu ");
  await until(async () => expect(await rows().count()).toBe(1));
  const limit = "Only messages in your 30 latest workspaces were searched.";
  // There are only four workspaces so far, fewer than the limit of 30, so the notice would be
  // wrong here.
  expect(await page.getByText(limit).count()).toBe(0);

  // With these there are 204 workspaces. They are created at the same time, so their order isn't
  // fixed.
  await Promise.all(Array.from({ length: 200 }, (_, number) => make(ada, `Draft ${number}`)));
  await page.reload();
  await page.getByLabel("Search workspaces").fill("no such words");
  await page.getByText(limit).waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").fill("no such words");
  await page.getByRole("dialog", { name: "Command palette" }).getByText(limit).waitFor();
});

test("only visible rows of hundreds of workspaces are rendered, at every scroll position", async () => {
  const { page } = app;
  // A full page load, which discards the search text and scroll position left by the test before.
  await page.goto("http://velmo-app.localhost/workspaces");
  // Either title is accepted, so this row is found whether or not it has been renamed.
  const oldest = rows()
    .filter({ hasText: "Quarterly review" })
    .or(rows().filter({ hasText: "Yearly review" }));
  await rows().first().waitFor();
  expect(await rows().count()).toBeLessThan(100);
  // The wheel acts on what is below the pointer, so the pointer is first placed on a row of the
  // list.
  await rows().nth(30).hover();
  await page.mouse.wheel(0, 3_000);
  // Rows are added while scrolling and those above are kept: fewer than 100 at first, more after
  // 3,000 pixels, and all 204 at the end, which are the 200 drafts and the four from the setup.
  await until(async () => expect(await rows().count()).toBeGreaterThan(100));
  expect(await rows().count()).toBeLessThan(204);
  await page.mouse.wheel(0, 100_000);
  await oldest.hover();
  expect(await rows().count()).toBe(204);

  // Another search starts at the top of the list.
  await page.getByLabel("Search workspaces").fill("draft");
  await until(async () => expect(await rows().count()).toBeLessThan(100));
  expect(
    await rows()
      .first()
      .evaluate((row) => row.getBoundingClientRect().top),
  ).toBeGreaterThan(0);
});

test("a person without workspaces can start with a template", async () => {
  const zoe = await newPerson(app, "zoe");
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(async () => {
    zoe.end();
    await browser.close();
  });
  const page = await browser.newPage({ viewport: { width: 1200, height: 760 } });
  await page.addInitScript((token) => localStorage.setItem("authToken", token), zoe.token);
  await page.goto(`${app.server}/workspaces`);
  await page.getByText("Start from a featured blueprint.").waitFor();
  // With no workspaces there is nothing to search, so the field must be missing.
  expect(await page.getByLabel("Search workspaces").count()).toBe(0);
  await page.getByRole("link", { name: "Open featured blueprint Checklist" }).click();
  await page.getByRole("button", { name: "Create App" }).click();
  const checklist = page.frameLocator("iframe");
  // Without a click in the app, the focus returns to the message composer.
  await checklist.getByLabel("To do").click();
  // The line break is typed as Enter, which adds the entry to the list. Ticking it then brings the
  // number of open entries back to 0.
  await page.keyboard.type("Order flour\n");
  await checklist.getByRole("checkbox", { name: "Done: Order flour" }).click();
  await checklist.getByText("0 to do").waitFor();
  await goTo(page, "/workspaces");
  // The app made from the template has to be listed as a workspace like others.
  await rowsIn(page).filter({ hasText: "Checklist" }).waitFor();
});
