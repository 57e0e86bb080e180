/** Pages of a staging copy that redirect to the live site, in the Preview. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { app, BaseWindow, WebContentsView } from "electron";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createLivePages } from "../../app/local-work/preview/live-pages.ts";
import { closeBrowsers } from "../../host/browsers.ts";
import { newHome, until } from "../launch.ts";
import { afterFile } from "../test-cleanup.ts";

const LIVE = "https://club.example";
let copy: string;
beforeAll(async () => {
  // Without a listener, closing the last window would quit this process.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  const server = createServer(({ url }, response) => {
    // The target is the live address with the same path. `pageInCopy` below turns it back into the
    // copy's address, so `/redirects` leads to itself again and again, while `/moved` leads to
    // `/new`, which answers 200.
    if (url === "/redirects") return void response.writeHead(302, { location: LIVE + url }).end();
    if (url === "/moved") return void response.writeHead(301, { location: `${LIVE}/new` }).end();
    // This page answers 200 and sends the browser on by script, so its loop consists of page loads
    // and not of redirect responses.
    const script = url === "/script" ? `<script>location.href = "${LIVE + url}"</script>` : "";
    response.writeHead(200, { "content-type": "text/html" }).end(`<title>Club</title>${script}`);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  afterFile(() => void server.close());
  // The port is known only once the server listens, since port 0 lets the system choose one.
  copy = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => closeBrowsers());

test("a redirect to the live site stays in the copy, and a page that redirects to itself ends with a message", async () => {
  const window = new BaseWindow({ width: 1200, height: 800 });
  const pages = createLivePages({
    createView: () => new WebContentsView({ webPreferences: { partition: "copy-pages" } }),
    currentWindow: () => window,
    zoomOf: () => 1,
    siteFor: () => null,
    stagingOf: () => ({ staging: null, deployed: false, stages: false, busy: null }),
    // An address that starts with `LIVE` keeps its path and moves to the copy: `LIVE` plus `/new`
    // becomes `copy` plus `/new`. The copy's own pages give null.
    pageInCopy: (_page, url) => (url.startsWith(LIVE) ? url.replace(LIVE, copy) : null),
    showsCopy: () => true,
    stagingAction: () => {},
    mayRepeat: async () => false,
    mayLeave: async () => true,
    forgetRefusals: () => {},
    openFromPreview: () => {},
    openOutside: () => {},
    tell: () => {},
  });
  const host = { id: "club", name: "Club" } as Parameters<typeof pages.openRemotePreview>[0];
  const loop = { error: expect.stringContaining("redirects in a loop") };
  // `/moved` comes last once more to show that a page still opens in the same window after two
  // loops.
  for (const [path, shown] of [
    ["/moved", { url: `${copy}/new`, title: "Club", error: null }],
    ["/redirects", loop],
    ["/script", loop],
    ["/moved", { url: `${copy}/new`, title: "Club", error: null }],
  ] as const) {
    pages.openRemotePreview(host, copy + path);
    // With `loading: false` in the match, a state in the middle of a load doesn't count as the
    // result.
    await until(() => expect(pages.state(window)).toMatchObject({ ...shown, loading: false }), 20_000);
  }
  pages.close(window);
});
