/** Windows on a real display: the studio's own, and those that websites open. */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { startPageServer } from "../page-server.ts";

/**
 * Xvfb keeps the display's content in a file in this folder, from which `colourAt` reads pixels.
 */
const folder = mkdtempSync(join(tmpdir(), "velmo-screen-"));
let screen: ChildProcess;
let app: Running;
let server: Awaited<ReturnType<typeof startPageServer>>;

beforeAll(async () => {
  const size = ["-screen", "0", "1600x1000x24"];
  // With `-displayfd 1`, Xvfb picks a free display number and writes it to its standard output.
  // `-fbdir` places the screen's file in the folder.
  screen = spawn("Xvfb", ["-displayfd", "1", ...size, "-fbdir", folder, "-nolisten", "tcp"]);
  let display = "";
  screen.stdout!.on("data", (chunk) => (display += chunk));
  // The number can arrive in pieces, so the line break is awaited: a "9" alone could be the start
  // of "99".
  await until(() => expect(display).toMatch(/^\d+\n/), 30_000);
  server = await startPageServer();
  app = await launch({ env: { DISPLAY: `:${display.trim()}` } });
  await signIn(app, (await newPerson(app, "ada")).token);
});
afterAll(() => {
  // The process is missing if `beforeAll` failed before starting it.
  screen?.kill();
  rmSync(folder, { recursive: true, force: true });
});

/** The colour of a pixel on the display: red, green and blue. */
function colourAt(x: number, y: number): number[] {
  const picture = readFileSync(join(folder, "Xvfb_screen0"));
  // The file is an X window dump, whose header consists of 32-bit big-endian numbers. The fields
  // read here are the length of the header, the bytes in a line and the number of entries in the
  // colour table.
  const [start, line, colours] = [0, 12, 19].map((field) => picture.readUInt32BE(field * 4)) as [number, number, number];
  // The pixels follow the header and the colour table, which has 12 bytes for each entry. A pixel
  // takes 4 bytes. With lines of 6400 bytes, the pixel at x 10, y 2 starts 2 × 6400 + 40 = 12840
  // bytes after the table.
  const at = start + colours * 12 + y * line + x * 4;
  // The bytes are in the order blue, green, red, so 0, 0, 255 becomes 255, 0, 0.
  return [...picture.subarray(at, at + 3)].reverse();
}

/**
 * Sites are drawn on a canvas in the window, so the tests click on the canvas. As their pages have
 * no margin, a position on it is also the position in the page.
 */
const pictureIn = (window: Page) => window.locator("canvas[data-velmo-view]");
const panel = () => app.page.getByRole("region", { name: "Side panel" });
async function visit(url: string, title: string) {
  if (!(await panel().isVisible())) await app.page.getByRole("button", { name: "Open side panel" }).click();
  await panel().getByLabel("Address", { exact: true }).fill(url);
  await panel().getByLabel("Address", { exact: true }).press("Enter");
  // The name matches as a part of the tab's title, and Playwright fails if several tabs match.
  // Tabs stay open between tests, so a new page needs a title that no open tab contains.
  await panel().getByRole("tab", { name: title }).waitFor();
}

test("a zoomed studio fills its whole window, also after a resize", async () => {
  const { page } = app;
  // Fixed to the bottom right, so its red is on the display at the window's corner only if the
  // studio reaches that far.
  const corner = "position:fixed;right:0;bottom:0;width:40px;height:40px;background:rgb(255,0,0);z-index:99999";
  await page.evaluate((style) => {
    const mark = document.createElement("i");
    mark.id = "corner";
    mark.style.cssText = style;
    document.body.append(mark);
  }, corner);
  const session = await page.context().newCDPSession(page);
  const { windowId, bounds } = await session.send("Browser.getWindowForTarget");
  // Read once, since the later calls change only the width and the height.
  const [left, top] = [bounds.left!, bounds.top!];
  // Looks 10 pixels inside the corner, well within the 40-pixel mark. For 1280 × 840, that is 1270
  // to the right of the window's left edge and 830 below its top.
  const seesCorner = (width: number, height: number) =>
    until(() => expect(colourAt(left + width - 10, top + height - 10)).toEqual([255, 0, 0]), 10_000);
  await page.keyboard.press("Control+=");
  // One step of zoom is 110%: 1280 / 1.1 is about 1163.6, so the page is 1164 CSS pixels wide.
  await until(async () => expect(await page.evaluate("innerWidth")).toBe(1164));
  await seesCorner(1280, 840);
  await session.send("Browser.setWindowBounds", { windowId, bounds: { width: 1100, height: 700 } });
  await seesCorner(1100, 700);
  await session.send("Browser.setWindowBounds", { windowId, bounds: { width: 1280, height: 840 } });
  await page.keyboard.press("Control+0");
  await until(async () => expect(await page.evaluate("innerWidth")).toBe(1280));
  await seesCorner(1280, 840);
  // The other tests use the same page, so the mark must not stay on top of it.
  await page.evaluate(() => document.getElementById("corner")?.remove());
});

test("a form with a new window as its target is submitted to another site there", async () => {
  const bank = server.page("<title>Confirm your card</title>", "localhost");
  // The button first opens an empty window named "pay", then submits the form, whose target finds
  // the window by that name.
  const shop = server.page(`<title>Shop</title><body style="margin:0">
    <button style="position:absolute;width:200px;height:50px" onclick="open('', 'pay', 'width=500,height=400'); card.submit()">Pay</button>
    <form id="card" method="post" target="pay" action="${bank}?stay"><input type="hidden" name="number" value="42"></form>`);
  await visit(shop, "Shop");
  // Listens before the click, since the window could otherwise open unnoticed.
  const opened = app.page.context().waitForEvent("page");
  await pictureIn(app.page).click({ position: { x: 50, y: 25 } });
  const window = await opened;
  await until(async () => expect(await window.title()).toBe("Confirm your card"));
  // The form's field has arrived, so the new window really sent the POST and didn't just load the
  // address.
  expect(server.posted).toContain("number=42");
  await window.close();
});

test("a page that another one opened can close itself and its tab, as after a sign-in", async () => {
  // Both pages have their button in the same place, so the same click position works before and
  // after the tab changes.
  const button = (does: string) =>
    `<body style="margin:0"><button style="width:200px;height:50px" onclick="${does}">Go on</button>`;
  const signIn = server.page(`<title>Sign in</title>${button("window.close()")}`);
  await visit(server.page(`<title>Club</title>${button(`window.open('${signIn}')`)}`), "Club");
  const tab = panel().getByRole("tab", { name: "Sign in" });
  await pictureIn(app.page).click({ position: { x: 50, y: 25 } });
  await tab.waitFor();
  // The first click can come before the new page is ready for it. Then the tab stays, the wait
  // fails after 8 seconds and the click is repeated.
  await until(async () => {
    await pictureIn(app.page).click({ position: { x: 50, y: 25 } });
    // Wait, since a further click would open the next window.
    await tab.waitFor({ state: "detached", timeout: 8_000 });
  });
  await panel().getByRole("tab", { name: "Club", selected: true }).waitFor();
});

test("keys go to the focused page, and closing a site's window with unsaved text needs a confirmation", async () => {
  const { page } = app;
  // The title repeats the text, which lets the test read what the page received. The first input
  // also makes the page ask before it is left.
  const letter = server.page(`<title>Compose</title><body style="margin:0"><textarea style="width:400px;height:300px"
    oninput="document.title = value; onbeforeunload = (event) => event.preventDefault()"></textarea>`);
  // `sessionStorage` survives a reload, so the title counts the loads: "Mail 1", then "Mail 2".
  const mail = server.page(`<title>Mail</title><body style="margin:0">
    <button style="position:absolute;width:200px;height:50px" onclick="open('${letter}', 'letter', 'width=500,height=400')">Compose</button>
    <script>sessionStorage.loads = Number(sessionStorage.loads ?? 0) + 1; document.title += " " + sessionStorage.loads</script>`);
  // A reload of the studio itself would lose this variable. The check at the end shows that the
  // keys reloaded only the site.
  await page.evaluate("globalThis.isAsBefore = true");
  await visit(mail, "Mail 1");
  const opened = page.context().waitForEvent("page");
  await pictureIn(page).click({ position: { x: 50, y: 25 } });
  const window = await opened;
  await until(async () => expect(await window.title()).toBe("Compose"));
  await pictureIn(window).click({ position: { x: 50, y: 25 } });
  await window.keyboard.type("Dear Bob");
  let written = "Dear Bob";
  const isWritten = () => until(async () => expect(await window.title()).toBe(written));
  // Each key would discard the text, so each must lead to the question. After "Stay", one more "!"
  // shows that the page and its text are still there: "Dear Bob!" after the first round, "Dear
  // Bob!!!" after the third.
  for (const key of ["F5", "Control+r", "Control+w"]) {
    await isWritten();
    await window.keyboard.press(key);
    const question = await app.dialog("Leave this page?");
    await question.getByRole("button", { name: "Stay" }).click();
    await until(() => expect(question.isClosed()).toBe(true));
    // The dialog had the focus, so the page is clicked again. That can move the caret, and End
    // brings it back behind the text.
    await pictureIn(window).click({ position: { x: 50, y: 25 } });
    await window.keyboard.press("End");
    await window.keyboard.type("!");
    written += "!";
  }
  await isWritten();
  await window.keyboard.press("Control+w");
  await (await app.dialog("Leave this page?")).getByRole("button", { name: "Leave" }).click();
  await until(() => expect(window.isClosed()).toBe(true));

  // Focuses the page outside its 200 × 50 button, since a click on the button would open another
  // window.
  await pictureIn(page).click({ position: { x: 250, y: 200 } });
  await page.keyboard.press("Control+r");
  await panel().getByRole("tab", { name: "Mail 2" }).waitFor();
  await page.keyboard.press("F5");
  await panel().getByRole("tab", { name: "Mail 3" }).waitFor();
  expect(await page.evaluate("globalThis.isAsBefore")).toBe(true);
});

test("a busy page with unsaved text isn't closed without a confirmation", async () => {
  // A full stop at the end of the text makes the page busy: after 200 ms, a loop blocks it for 6
  // seconds. The delay leaves time for the new title to get out.
  const letter = server.page(`<title>Compose</title><body style="margin:0"><textarea style="width:400px;height:300px" oninput="
    document.title = value; onbeforeunload = (event) => event.preventDefault();
    if (value.endsWith('.')) setTimeout(() => { for (const end = Date.now() + 6000; Date.now() < end; ); }, 200)"></textarea>`);
  const mail = server.page(`<title>Post</title><body style="margin:0">
    <button style="width:200px;height:50px" onclick="open('${letter}', 'busy', 'width=500,height=400')">Compose</button>`);
  await visit(mail, "Post");
  const opened = app.page.context().waitForEvent("page");
  await pictureIn(app.page).click({ position: { x: 50, y: 25 } });
  const window = await opened;
  await until(async () => expect(await window.title()).toBe("Compose"));
  await pictureIn(window).click({ position: { x: 50, y: 25 } });
  await window.keyboard.type("Dear Eve.");
  await until(async () => expect(await window.title()).toBe("Dear Eve."));
  // Longer than the 200 ms delay, so the loop is running when the key is pressed.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await window.keyboard.press("Control+w");
  await app.dialog("This page doesn’t answer. Close it all the same?");
  // When the page responds again, it asks by itself.
  await (await app.dialog("Leave this page?")).getByRole("button", { name: "Stay" }).click();
  await pictureIn(window).click({ position: { x: 50, y: 25 } });
  await window.keyboard.type("x");
  // The click may have moved the caret, so the "x" can be anywhere in the text.
  await until(async () => expect(await window.title()).toContain("x"));
  await window.keyboard.press("Control+w");
  await (await app.dialog("Leave this page?")).getByRole("button", { name: "Leave" }).click();
  await until(() => expect(window.isClosed()).toBe(true));
});

test("a context menu opens once, at the pointer, and its selected item runs", async () => {
  const { page } = app;
  await visit(
    server.page(
      `<title>Note</title><body style="margin:0"><textarea style="width:400px;height:300px" oninput="document.title = value">One</textarea>`,
    ),
    "Note",
  );
  const picture = pictureIn(page);
  const place = (await picture.boundingBox())!;
  await picture.click({ position: { x: 100, y: 60 }, button: "right" });
  // The menu is a window of its own, so it appears among the context's pages. `until` repeats the
  // search while it throws.
  const menu = await until(() => {
    const found = page
      .context()
      .pages()
      .find((item) => item.url().startsWith("http://velmo-host.localhost/"));
    if (!found) throw new Error("The menu did not open.");
    return found;
  });
  await menu.getByRole("menuitem", { name: "Reload" }).waitFor();
  const [left, top] = (await page.evaluate("[screenX, screenY]")) as [number, number];
  // The window's position, plus the canvas's place in it, plus the click's position on the canvas.
  // A canvas at 800, 90 in a window at 0, 0 gives 900, 150. The place can be fractional, hence the
  // rounding.
  const pressed = [left + place.x + 100, top + place.y + 60].map(Math.round);
  await until(async () => expect(await menu.evaluate("[screenX, screenY]")).toEqual(pressed));
  // Equal left edges for all items leave a single value in the set, so the items are aligned.
  const lefts = await menu.getByRole("menuitem").evaluateAll((items) => items.map((item) => item.getBoundingClientRect().left));
  expect(new Set(lefts).size).toBe(1);
  await menu.getByRole("menuitem", { name: "Select All" }).click();
  await until(() => expect(menu.isClosed()).toBe(true));
  // With everything selected, "Two" replaces "One". Typed behind the old text it would give
  // "OneTwo", which the pattern below rejects.
  await page.keyboard.type("Two");
  await panel().getByRole("tab", { name: /^Two/ }).waitFor();
});
