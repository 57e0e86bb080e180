/*
 * Checks the Preview, a page that the desktop app lays over its own window, through a launched app
 * and small HTTP servers. The first tests call the bridge directly with a rectangle, a URL and a
 * start number and look at the resulting pages; the task tests use the interface and a project
 * whose dev server is really started. The app, the port, the server and the counter of page loads
 * are shared, and pages and permissions carry over between tests, so their order matters. The last
 * test replaces the shared app with a second launch on the same home folder.
 */
import { createSocket } from "node:dgram";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { Picked, Rectangle } from "../../app/bridge/records.ts";
import { newPerson, signIn } from "../accounts.ts";
import { answer, freePort, goTo, launch, type Running, until } from "../launch.ts";
import { newTaskIn, pickFolder } from "../new-task.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

/**
 * These names exist in the window's page and not in the test process, so they can be used just
 * inside functions passed to evaluate. The two arrays are created in beforeAll and are gone once
 * that page is loaded again.
 */
declare const velmoDesktop: VelmoDesktop;
declare const picked: Picked[];
declare const besides: string[];

/**
 * Each element serves a case below: the two spaces in “Save  it” have to be reduced to one, the id
 * “twice” isn't unique, and the link “both” tries to open its target in two ways with one click.
 * The script records events in the capture phase on the document, before handlers of the elements
 * themselves run.
 */
const PAGE = `<!doctype html><title>Shop</title><style>body{margin:0}#far{position:absolute;top:400px}</style>
<input placeholder="Name" style="position:absolute;top:200px">
<button id="save" class="btn container card" onclick="this.after('Saved')" style="position:absolute;left:20px;top:20px;width:100px;height:40px">Save  it</button>
<a href="/more" style="position:absolute;top:80px">more</a>
<a href="https://outside.example/a" style="position:absolute;top:100px">outside</a>
<a href="/away" style="position:absolute;top:120px">away</a>
<a href="https://outside.example/b" target="_blank" onclick="location = this.href" style="position:absolute;top:140px">both</a>
<a href="file:///etc/passwd" target="_blank" style="position:absolute;top:160px">file</a>
<div id="twice"></div><div id="twice"><p class="css-1a2b hero">One</p><p class="css-1a2b hero">Two</p></div>
<form><input name="email"><span data-testid="total">Total</span></form>
<div style="position:absolute;top:240px"><button disabled name="later">Not yet</button><iframe srcdoc="<p>Inside</p>" width="200" height="100"></iframe></div>
<script>clicks = []; for (const type of ["pointerdown", "mousedown", "mouseup", "click", "keydown"])
document.addEventListener(type, () => clicks.push(type), true)</script>`;

let app: Running;
let server: Server;
let port: number;
let loads = 0;
const RECT = { x: 600, y: 100, width: 500, height: 600 };

/**
 * Starts a new server on the shared port, so the previous one has to be closed first. Requests for
 * “/” alone are counted, which keeps /away and other paths such as an icon out of the number of
 * loads.
 */
const listen = () =>
  new Promise<void>((resolve) => {
    server = createServer(({ url }, response) => {
      if (url === "/away") return response.writeHead(302, { location: "https://outside.example/away" }).end();
      if (url === "/") loads++;
      response.writeHead(200, { "content-type": "text/html" }).end(PAGE);
    }).listen(port, "127.0.0.1", resolve);
  });

beforeAll(async () => {
  // The port is reserved by number only: nothing listens on it until the first test calls listen,
  // as that test begins with a failed load.
  port = await freePort();
  app = await launch();
  await app.page.evaluate(() => {
    const answers: Picked[] = [];
    Object.assign(globalThis, { picked: answers });
    velmoDesktop.picker.onPicked((answer) => answers.push(answer));
    const tabs: string[] = [];
    Object.assign(globalThis, { besides: tabs });
    // Openings that aren't attributed to the person are left out, so the list shows what came from
    // a click.
    velmoDesktop.browser.onOpened(({ url, person }) => person && tabs.push(new URL(url).pathname));
  });
});
afterAll(() => server?.close());

/**
 * The run number identifies a start of the app: the same number keeps a loaded page, and a new one
 * loads it again. The default URL is built at the time of the call and follows later changes of
 * port. evaluate takes a single argument, hence the tuple.
 */
const show = (run: unknown = 1, rect: Rectangle = RECT, url = `http://127.0.0.1:${port}/`) =>
  app.page.evaluate(([rect, url, run]) => velmoDesktop.local.showPreview(rect, url, run), [rect, url, run] as const);
const previewPages = () => app.pagesOf("memory");
const preview = () =>
  until(async (): Promise<Page> => {
    const page = (await previewPages()).find((item) => item.url().startsWith(`http://127.0.0.1:${port}`));
    if (!page) throw new Error("The app is not shown.");
    return page;
  });
/** The view's bounds in the window; null while it isn't shown. */
const place = () =>
  app.page.evaluate(() => {
    const box = document.querySelector("[data-velmo-view]")?.getBoundingClientRect();
    return box ? { x: box.x, y: box.y, width: box.width, height: box.height } : null;
  });

/** Waits for the overlay, which sets the page's cursor. */
const ready = (page: Page) =>
  until(async () => expect(await page.evaluate("document.documentElement.style.cursor")).toBe("crosshair"));

const urls = async () => (await previewPages()).map((page) => page.url());

let tries = 0;
test("the app is loaded once per start, and again if its server wasn't ready", async () => {
  // A repeated attempt gets 200 instead of 100, so the desktop app doesn't take it for a start
  // that it has already shown.
  const run = 100 * ++tries;
  // Left by a previous attempt of this test.
  server?.closeAllConnections();
  // close waits for open connections, which a browser keeps alive, so they are ended before it.
  // Without the wait, the port could still be in use when the test expects a failed load.
  if (server) await new Promise((resolve) => server.close(resolve));
  loads = 0;
  await show(run);
  await until(async () => expect(await place()).toEqual(RECT));
  // No server is running yet: the next call tries again.
  await until(async () => expect(await urls()).toContain("chrome-error://chromewebdata/"));
  await new Promise((resolve) => setTimeout(resolve, 500));
  await listen();
  // The run number is the same as for the failed load, so the number alone doesn't prevent another
  // try; a successful load does, as the count of 1 below shows.
  await show(run);
  const page = await preview();
  await page.getByPlaceholder("Name").fill("Ada");
  await app.page.evaluate(() => velmoDesktop.local.hidePreview());
  await until(async () => expect(await place()).toBe(null));
  await show(run);
  await show(run, { ...RECT, x: 700, width: 400 });
  await until(async () => expect(await place()).toEqual({ ...RECT, x: 700, width: 400 }));
  // The text would be lost in a new load, so it proves together with the counter that hiding,
  // showing and resizing kept the same page.
  expect(await page.getByPlaceholder("Name").inputValue()).toBe("Ada");
  expect(loads).toBe(1);
  await show(run + 1);
  await until(() => expect(loads).toBe(2));
  await app.page.evaluate(() => velmoDesktop.local.reloadPreview());
  await until(() => expect(loads).toBe(3));
});

test("a new start at the same URL shows no old page, but keeps stored data", async () => {
  let name = "First";
  // The worker stores “/” when it is installed and answers from its cache before it asks the
  // network. Together with the max-age of an hour below, there are two places from which an old
  // page could come.
  const worker = `oninstall = (event) => event.waitUntil(skipWaiting().then(() => caches.open("v1")).then((kept) => kept.add("/")));
onactivate = (event) => event.waitUntil(clients.claim());
onfetch = (event) => event.respondWith(caches.match(event.request).then((kept) => kept ?? fetch(event.request)));`;
  const pwa = createServer(({ url }, response) => {
    if (url === "/sw.js") return response.writeHead(200, { "content-type": "text/javascript" }).end(worker);
    const lasting = { "content-type": "text/html", "cache-control": "max-age=3600" };
    response.writeHead(200, lasting).end(`<title>PWA</title><h1>${name}</h1><a href="/">Home</a><a href="/about">About</a>`);
  });
  const address = `http://127.0.0.1:${await new Promise<number>((resolve) =>
    pwa.listen(0, "127.0.0.1", () => resolve((pwa.address() as AddressInfo).port)),
  )}/`;
  const shown = (text: string) =>
    until(async () => {
      const page = (await previewPages()).find((item) => item.url().startsWith(address));
      expect(await page?.innerText("h1")).toBe(text);
      return page as Page;
    });
  const register = (page: Page) =>
    page.evaluate(async () => {
      // The listener is added before the registration, so the event can't be missed. After it, the
      // worker answers the page's requests, which is the state that the next start has to deal
      // with.
      const controlled = new Promise((resolve) => navigator.serviceWorker.addEventListener("controllerchange", resolve));
      await navigator.serviceWorker.register("/sw.js");
      await controlled;
    });
  try {
    await show(11, RECT, address);
    const page = await shown("First");
    // The previous project's page was still loading when it was closed.
    await until(async () => expect((await urls()).filter((url) => url.startsWith(`http://127.0.0.1:${port}`))).toEqual([]));
    await page.evaluate(() => localStorage.setItem("note", "Milk"));
    await register(page);
    await page.getByText("About").click();
    await until(() => expect(page.url()).toBe(`${address}about`));
    // The server reads the name for each request, so a page that still says “First” after this
    // line must come from a cache.
    name = "Second";
    await show(12, RECT, address);
    await shown("Second");
    // Following links matters as well as the first load: both addresses were visited before the
    // new start and may be in a cache of their own.
    for (const link of ["About", "Home"]) {
      await page.getByText(link).click();
      await until(() => expect(page.url()).toBe(link === "Home" ? address : `${address}about`));
      await shown("Second");
    }
    // Reloading after an edit does the same.
    await register(page);
    name = "Third";
    await app.page.evaluate(() => velmoDesktop.local.reloadPreview());
    await shown("Third");
    await page.getByText("Home").click();
    await shown("Third");
    expect(await page.evaluate(() => localStorage.getItem("note"))).toBe("Milk");

    // Another project's page replaces this one immediately, even if it never finishes loading.
    const never = createServer(() => {});
    // This server accepts the request and never answers. The old page must therefore be closed by
    // the call itself and not by the arrival of the new one.
    await new Promise<void>((resolve) => never.listen(0, "127.0.0.1", resolve));
    await show(13, RECT, `http://127.0.0.1:${(never.address() as AddressInfo).port}/`);
    await until(() => expect(page.isClosed()).toBe(true));
    never.close();
    never.closeAllConnections();
  } finally {
    pwa.close();
    pwa.closeAllConnections();
  }
});

test("a wide page is scaled to fit a narrow panel, and a hanging one is replaced", async () => {
  // Hides the outer show and adds the layout width. With null, the page is laid out at the width
  // of the panel, as the last line of this test checks.
  const show = (run: number, layout: number | null, query = "") =>
    app.page.evaluate(([rect, url, run, layout]) => velmoDesktop.local.showPreview(rect, url, run, layout), [
      RECT,
      `http://127.0.0.1:${port}/${query}`,
      run,
      layout,
    ] as const);
  await show(2, 1280);
  await until(async () => expect(await (await preview()).evaluate(() => innerWidth)).toBe(1280));
  // Clicks in the window, at the position where the scaled page shows the button.
  const scale = RECT.width / 1280;
  // The scale is 500 / 1280 = 0.390625, so the point (60, 40) inside the button lies about 23 and
  // 16 pixels from the corner of the panel. A click that wasn't converted back to page coordinates
  // would miss the button.
  await app.page.mouse.click(RECT.x + 60 * scale, RECT.y + 40 * scale);
  await until(async () => expect(await (await preview()).getByText("Saved").count()).toBe(1));
  // The endless loop starts from a timer, so the script itself can still return. The result isn't
  // awaited, as the page may stop answering at any moment.
  void (await preview()).evaluate("setTimeout(() => { for (;;); })");
  await new Promise((resolve) => setTimeout(resolve, 500));
  // The app is restarted twice before the hang is detected.
  await show(3, null, "?first");
  await new Promise((resolve) => setTimeout(resolve, 500));
  await show(4, null, "?second");
  await until(async () => expect((await preview()).url()).toContain("?second"));
  await until(async () => expect(await (await preview()).evaluate(() => innerWidth)).toBe(RECT.width));
});

test("the Preview stays on local apps; one click on an external link opens one page", async () => {
  const page = await preview();
  const address = () => new URL(page.url()).pathname;
  const opened = () => app.page.evaluate(() => besides);
  // The order is part of the test: “away” leads to the host that was allowed for “both”, so no
  // question is expected for it.
  for (const [link, path, answer] of [
    // The URL may contain data, so the first link to a host needs permission, also after a refusal.
    ["outside", "/a", "Don’t allow"],
    ["both", "/b", "Allow"],
    // A redirect by the project's own server.
    ["away", "/away", null],
  ] as const) {
    // Clicks in the window, like a person.
    const { x, y } = (await page.getByText(link, { exact: true }).boundingBox())!;
    // The page is shown at full size here, so its coordinates can be added to the corner of the
    // panel without scaling.
    await app.page.mouse.click(RECT.x + x + 5, RECT.y + y + 5);
    if (answer) {
      const question = await until(() => app.dialog(/connect to outside\.example/));
      expect(await opened()).toEqual([]);
      await question.getByRole("button", { name: answer, exact: true }).click();
    }
    if (answer !== "Don’t allow") await until(async () => expect(await opened()).toContain(path));
    // Leaves time for a second opening from the same click, which would then appear in the list
    // checked below.
    await new Promise((resolve) => setTimeout(resolve, 600));
  }
  await page.getByText("file", { exact: true }).click();
  expect(address()).toBe("/");
  await page.getByText("more", { exact: true }).click();
  await until(() => expect(address()).toBe("/more"));
  // The refused link and the file link are missing, and “/b” appears once although the link used
  // both a new window and a navigation.
  expect(await opened()).toEqual(["/b", "/away"]);

  // Pop-ups without a click by the person open at most one external page.
  await page.evaluate("let ad = 0; setInterval(() => open(`https://outside.example/ad` + ad++), 600)");
  await until(async () => expect(await opened()).toHaveLength(3));
  // The timer fires about three more times in these two seconds, and none of those calls may add a
  // page.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(await opened()).toHaveLength(3);
});

describe("picking an element", () => {
  const start = () => app.page.evaluate(() => velmoDesktop.picker.start());
  // Takes the first result and empties the list, so a result can't be mistaken for that of the
  // next pick. An empty list rejects, which makes until ask again.
  const answer = () => until(() => app.page.evaluate(() => picked.splice(0)[0] ?? Promise.reject(new Error("Nothing yet."))));
  beforeEach(async () => {
    // The last start shown had the number 4, so the first call loads the page anew and thereby
    // ends its pop-up timer. Later calls find the number unchanged. The path is compared without
    // the query, since one of the tests adds one.
    await show(3);
    await until(async () => expect(new URL((await preview()).url()).pathname).toBe("/"));
  });

  test("returns the clicked element, and the page receives no click", async () => {
    const page = await preview();
    // Gives the address a query without loading the page, to check that the reported URL leaves it
    // out.
    await page.evaluate("history.replaceState(null, '', '?secret=1')");
    expect(await start()).toEqual({ ok: true });
    expect(await start()).toEqual({ ok: false, error: "Already picking an element." });
    await ready(page);
    // Clicks in the window, like a person.
    await app.page.mouse.click(RECT.x + 60, RECT.y + 40);
    expect(await answer()).toEqual({
      ok: true,
      source: "local",
      pick: {
        selector: "#save",
        tag: "button",
        id: "save",
        classes: ["btn", "container", "card"],
        text: "Save it",
        rect: { x: 20, y: 20, width: 100, height: 40 },
        url: `http://127.0.0.1:${port}/`,
        title: "Shop",
      },
    });
    expect(await page.evaluate("clicks")).toEqual([]);
    // An empty cursor joined with the type of a missing global gives “undefined”, so this one
    // comparison checks that the picker has removed both its style and its variable.
    expect(await page.evaluate("document.documentElement.style.cursor + typeof __velmoPickCancel")).toBe("undefined");
  });

  // The left side finds the element with Playwright, and the right side is the CSS selector that
  // the picker has to return. For the second paragraph, it uses neither the repeated id nor the
  // class “css-1a2b”, and tells the two apart by position.
  test.each([
    ["p >> nth=1", "p.hero:nth-of-type(2)"],
    ["form input", 'input[name="email"]'],
    ["span", 'span[data-testid="total"]'],
    // Neither element emits click events to the page.
    ["button:disabled", 'button[name="later"]'],
    ["iframe", "iframe"],
  ])("%s is found again by %s", async (target, selector) => {
    const page = await preview();
    await start();
    await ready(page);
    const { x, y, width, height } = (await page.locator(target).boundingBox())!;
    await page.mouse.click(x + width / 2, y + height / 2);
    expect(await answer()).toMatchObject({ pick: { selector } });
    // The selector must lead to one element; a match for several would make it useless for finding
    // the picked one.
    expect(await page.locator(selector).count()).toBe(1);
  });

  test("ends without a selection on Escape and on cancel at any time, and reports a page that was closed", async () => {
    const page = await preview();
    const nothing = { ok: true, pick: null, source: "local" };
    await start();
    await ready(page);
    await page.keyboard.press("Escape");
    expect(await answer()).toEqual(nothing);
    // Both calls are sent without waiting, so the cancel can arrive while the pick is still being
    // set up. It must still end with one empty result.
    await app.page.evaluate(() => Promise.all([velmoDesktop.picker.start(), velmoDesktop.picker.cancel()]));
    expect(await answer()).toEqual(nothing);
    await start();
    await ready(page);
    // Loading the page removes the overlay along with the document, so the pick has to end with an
    // error instead of waiting for a click that can't come.
    await page.reload();
    expect(await answer()).toMatchObject({ ok: false, error: "The pick ended: the page was left or loaded again." });
    await app.page.evaluate(() => velmoDesktop.local.hidePreview());
    expect(await start()).toEqual({ ok: false, error: "There is no page in the Preview to pick from." });
  });
});

describe("the Preview of a task", () => {
  const button = (name: string) => app.page.getByRole("button", { name, exact: true });
  const surface = () => app.page.locator("[data-preview-surface]").boundingBox();
  // The view is not part of the panel's HTML, so its bounds have to be compared with the element
  // that reserves the space for it. They follow with a delay, hence the repeated check.
  const inPlace = () => until(async () => expect(await place()).toEqual(await surface()));
  /** Clicks an item of the "…" menu. */
  const fromMenu = async (name: string) => {
    await button("More for the Preview").click();
    await app.page.getByRole("menuitem", { name, exact: true }).click();
  };
  const runs = () => app.page.getByText("Still running", { exact: true }).waitFor();
  /** The running app. Each start uses another port. */
  const running = () =>
    until(async (): Promise<Page> => {
      const page = (await app.pagesOf("velmo-app")).find((item) => item.url().startsWith("http://127.0.0.1:"));
      if (!page) throw new Error("The task's app is not shown.");
      return page;
    });

  beforeAll(async () => {
    const { token, end } = await newPerson(app, "ada");
    end();
    await signIn(app, token);
    const dir = join(app.home, "shop");
    mkdirSync(dir);
    writeFileSync(join(dir, "package.json"), JSON.stringify({ scripts: { dev: "node server.cjs" } }));
    // Writes a project with two servers. The main one uses the port from PORT and names the port
    // of the second at /api. The second records the paths of WebSocket requests, closes those
    // sockets, and answers ordinary requests with the recorded list. The page also sends a POST on
    // each load, which a later test looks for in the panel.
    writeFileSync(
      join(dir, "server.cjs"),
      `const { createServer } = require("node:http");
      const received = [];
      const api = createServer(({ url }, response) => {
        response.setHeader("access-control-allow-origin", "*").end(String(received));
      }).on("upgrade", ({ url }, socket) => socket.end(String(received.push(url)))).listen(0);
      createServer(({ url }, response) => {
        if (url === "/api") return response.end(String(api.address().port));
        response.setHeader("content-type", "text/html");
        response.end(${JSON.stringify(`${PAGE}<script>fetch("/visit", { method: "POST" })</script>`)});
      }).listen(process.env.PORT, "127.0.0.1");`,
    );
    await pickFolder(app, dir);
    const id = await newTaskIn(app.page, dir);
    await goTo(app.page, `/local/${id}`);
    // The panel shows the pages that the links above led to.
    await app.page.getByRole("button", { name: /^Close panel/ }).click();
    await button("Show the panel").click();
  });

  test("the app is shown in its panel, is hidden below menus, and keeps its input until a restart", async () => {
    // The app may already be running, for example when the test is repeated, and then there is no
    // Run button to click.
    if (await button("Run").isVisible()) await button("Run").click();
    await runs();
    await inPlace();
    await (await running()).getByPlaceholder("Name").fill("Ada");

    // The page is shown at full size, with the width of its panel.
    expect(await (await running()).evaluate(() => innerWidth)).toBe(Math.round((await surface())!.width));

    // The view lies above the window's HTML and would cover a menu, so it is hidden and an image
    // of the page takes its place in the panel.
    await app.page.keyboard.press("Control+k");
    await until(async () => expect(await place()).toBe(null));
    await app.page.locator("[data-preview-surface] img").waitFor();
    await app.page.keyboard.press("Escape");
    await inPlace();
    const line = (await app.page.getByRole("separator", { name: "Resize the panel" }).boundingBox())!;
    const before = (await surface())!;
    await app.page.mouse.move(line.x + 1, 400);
    await app.page.mouse.down();
    await app.page.mouse.move(line.x + 81, 400, { steps: 4 });
    await until(async () => expect(await place()).toBe(null));
    await app.page.mouse.up();
    await inPlace();
    expect((await surface())!.width).toBeLessThan(before.width);
    await button("Hide the panel").click();
    await until(async () => expect(await place()).toBe(null));
    await button("Show the panel").click();
    await inPlace();
    // The same text after a menu, a resize and a closed panel shows that the page was not loaded
    // again; the restart below is what clears it.
    expect(await (await running()).getByPlaceholder("Name").inputValue()).toBe("Ada");

    await fromMenu("Restart");
    await until(async () => expect(await (await running()).getByPlaceholder("Name").inputValue()).toBe(""), 20_000);
    await runs();
  });

  test("a busy app is hidden below a menu immediately, and its delayed screenshot is shown only below that menu", async () => {
    const picture = app.page.locator("[data-preview-surface] img");
    const shop = await running();
    // A synchronous request blocks the page until the test answers it.
    const held: ServerResponse[] = [];
    const blocker = createServer((_request, response) => void held.push(response)).listen(0, "127.0.0.1");
    onTestFinished(() => void blocker.close());
    await until(() => expect(blocker.address()).toBeTruthy());
    const url = `http://127.0.0.1:${(blocker.address() as AddressInfo).port}/`;
    const respond = () => held.pop()?.setHeader("access-control-allow-origin", "*").end();
    // This first request brings up the permission question and settles it while the page still
    // responds. The later synchronous requests then go straight to the server.
    await shop.evaluate(`void fetch("${url}")`);
    const question = app.page.getByRole("region", { name: "connect to a program on this computer" });
    await answer(question.getByRole("button", { name: "Allow", exact: true }));
    await until(() => expect(held).toHaveLength(1));
    respond();
    const open = async () => {
      // The request is sent from a timer so that evaluate can return before the page blocks. When
      // the server holds the response, the page is certainly stuck and can't deliver a screenshot.
      await shop.evaluate(`void setTimeout(() => {
        const request = new XMLHttpRequest();
        request.open("GET", "${url}", false);
        request.send();
      })`);
      await until(() => expect(held).toHaveLength(1));
      await app.page.keyboard.press("Control+k");
      await until(async () => expect(await place()).toBe(null));
      expect(await picture.count()).toBe(0);
    };
    await open();
    // In this round the menu is closed before the page is released, so the screenshot arrives when
    // there is no menu left and must be dropped. In the second round the menu stays open, and the
    // picture has to appear.
    await app.page.keyboard.press("Escape");
    await inPlace();
    respond();
    // The app responds again, so its delayed screenshot has arrived.
    await shop.evaluate("new Promise((resolve) => setTimeout(resolve, 500))");
    expect(await picture.count()).toBe(0);
    await open();
    respond();
    await picture.waitFor();
    expect(await place()).toBe(null);
    await app.page.keyboard.press("Escape");
    await inPlace();
  });

  test("the Preview and the side panel replace each other beside the chat, in wide and small windows", async () => {
    const { page } = app;
    const sidePanel = page.getByRole("region", { name: "Side panel" });
    const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
    await (await running()).getByPlaceholder("Name").fill("Grace");
    // The steps are run at the original size and at 900 × 600 on the same page, so the text
    // entered before the loop has to survive both.
    for (const room of [size, { width: 900, height: 600 }]) {
      await page.setViewportSize(room);
      await inPlace();
      await page.keyboard.press("Control+Shift+Backslash");
      await button("Open in the panel").click();
      await page.getByRole("menuitem", { name: "Canvas" }).click();
      await until(async () => expect(await place()).toBe(null));
      await button("Expand panel").click();
      await button("Restore panel").click();
      // Expanding and restoring the side panel must not bring the view back, as it would then lie
      // over the side panel.
      expect(await place()).toBe(null);
      await button("Show the panel").click();
      await sidePanel.waitFor({ state: "detached" });
      await inPlace();
    }
    expect(await (await running()).getByPlaceholder("Name").inputValue()).toBe("Grace");
    // The window is shared with the tests that follow, so the small size has to be undone.
    await page.setViewportSize(size);
    await inPlace();
  });

  test("a selected element is added to the message", async () => {
    await fromMenu("Select element");
    await button("Cancel selecting").waitFor();
    // Escape is pressed in the window and not in the app's page, and it must cancel the selection
    // there as well. The second selection shows that a new one can start afterwards.
    await app.page.keyboard.press("Escape");
    await fromMenu("Select element");
    await button("Cancel selecting").waitFor();
    await ready(await running());
    const { x, y } = (await surface())!;
    await app.page.mouse.click(x + 60, y + 40);
    const message = app.page.getByRole("textbox", { name: "Message", exact: true });
    // The point (60, 40) lies in the Save button, whose size is 100 × 40. The m flag lets the
    // pattern match whole lines, so the message may contain other text around them.
    await until(async () =>
      expect(await message.inputValue()).toMatch(/^- selector: `#save`\n- text: "Save it"\n- size: 100 x 40$/m),
    );
    await button("Cancel selecting").waitFor({ state: "detached" });
  });

  test("everything that the app sends to other computers waits until the person has allowed them", async () => {
    const received: string[] = [];
    const outside = createServer(({ url }, response) => response.end(String(received.push(url!))));
    outside.on("upgrade", ({ url }, socket) => socket.end(String(received.push(url!))));
    // A bare connection is recorded even if no request follows, which covers the preconnect and
    // the TURN server. An empty list therefore means that nothing at all got through.
    outside.on("connection", () => received.push("connection"));
    await new Promise<void>((resolve) => outside.listen(0, resolve));
    const { port } = outside.address() as AddressInfo;
    // TCP and UDP ports are separate, so the same number can be used for both. The TURN address
    // below has no transport, which means UDP.
    const datagrams = createSocket("udp4").on("message", () => received.push("datagram"));
    await new Promise<void>((resolve) => datagrams.bind(port, resolve));
    // The name of this computer isn't a loopback name, but leads to these servers.
    const host = hostname();
    const send = async () =>
      (await running()).evaluate((address) => {
        // Each of these reaches the network in another way: a connection hint, an image, a frame,
        // a WebSocket, a worker with its own fetch, a fetch and WebRTC. A check limited to
        // ordinary requests of the page would let some of them through.
        const add = (tag: string, attributes: object) =>
          document.body.append(Object.assign(document.createElement(tag), attributes));
        add("link", { rel: "preconnect", href: `http://${address}` });
        add("img", { src: `http://${address}/image?secret` });
        add("iframe", { src: `http://${address}/frame?secret` });
        new WebSocket(`ws://${address}/socket?secret`);
        const script = `fetch("http://${address}/worker?secret", { mode: "no-cors" })`;
        new Worker(URL.createObjectURL(new Blob([script])));
        fetch("http://other.example/").catch(() => {});
        const peer = new RTCPeerConnection({
          iceServers: [{ urls: `turn:${address}`, username: "secret", credential: "secret" }],
        });
        // Without a channel or a track, a connection has nothing to negotiate and contacts no ICE
        // server. The channel makes the next call start gathering addresses.
        peer.createDataChannel("");
        void peer.setLocalDescription();
      }, `${host}:${port}`);
    const question = app.page.getByRole("region", { name: "Let the page in the Preview connect to 2 sites?" });
    // Typing must not make Chromium download a dictionary, which would be a third site.
    await (await running()).getByPlaceholder("Name").pressSequentially("Adda ");
    try {
      await send();
      await question.getByText(host).waitFor();
      await question.getByText("other.example").waitFor();
      await takeSizeScreenshots(app.page, "preview-hosts");
      await answer(question.getByRole("button", { name: "Don’t allow" }));
      await question.waitFor({ state: "detached" });
      // The page can't ask again by itself, only after the person has reloaded it.
      await send();
      // Nothing is expected to happen, so there is no event to wait for, and the test gives the
      // requests a fixed time to arrive.
      await new Promise((resolve) => setTimeout(resolve, 1_500));
      expect([received, await question.count()]).toEqual([[], 0]);
      await app.page.evaluate(() => velmoDesktop.local.reloadPreview(true));
      // send has added images and the original page has none, so a count of 0 shows that the new
      // document is in place.
      await until(async () => expect(await (await running()).locator("img").count()).toBe(0));
      await send();
      await answer(question.getByRole("button", { name: "Allow", exact: true }));
      const paths = ["image", "frame", "socket", "worker"].map((path) => `/${path}?secret`);
      await until(() => expect(received).toEqual(expect.arrayContaining(paths)));
      // The permission covers the requests to the host, but WebRTC's datagrams stay blocked even
      // after it.
      expect(received).not.toContain("datagram");
    } finally {
      datagrams.close();
      outside.close();
      outside.closeAllConnections();
    }
  });

  test("the page connects to all ports of its project, and to other programs of this computer after a question", async () => {
    const received: string[] = [];
    const other = createServer(({ url }, response) => response.end(String(received.push(url!))));
    other.on("upgrade", ({ url }, socket) => socket.end(String(received.push(url!))));
    await new Promise<void>((resolve) => other.listen(0, resolve));
    const { port } = other.address() as AddressInfo;
    const page = await running();
    const question = app.page.getByRole("region", { name: /^Let the page in the Preview connect to/ });
    try {
      const answered = await page.evaluate(async () => {
        const api = `localhost:${await (await fetch("/api")).text()}`;
        // The second server ends the socket without a handshake, so the close event is the sign
        // that it has recorded the path.
        await new Promise((resolve) => new WebSocket(`ws://${api}/hot`).addEventListener("close", resolve));
        return (await fetch(`http://${api}`)).text();
      });
      // The second server answers with its recorded list, so this one text proves that both the
      // WebSocket and the fetch reached another port of the project, and no question was answered
      // in between.
      expect(answered).toBe("/hot");
      await page.evaluate((port) => {
        new WebSocket(`ws://localhost:${port}/socket`);
        // These are different names for this computer. Each has to wait for the answer, since a
        // program here could be reached through any spelling. The host is repeated in the path so
        // that the list shows which one got through.
        for (const host of ["127.0.0.1", "[::1]", "notes.localhost", "0.0.0.0"])
          void fetch(`http://${host}:${port}/${host}`, { mode: "no-cors" }).catch(() => {});
      }, port);
      await question.getByText(`port ${port}`).first().waitFor();
      await takeSizeScreenshots(app.page, "preview-port");
      expect(received).toEqual([]);
      await answer(question.getByRole("button", { name: "Allow", exact: true }));
      await until(() => expect(received).toEqual(expect.arrayContaining(["/socket", "/127.0.0.1", "/notes.localhost"])));
      // One answer is enough for the port: no further question appears for the other names.
      expect(await question.count()).toBe(0);
    } finally {
      other.close();
      other.closeAllConnections();
    }
  });

  test("an external link opens in the side panel, and the app stays open", async () => {
    const page = await running();
    await page.getByText("outside", { exact: true }).click();
    const panel = app.page.getByRole("region", { name: "Side panel" });
    await until(async () => expect(await panel.getByLabel("Address").inputValue()).toBe("outside.example/a"));
    expect(new URL(page.url()).pathname).toBe("/");
    expect((await panel.locator("[data-browser-page]").boundingBox())!.height).toBeGreaterThan(400);
    // The side panel takes the place of the Preview, so the app's page is alive at its old path
    // but has no area in the window until the panel is closed.
    expect(await app.page.locator("[data-preview-surface]").count()).toBe(0);
    await panel.getByRole("button", { name: /^Close panel/ }).click();
    await inPlace();
  });

  test("the panel's state and the app's earlier output are restored", async () => {
    const { page } = app;
    // Loads the window's own page and not the app in the Preview. What the panel shows afterwards
    // must come from outside that page.
    await page.reload();
    await runs();
    await page.getByText(/^\d things? to look at$/).click();
    await page.getByText("the answer to POST /visit").waitFor();
    await fromMenu("Show output");
    await page.getByRole("region", { name: "Output" }).getByText("Server responded").waitFor();
    await button("Hide output").click();
  });

  test("a reopened task shows its running app, even if another tab was open", async () => {
    const { page } = app;
    // Leaves another tab selected before the reload, so the selected Preview tab afterwards is a
    // decision made for the running app and not a remembered choice.
    await page.getByRole("tab", { name: "Activity" }).click();
    await page.reload();
    await page.getByRole("tab", { name: "Preview", selected: true }).waitFor();
    await runs();
  });

  test("data stored in the app survives a restart of Velmo, and isn't visible to other projects", async () => {
    const { home } = app;
    const address = (await running()).url();
    await (await running()).evaluate(() => localStorage.setItem("note", "Milk"));
    await app.stop();
    // Uses the same home folder, so the stored data is found again. The helpers read the variable
    // app at each call and work with the new launch from here on.
    app = await launch({ home });
    const start = () => app.page.evaluate(() => velmoDesktop.local.workspace.action({ type: "run:start" }));
    // The address must be the same one as before, including the port, because a browser keeps
    // localStorage per origin, and the port is part of the origin.
    expect(await start()).toMatchObject({ status: "running", url: address });
    await show(1, RECT, address);
    expect(await (await running()).evaluate(() => localStorage.getItem("note"))).toBe("Milk");

    // The port is taken at the next start. On another port, the app would have lost the entered data.
    const stop = () => app.page.evaluate(() => velmoDesktop.local.workspace.action({ type: "run:stop" }));
    await stop();
    port = Number(new URL(address).port);
    await listen();
    // The start fails and names the port instead of moving to a free one, where the page would
    // begin with empty storage.
    expect(await start()).toMatchObject({
      status: "failed",
      error: { category: "port", forPerson: true, summary: expect.stringContaining(`${port}`) },
    });
    // Open connections would delay close, and the port has to be free before the next start.
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
    expect(await start()).toMatchObject({ status: "running", url: address });
    await show(2, RECT, address);
    expect(await (await running()).evaluate(() => localStorage.getItem("note"))).toBe("Milk");

    // The next project has the same URL.
    await stop();
    // A server of the test now answers at the address that the project had. The URL and the origin
    // are equal, so the missing note shows that the storage is separated by project and not by
    // address alone.
    await listen();
    await show(3, RECT, address);
    expect(await (await preview()).evaluate(() => localStorage.getItem("note"))).toBe(null);
  });
});
