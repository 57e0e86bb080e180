import { createHash } from "node:crypto";
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { freePort, launch, type Running, until } from "../launch.ts";

declare const velmoDesktop: VelmoDesktop;
/**
 * The server's account of a request as it arrived, with the body reduced to its length and hash so
 * that large uploads can be compared.
 */
type Reached = { method: string; url: string; headers: Record<string, string>; length: number; hash: string };

let app: Running;
let provider: Server;
let providerUrl: string;

beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-plain-server-"));
  copyFileSync(join(import.meta.dirname, "../plain-server.mjs"), join(folder, "run.js"));
  // Without this, Node could treat the copied run.js as a CommonJS module, as the extension .js
  // alone doesn't say which kind it is.
  writeFileSync(join(folder, "package.json"), '{"type":"module"}');
  const port = await freePort();
  providerUrl = `http://127.0.0.1:${port}/sign-in`;
  provider = createServer((_request, response) => response.end("<title>Provider</title>")).listen(port, "127.0.0.1");
  app = await launch({ env: { VELMO_LOCAL_SERVER_DIR: folder } });
});
// The application isn't stopped here, since the last test closes its windows and waits for its
// exit.
afterAll(() => provider?.close());
/**
 * Reads the file anew at each call, so that repeated checks see lines added since.
 */
const serverLog = () => readFileSync(join(app.home, "config/Velmo Test/logs/local-server.log"), "utf8");

test("a POST request of the page reaches the server complete, with the server's own origin", async () => {
  const size = 3 * 1024 * 1024;
  const answer = await app.page.evaluate(async (size) => {
    // As 251 is a prime, the pattern doesn't line up with blocks of 1024 or 65536 bytes, so a lost
    // or swapped block changes the hash.
    const body = new Uint8Array(size).map((_, at) => at % 251);
    const form = new FormData();
    form.append("file", new File(["a file"], "a.txt"));
    const send = async (path: string, body: BodyInit) => {
      const response = await fetch(path, { method: "POST", body, headers: { "X-Kept": "yes" } });
      return { status: response.status, from: response.headers.get("x-from"), reached: (await response.json()) as Reached };
    };
    // The escaped space in the query has to arrive as %20, which shows that the address isn't
    // decoded and encoded again on its way.
    return { large: await send("/api/files?name=a%20b&x=1", new Blob([body])), form: await send("/gatekeeper/form", form) };
  }, size);
  // Builds the same bytes again in Node, because the page's array isn't sent back.
  const sent = Buffer.alloc(size).map((_, at) => at % 251);
  expect(answer.large).toMatchObject({
    status: 201,
    from: "server",
    reached: {
      method: "POST",
      url: "/api/files?name=a%20b&x=1",
      length: size,
      hash: createHash("sha256").update(sent).digest("hex"),
    },
  });
  expect(answer.large.reached.headers).toMatchObject({ origin: app.server, "x-kept": "yes" });
  // The boundary is chosen by the browser and is needed to split the body, so the header has to
  // arrive unchanged.
  expect(answer.form.reached.headers["content-type"]).toMatch(/^multipart\/form-data; boundary=/);
  expect(answer.form.reached.length).toBeGreaterThan(100);
});

test("responses are streamed: endless ones arrive in pieces, and large ones are never buffered", async () => {
  const first = await app.page.evaluate(async () => {
    // Reads a single piece only. Waiting for the whole body would never end here.
    const reader = (await fetch("/api/events")).body!.getReader();
    const { value } = await reader.read();
    await reader.cancel();
    return new TextDecoder().decode(value);
  });
  expect(first).toBe("data: first\n\n");
  // Cancelling in the page has to travel on to the server, which logs the end of its connection.
  await until(() => expect(serverLog()).toContain("events closed"));
  const length = await app.page.evaluate(async () => (await (await fetch("/downloads/large")).arrayBuffer()).byteLength);
  expect(length).toBe(64 * 1024 * 1024);
});

test("a response that the server aborts fails for the page, which would otherwise wait forever", async () => {
  const heard = app.page.evaluate(() => fetch("/api/broken").then((response) => response.text()));
  await expect(heard).rejects.toThrow("Failed to fetch");
});

test("a redirect of the server is passed to the page, and a relative one stays in the studio", async () => {
  const [type, ...reached] = await app.page.evaluate(async (to) => {
    // With manual handling, the browser reports a redirect as an opaque response and hides its
    // target, so the type is all that can be checked here.
    const { type } = await fetch(`/api/away?to=${encodeURIComponent(to)}`, { redirect: "manual" });
    // Gives the address at which the browser ended after following the redirect.
    const follow = async (method: string) => (await fetch("/api/away?to=/api/there", { method })).url;
    return [type, await follow("GET"), await follow("POST")];
  }, providerUrl);
  const there = "http://velmo-app.localhost/api/there";
  expect([type, ...reached]).toEqual(["opaqueredirect", there, there]);
});

/**
 * Waits until the stored token can be read back, so that the requests after it can't run ahead of
 * it.
 */
async function signIn() {
  await app.page.evaluate(() => velmoDesktop.auth.set("token-of-the-test"));
  await until(async () => expect(await app.page.evaluate(() => velmoDesktop.auth.get())).toBe("token-of-the-test"));
}

test("only coworkers pages of the server get the session token, over HTTP and as a WebSocket", async () => {
  await signIn();
  await app.page.evaluate(async (server) => {
    // The second path only shares its beginning with the coworkers pages, which catches a
    // comparison that ignores where the path segment ends.
    for (const path of ["/coworkers/live", "/coworkersx", "/api"]) {
      await new Promise((resolve) => {
        new WebSocket(server.replace("http", "ws") + path).onerror = resolve;
      });
      await fetch(server + path, { mode: "no-cors" });
    }
  }, app.server);
  // Other websites in the same browser get no token.
  const other = await app.page.context().newPage();
  await other.goto(providerUrl);
  // Playwright sends this function to the page as text, so it may use nothing from outside except
  // its argument.
  const visit = async (server: string) => {
    await new Promise((resolve) => {
      new WebSocket(`${server.replace("http", "ws")}/coworkers/foreign`).onerror = resolve;
    });
    await fetch(`${server}/coworkers/foreign`, { method: "POST", mode: "no-cors" });
  };
  await other.evaluate(visit, app.server);
  await other.close();
  // Nor do external pages in the studio's own window, such as for signing in.
  const studio = app.page.url();
  await app.page.goto(providerUrl);
  await app.page.evaluate(visit, app.server);
  // Later tests need the studio in this window again.
  await app.page.goto(studio);
  // The log is written with a short delay.
  await until(() => {
    const sockets = serverLog().match(/^socket \/(coworkers|api$).*/gm);
    expect(sockets).toContain("socket /coworkers/live Bearer token-of-the-test");
    expect(sockets).toContain("socket /coworkersx without a token");
    const foreign = serverLog().match(/^\w+ \/coworkers\/foreign.*/gm);
    // Both visits log the same two lines, so duplicates are dropped. Sorting puts the capital P
    // before the small s, whatever the order of arrival.
    expect([...new Set(foreign)].sort()).toEqual([
      "POST /coworkers/foreign without a token",
      "socket /coworkers/foreign without a token",
    ]);
    expect(serverLog()).toContain("GET /coworkers/live Bearer token-of-the-test");
  });
});

test("another program gets no session token from the proxy that adds it to WebSockets", async () => {
  await signIn();
  const { host } = new URL(app.server);
  // Entries of /proc that aren't processes, and processes that have just ended, can't be read and
  // count as empty.
  const commandLines = readdirSync("/proc").map((name) => {
    try {
      return readFileSync(`/proc/${name}/cmdline`, "utf8");
    } catch {
      return "";
    }
  });
  const port = Number(
    commandLines
      .map((line) => line.split(`MAP ${host} 127.0.0.1:`)[1])
      .find(Boolean)!
      .match(/^\d+/)![0],
  );
  // Writes the handshake by hand, with the same host and origin that the studio would send, so
  // that nothing in the request itself tells the two apart.
  const send = (start: string) =>
    new Promise((resolve) => {
      const socket = connect(port, "127.0.0.1", () =>
        socket.write(
          `${start} HTTP/1.1\r\nHost: ${host}\r\nOrigin: ${app.server}\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n`,
        ),
      );
      // Hanging up after the first answer leads to the close event as well, so both a reply and a
      // refusal end the wait.
      socket.once("data", () => socket.destroy()).once("close", resolve);
    });
  await send("GET /coworkers/program");
  await until(() => expect(serverLog()).toContain("socket /coworkers/program without a token"));
});

test("a popup that the server redirects to a sign-in provider closes, and the provider opens in the browser", async () => {
  // Counts pages in all contexts, so that a popup is noticed wherever it opens.
  const pages = () => app.browser.contexts().flatMap((context) => context.pages()).length;
  const before = pages();
  await app.page.evaluate(
    ([server, to]) => {
      // The popup starts empty and is sent to the server afterwards, so the redirect happens
      // inside a window that already exists.
      const popup = open("about:blank", "connect", "width=500,height=600")!;
      popup.location.href = `${server}/gatekeeper/connect?to=${encodeURIComponent(to)}`;
    },
    [app.server, providerUrl] as const,
  );
  await until(() => expect(app.opened()).toEqual([providerUrl]));
  await until(() => expect(pages()).toBe(before));
});

test("popups of the page's own content stay in the application, and close with its last window", async () => {
  const popups: string[] = [];
  // Listens before anything is opened, as pages that open earlier aren't reported later.
  app.page.context().on("page", (page) => popups.push(page.url()));
  await app.page.evaluate(() => {
    open(URL.createObjectURL(new Blob(["<h1>Report</h1>"], { type: "text/html" })));
  });
  await until(() => expect(popups.length).toBe(1));
  await app.page.evaluate((server) => void open(`${server}/help`, "_blank", "noopener"), app.server);
  await until(() => expect(popups.length).toBe(2));
  // Still only the entry of the test before, so neither popup went to the system browser. This
  // test therefore relies on that one having run.
  expect(app.opened()).toEqual([providerUrl]);
  await (await app.menu()).getByRole("menuitem", { name: "Close Window" }).click();
  // The exit code is null while the process runs, so this waits for the end and checks its success
  // at once.
  await until(() => expect(app.process.exitCode).toBe(0));
});
