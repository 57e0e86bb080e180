import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { RemotePreviewState } from "../../app/bridge/records.ts";
import { agentOn } from "../agent-on-servers.ts";
import { freePort, launch, newHome, until } from "../launch.ts";
import { NETWORK_ADDRESS } from "../server-lab.ts";
import { lab, startLab, stopLab } from "../staged-site.ts";

declare const velmoDesktop: VelmoDesktop;
declare const besides: string[];

beforeAll(startLab);
afterAll(stopLab);

async function serve(host: string, answer: RequestListener, port = 0): Promise<number> {
  const server = createServer(answer);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, resolve);
  });
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

test("a private port is forwarded to this computer only, after one question, and again after a reconnect", async () => {
  const agent = agentOn(lab);
  const { call, person, tunnels, connections } = agent;
  const host = agent.add("words");
  // The same port is taken on this computer, since the lab's server runs here.
  const port = await serve("127.0.0.1", (_request, response) => response.end("x".repeat(3_000_000)));
  const open = (more = {}) => call("tunnel", { host: "words", remote_port: port, ...more });

  person.mockResolvedValueOnce("no");
  expect((await open()).text).toContain(`did not allow a tunnel to port ${port} on words`);
  expect(tunnels.list()).toEqual([]);
  const [first, second] = await Promise.all([open(), tunnels.open(host, port)]);
  expect([first.text, second.ok]).toEqual([expect.stringMatching(/^(Opened|Already open): http:\/\/localhost:\d+\/ /), true]);
  const [tunnel] = tunnels.list();
  if (!tunnel) throw new Error("No tunnel is open.");
  expect([tunnels.list().length, tunnel.localPort === port]).toEqual([1, false]);
  expect((await open()).text).toMatch(/^Already open/);
  expect(person).toHaveBeenCalledTimes(2);

  const load = async () => (await (await fetch(`http://127.0.0.1:${tunnel.localPort}/`)).text()).length;
  expect(await load()).toBe(3_000_000);
  const listeners = spawnSync("lsof", ["-nP", `-iTCP:${tunnel.localPort}`, "-sTCP:LISTEN", "-Fn"], { encoding: "utf8" }).stdout;
  expect(listeners.match(/^n.*/gm)).toEqual([`n127.0.0.1:${tunnel.localPort}`, `n[::1]:${tunnel.localPort}`]);
  connections.close(host.id);
  expect(await load()).toBe(3_000_000);
  expect(connections.isConnected(host.id)).toBe(true);

  for (const [address, found] of [
    [tunnel.url, { hostId: host.id, remotePort: port }],
    [tunnel.url.replace("http:", "https:"), null],
    [tunnel.url.replace("localhost", "shop.example"), null],
  ] as const) {
    expect(tunnels.forUrl(address)).toEqual(found);
  }
  expect((await call("tunnel", { action: "list" })).text).toBe(`- ${tunnel.url} -> port ${port} on words`);
  expect((await open({ action: "close" })).text).toBe(`Closed the tunnel to port ${port} on words.`);
  await expect(load()).rejects.toThrow();
  expect((await open({ action: "close" })).isError).toBe(true);
});

test("a port counts as free only if both loopback addresses are unused", async () => {
  const agent = agentOn(lab);
  const host = agent.add("words");
  const taken = await serve("::1", (_request, response) => response.end("somebody else's"));
  expect(await agent.tunnels.open(host, taken)).toMatchObject({ ok: true, localPort: expect.not.closeTo(taken, 0) });
  for (const [remote, local, error] of [
    [80, taken, `Port ${taken} on this computer is already in use.`],
    [80, 1_023, "The local port must be 1024 or higher."],
    [70_000, 0, "That is not a port number (1 to 65535)."],
  ] as const) {
    expect(await agent.tunnels.open(host, remote, local)).toEqual({ ok: false, error });
  }
});

test("the person is asked once per site, and an ambiguous name opens none", async () => {
  const agent = agentOn(lab);
  const { call, person, pages, preview, store, context } = agent;
  const { id } = agent.add("words");
  const show = (more: object) => call("preview", { host: "words", ...more });
  expect((await show({})).text).toContain("No site address is saved for words.");
  person.mockResolvedValueOnce("no");
  expect((await show({ url: "shop.example" })).text).toContain("did not allow showing that page");
  expect([pages, person.mock.calls.length]).toEqual([[], 1]);

  for (const [url, questions] of [
    ["shop.example", 2],
    ["http://www.shop.example/cart", 2],
    ["https://shop.example:8443/", 3],
    ["https://blog.shop.example/", 4],
    ["https://shop.example/again", 4],
  ] as const) {
    expect((await show({ url })).text).toMatch(/^Showing https?:/);
    expect([url, person.mock.calls.length]).toEqual([url, questions]);
  }
  expect(store.get(id)).toMatchObject({ previewUrl: "https://blog.shop.example/", sites: expect.any(Array) });
  for (const [url, refusal] of [
    ["ftp://shop.example/", "Only http and https addresses can be shown."],
    ["https://me:secret@shop.example/", "must not contain a user name or password"],
    ["http://localhost:3000/", "pass its number as remote_port"],
  ] as const) {
    expect(await show({ url })).toEqual({ isError: true, text: expect.stringContaining(refusal) });
  }

  context.save(id, "## Site addresses\nhttps://wiki.example\nhttps://blog.other.example", { version: 2 });
  pages.length = 0;
  expect((await show({})).text).toContain(
    "words hosts several websites: shop.example, blog.shop.example, wiki.example, blog.other.example (the last one shown was blog.shop.example)",
  );
  expect((await show({ site: "blog" })).text).toContain("could be any of these websites on words: blog.shop.example, blog.other");
  expect(pages).toEqual([]);
  await show({ site: "wiki" });
  expect(pages).toEqual([{ url: "https://wiki.example/" }]);

  const port = await serve("127.0.0.1", (_request, response) => response.end("private"));
  const asked = person.mock.calls.length;
  await show({ remote_port: port });
  const [, tunnelled] = pages;
  expect([tunnelled?.port, person.mock.calls.length]).toEqual([port, asked + 1]);
  expect(await (await fetch(tunnelled?.url.replace("localhost", "127.0.0.1") ?? "")).text()).toBe("private");
  expect(store.get(id)?.sites).not.toContain(tunnelled?.url);

  expect((await agent.showSite(id, "https://stranger.example/")).ok).toBe(false);
  expect(await agent.showSite(id, "https://wiki.example/page")).toEqual({ ok: true });
  expect([pages.at(-1)?.url, store.get(id)?.previewUrl]).toEqual(["https://wiki.example/page", "https://wiki.example/"]);
  expect([agent.siteFor("wiki.example/a")?.id, agent.siteFor(tunnelled?.url ?? "")]).toEqual([id, null]);

  await call("exec", { host: "words", command: "true" });
  expect(preview.changed).not.toHaveBeenCalled();
  await call("write", { host: "words", path: "index.html", content: "new" });
  await call("delete", { host: "words", path: "index.html" });
  expect(preview.changed).toHaveBeenCalledTimes(2);
});

test.runIf(NETWORK_ADDRESS)(
  "a server's site lies over the Preview, keeps to its server and says why it cannot be shown",
  async () => {
    const app = await launch();
    onTestFinished(app.stop);
    const { page } = app;
    const cookies: (string | undefined)[] = [];
    const site: RequestListener = ({ headers, url }, response) => {
      if (url !== "/favicon.ico") cookies.push(headers.cookie);
      response.writeHead(url === "/lost" ? 404 : 200, { "content-type": "text/html", "set-cookie": "signed=in; Max-Age=900" });
      response.end(`<!doctype html><title>Shop ${url}</title><a id="in" href="/inside">in</a>
      <a id="out" href="https://outside.example/outside">out</a><button onclick="open('/sign-in', 'p', 'width=300,height=300')">sign in</button>`);
    };
    const [first, second] = [await serve(NETWORK_ADDRESS!, site), await serve(NETWORK_ADDRESS!, site)];
    const folder = mkdtempSync(join(tmpdir(), "velmo-certificate-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const [key, cert] = [join(folder, "key"), join(folder, "cert")];
    const made = ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=other.example", "-keyout", key, "-out", cert];
    spawnSync("openssl", made);
    const secure = createSecureServer({ key: readFileSync(key), cert: readFileSync(cert) }, site);
    await new Promise<void>((resolve) => secure.listen(0, NETWORK_ADDRESS, resolve));
    onTestFinished(() => void secure.close());

    const add = (name: string, previewUrl: string) =>
      page.evaluate(
        async ([name, previewUrl]) => {
          const server = { name, previewUrl, host: "127.0.0.1", username: "me", role: "dev", auth: { type: "agent" } };
          const saved = await velmoDesktop.remote.save(null, server);
          return saved.ok ? saved.host.id : saved.error;
        },
        [name, previewUrl] as const,
      );
    const address = `http://${NETWORK_ADDRESS}:${first}`;
    const shop = await add("shop", `${address}/`);
    const show = (id: string, url: string) =>
      page.evaluate(([id, url]) => velmoDesktop.remote.showSite(id, url), [id, url] as const);
    const state = () => page.evaluate(() => velmoDesktop.remote.previewState());
    const shows = (wanted: Partial<RemotePreviewState>) => until(async () => expect(await state()).toMatchObject(wanted));
    const act = (action: "back" | "hard-reload" | "close") =>
      page.evaluate((action) => velmoDesktop.remote.previewAction(action), action);
    const place = () =>
      page.evaluate(() => {
        const box = document.querySelector("[data-velmo-view]")?.getBoundingClientRect();
        return box ? [box.x, box.y, box.width, box.height] : null;
      });
    const live = (path: string) =>
      until(async () => {
        const found = await app.pagesOf("velmo-remote-preview");
        const one = found.find((item) => item.url().endsWith(path));
        if (!one) throw new Error(`No page is at ${path}.`);
        return one;
      });
    await page.evaluate(() => {
      const tabs: string[] = [];
      Object.assign(globalThis, { besides: tabs });
      velmoDesktop.browser.onOpened(({ url }) => tabs.push(new URL(url).pathname));
    });

    expect(await show(shop, "https://stranger.example/")).toMatchObject({ ok: false });
    expect(await show(shop, `${address}/start`)).toEqual({ ok: true });
    await shows({ url: `${address}/start`, title: "Shop /start", status: 200, loading: false, error: null, hostName: "shop" });
    await page.evaluate(() => velmoDesktop.remote.placePreview({ x: 600, y: 100, width: 500, height: 600 }));
    await until(async () => expect(await place()).toEqual([600, 100, 500, 600]));

    // It stands in for the page while a divider is dragged.
    await until(async () => expect(await page.evaluate(() => velmoDesktop.local.picturePreview())).toMatch(/^data:image/));

    const start = await live("/start");
    // Without a click of the person, a link to another site would ask first.
    const link = (await start.locator("#out").boundingBox())!;
    await page.mouse.click(600 + link.x + 3, 100 + link.y + 3);
    await until(async () => expect(await page.evaluate(() => besides)).toEqual(["/outside"]));
    await shows({ url: `${address}/start` });
    // Pages can open windows only after a click.
    const button = (await start.getByRole("button").boundingBox())!;
    await page.mouse.click(600 + button.x + 3, 100 + button.y + 3);
    await (await live("/sign-in")).close();
    await start.locator("#in").click();
    await shows({ title: "Shop /inside", canGoBack: true });
    await act("back");
    await shows({ title: "Shop /start", canGoForward: true });
    cookies.length = 0;
    expect(await page.evaluate(() => velmoDesktop.browsing.clear())).toMatchObject({ ok: true });
    await until(async () => expect(cookies).toEqual([undefined]));
    await shows({ title: "Shop /start", loading: false });

    cookies.length = 0;
    const other = await add("other", `http://${NETWORK_ADDRESS}:${second}/`);
    await show(other, `http://${NETWORK_ADDRESS}:${second}/lost`);
    await shows({ status: 404, hostName: "other" });
    expect(cookies).toEqual([undefined]);
    await until(async () => expect(await place()).toEqual([600, 100, 500, 600]));

    const { port } = secure.address() as AddressInfo;
    await show(await add("secure", `https://${NETWORK_ADDRESS}:${port}/`), `https://${NETWORK_ADDRESS}:${port}/`);
    await shows({ status: null, error: expect.stringContaining("security certificate is not valid") });
    const nobody = `http://${NETWORK_ADDRESS}:${await freePort()}/`;
    await show(await add("stopped", nobody), nobody);
    const refused = { error: expect.stringContaining("refused the connection") };
    await shows(refused);
    // Chromium reloads such an error page automatically, unless that is prevented.
    await pause(2_500);
    expect(await state()).toMatchObject(refused);

    await show(shop, `${address}/start`);
    await shows({ title: "Shop /start", error: null });
    await page.reload();
    await until(async () => expect(await place()).toBe(null));
    await shows({ title: "Shop /start" });
    await act("close");
    await until(async () => expect(await state()).toBe(null));
  },
);

test.runIf(NETWORK_ADDRESS)("a sign-in to a server's site that uses a session cookie survives a restart", async () => {
  const home = newHome();
  const cookies: (string | undefined)[] = [];
  const port = await serve(NETWORK_ADDRESS!, ({ headers }, response) => {
    cookies.push(headers.cookie);
    response.writeHead(200, { "content-type": "text/html", "set-cookie": "member=ada" }).end("<title>Shop</title>");
  });
  const visit = async () => {
    const app = await launch({ home });
    onTestFinished(app.stop);
    cookies.length = 0;
    await app.page.evaluate(async (url) => {
      const server = { name: "shop", previewUrl: url, host: "127.0.0.1", username: "me", role: "dev", auth: { type: "agent" } };
      const [known] = await velmoDesktop.remote.list();
      const saved = known ?? (await velmoDesktop.remote.save(null, server));
      const id = "id" in saved ? saved.id : saved.ok ? saved.host.id : saved.error;
      return velmoDesktop.remote.showSite(id, url);
    }, `http://${NETWORK_ADDRESS}:${port}/`);
    await until(async () =>
      expect(await app.page.evaluate(() => velmoDesktop.remote.previewState())).toMatchObject({ title: "Shop", loading: false }),
    );
    await app.stop();
    return cookies[0];
  };
  expect([await visit(), await visit()]).toEqual([undefined, "member=ada"]);
});
