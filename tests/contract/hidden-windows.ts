/*
 * Lists the behaviour of Electron that hidden windows depend on, as pairs of a sentence and a
 * check that rejects when the sentence is not true. Most checks open a window through
 * `withHidden`, load a small page from the test server or from a handled `velmo:` scheme, and look
 * at events and script results. Windows are destroyed after their check, but sessions live on:
 * checks that share a partition also share its cookies, handlers and observers, so they have to
 * remove what would disturb later ones.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { BrowserWindow, ipcMain, session } from "electron";
import type { Point } from "./main.ts";

/** The name of the built preload script, which depends on the host. */
declare const PRELOAD_FILE: string;

/**
 * Without the prefix "persist:" the partition is kept in memory, and it lasts beyond the single
 * window.
 */
const PARTITION = "contract-check";

/**
 * Passes a new window to `work` and destroys it even if a check in it fails. `more` is spread
 * last, so it can replace any of the preferences, such as the partition. The test before `destroy`
 * is needed because some checks close the window themselves.
 */
async function withHidden<T>(work: (window: BrowserWindow) => Promise<T>, more: object = {}): Promise<T> {
  const window = new BrowserWindow({
    show: false,
    width: 1280,
    height: 800,
    useContentSize: true,
    webPreferences: { partition: PARTITION, sandbox: true, contextIsolation: true, backgroundThrottling: false, ...more },
  });
  try {
    return await work(window);
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}
/**
 * The HTML travels in the query of the address. Encoding it keeps characters such as `&` and `#`
 * from ending the value early.
 */
const page = (server: string, html: string) => `${server}/?html=${encodeURIComponent(html)}`;

export const hiddenWindows: Point[] = [
  [
    "a hidden window loads a page, runs scripts in it and reports its console and uncaught errors",
    (server) =>
      withHidden(async (window) => {
        const said: string[] = [];
        window.webContents.on("console-message", (event) => said.push(`${event.level}: ${event.message}`));
        // `null.x` comes last because it throws and ends the script; both messages are logged
        // before it.
        const html = "<p>Hello</p><script>console.log('plain'); console.error('bad', 7); null.x</script>";
        await window.loadURL(page(server, html));
        assert.equal(await window.webContents.executeJavaScript("document.body.innerText.trim()", true), "Hello");
        assert.equal(await window.webContents.executeJavaScript("Promise.resolve(innerWidth + 'x' + innerHeight)"), "1280x800");
        assert.deepEqual(said.slice(0, 2), ["info: plain", "error: bad 7"]);
        assert.match(said[2] ?? "", /^error: Uncaught TypeError: Cannot read properties of null/);
        assert.equal(window.webContents.getTitle(), "Site");
      }),
  ],
  [
    "the content of a hidden window takes the size that it is given",
    (server) =>
      withHidden(async (window) => {
        await window.loadURL(page(server, "<p style='height:3000px'>"));
        window.setContentSize(390, 844);
        // The new size reaches the page with a delay, so the script waits 300 ms before it
        // measures.
        const size = "new Promise(r => setTimeout(() => r([innerWidth, innerHeight]), 300))";
        assert.deepEqual(await window.webContents.executeJavaScript(size), [390, 844]);
      }),
  ],
  [
    "a page that wants its person to be asked stays, until the shell says that it may go",
    (server) =>
      withHidden(async ({ webContents }) => {
        await webContents.loadURL(page(server, "<script>onbeforeunload = (event) => event.preventDefault()</script>"));
        // Browsers ignore `beforeunload` handlers until the page has had a user activation.
        await webContents.executeJavaScript("1", true);
        let mayGo = false;
        // Preventing this event overrules the page and lets it close. While `mayGo` is false the
        // event passes untouched, and the page stays.
        webContents.on("will-prevent-unload", (event) => mayGo && event.preventDefault());
        // The listener must exist before `close` is called, or the event could be missed. The same
        // holds for `gone` below.
        const asked = once(webContents, "will-prevent-unload");
        webContents.close({ waitForBeforeUnload: true });
        await asked;
        // A page that was closing wrongly gets time to disappear, so that the check after this
        // means something.
        await new Promise((resolve) => setTimeout(resolve, 300));
        assert.equal(webContents.isDestroyed(), false);
        mayGo = true;
        const gone = once(webContents, "destroyed");
        webContents.close({ waitForBeforeUnload: true });
        await gone;
      }),
  ],
  ...["contract-proxy", "persist:contract-proxy"].map(
    (partition): Point => [
      `the proxy of the partition "${partition}" gets all connections to other hosts`,
      async (server) => {
        const asked: string[] = [];
        // Plays just enough of a SOCKS5 proxy to learn the host: it answers the greeting and reads
        // one request, then drops the connection. The page's requests therefore fail, which does
        // not matter here.
        const proxy = createServer((client) => {
          client
            .on("error", () => {})
            .once("data", () => {
              // Protocol version 5, and no authentication.
              client.write(Buffer.from([5, 0]));
              client.once("data", (request) => {
                // In a request with a host name, byte 4 is the length of the name and the name
                // starts at byte 5. For "a.example" the length is 9, so bytes 5 to 13 are read.
                // Receiving a name also shows that the browser left its lookup to the proxy.
                asked.push(request.toString("latin1", 5, 5 + request[4]!));
                client.destroy();
              });
            });
        });
        await once(proxy.listen(0, "127.0.0.1"), "listening");
        await session.fromPartition(partition).setProxy({
          proxyRules: `socks5://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
          proxyBypassRules: "<-loopback>;127.0.0.1",
        });
        const html = `<script>fetch("https://a.example").catch(() => {}); new WebSocket("ws://b.example")</script>`;
        await withHidden(
          async (window) => {
            await window.loadURL(page(server, html));
            // Counts different hosts, because the browser may connect to the same one more than
            // once. The loop has no time limit of its own.
            while (new Set(asked).size < 2) await new Promise((resolve) => setTimeout(resolve, 50));
          },
          { partition },
        );
        proxy.close();
        assert.deepEqual([...new Set(asked)].sort(), ["a.example", "b.example"]);
      },
    ],
  ),
  [
    "a page's workers run",
    (server) =>
      withHidden(async (window) => {
        await window.loadURL(page(server, "<p>"));
        const made = "URL.createObjectURL(new Blob(['postMessage(6 * 7)']))";
        // The worker is made from a blob and posts 6 * 7 without being asked, so an answer of 42
        // proves that its script ran.
        const answer = `new Promise(r => { new Worker(${made}).onmessage = e => r(e.data) })`;
        assert.equal(await window.webContents.executeJavaScript(answer), 42);
      }),
  ],
  [
    "a sandboxed frame that is served alone may hang, and others of its address run on",
    () =>
      withHidden(async (window) => {
        const counts = "<script>setInterval(() => parent.postMessage('alive', '*'), 50)</script>";
        const frame = (path: string) => `<iframe sandbox="allow-scripts" src="${path}"></iframe>`;
        const pages: Record<string, string> = {
          "/": `${frame("/counts")}${frame("/hangs")}<script>onmessage = () => window.heard = performance.now()</script>`,
          "/counts": counts,
          "/hangs": "<script>setTimeout(() => { for (;;); }, 300)</script>",
        };
        const { protocol } = session.fromPartition(PARTITION);
        // The handler stays registered for the session, and a scheme can be handled once per
        // session. The cache check below therefore uses another partition.
        protocol.handle("velmo", async ({ url }) => {
          const { pathname } = new URL(url);
          // The header gives the hanging document an agent cluster of its own, so its endless loop
          // need not block the other frame and the page. For other paths `alone` is false, and
          // spreading that adds nothing.
          const alone = pathname === "/hangs" && { "document-isolation-policy": "isolate-and-credentialless" };
          return new Response(pages[pathname], { headers: { "content-type": "text/html", ...alone } });
        });
        // With a frame that hangs, the load might not finish, so waiting for it ends after two
        // seconds.
        await Promise.race([window.loadURL("velmo://app/"), new Promise((resolve) => setTimeout(resolve, 2_000))]);
        await new Promise((resolve) => setTimeout(resolve, 1_500));
        // The counting frame reports every 50 ms. If the loop had stopped it or the page, the last
        // message would be older than the 1.5 s just waited, well over the limit of 1 s.
        const silence: number = await window.webContents.executeJavaScript("performance.now() - heard");
        assert.ok(silence < 1_000, `${silence} ms`);
      }),
  ],
  [
    "a page that is loaded again asks only for files that may have changed",
    () => {
      const partition = "contract-cache";
      const asked: string[] = [];
      session.fromPartition(partition).protocol.handle("velmo", async ({ url }) => {
        const { pathname } = new URL(url);
        asked.push(pathname);
        if (pathname !== "/")
          return new Response("", { headers: { "content-type": "text/javascript", "cache-control": "max-age=60" } });
        return new Response("<script src=/same.js></script>", { headers: { "content-type": "text/html" } });
      });
      return withHidden(
        async (window) => {
          // "/same.js" may be reused for 60 seconds, so it is requested for the first load alone.
          // The page itself has no such header and is requested all three times. The browser may
          // ask for an icon on its own, which is filtered out.
          for (let load = 0; load < 3; load++) await window.loadURL("velmo://app/");
          assert.deepEqual(
            asked.filter((path) => path !== "/favicon.ico"),
            ["/", "/same.js", "/", "/"],
          );
        },
        { partition },
      );
    },
  ],
  [
    "a load that fails rejects and names the reason",
    (server) =>
      withHidden(async (window) => {
        const failures: unknown[] = [];
        window.webContents.on("did-fail-load", (_event, code, description, url, mainFrame) => {
          failures.push([code, description, url, mainFrame]);
        });
        // Depending on whether the browser blocks port 9 itself or tries to connect, either reason
        // is right.
        await assert.rejects(window.loadURL("http://127.0.0.1:9/"), /ERR_(UNSAFE_PORT|CONNECTION_REFUSED)/);
        assert.equal(failures.length, 1);
        // After a failed load the same window must still be usable.
        await window.loadURL(page(server, "back"));
        assert.equal(await window.webContents.executeJavaScript("document.body.innerText.trim()"), "back");
      }),
  ],
  [
    "a document can be blocked in a frame, and its page still finishes loading",
    (server) =>
      withHidden(async ({ webContents }) => {
        const heard: string[] = [];
        webContents.on("will-frame-navigate", (event) => {
          if (event.isMainFrame) return;
          heard.push(new URL(event.url).pathname);
          // Stops the frame's navigation. The load of the page around it must resolve all the
          // same, with the frame left at "about:blank".
          event.preventDefault();
        });
        await webContents.loadURL(page(server, "<iframe src=/missing></iframe>"));
        assert.deepEqual([heard, await webContents.executeJavaScript("frames[0].location.href")], [["/missing"], "about:blank"]);
      }),
  ],
  [
    "a partition's observers hear of each finished and failed request of its pages",
    (server) =>
      withHidden(async (window) => {
        const heard: string[] = [];
        // A session has one listener per event, shared by all its windows. Passing null below
        // removes them, or they would go on listening during later checks.
        const { webRequest } = session.fromPartition(PARTITION);
        webRequest.onCompleted(({ url, statusCode }) => heard.push(`${statusCode} ${new URL(url).pathname}`));
        webRequest.onBeforeRedirect(({ url }) => heard.push(`from ${new URL(url).pathname}`));
        webRequest.onErrorOccurred(({ url, error }) => heard.push(`${error} ${new URL(url).port}`));
        await window.loadURL(page(server, "<img src=/away?to=/missing><img src=http://127.0.0.1:2/a.png>"));
        // Leaves time for events that arrive after the page has loaded.
        await new Promise((resolve) => setTimeout(resolve, 300));
        webRequest.onBeforeRedirect(null);
        webRequest.onCompleted(null);
        webRequest.onErrorOccurred(null);
        assert.ok(heard.includes("200 /") && heard.includes("404 /missing"), heard.join());
        // A redirected request is reported as redirected and not as completed too, so "/away"
        // occurs once. Its target shows up separately as "404 /missing".
        assert.deepEqual(
          heard.filter((request) => request.includes("/away")),
          ["from /away"],
        );
        assert.ok(heard.includes("net::ERR_CONNECTION_REFUSED 2"), heard.join());
      }),
  ],
  [
    "popups and downloads can be refused, and a refused download leaves no file",
    (server) =>
      withHidden(async (window) => {
        const asked: string[] = [];
        window.webContents.setWindowOpenHandler(({ url }) => {
          asked.push(url);
          return { action: "deny" };
        });
        const before = BrowserWindow.getAllWindows().length;
        await window.loadURL(page(server, `<a href=/file>save</a>`));
        // The closing `0` makes the script return a plain number instead of the result of `open`,
        // which may not be possible to send back. `true` runs it as if the person had acted.
        await window.webContents.executeJavaScript(`open("${server}/?popup"); 0`, true);
        // Listens before the click. Preventing the event cancels the download, while the suggested
        // name can still be read.
        const refused = new Promise<string>((resolve) => {
          window.webContents.session.once("will-download", (event, item) => {
            event.preventDefault();
            resolve(item.getFilename());
          });
        });
        await window.webContents.executeJavaScript("document.querySelector('a').click()", true);
        assert.equal(await refused, "report.txt");
        assert.deepEqual(asked, [`${server}/?popup`]);
        assert.equal(BrowserWindow.getAllWindows().length, before);
      }),
  ],
  [
    "the first request of a page that another one opens can be paused",
    (server) =>
      withHidden(async ({ webContents }) => {
        await webContents.loadURL(server);
        webContents.setWindowOpenHandler(() => ({ action: "allow", overrideBrowserWindowOptions: { show: false } }));
        // Covers both ways to open a page: with its address at once, and empty with the address
        // set afterwards.
        for (const [at, open] of [
          `open("${server}/?0", "", "width=300")`,
          `open("", "", "width=300").location = "${server}/?1"`,
        ].entries()) {
          const paused = new Promise<string>((resolve) =>
            webContents.once("did-create-window", ({ webContents: opened }) => {
              opened.debugger.attach("1.3");
              opened.debugger.on("message", (_event, method, params) => {
                if (method === "Fetch.requestPaused") resolve(params.request.url);
              });
              opened.debugger.sendCommand("Fetch.enable", { patterns: [{ resourceType: "Document" }] }).catch(() => {});
            }),
          );
          await webContents.executeJavaScript(`${open}; 0`, true);
          assert.equal(await paused, `${server}/?${at}`);
        }
        // The paused requests are never continued, and `withHidden` knows just its own window, so
        // the opened ones are destroyed here.
        for (const window of BrowserWindow.getAllWindows()) if (window.webContents !== webContents) window.destroy();
      }),
  ],
  [
    "a page is allowed what its partition's handler grants, and names its icon",
    (server) =>
      withHidden(async (window) => {
        const asked = "navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state)";
        const icons = once(window.webContents, "page-favicon-updated");
        await window.loadURL(page(server, "<link rel=icon href=/missing>"));
        // Position 0 holds the event and position 1 the list of icon addresses. The address is
        // named although the file doesn't exist.
        assert.deepEqual((await icons)[1], [`${server}/missing`]);
        assert.equal(await window.webContents.executeJavaScript(asked), "granted");
        assert.doesNotMatch(await window.webContents.executeJavaScript("navigator.userAgent"), /Headless/);
        // The handler belongs to the session, so it also applies to the second window, which uses
        // the same partition. Setting null afterwards restores the default for later checks.
        window.webContents.session.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
        await withHidden(async (other) => {
          await other.loadURL(server);
          assert.equal(await other.webContents.executeJavaScript(asked), "denied");
        });
        window.webContents.session.setPermissionRequestHandler(null);
      }),
  ],
  [
    "with dialogs switched off, a page's questions are answered no and hold nothing up",
    (server) =>
      withHidden(
        async (window) => {
          // `alert` must return without anyone closing it, or the title would never be set.
          // `confirm` then gives false.
          await window.loadURL(page(server, "<script>alert('stop'); document.title = String(confirm('sure?'))</script>"));
          assert.equal(await window.webContents.executeJavaScript("document.title"), "false");
        },
        { disableDialogs: true },
      ),
  ],
  [
    "a session cookie can be read, and gets an expiry without losing its other attributes",
    (server) =>
      withHidden(async (window) => {
        await window.loadURL(server);
        await window.webContents.executeJavaScript("document.cookie = 'member=ada; samesite=strict'; 0");
        const { cookies } = window.webContents.session;
        const [cookie] = await cookies.get({ session: true });
        assert.deepEqual([cookie?.name, cookie?.hostOnly, cookie?.sameSite], ["member", true, "strict"]);
        const { name, value, sameSite } = cookie!;
        // The expiry is in seconds, while `Date.now()` counts milliseconds. Rounding to whole
        // seconds lets the value be compared exactly when it is read back.
        const expirationDate = Math.round(Date.now() / 1_000) + 1_000;
        // No domain is given, which keeps the cookie bound to its host. The new cookie replaces
        // the old one, so none without an expiry is left.
        await cookies.set({ url: server, name, value, sameSite, expirationDate });
        assert.deepEqual(await cookies.get({ session: true }), []);
        const [now] = await cookies.get({});
        assert.deepEqual(
          [now?.value, now?.hostOnly, now?.sameSite, now?.expirationDate],
          ["ada", true, "strict", expirationDate],
        );
        // The next check reads the complete `document.cookie` in the same partition, and
        // "member=ada" would spoil its result.
        await window.webContents.session.clearStorageData();
      }),
  ],
  [
    "what an in-memory partition stored is shared by its windows until it is cleared",
    async (server) => {
      // Writes "-" for each store that is empty: "yesa=1" means that both have their value, "--"
      // that both are cleared.
      const read = "(localStorage.seen ?? '-') + (document.cookie || '-')";
      await withHidden(async (window) => {
        await window.loadURL(server);
        await window.webContents.executeJavaScript("localStorage.seen = 'yes'; document.cookie = 'a=1'; 0");
      });
      await withHidden(async (window) => {
        await window.loadURL(server);
        assert.equal(await window.webContents.executeJavaScript(read), "yesa=1");
      });
      await session.fromPartition(PARTITION).clearStorageData();
      await withHidden(async (window) => {
        await window.loadURL(server);
        assert.equal(await window.webContents.executeJavaScript(read), "--");
      });
    },
  ],
  [
    "a window that is destroyed while it opens leaves no page behind",
    async (server) => {
      // The lock is held for as long as the page lives, because its promise never settles. A page
      // left behind would therefore be counted by `hold` from another window of the same origin.
      const html = "<script>navigator.locks.request('page', () => new Promise(() => {}))</script>";
      const hold = "navigator.locks.query().then(({ held }) => held.length)";
      await withHidden(async (window) => {
        await window.loadURL(server);
        await withHidden(async (early) => {
          // The load is not awaited, so `withHidden` destroys the window while it is still
          // opening. The rejection that this can cause is caught.
          void early.loadURL(page(server, html)).catch(() => {});
        });
        await new Promise((resolve) => setTimeout(resolve, 1_500));
        assert.equal(await window.webContents.executeJavaScript(hold), 0);
      });
    },
  ],
  [
    "a window can be destroyed while a script in it never returns",
    (server) =>
      withHidden(async (window) => {
        await window.loadURL(server);
        const stuck = window.webContents.executeJavaScript("for (;;) ;");
        // Lets the endless loop start, so that the window is destroyed while the script is really
        // running.
        await new Promise((resolve) => setTimeout(resolve, 200));
        const closed = once(window, "closed");
        window.destroy();
        await closed;
        // The script's promise may reject or stay open after the window is gone. Catching covers
        // the first case, and the time limit the second.
        await Promise.race([stuck.catch(() => {}), new Promise((resolve) => setTimeout(resolve, 200))]);
      }),
  ],
  [
    "a preload script sends the path of a chosen file, and no other path that a page names",
    async (server) => {
      ipcMain.handle("contract:echo", (_event, { path }) => path);
      const preload = join(import.meta.dirname, PRELOAD_FILE);
      const check = async ({ webContents }: BrowserWindow) => {
        await webContents.loadURL(page(server, "<input type=file>"));
        const { debugger: tools } = webContents;
        tools.attach("1.3");
        const { root } = await tools.sendCommand("DOM.getDocument");
        const { nodeId } = await tools.sendCommand("DOM.querySelector", { nodeId: root.nodeId, selector: "input" });
        // A script in the page can't choose a file for an input, so the debugger does it. The
        // preload script itself serves as the file, since it is sure to exist.
        await tools.sendCommand("DOM.setFileInputFiles", { nodeId, files: [preload] });
        const pathOf = (file: string) => webContents.executeJavaScript(`contract.echoPath(${file})`);
        assert.equal(await pathOf("document.querySelector('input').files[0]"), preload);
        // A file made by the page has no place on disk, so its path is empty.
        assert.equal(await pathOf("new File(['a'], 'a.txt')"), "");
        // The path is passed as a string literal instead of a `File` object, and the call must
        // reject rather than send it on.
        await assert.rejects(pathOf(JSON.stringify(preload)));
      };
      await withHidden(check, { preload });
    },
  ],
];
