/** Pages of the web on a real, fine screen, where the window shows what lives in another Chromium. */
import { type ChildProcess, spawn } from "node:child_process";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { newPerson, signIn } from "./accounts.ts";
import { launch, type Running, until } from "./launch.ts";
import { startPageServer } from "./page-server.ts";

let screen: ChildProcess;
let display = "";
let app: Running;
let server: Awaited<ReturnType<typeof startPageServer>>;

beforeAll(async () => {
  screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "3200x2000x24", "-nolisten", "tcp"]);
  screen.stdout!.on("data", (chunk) => (display += chunk));
  await until(() => expect(display).toMatch(/^\d+\n/), 30_000);
  server = await startPageServer();
  app = await launch({ env: { DISPLAY: `:${display.trim()}` }, args: ["--force-device-scale-factor=2"] });
  const person = await newPerson(app, "ada");
  await signIn(app, person.token);
});
afterAll(() => {
  screen?.kill();
});

const pictureIn = (window: Page) => window.locator("canvas[data-velmo-view]");

test("a site is signed in to by its own window, with a copied password, and what is copied there can be pasted elsewhere", async () => {
  const { page } = app;
  const popup =
    server.page(`<title>Sign in to Shop</title><body style="margin:0"><input autofocus style="width:300px;height:40px">
    <script>onkeydown = ({ key }) => { if (key === "Enter") opener.signedIn(document.querySelector("input").value), close(); }</script>`);
  const shop = server.page(`<title>Shop</title><body style="margin:0">
    <button style="position:absolute;width:200px;height:50px" onclick="open('${popup}', 'w', 'width=500,height=400')">Sign in</button>
    <input id="who" style="position:absolute;top:60px;width:300px;height:40px">
    <script>signedIn = (password) => { who.value = "Ada with " + password; document.title = "Hello Ada"; }</script>`);
  const message = page.getByRole("combobox", { name: "Message" });
  await message.fill("my long password");
  await message.press("Control+a");
  await message.press("Control+c");

  await page.getByRole("button", { name: "Open side panel" }).click();
  const panel = page.getByRole("region", { name: "Side panel" });
  await panel.getByRole("button", { name: "Browser" }).click();
  await panel.getByLabel("Address").fill(shop);
  await panel.getByLabel("Address").press("Enter");
  await panel.getByRole("tab", { name: "Shop" }).waitFor();
  const picture = pictureIn(page);
  await until(async () =>
    expect(await picture.evaluate((canvas: HTMLCanvasElement) => canvas.width / canvas.clientWidth)).toBeCloseTo(2, 1),
  );

  const [window] = await Promise.all([page.context().waitForEvent("page"), picture.click({ position: { x: 50, y: 25 } })]);
  await until(async () => expect(await window.title()).toBe("Sign in to Shop"));
  await pictureIn(window).click({ position: { x: 50, y: 20 } });
  await window.keyboard.press("Control+v");
  await window.keyboard.type("!");
  // It closes before the key is up again.
  await window.keyboard.press("Enter").catch(() => {});
  await until(() => expect(window.isClosed()).toBe(true));
  await panel.getByRole("tab", { name: "Hello Ada" }).waitFor();

  await picture.click({ position: { x: 250, y: 80 } });
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  await until(async () => {
    await message.press("Control+a");
    const menu = await app.menu();
    await menu.getByRole("menuitem", { name: "Paste" }).click();
    await until(async () => expect(await message.inputValue()).toBe("Ada with my long password!"), 2_000);
  });
});
