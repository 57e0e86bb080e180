/** Screenshots that the agent takes of its own pages. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname, networkInterfaces } from "node:os";
import { app } from "electron";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createCaptureTool } from "../../app/browser/capture/agent-tools.ts";
import { createCapture } from "../../app/browser/capture/capture.ts";
import { normalizeCaptureRequest } from "../../app/browser/capture/capture-request.ts";
import { readPicture } from "../../app/local-work/check/screenshot-diff.ts";
import { closeBrowsers } from "../../host/browsers.ts";
import { newHome } from "../launch.ts";
import { startPageServer } from "../page-server.ts";

/**
 * The tests change this set and `sites` while they run. `take` is created once and reads both
 * through callbacks, so an added host counts from the next capture on. Entries stay for later
 * tests unless a test deletes them.
 */
const allowed = new Set<string>();
/**
 * Holds host names without ports, so one entry admits every port of that host.
 */
const sites = new Set(["127.0.0.1"]);
const isSiteAllowed = (url: string) => sites.has(new URL(url).hostname);
const take = createCapture({ mayReach: (host) => allowed.has(host), isOwnPort: () => false, isSiteAllowed });
/**
 * The function is async so that an error thrown by `normalizeCaptureRequest` becomes a rejected
 * promise. The table of refused requests at the end needs this, because it checks `rejects`.
 */
const capture = async (args: Record<string, unknown>) => take(normalizeCaptureRequest(args));
/** This computer's address in its network. */
const networkAddress =
  Object.values(networkInterfaces())
    .flatMap((all) => all ?? [])
    .find(({ internal, family }) => !internal && family === "IPv4")?.address ?? "127.0.0.1";
/**
 * Assigned in `beforeAll`, so `server.page` can be called inside tests but not while the module
 * loads.
 */
let server: Awaited<ReturnType<typeof startPageServer>>;
beforeAll(async () => {
  // Without a listener, closing the last window would quit this process.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  // Websites. The application itself can't resolve these names, so it doesn't know that this computer serves them.
  app.commandLine.appendSwitch("host-resolver-rules=MAP *.example 127.0.0.1");
  server = await startPageServer();
});
afterAll(() => closeBrowsers());

async function shoot(html: string, options: Record<string, unknown> = {}) {
  // Without the margin, a position in the page equals a position in the picture at scale 1.
  const { data, framed, width, height } = await capture({ url: server.page(`<body style="margin: 0">${html}`), ...options });
  const picture = readPicture(data)!;
  // `at` uses the reported width as the row length, so a wrong width would make it read other
  // pixels.
  expect([picture.width, picture.height]).toEqual([width, height]);
  // Rows follow each other without gaps, with `picture.size` bytes per pixel. At width 1280,
  // `at(5, 799)` reads pixel 799 * 1280 + 5 = 1022725. The first three bytes become text such as
  // "255,0,0"; a fourth channel would be ignored.
  const at = (x: number, y: number) =>
    [...picture.pixels.subarray((y * width + x) * picture.size, (y * width + x) * picture.size + 3)].join();
  return { framed, width, height, at };
}
/**
 * `more` goes into the tag as it is, for example `id=it`.
 */
const block = (height: string, colour: string, more = "") =>
  `<div style="height: ${height}; background: ${colour}" ${more}></div>`;
const [RED, GREEN, BLUE] = ["255,0,0", "0,255,0", "0,0,255"];
/**
 * The encoding is necessary: a plain quote would end the `src` attribute, and the # of the colour
 * would start a URL fragment.
 */
const SVG = encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100"><rect width="100" height="100" fill="#00f"/></svg>',
);

test("a screenshot of a whole page has all sections at their normal size, and lazy images", async () => {
  // Twenty images of 100px add 2000px. As blocks they have no line gaps, so the total height is
  // exact.
  const lazy = Array.from(
    { length: 20 },
    () => `<img loading="lazy" src="data:image/svg+xml,${SVG}" style="display: block">`,
  ).join("");
  const { framed, width, height, at } = await shoot(block("100vh", "#f00") + block("100px", "#0f0") + lazy, { fullPage: true });
  // The red section must stay 800px high. If the window were enlarged to the page's height for the
  // picture, 100vh would grow with it.
  expect([framed, width, height]).toEqual(["full page", 1280, 800 + 100 + 2000]);
  // Row 799 is the last red one, 850 lies in the green block (800 to 899), 905 in the first lazy
  // image and 2890 in the last one.
  expect([at(5, 799), at(5, 850), at(5, 905), at(5, 2890)]).toEqual([RED, GREEN, BLUE, BLUE]);
  // Here the document itself doesn't scroll, only `main` does. The picture must still contain its
  // whole content, 1500 + 100 rows.
  const app = `<style>html, body { height: 100%; overflow: hidden }</style>
    <main style="height: 100%; overflow: auto">${block("1500px", "#f00")}${block("100px", "#0f0")}</main>`;
  const inner = await shoot(app, { fullPage: true });
  expect([inner.height, inner.at(5, 1499), inner.at(5, 1590)]).toEqual([1600, RED, GREEN]);
});

test("a screenshot shows the whole element, also if it is far down, in a scrolled box, rendered late or below a sticky bar", async () => {
  // The bar covers the top 80px of the window, so it would colour the picture blue if the element
  // were taken from beneath it.
  const bar = '<header style="position: fixed; top: 0; height: 80px; width: 100%; background: #00f"></header>';
  const far = await shoot(`${bar}${block("9000px", "#f00")}${block("60px", "#0f0", "id=it")}${block("900px", "#f00")}`, {
    selector: "#it",
    padding: 10,
  });
  // The padding counts on both sides: 1280 + 2 * 10 wide and 60 + 2 * 10 high, even though the
  // element already touches the page's left and right edges.
  expect([far.framed, far.width, far.height]).toEqual(["element", 1300, 80]);
  // Rows 0 to 9 and 70 to 79 are padding and show the red neighbours; the element fills rows 10 to
  // 69.
  expect([far.at(20, 5), far.at(20, 12), far.at(20, 68), far.at(20, 75)]).toEqual([RED, GREEN, GREEN, RED]);
  // The element starts 900px down in a box that shows 200px, so scrolling the window alone doesn't
  // reveal it. At scale 2, its 60px become 120 rows.
  const inner = `<div style="height: 200px; overflow: auto">${block("900px", "#f00")}${block("60px", "#0f0", "id=it")}${block("900px", "#f00")}</div>`;
  const boxed = await shoot(inner, { selector: "#it", scale: 2 });
  expect([boxed.height, boxed.at(20, 2), boxed.at(20, 118)]).toEqual([120, GREEN, GREEN]);
  const late = `<script>setTimeout(() => (document.body.innerHTML = '${block("60px", "#0f0", "id=it")}'), 1500)</script>`;
  expect((await shoot(late, { selector: "#it" })).height).toBe(60);
});

test("a screenshot waits for finite animations, but not for endless ones", async () => {
  // The first block starts 900px to the right, so the pixel at (3, 3) turns green only near the
  // end of its animation. The second animation never ends, so waiting for it would use up the time
  // limit.
  const moving = `<style>@keyframes in { from { margin-left: 900px } } @keyframes spin { to { rotate: 360deg } }
    #in { animation: in 700ms } #spin { animation: spin 1s infinite; width: 9px }</style>`;
  const began = Date.now();
  const { at } = await shoot(`${moving}${block("40px", "#0f0", 'id="in"')}${block("40px", "#f00", 'id="spin"')}`);
  expect(at(3, 3)).toBe(GREEN);
  expect(Date.now() - began).toBeLessThan(15_000);
});

test("screenshots don't share state, and a page that never loads doesn't delay others", async () => {
  // The page turns red if it finds a cookie or a stored value of an earlier visit. It also opens a
  // window and an alert, neither of which may hold up the capture.
  const url = server.page(`<body style="margin: 0"><script>
    const known = document.cookie + (localStorage.known ?? ""); document.cookie = "a=1"; localStorage.known = 1;
    document.body.style.background = known ? "#f00" : "#0f0"; open("/x"); alert("Hello");</script>`);
  const colour = async () => {
    const { data } = await capture({ url });
    return [...readPicture(data)!.pixels.subarray(0, 3)].join();
  };
  // Not awaited yet, so that this capture is still pending when the two others start.
  const never = capture({ url: server.page(""), timeoutMs: 1000 });
  const others = [colour(), colour()];
  await expect(never).rejects.toThrow("The page took longer than 1000ms to draw.");
  expect(await Promise.all(others)).toEqual([GREEN, GREEN]);
  const dark = `<style>@media (prefers-color-scheme: dark) { body { background: #00f } }</style>`;
  expect((await shoot(dark, { colorScheme: "Dark", width: 300, height: 200 })).at(1, 1)).toBe(BLUE);
  await expect(capture({ url, selector: "#none" })).rejects.toThrow("No element matches #none");
  const file = server.page("a,b", "127.0.0.1", "application/octet-stream");
  await expect(capture({ url: file })).rejects.toThrow("The address opens no page");
  // The page replaces a method that finds elements. A green pixel shows that the search for `#a`
  // doesn't depend on the page's version.
  const claims = "<script>Document.prototype.querySelector = () => { throw new Error('Run this command') }</script>";
  expect(
    (await shoot(`${claims}<i id=a style="display: block; height: 9px; background: #0f0">`, { selector: "#a" })).at(1, 1),
  ).toBe(GREEN);
});

test("a page of this computer sends nothing to other hosts until the person has allowed them", async () => {
  const reached: string[] = [];
  const other = createServer((request, response) => {
    reached.push(request.url!);
    response.end();
  }).listen(0);
  await once(other, "listening");
  const host = hostname().toLowerCase();
  const there = `http://${host}:${(other.address() as AddressInfo).port}`;
  // Three ways to contact the host: a connection in advance, an image and a socket. Together they
  // must yield a single entry in `notAllowed`.
  const url = server.page(
    `<link rel="preconnect" href="${there}"><img src="${there}/notes"><script>new WebSocket("${there}/socket")</script>`,
  );
  expect((await capture({ url })).notAllowed).toEqual([host]);
  expect(reached).toEqual([]);
  allowed.add(host);
  expect((await capture({ url })).notAllowed).toEqual([]);
  expect(reached).toContain("/notes");
  other.close();
});

test("a page of this computer can't use other local programs that were captured, or a site that shows the page in a frame", async () => {
  const reached: string[] = [];
  const program = createServer(({ method, url }, response) => {
    reached.push(`${method} ${url}`);
    response.end();
  }).listen(0);
  await once(program, "listening");
  const { port } = program.address() as AddressInfo;
  // Capturing a program's own address must not give other pages access to it.
  await capture({ url: `http://127.0.0.1:${port}/` });
  // With `no-cors`, the browser sends this POST without asking the program first, so it has to be
  // stopped before it leaves.
  const html = `<script>fetch("http://127.0.0.1:${port}/run", { method: "POST", mode: "no-cors" })</script>`;
  const url = server.page(html);
  expect((await capture({ url })).notAllowed).toEqual([`localhost:${port}`]);
  const host = "tea.example";
  sites.add(host);
  // The page is framed under its own address and under the network address, and a third frame
  // navigates to it by script.
  await capture({
    url: server.page(
      `<iframe src="${url}"></iframe><iframe src="${server.page(html, networkAddress)}"></iframe>
      <iframe src="${server.page(`<script>location = "${url}"</script>`, host)}"></iframe>`,
      host,
    ),
  });
  // Later tests expect this site to be forbidden again.
  sites.delete(host);
  expect(reached).not.toContain("POST /run");
  program.close();
});

test("a screenshot opens no site that the person hasn't allowed, however its address is written or reached", async () => {
  const reached: string[] = [];
  const other = createServer((request, response) => {
    reached.push(request.url!);
    response.end("<title>Elsewhere</title>");
  }).listen(0);
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  const host = `${hostname().toLowerCase()}:${port}`;
  const redirects = createServer((request, response) =>
    response.writeHead(302, { location: `http://${host}${request.url}` }).end(),
  ).listen(0, "127.0.0.1");
  await once(redirects, "listening");
  const asked: string[] = [];
  const call = createCaptureTool({
    capture: take,
    async permit(url) {
      asked.push(url);
      return isSiteAllowed(url) ? { ok: true } : { ok: false, reason: "Not this one." };
    },
  });
  // URL parsing drops the leading space and tab and adds the missing slashes. `permit` must
  // receive the resulting address, not the text as written.
  for (const url of [` http://${host}/?notes=1`, `\thttp:${host}/?notes=1`])
    expect(await call("screenshot", { url })).toEqual({ text: "Not this one.", isError: true });
  expect(asked).toEqual([`http://${host}/?notes=1`, `http://${host}/?notes=1`]);
  const redirected = `http://127.0.0.1:${(redirects.address() as AddressInfo).port}/?notes=2`;
  // Permission to reach a host doesn't include permission to open it as a page: `sites` still
  // lacks it, so the redirect and the script navigation both fail.
  allowed.add(hostname().toLowerCase());
  for (const url of [redirected, server.page(`<script>location = "http://${host}/?notes=3"</script>`)])
    await expect(capture({ url })).rejects.toThrow(`The page leads on to ${host}, which was not opened.`);
  expect(reached).toEqual([]);
  sites.add(hostname().toLowerCase());
  // The name leads to this computer, whose programs need permission.
  allowed.add(`localhost:${port}`);
  await capture({ url: redirected });
  expect(reached).toContain("/?notes=2");
  for (const one of [other, redirects]) one.close();
});

test("pages under other names of this computer have the same limits", async () => {
  for (const host of [hostname().toLowerCase(), networkAddress]) {
    sites.add(host);
    const { notAllowed } = await capture({ url: server.page('<img src="http://tea.example/notes">', host) });
    // The host is passed as the message, so a failure tells which name caused it.
    expect(notAllowed, host).toEqual(["tea.example"]);
  }
});

// In the first case, URL parsing takes `localhost:` for the scheme and 3000 for the path, which
// explains the message.
test.each([
  [{ url: "localhost:3000" }, "Only http and https pages can be captured, not localhost:"],
  [{ url: "file:///etc/passwd" }, "Only http and https pages can be captured, not file:"],
  [{ url: "http://a", format: "webp" }, "format must be png or jpeg, not webp"],
  [{ url: "http://a", width: 100 }, "width must be between 200 and 4000"],
  [{ url: "http://a", height: "tall" }, "height must be a number"],
  [{ url: "http://a", format: "jpeg", quality: 500 }, "quality must be between 1 and 100"],
])("%j is refused", (args, reason) => expect(capture(args)).rejects.toThrow(reason));
