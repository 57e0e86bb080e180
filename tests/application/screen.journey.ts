/*
 * Runs the application on a virtual X display and checks what only a real screen shows: window
 * size, position, the missing browser toolbar and the shared clipboard. The display is started
 * once before the tests, and each test passes its number on as DISPLAY. The first two tests
 * measure from inside the page, where outer and inner sizes are comparable. The last one points
 * DISPLAY at an unusable number and looks at the exit code and the error text instead.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { copyBuild, launch, newHome, until } from "../launch.ts";

let screen: ChildProcess;
/**
 * Holds the printed number with its line break, so users of it have to trim it.
 */
let display = "";

beforeAll(async () => {
  // Xvfb chooses a free display number and prints it.
  screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"]);
  screen.stdout!.on("data", (chunk) => (display += chunk));
  // The line break proves that the number is complete: with only "9" of "99\n" read so far, the
  // pattern doesn't match yet.
  await until(() => expect(display).toMatch(/^\d+\n/), 30_000);
});
afterAll(() => {
  screen?.kill();
});

test("on a display, the window shows only the studio, and its position and size are restored", async () => {
  const env = { DISPLAY: `:${display.trim()}` };
  const app = await launch({ env });
  const size = "[innerWidth, innerHeight, outerWidth, outerHeight]";
  // Equal inner and outer sizes mean that no toolbar or frame takes any space.
  await until(async () => expect(await app.page.evaluate(size)).toEqual([1280, 840, 1280, 840]));

  const session = await app.page.context().newCDPSession(app.page);
  // Chromium's initial empty page is not in the history.
  await until(async () => expect((await session.send("Page.getNavigationHistory")).entries.length).toBe(1));
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: { left: 120, top: 60, width: 1000, height: 700 } });
  const note = join(app.home, "config/Velmo Test/window-state.json");
  const saved = { x: 120, y: 60, width: 1000, height: 700, isMaximized: false };
  // Reading throws as long as the file is missing or incomplete, which counts as one more failed
  // attempt.
  await until(() => expect(JSON.parse(readFileSync(note, "utf8"))).toEqual(saved));
  await app.stop();

  // The same home folder makes this start find the state that the first run saved.
  const again = await launch({ env, home: app.home });
  await until(async () => expect(await again.page.evaluate(size)).toEqual([1000, 700, 1000, 700]));
  expect(await again.page.evaluate("[screenX, screenY]")).toEqual([120, 60]);
  await again.stop();
});

test("new windows have no browser toolbar, are centred, and use the desktop's clipboard", async () => {
  const env = { ...process.env, DISPLAY: `:${display.trim()}` };
  const key = `sk-or-${"k".repeat(40)}`;
  // This separate browser has to stay open until the question has appeared, because on X11 the
  // program that copied a text also hands it out.
  const elsewhere = await chromium.launch({ executablePath: "/usr/bin/chromium", headless: false, args: ["--no-sandbox"], env });
  const page = await elsewhere.newPage();
  await page.setContent(`<input value="${key}">`);
  await page.locator("input").selectText();
  expect(await page.evaluate(() => document.execCommand("copy"))).toBe(true);

  const app = await launch({ env: { DISPLAY: env.DISPLAY } });
  await app.page.getByLabel("Username or email").waitFor();
  // Centres are compared in steps of ten pixels, which hides small differences: a window at 120,
  // 60 of 1000 by 700 has its centre at 620, 410 and gives [62, 41].
  const place = (window: Page) =>
    window.evaluate(() => ({
      strips: outerHeight - innerHeight,
      middle: [Math.round((screenX + outerWidth / 2) / 10), Math.round((screenY + outerHeight / 2) / 10)],
    }));
  const own = await place(app.page);
  const menu = await app.menu();
  await until(async () => expect(await place(menu)).toEqual(own));
  await menu.getByRole("menuitem", { name: "Use OpenRouter Key from Clipboard…" }).click();
  const question = await app.dialog("Use the OpenRouter key on the clipboard for AI chat?");
  await until(async () => expect(await place(question)).toEqual(own));
  await question.getByRole("button", { name: "Cancel" }).click();
  await elsewhere.close();

  // Waiting starts before the click, or the new page could open unnoticed.
  const [terms] = await Promise.all([
    app.page.context().waitForEvent("page"),
    app.page.getByRole("link", { name: "Terms", exact: true }).click(),
  ]);
  await terms.getByRole("heading", { name: "Terms of Service" }).waitFor();
  expect((await place(terms)).strips).toBe(0);
  await app.stop();
});

test("with an invalid display, the start fails with Chromium's error and says how to start without one", async () => {
  const { folder } = await copyBuild();
  const home = newHome();
  const child = spawn(process.execPath, [join(folder, "main.host.js")], {
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: join(home, "config"), DISPLAY: ":4711" },
  });
  let text = "";
  child.stderr.on("data", (chunk) => (text += chunk));
  expect(await new Promise((resolve) => child.once("exit", resolve))).toBe(1);
  expect(text).toMatch(/Chromium did not start. It said: .*DISPLAY/);
  expect(text).toContain("DISPLAY= npm start");
});
