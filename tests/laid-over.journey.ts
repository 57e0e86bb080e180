import { type ChildProcess, spawn } from "node:child_process";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { freePort, until } from "./launch.ts";

const root = join(import.meta.dirname, "..");
let child: ChildProcess;
let browser: Browser;
let home: Page;
let over: Page;

beforeAll(async () => {
  await build({ configFile: join(root, "vite.config.ts"), mode: "laid-over" });
  for (const script of ["page-world.host.js", "on-screen.host.js", "views.host.js"]) {
    copyFileSync(join(root, "dist/app", script), join(root, "dist/contract", script));
  }
  const port = await freePort();
  child = spawn(process.execPath, [join(root, "dist/contract/laid-over.js"), `--remote-debugging-port=${port}`], {
    env: { ...process.env, DISPLAY: "" },
    stdio: ["pipe", "pipe", "inherit"],
  });
  let text = "";
  child.stdout!.on("data", (chunk) => (text += chunk));
  await until(() => expect(text).toContain("ready"), 40_000);
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const pages = browser.contexts().flatMap((context) => context.pages());
  for (const page of pages) {
    if (await page.locator("#home").count()) home = page;
    else if ((await page.title()) === "Over") over = page;
  }
});
afterAll(async () => {
  await browser?.close();
  child?.kill();
});

/** The colour at a place of a picture of the window's page, as a person would see it. */
async function colourAt(x: number, y: number) {
  const picture = (await home.screenshot()).toString("base64");
  return home.evaluate(
    async ([picture, x, y]) => {
      const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${picture}`)).blob());
      const canvas = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
      canvas.drawImage(image, 0, 0);
      const [red, green, blue] = canvas.getImageData(x, y, 1, 1).data;
      return green! > 100 && red! < 30 && blue! < 30 ? "green" : red! > 240 && green! > 240 ? "white" : `${red},${green},${blue}`;
    },
    [picture, x, y] as const,
  );
}
const tell = (command: string) => child.stdin!.write(`${command}\n`);

test("a page laid over the window is part of its picture, wherever it is moved and whatever the window loads", async () => {
  await until(async () => expect(await colourAt(700, 300)).toBe("green"));
  expect(await colourAt(450, 300)).toBe("white");
  tell("move");
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
  expect(await colourAt(700, 300)).toBe("white");
  tell("hide");
  await until(async () => expect(await colourAt(450, 300)).toBe("white"));
  tell("show");
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
  await home.reload();
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
});

test("clicks, keys and the wheel reach it and not the window's own page", async () => {
  await home.mouse.click(100 + 70, 50 + 40);
  await until(async () => expect(await over.title()).toBe("Over pressed"));
  await home.mouse.click(100 + 60, 50 + 115);
  await home.keyboard.type("Hi there");
  await until(async () => expect(await over.locator("input").inputValue()).toBe("Hi there"));
  await home.keyboard.press("Control+k");
  await home.keyboard.press("Control+j");
  await home.keyboard.press("Control+a");
  await home.keyboard.press("Backspace");
  await until(async () => expect(await over.locator("input").inputValue()).toBe(""));
  expect(await over.title()).toBe("Over pressed j a");
  await home.mouse.wheel(0, 300);
  await until(async () => expect(await over.evaluate(() => scrollY)).toBe(300));
  expect(await home.evaluate("clicks")).toBe(0);
});
