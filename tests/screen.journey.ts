import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launch, until } from "./launch.ts";

let screen: ChildProcess;
let display = "";

beforeAll(async () => {
  // It picks a free number and tells it.
  screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"]);
  screen.stdout!.on("data", (chunk) => (display += chunk));
  await until(() => expect(display).toMatch(/^\d+\n/), 30_000);
});
afterAll(() => {
  screen?.kill();
});

test("on a screen, the window is the studio alone, at its size, and comes back where it was left", async () => {
  const env = { DISPLAY: `:${display.trim()}` };
  const app = await launch({ env });
  const size = "[innerWidth, innerHeight, outerWidth, outerHeight]";
  await until(async () => expect(await app.page.evaluate(size)).toEqual([1280, 840, 1280, 840]));

  const session = await app.page.context().newCDPSession(app.page);
  // The empty page that Chromium opens with is not one to go back to.
  await until(async () => expect((await session.send("Page.getNavigationHistory")).entries.length).toBe(1));
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: { left: 120, top: 60, width: 1000, height: 700 } });
  const note = join(app.home, "config/Velmo Test/window-state.json");
  const saved = { x: 120, y: 60, width: 1000, height: 700, isMaximized: false };
  await until(() => expect(JSON.parse(readFileSync(note, "utf8"))).toEqual(saved));
  await app.stop();

  const again = await launch({ env, home: app.home });
  await until(async () => expect(await again.page.evaluate(size)).toEqual([1000, 700, 1000, 700]));
  expect(await again.page.evaluate("[screenX, screenY]")).toEqual([120, 60]);
  await again.stop();
});
