/*
 * Starts a small program without a display, attaches to it over its debugging port, and checks
 * that a page laid over a window's page is drawn and operated as part of that window. The setup
 * finds both pages and shares them: `home` belongs to the window, `over` is the laid-over page.
 * Tests mostly send input and commands through the window's side, then poll a pixel of `home` or
 * the state of `over` for the effect. They depend on their order, since later ones use the
 * position and the emptied text field that earlier ones leave.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { freePort, until } from "../launch.ts";

const root = join(import.meta.dirname, "../..");
let child: ChildProcess;
let browser: Browser;
let home: Page;
let over: Page;

beforeAll(async () => {
  await build({ configFile: join(root, "vite.config.ts"), mode: "laid-over" });
  // The scripts must exist in dist/app by now, or the copy throws and no test runs.
  for (const script of ["page-world.host.js", "on-screen.host.js", "views.host.js", "choosers.host.js"]) {
    copyFileSync(join(root, "dist/app", script), join(root, "dist/contract", script));
  }
  const port = await freePort();
  // The empty DISPLAY overrides an inherited one. Standard input is a pipe because `tell` sends
  // its commands there.
  child = spawn(process.execPath, [join(root, "dist/contract/laid-over.js"), `--remote-debugging-port=${port}`], {
    env: { ...process.env, DISPLAY: "" },
    stdio: ["pipe", "pipe", "inherit"],
  });
  let text = "";
  // Output can arrive in pieces, so it is joined before the search for "ready".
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
  // Closing a browser attached over the debugging protocol only disconnects from it, so the
  // process is ended separately. The `?.` covers a setup that failed early.
  await browser?.close();
  child?.kill();
});

/** The colour of a pixel in a screenshot of the window's page. */
async function colourAt(x: number, y: number) {
  const picture = (await home.screenshot()).toString("base64");
  return home.evaluate(
    async ([picture, x, y]) => {
      const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${picture}`)).blob());
      const canvas = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
      canvas.drawImage(image, 0, 0);
      const [red, green, blue] = canvas.getImageData(x, y, 1, 1).data;
      // The limits accept rgb(0,128,0) as green. A colour that fits neither name comes back as
      // numbers, such as "116,0,200", so a failed check shows what was really there.
      return green! > 100 && red! < 30 && blue! < 30 ? "green" : red! > 240 && green! > 240 ? "white" : `${red},${green},${blue}`;
    },
    [picture, x, y] as const,
  );
}
const tell = (command: string) => child.stdin!.write(`${command}\n`);

test("an overlaid page is part of the window's image, wherever it moves and whatever the window loads", async () => {
  await until(async () => expect(await colourAt(700, 300)).toBe("green"));
  expect(await colourAt(450, 300)).toBe("white");
  tell("move");
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
  expect(await colourAt(700, 300)).toBe("white");
  tell("hide");
  await until(async () => expect(await colourAt(450, 300)).toBe("white"));
  tell("show");
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
  // The reload throws away the window's document, yet the laid-over page has to reappear without
  // another command.
  await home.reload();
  await until(async () => expect(await colourAt(450, 300)).toBe("green"));
});

test("after a busy phase the window shows the newest frame, and the page sets its own cursor", async () => {
  // Not awaited here on purpose: the loop has to block the window's page for 800 ms while the
  // other page goes on changing colour.
  const busy = home.evaluate(() => {
    for (const end = Date.now() + 800; Date.now() < end; );
  });
  await over.evaluate(async () => {
    for (let shade = 0; shade < 30; shade++) {
      document.body.style.background = `rgb(${shade * 4},0,200)`;
      await new Promise(requestAnimationFrame);
    }
    // The last shade is rgb(116,0,200), so a window stuck on an older frame would show blue
    // instead of white.
    document.body.style.background = "white";
  });
  await busy;
  await until(async () => expect(await colourAt(450, 300)).toBe("white"), 3_000);
  await over.evaluate(() => (document.body.style.background = "rgb(0,128,0)"));
  await until(async () => expect(await colourAt(450, 300)).toBe("green"), 3_000);

  const pointer = () =>
    home.evaluate(() => {
      const { title, style } = document.querySelector<HTMLElement>("canvas[data-velmo-view]")!;
      return [title, style.cursor];
    });
  // Points count from the laid-over page's corner at 100,50, so the first lands at 365,210. The
  // second expects an empty title, which proves that the tip is cleared once the pointer moves on.
  for (const [x, y, shown] of [
    [265, 160, ["A tip", "text"]],
    [60, 115, ["", "text"]],
    [60, 250, ["", "default"]],
  ] as const) {
    await home.mouse.move(100 + x, 50 + y);
    await until(async () => expect(await pointer()).toEqual(shown));
  }
});

test("clicks, keys and scrolling reach the overlaid page and not the window's own page", async () => {
  await home.mouse.click(100 + 70, 50 + 40);
  await until(async () => expect(await over.title()).toBe("Over pressed"));
  await home.mouse.click(100 + 60, 50 + 115);
  await home.keyboard.type("Hi there");
  await until(async () => expect(await over.locator("input").first().inputValue()).toBe("Hi there"));
  await home.keyboard.press("Control+k");
  await home.keyboard.press("Control+j");
  await home.keyboard.press("Control+a");
  await home.keyboard.press("Backspace");
  await until(async () => expect(await over.locator("input").first().inputValue()).toBe(""));
  // The title records j and a but not k. Control+a also kept its normal effect, as Backspace
  // emptied the whole field.
  expect(await over.title()).toBe("Over pressed j a");
  await home.mouse.wheel(0, 300);
  await until(async () => expect(await over.evaluate(() => scrollY)).toBe(300));
  expect(await home.evaluate("clicks")).toBe(0);
});

test("selects, date pickers, colour pickers and file inputs work in the overlaid page", async () => {
  await over.evaluate(() => scrollTo(0, 0));
  const click = (x: number, y: number) => home.mouse.click(100 + x, 50 + y);
  const holds = (field: string, value: string | RegExp) =>
    until(async () => expect(await over.locator(field).inputValue()).toMatch(value));
  await click(300, 35);
  // The second option of the open select list.
  await click(280, 50 + 2 + 4 + 24 + 12);
  await holds("select", "Two");
  await home.keyboard.press("F4");
  await home.keyboard.press("ArrowUp");
  await home.keyboard.press("Enter");
  await holds("select", "One");
  // The calendar icon in the field, then the first Monday of the month.
  await click(250 + 118, 75);
  await click(180, 170);
  await holds("[type=date]", "2026-12-07");
  await click(275, 115);
  await click(200, 170);
  // The exact colour under the pointer is left open; the pattern only rejects black, a colour
  // field's default.
  await holds("[type=color]", /^#(?!000000)/);

  await click(60, 160);
  // The file dialog is a page of its own. Rejecting while it is absent makes `until` try again,
  // and the found page becomes the result.
  const dialog = await until(() => {
    const pages = browser.contexts().flatMap((context) => context.pages());
    return pages.find((page) => page.url().startsWith("http://velmo-host.localhost/")) ?? Promise.reject(new Error("No dialog."));
  });
  await dialog.getByLabel("Path").last().fill(join(root, "package.json"));
  await dialog.getByRole("button", { name: "Open" }).click();
  await holds("[type=file]", /package\.json$/);
});

test("dead keys and IME compositions reach the overlaid page", async () => {
  await home.mouse.click(100 + 60, 50 + 115);
  const keyboard = await home.context().newCDPSession(home);
  await keyboard.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
  await until(async () => expect(await over.locator("input").first().inputValue()).toBe("に"));
  // Committing replaces the unfinished "に", so the field must hold "日本" and not "に日本".
  await keyboard.send("Input.insertText", { text: "日本" });
  await until(async () => expect(await over.locator("input").first().inputValue()).toBe("日本"));
  await home.keyboard.insertText("é");
  await home.keyboard.type("t");
  await until(async () => expect(await over.locator("input").first().inputValue()).toBe("日本ét"));
});
