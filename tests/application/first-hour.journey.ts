/*
 * Walks through what a new person does in the studio, mostly with the keyboard, and checks where
 * the focus, the drafts and the layout end up. The tests share one application, one page and one
 * signed-in person. Before each test the window size, two stored settings and the message box are
 * reset, while everything else, such as created tasks, stays. Many steps only start something in
 * the page, so their results are polled with `until` instead of being checked once.
 */
import type { Page } from "playwright-core";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { slowConnection } from "../slow-connection.ts";

const HOME = "http://velmo-app.localhost/";

let app: Running;
let page: Page;
let person: Awaited<ReturnType<typeof newPerson>>;

beforeAll(async () => {
  app = await launch();
  page = app.page;
  person = await newPerson(app, "ada");
  await signIn(app, person.token);
});
beforeEach(async () => {
  await page.setViewportSize({ width: 900, height: 600 });
  // The keys are removed before the page is loaded again, so that it starts with the default
  // settings.
  await page.evaluate(() => {
    for (const key of ["velmo:task-place-kind", "velmo:studio-sidebar-collapsed"]) localStorage.removeItem(key);
  });
  await page.goto(HOME);
  await box().waitFor();
  // Drafts survive a reload, so text left by the previous test would otherwise appear in the next
  // one.
  await box().fill("");
});

const box = () => page.getByRole("combobox", { name: "Message" });
const sidebar = () => page.getByRole("navigation", { name: "Primary" });
/**
 * A string must match the whole name, so "Cloud" doesn't find a longer label. A pattern matches
 * any part, for names that vary.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });
const notes = { name: "notes.txt", mimeType: "text/plain", buffer: Buffer.from("We bake rye.") };
const uploaded = () => page.locator(".composer-tile[data-state=ready]");
/**
 * Accepts either the label up to its first colon or the complete text. The message box can thus be
 * found as "Message" and also by its content, such as "A site".
 */
const hasFocus = (name: string) =>
  page.evaluate((name) => {
    const { ariaLabel, textContent } = document.activeElement ?? {};
    // Some labels also contain the current choice, after a colon.
    return [ariaLabel?.split(":")[0], textContent].includes(name);
  }, name);

/** Moves the focus to a control with the keyboard. */
async function moveTo(name: string, key = "Tab") {
  // The key is pressed before the first check, so a control that already has the focus must be
  // reached again. The limit of 40 ends the search if the control isn't in the tab order.
  for (let step = 0; step < 40; step++) {
    await page.keyboard.press(key);
    if (await hasFocus(name)) return;
  }
  throw new Error(`The keyboard doesn't reach "${name}".`);
}

test("a person without a model is told so before the first message, and where to get one", async () => {
  const notice = page.getByRole("status").filter({ hasText: "AI is off" });
  expect(await notice.getByRole("link", { name: "OpenRouter key" }).getAttribute("href")).toBe("https://openrouter.ai/keys");
  await button("Open the Test menu").click();
  // The menu is a page of its own, on another host than the studio. While it doesn't exist yet,
  // `found` is undefined and the call on it throws, which makes `until` try again.
  const menu = await until(async () => {
    const pages = app.browser.contexts().flatMap((context) => context.pages());
    const found = pages.find((item) => item.url().startsWith("http://velmo-host.localhost/"));
    await found!.getByRole("menuitem", { name: "Use OpenRouter Key from Clipboard…" }).waitFor({ timeout: 1_000 });
    return found!;
  });
  await menu.close();
});

test("without a mouse, in a small window: a task with a file is started, found again, and read in dark mode", async () => {
  await until(async () => expect(await hasFocus("Message")).toBe(true));
  await page.keyboard.type("Names for a bakery");
  await moveTo("Open chat options");
  await page.keyboard.press("Enter");
  // The wait begins before the key press that opens the chooser, since an event that fires earlier
  // would be missed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: "Add files & photos" }).press("Enter");
  await (await chooser).setFiles(notes);
  await uploaded().waitFor();
  await moveTo("Send message");
  await page.keyboard.press("Enter");
  await page.waitForURL(/workspace/);
  // The query is cut off because the address may carry a different one when the task is opened
  // again from the search.
  const task = page.url().replace(/\?.*/, "");

  await moveTo("New task", "Shift+Tab");
  await page.keyboard.press("Enter");
  await until(async () => expect(await hasFocus("Message")).toBe(true));
  await moveTo("Search", "Shift+Tab");
  await page.keyboard.press("Enter");
  await page.keyboard.type("names for a bakery");
  // The option must be the selected one, as the next Enter opens whatever is selected. The search
  // text is in lower case, so this also covers a match that ignores case.
  await page.getByRole("option", { name: /^Names for a bakery/, selected: true }).waitFor();
  await page.keyboard.press("Enter");
  await until(() => expect(page.url()).toContain(task));

  await moveTo("Open profile menu", "Shift+Tab");
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "Theme" }).press("ArrowRight");
  await until(async () => expect(await hasFocus("Same as this computer")).toBe(true));
  await moveTo("Dark", "ArrowDown");
  await page.keyboard.press("Enter");
  await until(async () => expect(await page.locator("html").getAttribute("data-mode")).toBe("dark"));
});

// The page for new tasks is already open after the reset, so no navigation happens that could set
// the focus.
test("New task focuses the message box also if the page for new tasks is already open", async () => {
  await moveTo("New task");
  await page.keyboard.press("Enter");
  await until(async () => expect(await hasFocus("Message")).toBe(true), 5_000);
});

test("a chat that finishes loading doesn't move the keyboard focus", async () => {
  const { id } = await person.account.newBrimlo().getMetadata();
  const line = await slowConnection(page);
  // Holds back the loading of the chat until `letGo` is called, which leaves time to put the focus
  // on "New task" first.
  const letGo = line.hold("openBrimlo");
  await page.goto(`${HOME}workspace/${id}`);
  await moveTo("New task");
  letGo();
  await box().waitFor();
  // Enter goes to whatever has the focus. If the loaded chat had taken it, "New task" wouldn't be
  // pressed and the address would remain that of the chat.
  await page.keyboard.press("Enter");
  await until(() => expect(page.url()).toBe(HOME));
  await until(async () => expect(await hasFocus("Message")).toBe(true));
  // The page is shared, so routes that stayed in place would also affect the later tests.
  await page.unrouteAll({ behavior: "ignoreErrors" });
});

test("drafts and attachments are preserved on every page until they are sent, and no dialog loses the focus", async () => {
  await box().fill("A site");
  await page.locator('input[aria-label="Add files"]').last().setInputFiles(notes);
  await uploaded().waitFor();
  for (const open of ["Control+k", "Control+u"]) {
    await page.keyboard.press(open);
    await page.keyboard.press("Escape");
  }
  await until(async () => expect(await hasFocus("A site")).toBe(true));
  // Typed without clicking into the box again: the result "A site for rye" shows that the focus
  // and the cursor position both survived the dialogs.
  await page.keyboard.type(" for rye");
  await button(/^Build/).click();
  await button("Website").click();
  await page.waitForURL(/studio\/website/);
  // The website page puts its own words before the draft. Back on the page for new tasks, the
  // draft must appear without them.
  await until(async () => expect(await box().inputValue()).toMatch(/Site A site for rye$/));
  await uploaded().waitFor();
  await sidebar().getByRole("link", { name: "New task" }).click();
  await until(async () => expect(await box().inputValue()).toBe("A site for rye"));
  await page.reload();
  await until(async () => expect(await box().inputValue()).toBe("A site for rye"));

  // Has to follow the reload, which would discard the replaced `confirm`. Since it declines every
  // question, the message isn't sent and must stay in the box.
  await page.evaluate(() => {
    window.confirm = () => false;
    localStorage.setItem("velmo:task-place-kind", "local");
  });
  await button("Cloud").click();
  await page.getByRole("menuitemradio", { name: "New folder" }).click();
  await box().fill("password: hunter22");
  await button("Send message").click();
  await until(async () => expect(await hasFocus("Message")).toBe(true));
  expect(await box().inputValue()).toBe("password: hunter22");
});

test("when a key press removes its control, the focus moves to the control that replaces it", async () => {
  await page.setViewportSize({ width: 1280, height: 840 });
  await person.account.newBrimlo().setTitle("Offer letter");
  await page.reload();
  await until(async () => expect(await hasFocus("Message")).toBe(true));
  const nameOf = () => page.evaluate(() => document.activeElement?.ariaLabel || document.activeElement?.textContent);
  /** Presses the key on the focused control, or on `from`, and waits for the focus to reach `to`. */
  async function press(from: string, to: string | RegExp, key = "Enter") {
    // An empty `from` presses the control that the previous call left focused, so the calls form a
    // chain and their order matters.
    if (from) await page.getByRole("button", { name: from, exact: true }).focus();
    await page.keyboard.press(key);
    await until(async () => expect(await nameOf()).toMatch(to), 5_000);
  }
  await press("Close sidebar", "Open sidebar");
  await press("", "Close sidebar");
  await press("Open side panel", "Search or address");
  await press("Close panel (Ctrl+Shift+\\)", "Open side panel");
  await press("", "Search or address");
  // With two panels open, closing the first must move the focus to the second one's close button,
  // and closing that one to the address field.
  for (const name of ["Canvas", "Video"]) {
    await button("Open in the panel").click();
    await page.getByRole("menuitem", { name }).click();
  }
  await press("Close Canvas", "Close Video");
  await press("", "Search or address");
  await press("See what’s new", /^Build anything/);
  await press("", /^See what’s new/, "Escape");
  await press("Dismiss", /./);
  await button(/^Close panel/).click();

  await goTo(page, "/workspaces");
  await page
    .getByRole("main")
    .getByRole("button", { name: /options/i })
    .first()
    .click();
  await page.getByRole("menuitem", { name: /^Rename/ }).press("Enter");
  await until(async () => expect(await nameOf()).toBe("Workspace title"));
  await page.keyboard.type("Contract");
  await press("", /Contract/);

  // No focused element is hidden behind the message composer.
  await page.setViewportSize({ width: 900, height: 600 });
  await goTo(page, "/studio/website");
  await button("Show all").press("Enter");
  for (let step = 0; step < 4; step++) {
    await page.keyboard.press("Tab");
    const isSeen = () =>
      page.evaluate(() => {
        const { x, bottom } = document.activeElement!.getBoundingClientRect();
        // Looks at a point 20 pixels from the left edge and 4 above the bottom edge of the focused
        // element. If the composer covers it, the topmost element there is a different one.
        // Outside the window there is none, which also gives false.
        return document.activeElement!.contains(document.elementFromPoint(x + 20, bottom - 4));
      });
    await until(async () => expect(await isSeen()).toBe(true), 3_000);
  }
});

test("a slow start of a cloud task doesn't navigate a person who has left, nor change their next draft", async () => {
  let start = () => {};
  const held = new Promise<void>((resolve) => {
    start = resolve;
  });
  // Set up before the navigation, because a connection that is already open isn't routed.
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    let before = Promise.resolve();
    socket.onMessage((message) => {
      // Each message waits for the one before it. The one with "newChat" waits for `start()`, and
      // later messages queue behind it, so the server still receives them in their original order.
      before = before.then(() => (String(message).includes('"newChat"') ? held : undefined)).then(() => server.send(message));
    });
  });
  await page.goto(`${HOME}studio/website`);
  await until(async () => expect(await box().inputValue()).toMatch(/Site $/));
  await box().press("End");
  await page.keyboard.type("Names for a bakery");
  await box().press("Enter");
  await until(async () => expect(await button("Send message").getAttribute("aria-busy")).toBe("true"));
  await sidebar().getByRole("link", { name: "New task" }).click();
  await until(async () => expect(await box().inputValue()).toBe("Names for a bakery"));
  await box().press("End");
  await page.keyboard.type(" and then a film");
  start();
  // Only the part that was sent is taken out of the draft: "Names for a bakery and then a film"
  // becomes "and then a film".
  await until(async () => expect(await box().inputValue()).toBe("and then a film"));
  expect(page.url()).toBe(HOME);
  await page.unrouteAll({ behavior: "ignoreErrors" });
});

test("in a narrow window the sidebar folds, then the panel overlays the page, and Send stays visible", async () => {
  const projects = Array.from({ length: 60 }, (_, id) => ({ id: `p${id}`, name: `Project ${id}`, created: 1, taskIds: [] }));
  await page.evaluate((projects) => localStorage.setItem("velmo:studio-projects", JSON.stringify(projects)), projects);
  await page.reload();
  await button("Cloud").click();
  await page.getByRole("menuitemradio", { name: "New folder" }).click();
  // Sixty projects, thirty lines and sixty files would push the Send button out of the window if
  // these areas grew without limit.
  await box().fill("One line\n".repeat(30));
  const files = Array.from({ length: 60 }, (_, index) => ({ ...notes, name: `${index}.txt` }));
  await page.locator('input[aria-label="Add files"]').last().setInputFiles(files);
  await until(async () => expect(await uploaded().count()).toBe(60));
  /** Checks that the control isn't covered by another element. */
  const canPress = (name: string | RegExp) => button(name).click({ trial: true, timeout: 5_000 });

  await canPress("Send message");
  await sidebar().waitFor();
  await button("Open side panel").click();
  await page.getByRole("region", { name: "Side panel" }).waitFor();
  await sidebar().waitFor({ state: "detached" });
  await canPress("Send message");
  expect((await page.getByRole("main").boundingBox())!.width).toBeGreaterThanOrEqual(470);
  // The same window at 110 % and 125 % zoom.
  for (const [width, height] of [
    [818, 545],
    [720, 480],
  ] as const) {
    // Zoom is imitated with a smaller viewport: 900 × 600 divided by 1.1 is about 818 × 545, and
    // divided by 1.25 it is 720 × 480.
    await page.setViewportSize({ width, height });
    await canPress("Send message");
    const panel = (await page.getByRole("region", { name: "Side panel" }).boundingBox())!;
    const text = (await box().boundingBox())!;
    // The right edge of the message box may touch the panel but not reach under it.
    expect(text.x + text.width).toBeLessThanOrEqual(panel.x);
  }

  await page.setViewportSize({ width: 400, height: 700 });
  await until(async () => expect((await page.getByRole("region", { name: "Side panel" }).boundingBox())!.width).toBe(400));
  await button(/^Close panel/).click();
  await canPress("Send message");
  await button("Open sidebar").click();
  await sidebar().getByRole("button", { name: "Projects", exact: true }).click();
  await sidebar().getByRole("link", { name: "Project 7", exact: true }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await sidebar().waitFor({ state: "detached" });
  // A larger scroll width than the 400 pixels of the window would mean that something sticks out
  // sideways.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(400);
});
