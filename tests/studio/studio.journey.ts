/*
 * Plays through the studio in a real browser page, from the signed-out sidebar to a page that
 * throws while rendering. The signed-out test launches and stops an app of its own; the tests in
 * the describe block share one app, one account and one home folder, and run in order on what the
 * earlier ones left behind. So the restart test puts a newly launched app into the shared
 * variable, the renaming test expects the tasks that outlived the deleted project, and later tests
 * still open "Offer letter". The helpers take the page as a parameter, which lets the same step
 * run in a second window.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, newHome, type Running, until } from "../launch.ts";

const HOME = "http://velmo-app.localhost/";
const sidebar = (page: Page) => page.getByRole("navigation", { name: "Primary" });
const edge = (page: Page) => page.getByRole("separator", { name: "Resize sidebar" });
/**
 * Takes the width that the separator reports to assistive technology, not a measured one. A
 * missing attribute would read as 0, because Number(null) is 0.
 */
const width = async (page: Page) => Number(await edge(page).getAttribute("aria-valuenow"));
const stored = (page: Page, key: string) => page.evaluate((key) => localStorage.getItem(key), key);
const store = (page: Page, values: Record<string, string>) =>
  page.evaluate((values) => Object.entries(values).map(([key, value]) => localStorage.setItem(key, value)), values);
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/**
 * Moves in five steps, so the page gets several mouse moves as in a real drag, not a single jump.
 * The marker on the body is checked before and after the release: a drag that never starts or
 * never ends fails here, not in some later step.
 */
async function dragEdgeTo(page: Page, x: number) {
  const box = (await edge(page).boundingBox())!;
  await page.mouse.move(box.x, 300);
  await page.mouse.down();
  await page.mouse.move(x, 300, { steps: 5 });
  expect(await page.evaluate(() => "panelResizing" in document.body.dataset)).toBe(true);
  await page.mouse.up();
  expect(await page.evaluate(() => "panelResizing" in document.body.dataset)).toBe(false);
}

/** Opens the studio in a second page. */
async function secondWindow(page: Page): Promise<Page> {
  const other = await page.context().newPage();
  await other.goto(HOME);
  await sidebar(other).waitFor();
  return other;
}

/**
 * Right-clicks the row and then clicks the options in the order given, so a second option can come
 * from the submenu that the first one opens. Names match by substring: "Move to…" with its
 * ellipsis doesn't match "Move to Spring".
 */
async function chooseOption(page: Page, row: string, ...options: string[]) {
  await sidebar(page).getByRole("link", { name: row }).click({ button: "right" });
  for (const name of options) await page.getByRole("menuitem", { name }).click();
}

test("while signed out, the sidebar leads to the sign-in, and shortcuts do nothing", async () => {
  const app = await launch();
  try {
    const { page } = app;
    const dialog = page.getByRole("dialog");
    // Keys work once the dialog has the focus.
    await dialog.locator(":focus").waitFor();
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    for (const key of ["Control+k", "Control+\\"]) await page.keyboard.press(key);
    for (const name of ["Search", "New project", "Sign in"]) {
      // In the first round this also proves that the two shortcuts above opened nothing. In later
      // rounds it makes sure that the dialog awaited below belongs to this button, not to the one
      // before.
      expect(await page.getByRole("dialog").count()).toBe(0);
      await sidebar(page).getByRole("button", { name, exact: true }).click();
      await dialog.waitFor();
      await page.keyboard.press("Escape");
      await dialog.waitFor({ state: "detached" });
    }
    await sidebar(page).getByRole("link", { name: "New task" }).click();
    expect(await page.getByRole("dialog").count()).toBe(0);
  } finally {
    await app.stop();
  }
});

describe("the signed-in studio", () => {
  let app: Running;
  let person: Awaited<ReturnType<typeof newPerson>>;
  // Kept outside the app's own lifetime: the restart test launches a second app on the same
  // folder, which is how the width, the folded state and the chosen model can come back.
  const home = newHome();
  const data = join(home, "config/Velmo Test/Local Server Data");
  // Replaces the whole file, so a setting that isn't passed is gone. Passing just billingEnabled,
  // for example, also drops the plan and the list of plans.
  const setUpServer = (settings: object) => writeFileSync(join(data, "settings.json"), JSON.stringify(settings));

  beforeAll(async () => {
    // The app hasn't run in this new home yet, so the folder has to be made before the settings
    // can be written, and both must be there before the launch.
    mkdirSync(data, { recursive: true });
    // The last but one test looks for these credits in their short form: 12,345 is shown as 12.3K.
    const pro = { id: "pro", label: "Pro", pricePaise: 209_900, monthlyCredits: 12_345, dailyCredits: 0 };
    setUpServer({ billingEnabled: true, plan: "pro", plans: [pro] });
    app = await launch({ home });
    person = await newPerson(app, "ada");
    for (const title of ["Bakery site", "Offer letter"]) await person.account.newBrimlo().setTitle(title);
    await signIn(app, person.token);
  });
  afterAll(async () => {
    // Both are still undefined if the set-up fails early; the optional calls then skip them, and
    // the first error stays the one that is reported.
    person?.end();
    await app?.stop();
  });

  test("its sidebar has a minimum and maximum width, folds, and is restored after a restart", async () => {
    // The pointer goes well past both limits: 700 ends at the maximum of 420, and 60 further down
    // ends at the minimum of 200. The stored value is the limited one, not the pointer's position.
    await dragEdgeTo(app.page, 700);
    expect([await width(app.page), await stored(app.page, "velmo:studio-sidebar-width")]).toEqual([420, "420"]);
    await dragEdgeTo(app.page, 60);
    expect(await width(app.page)).toBe(200);
    // One press with Shift adds 64 pixels: from the minimum of 200 to 264. This is the width that
    // has to survive the restart.
    await edge(app.page).press("Shift+ArrowRight");
    expect([await width(app.page), await stored(app.page, "velmo:studio-sidebar-width")]).toEqual([264, "264"]);
    await app.page.keyboard.press("Control+\\");
    await sidebar(app.page).waitFor({ state: "detached" });

    await button(app.page, "Velmo Pro").click();
    const models = app.page.getByRole("menuitemradio");
    // The name is read from the menu, so the test depends on there being a second model, not on
    // which one it is. After the restart, a button with exactly this name shows that the choice
    // was kept.
    const second = (await models.nth(1).textContent())!;
    await models.nth(1).click();

    person.end();
    await app.stop();
    app = await launch({ home });
    await button(app.page, second).waitFor();
    // The folded state is restored too, and the width separately from it: opening the sidebar
    // brings back 264, not the default.
    expect(await sidebar(app.page).count()).toBe(0);
    await button(app.page, "Open sidebar").click();
    expect(await width(app.page)).toBe(264);

    // Folds the sidebar again, so that the reset has to unfold it as well. Afterwards the width is
    // the default of 240 and its key is removed, not set to "240".
    await app.page.keyboard.press("Control+\\");
    await app.page.keyboard.press("Control+K");
    // Typed without a pause.
    await app.page.keyboard.type("reset");
    await app.page.getByRole("dialog", { name: "Command palette" }).getByRole("option", { name: "Reset layout" }).waitFor();
    await app.page.keyboard.press("Enter");
    await sidebar(app.page).waitFor();
    expect([await width(app.page), await stored(app.page, "velmo:studio-sidebar-width")]).toEqual([240, null]);
  });

  test("only one dialog for a name is open at a time, and blank names are rejected", async () => {
    const { page } = app;
    const create = sidebar(page).getByRole("button", { name: "New project" });
    const field = page.getByLabel("Project name");
    await create.click();
    await field.fill("   ");
    expect(await button(page, "Create").isDisabled()).toBe(true);
    // Enter must not get round the disabled button. If it submitted the blank name, the storage
    // check at the end of this test would find a project.
    await field.press("Enter");
    await field.fill("Half a thought");
    // Triggered while the dialog is open, like by a menu, a shortcut or another page.
    await page.locator("nav button", { hasText: "New project" }).evaluate((element) => (element as HTMLElement).click());
    // An emptied field means that the dialog was started afresh. If a second one were stacked on
    // the first, the label would match two fields, and Playwright would refuse to read a value.
    await until(async () => expect(await field.inputValue()).toBe(""));
    await page.keyboard.press("Escape");
    await field.waitFor({ state: "detached" });
    expect(await stored(page, "velmo:studio-projects")).toBe(null);
  });

  test("projects are synchronized with other windows; tasks move between them and survive their deletion", async () => {
    const { page } = app;
    const other = await secondWindow(page);
    // Chromium throttles rendering in background windows to once a second.
    await page.bringToFront();
    for (const name of ["Spring", "Autumn"]) {
      await sidebar(page).getByRole("button", { name: "New project" }).click();
      // The spaces around the name must be trimmed before it is stored. The headings and links
      // can't show this, as Playwright ignores outer spaces even in exact matches, but the
      // comparison of the stored names below does.
      await page.getByLabel("Project name").fill(`  ${name} `);
      await page.keyboard.press("Enter");
      await page.getByRole("heading", { name, exact: true }).waitFor();
      await sidebar(other).getByRole("link", { name, exact: true }).waitFor();
    }
    const inProjects = async () =>
      (JSON.parse((await stored(other, "velmo:studio-projects"))!) as { name: string; taskIds: string[] }[]).map(
        ({ name, taskIds }) => `${name} ${taskIds.length}`,
      );
    await page.getByText("No tasks yet. Start one below").waitFor();
    // Each window moves the same task once. The second move must take it out of Spring, where the
    // first window put it, so the result is one task in Autumn and none in Spring, not one in
    // each.
    await chooseOption(page, "Bakery site", "Move to…", "Move to Spring");
    await chooseOption(other, "Bakery site", "Move to…", "Move to Autumn");
    expect(await inProjects()).toEqual(["Autumn 1", "Spring 0"]);

    // A project's page shows changes from other windows.
    await page.getByRole("main").getByRole("link", { name: "Bakery site" }).waitFor();
    await goTo(other, new URL(page.url()).pathname);
    await page.bringToFront();
    await button(page, "Project options").click();
    await page.getByRole("menuitem", { name: "Rename" }).click();
    await page.getByLabel("Project name").fill("Winter");
    await page.keyboard.press("Enter");
    await other.getByRole("heading", { name: "Winter", exact: true }).waitFor();
    await button(page, "Project options").click();
    await page.getByRole("menuitem", { name: "Delete project" }).click();
    await page.getByRole("alertdialog", { name: "Delete project" }).getByRole("button", { name: "Delete" }).click();
    // The window that deletes the project is sent home, while the other one stays at the project's
    // address and has to explain why it is empty. The task that was in the project is still listed
    // there.
    await until(() => expect(page.url()).toBe(HOME));
    await other.getByText("This project no longer exists").waitFor();
    await sidebar(other).getByRole("link", { name: "Bakery site" }).waitFor();
    await other.close();
  });

  test("tasks are renamed, pinned and deleted in every list", async () => {
    const { page } = app;
    const tasks = () => sidebar(page).locator('a[href^="/workspace/"]').allTextContents();
    await chooseOption(page, "Bakery site", "Add to favorites");
    await until(async () => expect(await tasks()).toEqual(["Bakery site", "Offer letter"]));
    await chooseOption(page, "Bakery site", "Rename");
    await page.getByLabel("Task name").fill("Corner bakery");
    await page.keyboard.press("Enter");
    await sidebar(page).getByRole("link", { name: "Corner bakery" }).click();
    // The reload shows that both the new name and the place at the top are stored. The task is
    // open at this point, which is why deleting it must also lead back home.
    await page.reload();
    await until(async () => expect(await tasks()).toEqual(["Corner bakery", "Offer letter"]));
    await chooseOption(page, "Corner bakery", "Delete");
    await button(page, "Delete").click();
    await until(() => expect(page.url()).toBe(HOME));
    await until(async () => expect(await tasks()).toEqual(["Offer letter"]));
  });

  test("the plan is shown where plans are sold, and invalid storage or a failing server leaves a working page", async () => {
    const { page } = app;
    await page.getByText("Pro plan").waitFor();
    await page.getByText("12.3K").waitFor();
    // Each value is unusable in its own way: JSON that is cut off, a width that isn't a number, a
    // lone bracket, and a model that isn't offered. After the reload the width falls back to 240
    // and a listed model is selected.
    await store(page, {
      "velmo:studio-projects": '[{"id":1},',
      "velmo:studio-sidebar-width": "wide",
      "velmo:prefs": "[",
      lastSelectedModel: "no longer listed",
    });
    setUpServer({ billingEnabled: false });
    await page.reload();
    await button(page, "Velmo Pro").waitFor();
    expect([await width(page), await page.getByText("Pro plan").count()]).toEqual([240, 0]);

    // Simulates a server without some methods.
    let lacking = /listModels|getBillingStatus/g;
    setUpServer({ billingEnabled: true });
    await page.routeWebSocket(/\/api$/, (socket) => {
      const server = socket.connectToServer();
      socket.onMessage((message) => server.send(String(message).replace(lacking, "missing")));
    });
    await page.reload();
    await sidebar(page).getByRole("link", { name: "Offer letter" }).waitFor();
    await page.locator("header").getByText("Velmo", { exact: true }).waitFor();
    const offered = page.locator("header").getByRole("button");
    expect(await offered.evaluateAll((buttons) => buttons.map((item) => item.ariaLabel))).toEqual(["Open side panel"]);
    lacking = /listBrimlos/g;
    await page.reload();
    await page.getByText("Your cloud tasks didn’t load.").waitFor();
    // From here on the names pass through unchanged, and "Try again" has to load the list without
    // a reload of the page.
    lacking = /nothing/g;
    await button(page, "Try again").click();
    await sidebar(page).getByRole("link", { name: "Offer letter" }).waitFor();
  });

  test("a page that fails to render shows an error with a way back", async () => {
    const { page } = app;
    // The property sits on this one document and hides the inherited title. A reload creates a new
    // document with a working title, which is why the button can bring the page back.
    await page.evaluate(() =>
      Object.defineProperty(document, "title", {
        set() {
          throw new Error("Broken on purpose");
        },
      }),
    );
    await sidebar(page).getByRole("link", { name: "Offer letter" }).click();
    await page.getByText("Reload Velmo to start again. Your work is saved.").waitFor();
    await button(page, "Reload").click();
    await sidebar(page).getByRole("link", { name: "Offer letter" }).waitFor();
  });
});
