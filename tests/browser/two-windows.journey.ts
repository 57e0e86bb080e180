/** Two windows of the application, each with its own task and its own tabs in the side panel. */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { answer, launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer, type ToolCall } from "../model-server.ts";
import { newTask, openPageOf } from "../new-task.ts";
import { startPageServer } from "../page-server.ts";
import { takeScreenshot } from "../screenshots.ts";

/**
 * These exist in the page, not in the test process. The declarations only give types to the
 * callbacks that page.evaluate runs there; the second test puts heard on globalThis itself.
 */
declare const velmoDesktop: VelmoDesktop;
declare const heard: string[];

/**
 * Both launches use this one home, so the app started by the last test finds what the first run
 * stored.
 */
const home = newHome();
let app: Running;
let model: ModelServer;
let server: Awaited<ReturnType<typeof startPageServer>>;
let other: Page;
/**
 * Reads model.url at the moment of the call, so the model server has to be running before the
 * first start.
 */
const start = () => launch({ home, env: { VELMO_TEST_MODEL_URL: model.url } });

beforeAll(async () => {
  [model, server] = await Promise.all([startModelServer(), startPageServer()]);
  app = await start();
  const { token } = await newPerson(app, "ada");
  await signIn(app, token);
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  // Taken before the second window opens. The new window is then the page that is missing from
  // this list and has the first window's URL. While there is none, the callback throws and until
  // tries again.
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
  // Both tasks run at the same time, so their model requests can interleave. The turns are
  // therefore given per prompt with sayAbout, and the hotel's name in each prompt, form and answer
  // keeps the two apart.
  const [alder, birch] = await Promise.all(
    windows.map(async ({ page, hotel }) => {
      // The page writes what is typed into its own title. Typing "guest of Alder" makes the tab
      // "Alder for guest of Alder", so a tab's name tells which form received which text.
      const url = server.page(
        `<title>${hotel}</title><input aria-label="${hotel} guest" oninput="document.title = '${hotel} for ' + value">`,
      );
      const results: string[] = [];
      // Makes a turn that records the newest tool result and derives the next call from it. The
      // type call needs this, as its ref is known only once find has answered.
      const after = (next: (last: string) => ToolCall) => (request: { results: string[] }) => {
        results.push(request.results.at(-1)!);
        return { calls: [next(results.at(-1)!)] };
      };
      // From a find result that contains "ref_12", the type call gets "ref_12". Without a match
      // the whole result is passed as the ref.
      model.sayAbout(
        `Book the ${hotel}.`,
        { calls: [tool("tabs_create", { url })] },
        after(() => tool("find", { query: `${hotel} guest` })),
        after((read) => tool("type", { ref: read.match(/ref_\d+/)?.[0] ?? read, text: `guest of ${hotel}` })),
        ({ results: all }) => {
          // Records the result of the type call, which makes it the last entry, the one that the
          // assertions below read.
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
  // Exactly one tab in each window shows that neither agent opened its page in the other window as
  // well.
  await until(async () =>
    expect([await tabNames(app.page), await tabNames(other)]).toEqual([
      ["Alder for guest of Alder"],
      ["Birch for guest of Birch"],
    ]),
  );
  await takeScreenshot(other, "second window");
});

test("links and picks in a Preview, and a server's sites, stay in the window where they were opened", async () => {
  // The link fills the top 50 pixels of the Preview, whose body has no margin. A click 20 pixels
  // inside the rectangle, at 520,120 in the window, therefore hits the link.
  const rect = { x: 500, y: 100, width: 300, height: 400 };
  const url = server.page(
    '<body style="margin:0"><a href="https://outside.example/" style="display:block;height:50px">Outside</a>',
  );
  // Each window gets its own list of the links opened and the elements picked that it was told
  // about. An event that reaches the wrong window shows up in the wrong list.
  for (const page of [app.page, other]) {
    await page.evaluate(() => {
      const heard: string[] = [];
      Object.assign(globalThis, { heard });
      velmoDesktop.browser.onOpened(({ url }) => heard.push(url));
      velmoDesktop.picker.onPicked((picked) => heard.push(picked.ok ? (picked.pick?.tag ?? "nothing") : picked.error));
    });
  }
  const told = () => Promise.all([app.page, other].map((page) => page.evaluate(() => heard)));
  await other.evaluate(([rect, url]) => velmoDesktop.local.showPreview(rect, url, 1), [rect, url] as const);
  const preview = await until(async () => {
    const found = await app.pagesOf("memory");
    return found.find((page) => page.url() === url) ?? Promise.reject(new Error("The Preview isn't shown."));
  });
  await preview.getByText("Outside").waitFor();
  expect(await other.evaluate(() => velmoDesktop.picker.start())).toEqual({ ok: true });
  // The picker has to be active in the Preview before the click, or the click would follow the
  // link instead of picking it.
  await until(async () => expect(await preview.evaluate("document.documentElement.style.cursor")).toBe("crosshair"));
  await other.mouse.click(rect.x + 20, rect.y + 20);
  await until(async () => expect(await told()).toEqual([[], ["a"]]));
  // The same point again, now that the pick is over: this time the click opens the link. The first
  // click added only "a", so picking an element doesn't follow it.
  await other.mouse.click(rect.x + 20, rect.y + 20);
  // In this window, the Preview covers the question.
  await answer(app.page.getByRole("button", { name: "Allow", exact: true }));
  await until(async () => expect(await told()).toEqual([[], ["a", "https://outside.example/"]]));
  // The opened link left a tab in this window. It is closed here because the last test counts the
  // tabs: one hotel and two new ones per window, six in all.
  await other.evaluate(() => velmoDesktop.local.hidePreview());
  await panel(other)
    .getByRole("button", { name: /^Close .*outside/ })
    .click();

  // If saving fails, the error text is returned in place of the host's id.
  const [shop, club] = await other.evaluate(async () => {
    const save = async (name: string) => {
      const previewUrl = `https://${name}.example/`;
      const server = { name, previewUrl, host: "127.0.0.1", username: "me", role: "dev", auth: { type: "agent" } };
      const saved = await velmoDesktop.remote.save(null, server);
      return saved.ok ? saved.host.id : saved.error;
    };
    return [await save("shop"), await save("club")] as const;
  });
  // Gives the host shown in the first window and then in the other, with undefined for a window
  // that shows no site.
  const shown = () =>
    Promise.all([app.page, other].map((page) => page.evaluate(async () => (await velmoDesktop.remote.previewState())?.hostName)));
  await other.evaluate((id) => velmoDesktop.remote.showSite(id, "https://shop.example/"), shop);
  expect(await shown()).toEqual([undefined, "shop"]);
  // The agent shows a page in the window of its task.
  await app.page.evaluate((id) => velmoDesktop.remote.showSite(id, "https://club.example/"), club);
  const agent = async (page: Page, text: string, args: Record<string, unknown>) => {
    // The second turn is used after the tool call has returned, so once its text is visible, the
    // preview has been changed.
    model.sayAbout(text, { calls: [{ name: "velmo_remote_preview", args }] }, { text: `${text} Done.` });
    const message = page.getByRole("textbox", { name: "Message" });
    await message.fill(text);
    await message.press("Enter");
    await page.getByText(`${text} Done.`).waitFor();
  };
  await agent(other, "Show the club.", { host: "club" });
  expect(await shown()).toEqual(["club", "club"]);
  // Both windows show the same host now. Closing it for the task in the other window must leave it
  // open in the first.
  await agent(other, "Close the page.", { host: "club", close: true });
  expect(await shown()).toEqual(["club", undefined]);
});

test("after a restart, the first window has the tabs of both, and sites stay signed in", async () => {
  const site = server.page("<title>Club</title><script>document.title = document.cookie || 'Signed out'</script>");
  // The cookie is set only while localStorage.visited is empty, which means on the first visit.
  // After the restart this page can't sign in again, so the cookie must have been kept, although
  // it has no expiry and is a session cookie.
  const signInPage = server.page(
    "<title>Sign in</title><script>localStorage.visited ??= document.cookie = 'member=ada'</script>",
  );
  const openTab = async (page: Page, url: string) => {
    await panel(page).getByRole("button", { name: "New tab" }).click();
    await page.getByRole("textbox", { name: "Search or address" }).fill(url);
    await page.keyboard.press("Enter");
  };
  // Opened before the sign-in page, so this tab is named "Signed out" when the names are recorded.
  // The windows take turns opening tabs, yet the restored order is expected to be the first
  // window's tabs and then the other's.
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
  // The helpers read app when they are called and so use the new run. The variable other still
  // points to a window of the stopped one and can't be used from here on.
  app = await start();
  await until(async () => expect(await tabNames(app.page)).toEqual(before));
  // The restored tab still has its old name although the cookie exists. After the click its title
  // is computed from the cookie again and becomes "member=ada".
  await panel(app.page).getByRole("tab", { name: "Signed out" }).click();
  await panel(app.page).getByRole("tab", { name: "member=ada" }).waitFor();
  await takeScreenshot(app.page, "tabs after a restart");
});
