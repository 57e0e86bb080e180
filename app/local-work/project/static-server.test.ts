/*
 * Runs the static server on temporary folders and checks its answers over real HTTP. Most tests
 * call serve, which starts a server on a free port and returns two ways to ask it: get sends a raw
 * path and a chosen host name, while address is for fetch, where headers, methods and ranges
 * matter. The cases cover path lookup, refused files, single-page routes, encodings, ranges and
 * who may connect.
 */
import { execFile } from "node:child_process";
import { symlinkSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { afterAll, describe, expect, test } from "vitest";
import { folderWith } from "./fixture.ts";
import { startStaticServer } from "./static-server.ts";

const servers: (() => void)[] = [];
// Servers stay open until the whole file is done, because the tests of a group share one.
afterAll(() => servers.forEach((close) => void close()));

async function serve(files: Record<string, unknown>) {
  const root = folderWith(files);
  // Port 0 lets the system choose a free port, which is read back from the server's address below.
  const server = await startStaticServer(root, 0);
  servers.push(() => server.close());
  const { port } = server.address() as AddressInfo;
  /** Sends the path unchanged; a browser would normalise it. */
  const get = (path: string, host = "localhost") =>
    new Promise<{ status: number; location?: string; type?: string; body: string }>((resolve, reject) => {
      request({ host: "127.0.0.1", port, path, headers: { host: `${host}:${port}` } }, (answer) => {
        let body = "";
        answer.on("data", (chunk) => (body += chunk));
        answer.on("end", () => {
          const { location, "content-type": type } = answer.headers;
          resolve({ status: answer.statusCode!, location, type, body });
        });
      })
        .on("error", reject)
        .end();
    });
  return { root, get, address: `http://127.0.0.1:${port}` };
}

describe("a static site", async () => {
  const outside = folderWith({ "secret.txt": "outside" });
  const { root, get, address } = await serve({
    "index.html": "home <div id='root'></div>",
    "about.html": "about",
    "docs/index.html": "docs",
    "a?b/index.html": "odd",
    ".env": "SECRET",
    ".git/config": "SECRET",
    "docs/credentials.json": "SECRET",
    "STYLE.CSS": "a{}",
  });
  // The first two links lead out of the site and are answered with 403. The third stays inside but
  // points to a hidden file, so it gets the same 404 as a missing one.
  symlinkSync(`${outside}/secret.txt`, `${root}/linked.txt`);
  symlinkSync(outside, `${root}/linked`);
  symlinkSync(`${root}/.env`, `${root}/settings.txt`);

  // Paths are decoded before they are checked: "..%2f" becomes "../" and leaves the root, and
  // "/100%" can't be decoded at all. The last row shows that the error page escapes the decoded
  // path, so "<b>" appears as text.
  test.each([
    ["/", 200, "home"],
    ["/about", 200, "about"],
    ["/about/", 404, "Page not found"],
    ["/docs/", 200, "docs"],
    ["/app.js", 404, "Page not found"],
    ["/dashboard", 404, "Page not found"],
    ["/.env", 404, "Page not found"],
    ["/.git/config", 404, "Page not found"],
    ["/settings.txt", 404, "Page not found"],
    ["/docs/credentials.json", 404, "Page not found"],
    ["/..%2f..%2fetc%2fpasswd", 403, "Forbidden"],
    ["/linked.txt", 403, "Forbidden"],
    ["/linked/secret.txt", 403, "Forbidden"],
    ["/100%", 400, "Bad request"],
    ["/%00", 404, "Page not found"],
    ["/%3Cb%3E", 404, "<code>/&lt;b&gt;</code>"],
  ])("%s answers %i", async (path, status, body) => {
    const answer = await get(path);
    expect(answer.status).toBe(status);
    expect(answer.body).toContain(body);
  });

  test("a folder URL is redirected to one with a trailing slash, and keeps its query", async () => {
    // The query is passed on as it came, with "%20" still encoded.
    expect(await get("/docs?a=1&b=%20")).toMatchObject({ status: 301, location: "/docs/?a=1&b=%20" });
    // The folder is named "a?b". Its question mark must be encoded again in the redirect, or the
    // browser would take the rest as a query.
    expect(await get("/a%3Fb")).toMatchObject({ status: 301, location: "/a%3Fb/" });
    expect((await get("/STYLE.CSS")).type).toBe("text/css; charset=utf-8");
  });

  test("accepts programs that connect through an IPv6 socket", async () => {
    expect((await fetch(address.replace("127.0.0.1", "[::ffff:127.0.0.1]"))).status).toBe(200);
  });
});

test("a single-page app gets its routes, but a 404 for missing scripts and data", async () => {
  // The HTML page inside node_modules doesn't keep the site from being treated as a single-page
  // app.
  const { get, address } = await serve({
    "index.html": "<script type=module src=/app.js></script>",
    "node_modules/x/a.html": "",
  });
  expect(await get("/dashboard")).toMatchObject({ status: 200, body: expect.stringContaining("script") });
  expect((await get("/missing.js")).status).toBe(404);
  // This path has no file extension, just like a route. The header that browsers send with a
  // script's fetch tells them apart.
  expect((await fetch(`${address}/api/weather`, { headers: { "sec-fetch-dest": "empty" } })).status).toBe(404);
});

test("the site's own 404.html is served for a missing page", async () => {
  const { get } = await serve({ "index.html": "<div id=root></div>", "404.html": "own page" });
  expect(await get("/nothing")).toMatchObject({ status: 404, body: "own page" });
  // A refused file gets the site's own page too, so its answer doesn't differ from that for a
  // missing file.
  expect(await get("/.env")).toMatchObject({ status: 404, body: "own page" });
});

test("pages, styles and scripts in older encodings are served with their charset", async () => {
  const { root, address } = await serve({
    "entities.html": '<meta charset="iso-8859-1">S&ouml;hne',
    "new.html": "Söhne",
    "a.css": '@charset "iso-8859-1"; a {}',
  });
  const older = {
    "index.html": '<html><head><META http-equiv="Content-Type" content="text/html; charset=iso-8859-1"></head>Söhne',
    "plain.html": "Söhne",
    "a.js": "'ö'",
  };
  // In Latin-1, "ö" is a single byte that is never valid in UTF-8.
  for (const [name, text] of Object.entries(older)) writeFileSync(`${root}/${name}`, text, "latin1");
  const typeOf = async (path: string) => (await fetch(`${address}/${path}`)).headers.get("content-type");
  // Only new.html gets a charset here. A charset in the header would override the one that a page
  // declares itself, and garble the older files.
  expect(await Promise.all(["", "entities", "plain", "new", "a.css", "a.js"].map(typeOf))).toEqual([
    "text/html",
    "text/html",
    "text/html",
    "text/html; charset=utf-8",
    "text/css",
    "text/javascript",
  ]);
});

test("videos and documents can be requested in ranges", async () => {
  const { address } = await serve({ "manual.pdf": "0123456789", "empty.txt": "" });
  const part = async (range: string) => {
    const answer = await fetch(`${address}/manual.pdf`, { headers: { range } });
    const [length, place] = ["content-length", "content-range"].map((name) => answer.headers.get(name));
    // The parts are joined with spaces, so the 416 answer, whose body is empty, ends with one.
    return [answer.status, length, place, await answer.text()].join(" ");
  };
  const whole = await fetch(`${address}/manual.pdf`);
  expect([whole.headers.get("content-type"), await whole.text()]).toEqual(["application/pdf", "0123456789"]);
  expect((await fetch(`${address}/manual.pdf`, { method: "HEAD" })).headers.get("content-length")).toBe("10");
  expect(await (await fetch(`${address}/empty.txt`)).text()).toBe("");
  // Both ends of a range are included: 2-4 is three bytes. "-3" means the last three, 7 to 9, and
  // 10 is already past the last byte.
  expect(await part("bytes=2-4")).toBe("206 3 bytes 2-4/10 234");
  expect(await part("bytes=-3")).toBe("206 3 bytes 7-9/10 789");
  expect(await part("bytes=8-")).toBe("206 2 bytes 8-9/10 89");
  expect(await part("bytes=10-")).toBe("416 0 bytes */10 ");
});

test("only this computer's own host names and IP addresses lead to the site", async () => {
  const { get } = await serve({ "index.html": "home" });
  // An outside domain can be made to resolve to this computer, which an IP address can't. The last
  // name would pass a check that only looks at how a name begins.
  const hosts = ["localhost", "shop.localhost", "127.0.0.1", "[::1]", "10.0.2.2", "rebound.example.com", "localhost.example.com"];
  const answers = await Promise.all(hosts.map(async (host) => (await get("/", host)).status));
  expect(answers).toEqual([200, 200, 200, 200, 200, 403, 403]);
});

// Only root may start a process under another user id, and getuid doesn't exist on Windows.
test.runIf(process.getuid?.() === 0 && process.platform === "linux")(
  "other accounts of this computer can't read the site",
  async () => {
    const { address } = await serve({ "index.html": "home" });
    const ask = `fetch("${address}").then(async (answer) => console.log(answer.status, await answer.text()))`;
    const answerFor = async (uid: number) =>
      (await promisify(execFile)(process.execPath, ["-e", ask], { uid, cwd: "/" })).stdout.trim();
    // The server runs as user 0 here, so the same request succeeds for that account and is refused
    // for 1234.
    expect(await Promise.all([0, 1234].map(answerFor))).toEqual(["200 home", "403 Forbidden"]);
  },
);
