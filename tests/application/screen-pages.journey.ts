/** Web pages on a real display with a high resolution: the window streams them from another Chromium process. */
import { type ChildProcess, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { startPageServer } from "../page-server.ts";
import { engineOf, openTask } from "../running-engine.ts";

declare const velmoDesktop: VelmoDesktop;

let screen: ChildProcess;
let display = "";
let app: Running;
let model: ModelServer;
let server: Awaited<ReturnType<typeof startPageServer>>;

/**
 * Passing the `home` of an earlier run starts the app again on that run's data. The display number
 * and the model server must be ready first.
 */
const start = (home?: string) =>
  launch({
    ...(home && { home }),
    env: { DISPLAY: `:${display.trim()}`, VELMO_TEST_MODEL_URL: model.url },
    args: ["--force-device-scale-factor=2"],
  });

beforeAll(async () => {
  // With "-displayfd 1", Xvfb picks a free display and writes its number to standard output.
  screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "3200x2000x24", "-nolisten", "tcp"]);
  screen.stdout!.on("data", (chunk) => (display += chunk));
  // The line break marks the number as complete; without it, the "1" of "12" could be taken for
  // the display.
  await until(() => expect(display).toMatch(/^\d+\n/), 30_000);
  [server, model] = await Promise.all([startPageServer(), startModelServer()]);
  app = await start();
  const person = await newPerson(app, "ada");
  await signIn(app, person.token);
});
afterAll(() => {
  screen?.kill();
});

const pictureIn = (window: Page) => window.locator("canvas[data-velmo-view]");

test("signing in to a site in its own window works with a copied password, and text copied there can be pasted elsewhere", async () => {
  const { page } = app;
  // Created first, because the shop's markup contains this page's address. It calls `signedIn` on
  // its opener, so the sign-in works only if the new window stays linked to the shop.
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
  await panel.getByLabel("Address", { exact: true }).fill(shop);
  await panel.getByLabel("Address", { exact: true }).press("Enter");
  await panel.getByRole("tab", { name: "Shop" }).waitFor();
  const picture = pictureIn(page);
  // The canvas needs two pixels for each CSS pixel: 600 wide on the page means 1200 in the
  // picture. The tolerance of 0.05 allows for rounded sizes.
  await until(async () =>
    expect(await picture.evaluate((canvas: HTMLCanvasElement) => canvas.width / canvas.clientWidth)).toBeCloseTo(2, 1),
  );

  // The wait for the new window begins along with the click, so the event cannot be missed.
  const [window] = await Promise.all([page.context().waitForEvent("page"), picture.click({ position: { x: 50, y: 25 } })]);
  await until(async () => expect(await window.title()).toBe("Sign in to Shop"));
  await pictureIn(window).click({ position: { x: 50, y: 20 } });
  await window.keyboard.press("Control+v");
  await window.keyboard.type("!");
  // The window closes before the key is released.
  await window.keyboard.press("Enter").catch(() => {});
  await until(() => expect(window.isClosed()).toBe(true));
  await panel.getByRole("tab", { name: "Hello Ada" }).waitFor();

  await picture.click({ position: { x: 250, y: 80 } });
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  // The copied text may reach the clipboard late, so the whole paste is repeated. Selecting
  // everything first makes each attempt replace the last one, and the short inner limit leaves
  // time for another.
  await until(async () => {
    await message.press("Control+a");
    const menu = await app.menu();
    await menu.getByRole("menuitem", { name: "Paste" }).click();
    await until(async () => expect(await message.inputValue()).toBe("Ada with my long password!"), 2_000);
  });
});

test("a draft that the person starts while the agent types in the same tab survives this, a reload and quitting", async () => {
  const { page } = app;
  // The page copies the letter into its title, so the tab's name shows what the text area holds.
  const url =
    server.page(`<title>Mail</title><html lang="en"><body style="margin:0"><input aria-label="Town" style="width:300px;height:40px;display:block">
    <textarea aria-label="Letter" style="width:300px;height:500px" oninput="document.title = value"></textarea>`);
  // The side panel is still open from the previous test. The variable changes after the restart,
  // and `putBack` then uses the new panel.
  let panel = page.getByRole("region", { name: "Side panel" });
  await panel.getByLabel("Address", { exact: true }).fill(url);
  await panel.getByLabel("Address", { exact: true }).press("Enter");
  await panel.getByRole("tab", { name: "Mail" }).waitFor();
  expect(await page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const letter = "Dear Bob, shall we meet at eight?";
  let written: Promise<void> = Promise.resolve();
  const said: string[] = [];
  // Holds back the model's last answer until `wasTold` is called, which keeps the agent's turn
  // open while the panel is checked.
  const { promise: told, resolve: wasTold } = Promise.withResolvers<void>();
  model.sayAbout(
    "I live in Wells.",
    { calls: [{ name: "velmo_browser_find", args: { query: "town" } }] },
    ({ results }) => {
      // Started but not awaited, so that the person types while the agent's own typing is carried
      // out. The 33 characters at 30 ms each take about one second.
      written = pictureIn(page)
        .click({ position: { x: 50, y: 300 } })
        .then(() => page.keyboard.type(letter, { delay: 30 }));
      // The field's reference, of the form "ref_12", comes out of the result of the search before.
      return { calls: [{ name: "velmo_browser_type", args: { ref: results.at(-1)!.match(/ref_\d+/)![0], text: "Wells" } }] };
    },
    ({ results }) => {
      said.push(results.at(-1)!);
      // The turn stays open until the tab shows who controls it.
      return { text: "Done.", until: told };
    },
  );
  // Measured before the agent starts, to compare once the bar is showing.
  const place = await pictureIn(page).boundingBox();
  await (await openTask(engineOf(app), app.home)).say("I live in Wells.");
  // The person's input before the agent's first action gives them control of the tab.
  await panel.getByText(/^(Velmo Code is working in|You have taken over) this tab\./).waitFor({ timeout: 60_000 });
  // A bar above the page must not shift the page under the pointer.
  expect(await pictureIn(page).boundingBox()).toEqual(place);
  wasTold();
  // If the person clicks into their letter at that moment, the agent's field loses the focus.
  const outcome = /^Typed 5|^The user has taken over this tab|^That field does not keep the focus/;
  await until(() => expect(said.join()).toMatch(outcome), 60_000);
  // A failed click or key press would surface here, and the letter is complete before the title is
  // compared.
  await written;
  await until(async () => expect(await panel.getByRole("tab", { selected: true }).textContent()).toContain(letter), 5_000);

  // The text returns only after the button is pressed. The tab taking the letter as its name again
  // proves that the page received it as input.
  const putBack = async () => {
    await panel.getByText("What you wrote here was kept.").waitFor();
    await panel.getByRole("button", { name: "Put text back" }).click();
    await panel.getByRole("tab", { name: letter }).waitFor();
  };
  await panel.getByRole("button", { name: "Reload" }).click();
  await putBack();
  await (await app.menu()).getByRole("menuitem", { name: "Quit" }).click();
  // A clean exit has to come first, since the stored file is read next and the same home is used
  // again.
  await until(() => expect(app.process.exitCode).toBe(0), 30_000);
  const stored = readFileSync(join(app.home, "config/Velmo Test/written-on-pages.json"), "utf8");
  // Something was stored, but the letter's words must not be readable in it. Comparing two
  // booleans keeps the file's content out of a failure message.
  expect([stored.length > 100, stored.includes("Bob")]).toEqual([true, false]);
  app = await start(app.home);
  panel = app.page.getByRole("region", { name: "Side panel" });
  // No address is entered after the restart, so the tab has to come back by itself along with the
  // kept text.
  await putBack();
});
