/*
 * Drives the side panel of one launched app through Playwright: its size, its tabs and what they
 * hold, and the shortcuts that open and close them. The tests share the app, its window and one
 * signed-in person, so they run in order, and what one leaves behind is where the next begins. The
 * canvas test, for example, starts from the empty panel that the first test leaves open. Most
 * checks poll with until or waitFor, because the interface changes some time after a key press or
 * click.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { WORKBENCH_KEY } from "../../app/web/studio/workbench/workbench.ts";
import { newPerson, signIn } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { openNewTask } from "../new-task.ts";
import { startPageServer } from "../page-server.ts";

declare const velmoDesktop: VelmoDesktop;

let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;
/**
 * Kept outside the launch call because the canvas test reads its saved picture from the Downloads
 * folder in here.
 */
const home = newHome();
beforeAll(async () => {
  app = await launch({ home });
  person = await newPerson(app, "ada");
  await signIn(app, person.token);
});

const panel = (page: Page) => page.getByRole("region", { name: "Side panel" });
/**
 * Without exact, Playwright matches part of a name, and "Canvas" would also find "Close Canvas".
 */
const button = (page: Page, name: string) => panel(page).getByRole("button", { name, exact: true });
const tab = (page: Page, name: string) => panel(page).getByRole("tab", { name });
/**
 * A panel that isn't visible has no box, so this throws then, and until has to try again.
 */
const widthOf = async (page: Page) => Math.round((await panel(page).boundingBox())!.width);

/** The opacity of the visible canvas at a point; 0 without paint. */
const paintAt = (page: Page, x: number, y: number) =>
  panel(page)
    .locator("canvas:visible")
    .evaluate(
      (canvas: HTMLCanvasElement, [x, y]) =>
        canvas.getContext("2d")!.getImageData(x! * devicePixelRatio, y! * devicePixelRatio, 1, 1).data[3],
      [x, y],
    );
/**
 * Points count from the top left corner of the visible canvas. The button goes down at the first
 * point and is released at the last, so a single point makes a dot.
 */
async function draw(page: Page, ...points: [number, number][]) {
  const { x, y } = (await panel(page).locator("canvas:visible").boundingBox())!;
  const [first, ...rest] = points;
  await page.mouse.move(x + first![0], y + first![1]);
  await page.mouse.down();
  for (const [right, down] of rest) await page.mouse.move(x + right, y + down, { steps: 4 });
  await page.mouse.up();
}

test("the panel opens with its shortcut, keeps its size, and Reset layout restores the default", async () => {
  const { page } = app;
  await page.keyboard.press("Control+Shift+Backslash");
  await tab(page, "New tab").waitFor();
  await page.keyboard.press("Control+Shift+Backslash");
  await panel(page).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Open side panel" }).click();

  const handle = page.getByRole("separator", { name: "Resize the panel" });
  // Takes the target as an x position in the window. The handle's box is read anew for each drag,
  // since the one before has moved it.
  const dragTo = async (x: number) => {
    const box = (await handle.boundingBox())!;
    await page.mouse.move(box.x + box.width / 2, 400);
    await page.mouse.down();
    await page.mouse.move(x, 400, { steps: 4 });
    await page.mouse.up();
  };
  const window = await page.evaluate(() => innerWidth);
  // The panel sits at the right edge, so dragging to x asks for a width of window - x. In a window
  // 1200 wide, x = 10 asks for 1190 and is held at 62%, which is 744. The second drag asks for 20
  // and gets the minimum of 360, and the third lies between the limits and is taken as it is.
  for (const [x, width] of [
    [10, Math.round(window * 0.62)],
    [window - 20, 360],
    [window - 450, 450],
  ] as const) {
    await dragTo(x);
    await until(async () => expect(Math.abs((await widthOf(page)) - width)).toBeLessThanOrEqual(1), 3_000);
  }
  // The 450 of the last drag must come back after the reload; 560 is the default that Reset layout
  // then sets.
  await page.reload();
  await until(async () => expect(await widthOf(page)).toBe(450));
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").fill("Reset layout");
  await page.keyboard.press("Enter");
  await until(async () => expect(await widthOf(page)).toBe(560));
  // The current page, and then another one.
  for (const name of ["New task", "Library"]) {
    await button(page, "Expand panel").click();
    // The expanded panel hides the main area. Following a link must show it again, even when the
    // link leads to the page that is already open.
    await page.getByRole("main").waitFor({ state: "hidden" });
    await page.getByRole("link", { name }).click();
    await page.getByRole("main").waitFor();
  }
  await button(page, "Close New tab").click();
  await panel(page).getByText("Open something in the panel").waitFor();
});

test("a canvas survives switching tabs and a reload, and is deleted with its tab", async () => {
  const { page } = app;
  await button(page, "Canvas").click();
  await draw(page, [50, 60], [150, 60]);
  await button(page, "Highlighter").click();
  // A single press leaves a dot, which is measured 5 pixels below its centre.
  await draw(page, [200, 200]);
  // The pen is opaque at 255. The highlighter lets about 30% through to the alpha value, and a
  // precision of -1 accepts anything less than 5 away from 76.
  expect([await paintAt(page, 100, 60), await paintAt(page, 200, 205)]).toEqual([255, expect.closeTo(76, -1)]);
  await button(page, "Eraser").click();
  // Crosses the first line at its middle, (100, 60), which is the point measured next.
  await draw(page, [100, 40], [100, 80]);
  expect(await paintAt(page, 100, 60)).toBe(0);
  // The line's return is checked only after the switch of tabs below, so that check covers the
  // undo as well.
  await button(page, "Undo").click();

  await button(page, "Open in the panel").click();
  await page.getByRole("menuitem", { name: "Canvas" }).click();
  await panel(page).getByText("Draw anything here").waitFor();
  await tab(page, "Canvas").first().click();
  await until(async () => expect(await paintAt(page, 100, 60)).toBe(255));
  await page.reload();
  await until(async () => expect(await paintAt(page, 100, 60)).toBe(255));

  const kept = () => page.evaluate(() => Object.keys(localStorage).filter((key) => key.startsWith("velmo:canvas:")).length);
  // Two canvases are open but only one has a stored entry, because nothing was drawn on the
  // second.
  expect(await kept()).toBe(1);
  const close = () => button(page, "Close Canvas").first().click();
  await close();
  await panel(page).getByText("Draw anything here").waitFor();
  expect(await kept()).toBe(0);
  // A canvas that was closed by mistake can be restored.
  await page.getByRole("region", { name: "Notifications" }).getByRole("button", { name: "Undo" }).click();
  await until(async () => expect(await paintAt(page, 100, 60)).toBe(255));
  await button(page, "Save as PNG").click();
  await page.getByText(`Saved canvas.png`).waitFor();
  // A PNG file has these three letters in its second to fourth bytes, so this checks the content
  // and not just the file's name.
  expect(readFileSync(join(home, "Downloads/canvas.png")).subarray(1, 4).toString()).toBe("PNG");
  // The restored canvas is now the last tab: closing it brings up the one with nothing drawn.
  await tab(page, "Canvas").last().click({ button: "middle" });
  await panel(page).getByText("Draw anything here").waitFor();
  await tab(page, "Canvas").click({ button: "middle" });
  await panel(page).getByText("Open something in the panel").waitFor();
  expect(await kept()).toBe(0);
});

test("a video stays open while the panel is closed", async () => {
  const { page } = app;
  // Opens the panel only if needed, so the test doesn't depend on how the one before left it.
  if (!(await panel(page).isVisible())) await page.getByRole("button", { name: "Open side panel" }).click();
  await button(page, "Open in the panel").click();
  await page.getByRole("menuitem", { name: "Video" }).click();
  // The bytes are no playable video. The test looks only for the video element, not for playback.
  await page.getByLabel("Video file").setInputFiles({ name: "clip.mp4", mimeType: "video/mp4", buffer: Buffer.from("a video") });
  await panel(page).locator("video").waitFor();
  await page.keyboard.press("Control+Shift+Backslash");
  await panel(page).waitFor({ state: "hidden" });
  await page.getByRole("button", { name: "Open side panel" }).click();
  await panel(page).locator("video").waitFor();
  await button(page, "Close clip.mp4").click();
});

test("a download reports its path; Ctrl+W closes a tab but never the window", async () => {
  const { page } = app;
  await page.getByRole("link", { name: "New task" }).click();
  const server = await startPageServer();
  const address = () => page.getByRole("textbox", { name: "Search or address" });
  await button(page, "Browser").click();
  // The link covers the whole page, so a click anywhere on it starts the download.
  const link = "<a download=prices.csv href=data:text/csv,1 style='position:fixed;inset:0'>Prices</a>";
  // The address is typed but not yet entered. The navigation to "Tea" comes in between, and Enter
  // must still open the typed "Shop" address.
  await address().fill(server.page(`<title>Shop</title>${link}`));
  // The agent navigates the same tab at this moment.
  await page.evaluate(
    ([key, url]) => {
      // This function runs inside the page and can't see the test's constants, so the key and
      // address are passed in. The id of the active tab comes from the stored workbench state.
      const { activeId } = JSON.parse(localStorage.getItem(key!)!);
      return velmoDesktop.browser.navigate(activeId, url!);
    },
    [WORKBENCH_KEY, server.page("<title>Tea</title>")],
  );
  await tab(page, "Tea").waitFor();
  await page.keyboard.press("Enter");
  await tab(page, "Shop").waitFor();
  // Ctrl+W works in the page itself, and in the address bar of a new tab.
  const { x, y, width, height } = (await panel(page).boundingBox())!;
  // The middle of the panel lies on the page, so this click both starts the download and moves the
  // focus there for Ctrl+W.
  await page.mouse.click(x + width / 2, y + height / 2);
  await page.getByText("Saved prices.csv").waitFor();
  await page.keyboard.press("Control+w");
  await panel(page).getByText("Open something in the panel").waitFor();
  await button(page, "New tab").click();
  await page.locator("input:focus").waitFor();
  // The composer keeps the focus, also when the new tab page appears again.
  const message = page.getByRole("combobox", { name: "Message" });
  await message.press("Control+Shift+Backslash");
  await panel(page).waitFor({ state: "detached" });
  await message.press("Control+Shift+Backslash");
  await address().waitFor();
  // These keys go to whatever has the focus, so the text arrives in the composer only if the
  // reopened panel didn't take it.
  await page.keyboard.type("Hello");
  expect(await message.inputValue()).toBe("Hello");
  await address().press("Enter");
  await page.keyboard.press("Control+w");
  await panel(page).getByText("Open something in the panel").waitFor();
  server.close();

  await button(page, "Files").click();
  await button(page, "Open in the panel").click();
  await page.getByRole("menuitem", { name: "Canvas" }).click();
  await panel(page).locator("canvas:visible").click();
  await page.keyboard.press("Control+w");
  await tab(page, "Canvas").waitFor({ state: "detached" });
  // Closes the Files tab with no click in between, so the shortcut must still work after the
  // canvas that was clicked is gone.
  await page.keyboard.press("Control+w");
  await panel(page).getByText("Open something in the panel").waitFor();
  // One key press too many must not close anything else.
  await page.keyboard.press("Control+w");
  // Opening a canvas shows that the window and the panel are still there after the extra key
  // press.
  await button(page, "Canvas").click();
  await tab(page, "Canvas").waitFor();
});

test("Reset layout restores the width of a task's panel, which is on screen", async () => {
  const { page } = app;
  await openNewTask(page, "Tea");
  await page.getByRole("button", { name: "Show the panel" }).click();
  const handle = page.getByRole("separator", { name: "Resize the panel" });
  const width = () => handle.getAttribute("aria-valuenow");
  await handle.waitFor();
  // The default is read from the handle instead of being written here, so nothing may have resized
  // this panel earlier.
  const usual = await width();
  await handle.press("ArrowLeft");
  await until(async () => expect(await width()).not.toBe(usual));
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").fill("Reset layout");
  await page.keyboard.press("Enter");
  await until(async () => expect(await width()).toBe(usual));
});
