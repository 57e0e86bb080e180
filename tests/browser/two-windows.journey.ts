/** Two windows of the application, each with its own task and its own tabs in the side panel. */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer, type ToolCall } from "../model-server.ts";
import { newTask, openPageOf } from "../new-task.ts";
import { startPageServer } from "../page-server.ts";
import { takeScreenshot } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

const home = newHome();
let app: Running;
let model: ModelServer;
let server: Awaited<ReturnType<typeof startPageServer>>;
let other: Page;
const start = () => launch({ home, env: { VELMO_TEST_MODEL_URL: model.url } });

beforeAll(async () => {
  [model, server] = await Promise.all([startModelServer(), startPageServer()]);
  app = await start();
  const { token } = await newPerson(app, "ada");
  await signIn(app, token);
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  const before = pages();
  await app.page.evaluate(() => velmoDesktop.openWindow("/"));
  other = await until(() => {
    const found = pages().find((page) => !before.includes(page) && page.url() === app.page.url());
    if (!found) throw new Error("No second window opened.");
    return found;
  });
});

const panel = (page: Page) => page.getByRole("region", { name: "Side panel" });
const tabNames = (page: Page) => panel(page).getByRole("tab").allInnerTexts();
const tool = (name: string, args: Record<string, unknown>): ToolCall => ({ name: `velmo_browser_${name}`, args });

test("each agent fills in the form in the window that shows its task", async () => {
  const windows = [
    { page: app.page, hotel: "Alder" },
    { page: other, hotel: "Birch" },
  ];
  const [alder, birch] = await Promise.all(
    windows.map(async ({ page, hotel }) => {
      const url = server.page(
        `<title>${hotel}</title><input aria-label="${hotel} guest" oninput="document.title = '${hotel} for ' + value">`,
      );
      const results: string[] = [];
      const after = (next: (last: string) => ToolCall) => (request: { results: string[] }) => {
        results.push(request.results.at(-1)!);
        return { calls: [next(results.at(-1)!)] };
      };
      model.sayAbout(
        `Book the ${hotel}.`,
        { calls: [tool("tabs_create", { url })] },
        after(() => tool("find", { query: `${hotel} guest` })),
        after((read) => tool("type", { ref: read.match(/ref_\d+/)?.[0] ?? read, text: `guest of ${hotel}` })),
        ({ results: all }) => {
          results.push(all.at(-1)!);
          return { text: `The ${hotel} is booked.` };
        },
      );
      const message = await openPageOf(page, (await newTask(page, hotel)).id);
      await message.fill(`Book the ${hotel}.`);
      await message.press("Enter");
      await page.getByText(`The ${hotel} is booked.`).waitFor();
      return results;
    }),
  );
  expect(alder!.at(-1)).toMatch(/^Typed .*"Alder for guest of Alder"/);
  expect(birch!.at(-1)).toMatch(/^Typed .*"Birch for guest of Birch"/);
  await until(async () =>
    expect([await tabNames(app.page), await tabNames(other)]).toEqual([
      ["Alder for guest of Alder"],
      ["Birch for guest of Birch"],
    ]),
  );
  await takeScreenshot(other, "second window");
});

test("after a restart, the first window has the tabs of both, and sites stay signed in", async () => {
  const site = server.page("<title>Club</title><script>document.title = document.cookie || 'Signed out'</script>");
  const signInPage = server.page(
    "<title>Sign in</title><script>localStorage.visited ??= document.cookie = 'member=ada'</script>",
  );
  const openTab = async (page: Page, url: string) => {
    await panel(page).getByRole("button", { name: "New tab" }).click();
    await page.getByRole("textbox", { name: "Search or address" }).fill(url);
    await page.keyboard.press("Enter");
  };
  await openTab(app.page, site);
  await panel(app.page).getByRole("tab", { name: "Signed out" }).waitFor();
  await openTab(other, server.page("<title>Cedar</title>"));
  await panel(other).getByRole("tab", { name: "Cedar" }).waitFor();
  await openTab(app.page, signInPage);
  await panel(app.page).getByRole("tab", { name: "Sign in" }).waitFor();
  await openTab(other, server.page("<title>Dogwood</title>"));
  await panel(other).getByRole("tab", { name: "Dogwood" }).waitFor();
  const before = [...(await tabNames(app.page)), ...(await tabNames(other))];
  expect(before).toHaveLength(6);

  await app.stop();
  app = await start();
  await until(async () => expect(await tabNames(app.page)).toEqual(before));
  await panel(app.page).getByRole("tab", { name: "Signed out" }).click();
  await panel(app.page).getByRole("tab", { name: "member=ada" }).waitFor();
  await takeScreenshot(app.page, "tabs after a restart");
});
