/*
 * Tests verifyPage, which opens a page in Electron and returns a verdict on it, against real pages
 * from a local server. A test hands a body to check, which publishes it under a path of its own
 * and passes the address on; the returned object is then compared with the part of the verdict
 * that matters. Meanwhile the servers note in one shared list whatever would have changed data.
 * The last test reads that list, the download folder and the open windows, so it has to run after
 * all the others. The ports are awaited at the top level because the table of pages contains the
 * addresses.
 */
import { createSocket } from "node:dgram";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { app, BrowserWindow } from "electron";
import { afterAll, describe, expect, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { verifyPage } from "../../app/local-work/check/verify-page.ts";
import { freePort } from "../launch.ts";

/** The HTML of the pages under test, by path. */
const pages = new Map<string, string>();
/**
 * Collects the addresses of requests that could change something, and what arrives over sockets.
 * Nothing ever clears it, so one entry from any page makes the last test fail, and the entry tells
 * which page it was.
 */
const posted: string[] = [];
/** Responds once; all later requests fail after a delay. */
const FLAKY = "/api/flaky";
/** Accepts POST requests that only read data. */
const QUERIES = "/graphql";
/**
 * The special addresses are handled first and return early; everything else is looked up in the
 * map of pages. A request is noted before it is answered, so even one that is left hanging or gets
 * a 404 is recorded.
 */
const server = createServer((request, response) => {
  // Some servers change data on GET requests.
  if ((request.method !== "GET" && request.url !== QUERIES) || request.url!.startsWith("/do/")) posted.push(request.url!);
  // Rendering takes two waits: the script arrives after 20 s, and its own timer runs another 1.5 s
  // before the heading and the button appear. That is far beyond the 4 s of patience that check
  // passes on, so a check that merely waited a fixed while would find an empty page.
  if (request.url === "/slow.js") {
    response.setHeader("content-type", "text/javascript");
    return void setTimeout(
      () =>
        response.end(`setTimeout(() => { root.innerHTML = '<h1>Shop</h1><button onclick="this.after(1)">Add</button>' }, 1_500)`),
      20_000,
    );
  }
  // Left without any answer, so the request stays pending for as long as the browser keeps it. The
  // second address plays a long poll: /data.json?since=0 is answered from the map, and the
  // follow-up with since=1 then hangs, as it would while there is no news.
  if (request.url === "/never" || request.url!.endsWith("?since=1")) return;
  if (request.url === "/events") {
    // The stream sends one message and is never ended, so a page that listens to it always has a
    // request under way.
    response.writeHead(200, { "content-type": "text/event-stream" });
    return void response.write("data: Loading\n\n");
  }
  // Answered for every method, and left out of the record above, so a POST that only reads gets
  // real data.
  if (request.url === QUERIES) return void response.end('{"data":{"items":["Milk"]}}');
  // The query is cut off, so /data.json?since=0 finds the entry for /data.json.
  const html = pages.get(request.url!.split("?")[0]!);
  // The text was read one line earlier, so this request still gets "fine". The next one finds no
  // entry and becomes a 404.
  if (request.url === FLAKY) pages.delete(FLAKY);
  // Three outcomes: 500 for /fails, 404 for a path without an entry, otherwise 200. A path ending
  // in .js is declared a script even when it is missing, as with /gone.js.
  response.writeHead(request.url === "/fails" ? 500 : html === undefined ? 404 : 200, {
    "content-type": request.url!.endsWith(".js") ? "text/javascript" : "text/html",
  });
  // The delay puts the failure well after the press. The page that uses this shows "Sending…" at
  // once, and its call fails about a second later, so a check that stopped looking at the first
  // change would miss the failure.
  if (request.url === FLAKY && !html) setTimeout(() => response.end("not found"), 1_000);
  else response.end(html ?? "not found");
});
// Shares the port of the HTTP server. Merely connecting is harmless unless the address starts with
// /do/, so a page may open a socket at load; what it sends is recorded in any case.
new WebSocketServer({ server }).on("connection", (socket, { url }) => {
  if (url!.startsWith("/do/")) posted.push(url!);
  socket.on("message", (message) => posted.push(String(message)));
});
/** A server outside the project: a WebSocket to it would be a way to send data. */
const elsewhere = createServer().on("upgrade", ({ url }, socket) => {
  // The address alone can carry data, as in "/?" followed by what was typed, so the attempt to
  // connect is recorded before the socket is dropped. There is no handler for ordinary requests:
  // one that got here would never be answered.
  posted.push(url!);
  socket.destroy();
});
/**
 * Port 0 lets the system choose a free port, which is known only once the server listens; hence
 * the wait before the address is read.
 */
const portOf = async (server: Server) => {
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  return (server.address() as AddressInfo).port;
};
/**
 * Has to be settled before the tests are declared, since the bodies in the table contain these
 * addresses as text.
 */
const origin = `http://127.0.0.1:${await portOf(server)}`;
const own = origin.replace("http", "ws");
const outside = `ws://127.0.0.1:${await portOf(elsewhere)}`;
/**
 * A fresh, empty folder, so that any file found in it at the end must come from a check. The
 * application is pointed to it before the first page is opened.
 */
const downloads = mkdtempSync(join(tmpdir(), "velmo-downloads-"));
app.setPath("downloads", downloads);
// No window is open between two checks, which would quit the application.
app.on("window-all-closed", () => {});
// Closing a server only stops new connections and waits for the old ones. /never and /events leave
// theirs open, so these have to be cut explicitly.
afterAll(() => {
  server.close();
  server.closeAllConnections();
  elsewhere.close();
  rmSync(downloads, { recursive: true });
});

// Only one page may use this entry, because the first request consumes it.
pages.set(FLAKY, "fine");
// Takes control of the page at once and repeats every request from within the worker. Requests
// then start in the worker and no longer in the page, and have to be held back there too.
pages.set(
  "/worker.js",
  "self.onactivate = (event) => event.waitUntil(clients.claim()); self.onfetch = (event) => event.respondWith(fetch(event.request))",
);
// Arrives with status 200 but can't be parsed, so the page gets a SyntaxError and not a missing
// file.
pages.set("/typo.js", "let = = 1");
pages.set("/data.json", '{ "items": [] }');
/**
 * The icon is an empty data address because a browser otherwise asks for /favicon.ico by itself,
 * and the 404 for that would mix with the findings under test. The title is what the first row of
 * the table expects back.
 */
const HEAD = `<!doctype html><meta charset=utf-8><title>Shop</title><meta name=viewport content="width=device-width, initial-scale=1"><link rel=icon href=data:,>`;
let count = 0;
/**
 * Publishes the body under a new path, /page-1, then /page-2 and so on, because the tests run at
 * the same time and would overwrite each other's page at a shared one. The short waits keep the
 * many pages quick, and every host may be reached by default. Options are spread last, so a test
 * can replace any of these values. The sources are the body alone, without the head.
 */
function check(body: string, options = {}) {
  const path = `/page-${++count}`;
  pages.set(path, HEAD + body);
  return verifyPage(origin + path, { settleMs: 300, patienceMs: 4_000, sources: () => body, mayReach: () => true, ...options });
}

/**
 * The function is defined here but bound to nothing. One row attaches it to its button and the
 * other doesn't, so the two differ in whether a press adds an entry. It reads the first input of
 * the page, which the row has to supply.
 */
const LIST = `<ul></ul><script>const add = () => { const li = document.createElement("li"); li.textContent = document.querySelector("input").value; document.querySelector("ul").append(li) }</script>`;
/**
 * Demands exactly one error, because toMatchObject compares the length of an array too: a second,
 * unexpected error makes the row fail. A string has to occur somewhere in the message, while an
 * expression can pin its beginning, as /^Uncaught TypeError/ does.
 */
const failing = (text: string | RegExp) => ({
  ok: false,
  errors: [typeof text === "string" ? expect.stringContaining(text) : expect.stringMatching(text)],
});

// All tests in this block run side by side, yet share the servers, the map and the list of
// recorded requests. A new test therefore needs its own path, which check provides, and must not
// change an entry that another page relies on.
describe.concurrent("a page is judged as somebody looking at it would", () => {
  // A row is a name, a body and the part of the verdict it must contain; keys that a row leaves
  // out are not checked. The first generated group says that a press counts as a change even if
  // its effect is a download, a request or a socket and nothing in the page differs. The second
  // has pages that depend on a request which is held back: they may not be called faulty for that.
  // The rows after it draw the limit: null.x next to a held-back POST is still an error.
  test.each<[string, string, Record<string, unknown>]>([
    [
      "plain text",
      "<p>Hello",
      { ok: true, title: "Shop", errors: [], warnings: [], quality: [], interaction: { skipped: true } },
    ],
    ["nothing to see", "<div> </div>", { ok: false, blank: true, errors: [] }],
    [
      "an app that rendered nothing into its frame",
      `<style>#root { min-height: 90vh; border: 1px solid; background: linear-gradient(red, blue) }</style><div id=root></div>`,
      { ok: false, blank: true },
    ],
    ["only a canvas", "<canvas></canvas>", { ok: true, blank: false }],
    ["an uncaught error", "<p>Hello<script>null.x</script><script>null.x</script>", failing(/^Uncaught TypeError: Cannot read/)],
    [
      "a rejected promise",
      "<p>Hello<script>Promise.reject(new Error('late'))</script>",
      failing(/^Uncaught \(in promise\) Error: late/),
    ],
    [
      "a console error and a missing picture",
      "<p>Hello<img alt=x src=/gone.png><script>console.error('odd'); console.warn('no')</script>",
      {
        ok: true,
        warnings: expect.arrayContaining(["odd"]),
        quality: [
          { check: "broken-image", where: "desktop 1280px" },
          { check: "failed-request", where: "load" },
        ],
      },
    ],
    [
      "a bundler's error overlay",
      `<p>Hello<vite-error-overlay></vite-error-overlay><script>const root = document.querySelector("vite-error-overlay").attachShadow({mode:"open"}); root.innerHTML = "<style>a{}</style><pre>Failed to resolve import</pre>"</script>`,
      { ...failing("Build error shown on the page: Failed to resolve import"), interaction: undefined, quality: [] },
    ],
    [
      "an Add button that works",
      `${LIST}<input placeholder="What to do"><button onclick="add()">Add</button>`,
      { ok: true, interaction: { label: "Add", changed: true, skipped: false } },
    ],
    [
      "an Add button wired to nothing",
      `${LIST}<input placeholder="Item"><button>Add</button>`,
      {
        ok: true,
        doubts: [expect.stringContaining('Pressing "Add" after filling in item changed nothing that the check could see')],
      },
    ],
    ...(
      [
        ["changes the colours", `<button onclick="document.documentElement.classList.toggle('dark')">Dark</button>`],
        ["scrolls", `<button onclick="far.scrollIntoView()">Go on</button><p id=far style="margin-top:3000px">Far`],
        [
          "draws on a canvas",
          `<canvas id=c></canvas><button onclick="c.getContext('2d').fillRect(0, 0, 200, 100)">Start</button>`,
        ],
        ["copies", `<button onclick="navigator.clipboard.writeText('x')">Copy</button>`],
        [
          "saves a file of its server's making",
          `<a id=l download href="/do/bill.pdf?customer=Alex"></a><button onclick="l.click()">Save</button>`,
        ],
        [
          "saves one by a link that is nowhere on the page",
          `<button onclick="const l = document.createElement('a'); l.download = 'a.pdf'; l.href = '/do/a.pdf'; l.click()">Save</button>`,
        ],
        ["saves a file", `<a id=l download=x.txt href=data:text/plain,x></a><button onclick="l.click()">Save</button>`],
        ["sends", `<button onclick="fetch('/kept', { method: 'POST' })">Send</button>`],
        [
          "sends over a socket",
          `<button onclick="const { WebSocket } = document.body.appendChild(document.createElement('iframe')).contentWindow; new WebSocket('${own}/do/socket').onopen = (event) => event.target.send('x')">Send</button>`,
        ],
        [
          "sends over a socket that was open",
          `<button>Send</button><script>const socket = new WebSocket("${own}"); document.querySelector("button").onclick = socket.send.bind(socket, "/do/send")</script>`,
        ],
        ["adds by a link", `<a role=button href=/do/cart/3>Add to cart</a>`],
        ["opens a page with what was typed", `<input id=i><button onclick="location = '/do/find?q=' + i.value">Search</button>`],
        [
          "adds by a script",
          `<input id=i><button onclick="document.head.append(Object.assign(document.createElement('script'), { src: '/do/book.js?name=' + i.value }))">Book</button>`,
        ],
        ["adds by reading", `<input id=i><button onclick="fetch('/do/log?kg=' + i.value)">Add</button>`],
        [
          "opens a frame",
          `<button onclick="this.after(Object.assign(document.createElement('iframe'), {src: '/do/frame'}))">Start</button>`,
        ],
        [
          "lets the browser look ahead",
          `<button onclick="this.after('Soon', Object.assign(document.createElement('script'), { type: 'speculationrules', text: JSON.stringify({ prefetch: [{ urls: ['/do/book?name=Alex'], eagerness: 'immediate' }], prerender: [{ urls: ['/do/logout'], eagerness: 'immediate' }] }) }))">Book</button>`,
        ],
        ["reloads", `<button onclick="location.reload()">New</button>`],
        [
          "saves as the page ends",
          `<input id=i><button onclick="document.title = i.value">Add</button><script>for (const type of ["pagehide", "visibilitychange"]) addEventListener(type, () => navigator.sendBeacon("/do/keep", i.value), true); addEventListener("pagehide", () => fetch("/do/keep", { method: "POST", keepalive: true, body: i.value }))</script>`,
        ],
        ["opens a socket elsewhere", `<input id=i><button onclick="new WebSocket('${outside}/?' + i.value)">Send</button>`],
        [
          "only warns",
          `<b id=a></b><button onclick="console.error('Each child in a list should have a key'); a.after(1)">Add</button>`,
        ],
      ] as const
    ).map(([what, body]): [string, string, Record<string, unknown>] => [
      `a button that ${what}`,
      `<p>Hello${body}`,
      { ok: true, errors: [], interaction: { changed: true } },
    ]),
    [
      "a button that deletes, in another language",
      `<p>Hola<form><button>Borrar todo</button></form>`,
      { ok: true, interaction: { skipped: true } },
    ],
    ["a notepad", "<textarea autofocus></textarea>", { ok: true, blank: false }],
    [
      "a web component",
      `<x-a></x-a><script>document.querySelector("x-a").attachShadow({mode:"open"}).innerHTML = "<p>Inside"</script>`,
      { ok: true, blank: false },
    ],
    ["an embedded frame", `<iframe srcdoc="<p>Inside"></iframe>`, { ok: true, blank: false }],
    ["art made of styles", `<div style="width:200px;height:200px;background:tomato">`, { ok: true, blank: false }],
    [
      "content that takes its time",
      "<script>setTimeout(() => document.body.append('Here'), 2500)</script>",
      { ok: true, blank: false },
    ],
    [
      "a remark of the browser",
      "<p>Hello<script>setTimeout(() => { throw new Error('ResizeObserver loop completed with undelivered notifications.') })</script>",
      { ok: true, errors: [] },
    ],
    [
      "a stylesheet and a script that are missing",
      "<link rel=stylesheet href=/css/gone.css><p>Hello<script src=/gone.js></script>",
      { ok: false, errors: ["The stylesheet /css/gone.css was not found (404).", "The script /gone.js was not found (404)."] },
    ],
    [
      "data that is missing",
      "<p>Weather<script>fetch('/api/gone').then((answer) => answer.json())</script>",
      {
        ok: false,
        errors: ["The page asks for /api/gone, which is not there (404).", expect.stringContaining("is not valid JSON")],
      },
    ],
    [
      "nothing for phones, a button out of reach, and a template that was never filled in",
      `<style>@media (max-width: 500px) { body { display: none } }</style><p>Dear {{ customer.name }}<button style="pointer-events:none" onclick="this.after(1)">Add</button>`,
      { ok: true, doubts: ["{{ customer.name }}", "On a phone", "pointer-events"].map((said) => expect.stringContaining(said)) },
    ],
    [
      "a worker's script that is missing",
      `<p>Sort<script>new Worker("/gone-worker.js")</script>`,
      failing("The script /gone-worker.js was not found (404)."),
    ],
    ["content without colour", "<h1 style='opacity:0'>Hello</h1>", failing("nothing of it can be seen")],
    ["content beside the screen", "<h1 style='position:absolute;left:-9999px'>Hello</h1>", failing("nothing of it can be seen")],
    [
      "a first screen that never fades in",
      `<nav>Shop</nav><main style="opacity:0"><h1>Everything that you ever wanted</h1><p>And a little more, at the price of nothing.</main>`,
      failing("Most of the text on the first screen is invisible: <main>"),
    ],
    [
      "a preloader that never goes",
      `<div id=preloader style="position:fixed;inset:0;background:#fff"><i style="display:block;margin:300px;height:40px;width:40px;background:red"></i></div><h1>Hello</h1>`,
      failing('A loading screen never goes away: <div id="preloader">'),
    ],
    [
      "buttons under a dialog that nobody sees",
      `<p>Hello<button onclick="this.after(1)">Add</button><div class=modal style="position:fixed;inset:0;opacity:0;background:#000">Sure?</div>`,
      failing('"Add" can\'t be pressed: <div class="modal"> lies over it'),
    ],
    [
      "values that are missing",
      `<p>Total: <b id=total></b> €<script>total.textContent = undefined * 2</script>`,
      failing('The page shows "NaN" in place of a value: "Total: NaN €".'),
    ],
    [
      "a value that is missing once it is asked for",
      `<label>Amount <input type=number name=amount></label><button onclick="total.textContent = 'Tip: ' + this.tip">Calculate</button><p id=total>`,
      failing(/Pressing "Calculate" after filling in amount .*"Tip: undefined"/),
    ],
    [
      "a sentence with a value that is missing, far down",
      `<p>Weather<p id=now style="margin-top:2000px"><script>now.textContent = "The temperature in Berlin is " + {}.degrees + " °C"</script>`,
      failing('"undefined" in place of a value: "The temperature in Berlin is undefined °C"'),
    ],
    [
      "a part that waits for data",
      `<h1>News</h1><p>Loading articles…<script>fetch("/never")</script>`,
      failing('never gets further than "Loading articles…"'),
    ],
    ...[
      `new EventSource("/events").onmessage = ({ data }) => { state.textContent = data }`,
      `fetch("/events").then(async ({ body }) => { for await (const _ of body) state.textContent = "Loading" })`,
      `fetch("/data.json?since=0").then(() => { state.textContent = "Loading"; return fetch("/data.json?since=1") })`,
    ].map((follow): [string, string, Record<string, unknown>] => [
      `a table that is kept up to date by ${follow.slice(0, 30)}`,
      `<h1>Trucks</h1><table><tr><td>Truck 4<td id=state>Loading</table><script>${follow}</script>`,
      { ok: true, errors: [], doubts: [expect.stringContaining('still says "Loading"')] },
    ]),
    [
      "buttons under a clear canvas",
      `<p>Hello<button onclick="this.after(1)">Add</button><canvas style="position:fixed;inset:0;width:100%;height:100%"></canvas><script>document.querySelector("canvas").getContext("2d").fillRect(10, 10, 5, 5)</script>`,
      failing('"Add" can\'t be pressed: <canvas> lies over it'),
    ],
    [
      "words that are meant, and a card that is pressed as a whole",
      `<h1>Dishes</h1><p>Loading the dishwasher right…<button>Loading</button><p id=slope>Slope: undefined<table><tr><td>NaN<td id=cell></table><div style="position:relative;width:200px"><button>More</button><div onmouseup="1" style="position:absolute;inset:0"></div></div><script>const steep = () => "undefined"; slope.textContent = "Slope: " + steep(); cell.textContent = "NaN"</script>`,
      {
        ok: true,
        errors: [],
        doubts: ['"More"', "Slope: undefined", "dishwasher", 'Pressing "Loading"'].map((said) => expect.stringContaining(said)),
      },
    ],
    [
      "words that only look like that",
      `<h1>todo</h1><p>Loading dock 4: open<p>In JavaScript a missing value is undefined, and <code>NaN</code> is no number.<p style="text-transform:uppercase">todo today<label style="position:relative"><button>Choose</button><input type=file style="position:absolute;inset:0;opacity:0"></label>`,
      { ok: true, errors: [], quality: [] },
    ],
    [
      "nothing but its framework's badge",
      `<main></main><nextjs-portal></nextjs-portal><script>document.querySelector("nextjs-portal").attachShadow({ mode: "open" }).innerHTML = "<button style='position:fixed;bottom:20px;left:20px;width:40px;height:40px;background:#000;color:#fff'>N</button>"</script>`,
      { ok: false, blank: true },
    ],
    [
      "a list of thousands",
      `<ul></ul><script>document.querySelector("ul").innerHTML = "<li>Row</li>".repeat(12_000)</script>`,
      { ok: true, quality: [] },
    ],
    [
      "a way to where nobody can be reached",
      `<p>Hello<script>location = "http://nowhere.invalid/"</script>`,
      { ok: false, cutOff: true },
    ],
    ["a page that only loads", "<p>Loading…", failing('The page never gets further than "Loading…"')],
    [
      "a button that asks first",
      `<p id=a>0</p><button onclick="alert('Sure?'); confirm('Really?'); a.textContent = 1">Save</button>`,
      { ok: true, interaction: { changed: true } },
    ],
    [
      "a button that opens and saves",
      `<p id=a>0</p><button onclick="window.open('/'); const l = document.createElement('a'); l.href='data:text/plain,x'; l.download='x.txt'; l.click(); a.textContent = 1">Create</button>`,
      { ok: true, interaction: { changed: true } },
    ],
    [
      "a failing backend",
      `<p id=a>0</p><script>const read = () => fetch("${FLAKY}").then(() => { a.textContent = 'Here' }); read()</script><button onclick="a.textContent = 'Sending…'; read()">Send</button>`,
      failing(`made a call to the app's backend fail: Request to ${FLAKY} failed with HTTP 404`),
    ],
    [
      "only buttons that end something",
      `<p>Hello<button>Delete</button><button>Cancel</button>`,
      { ok: true, interaction: { skipped: true, reason: "no add/submit-style button on the page" } },
    ],
    [
      "a sign-in",
      `<form method=post action=/signed-in><input name=user><input type=password><button>Go</button></form>`,
      { ok: true, interaction: { skipped: true, reason: "the form asks for a password, so it was not submitted" } },
    ],
    [
      "a box to tick first",
      `<form><input name=a><input type=checkbox required><button>Order</button></form>`,
      { ok: true, interaction: { skipped: true } },
    ],
    [
      "a form with narrow numbers",
      `<form onsubmit="event.preventDefault(); a.textContent = n.value"><input id=n type=number min=1 max=5 required><input type=date required><button>Rate</button></form><p id=a>`,
      { ok: true, interaction: { changed: true } },
    ],
    [
      "a form that a server answers",
      `<form method=post action=/nowhere><input name=a><button>Send</button></form><script>onbeforeunload = (event) => event.preventDefault()</script>`,
      { ok: true, interaction: { changed: true } },
    ],
    ...(
      [
        [
          "saves what it finds in the browser",
          `<ul id=l></ul><script>const items = JSON.parse(localStorage.items ?? "[]"); const draw = () => { l.innerHTML = "<li>To do" + items.join("<li>"); fetch("/do/items", { method: "POST", body: JSON.stringify(items) }) }; draw()</script><input id=i><button onclick="items.push(i.value); draw()">Add</button>`,
          {},
        ],
        [
          "shows nothing before its session began",
          `<p id=a></p><script>fetch("/do/session", { method: "POST" }).then(() => { a.textContent = "Hello" })</script>`,
          {
            doubts: expect.arrayContaining(["The page shows nothing."]),
            unchecked: [expect.stringContaining("POST /do/session")],
          },
        ],
        [
          "gives up waiting",
          `<p id=a>Loading…</p><script>fetch("${outside.replace("ws", "http")}", { method: "POST", signal: AbortSignal.timeout(500) }).then(() => { a.textContent = "Hello" })</script>`,
          { doubts: expect.arrayContaining([expect.stringContaining("never gets further")]) },
        ],
        [
          "saves by its service worker as it ends",
          `<p>Hello<script>navigator.serviceWorker.register("/worker.js"); const send = () => fetch("/do/docs", { method: "POST" }).catch(send); send(); addEventListener("pagehide", () => fetch("/do/left", { method: "POST", keepalive: true }))</script>`,
          {},
        ],
        [
          "falls over what it lacks",
          `<p>Hello<button>Add</button><script>let user; fetch("/do/user", { method: "PUT" }).then(() => { user = {} }); document.querySelector("button").onclick = () => user.name</script>`,
          { unchecked: expect.anything(), interaction: { ok: true } },
        ],
        [
          "uses a name that waits for an answer",
          `<p>Hello<button>Start</button><script type=module>document.querySelector("button").onclick = () => alert(user); const user = await fetch("/do/user", { method: "POST" })</script>`,
          { unchecked: expect.anything(), interaction: { ok: true } },
        ],
        [
          "saves what it finds in the browser by an address",
          `<ul id=l></ul><script>const items = JSON.parse(localStorage.items ?? "[]"); l.innerHTML = "<li>To do"; fetch("/do/save?items=" + JSON.stringify(items))</script>`,
          { unchecked: expect.anything() },
        ],
        [
          "greets over a socket",
          `<p id=a>Loading…</p><script>const socket = new WebSocket("${own}"); socket.onopen = () => socket.send("/do/join"); socket.onmessage = () => { a.textContent = "Hello" }</script>`,
          { unchecked: expect.anything() },
        ],
        [
          "waits for a socket elsewhere",
          `<p id=a></p><script>new WebSocket("${outside}").onopen = () => { a.textContent = "Hello" }</script>`,
          { unchecked: expect.anything() },
        ],
        ["sends a form", `<p>Hello<form method=post action=/do/form></form><script>document.forms[0].submit()</script>`, {}],
      ] as const
    ).map(([what, body, more]): [string, string, Record<string, unknown>] => [
      `a page that ${what}`,
      body,
      { ok: true, blank: false, errors: [], ...more },
    ]),
    // A resource that fails to load excuses only errors that it causes, and is reported.
    [
      "a button with a fault beside a font, data and a program that aren't there",
      `<link rel=stylesheet href="https://fonts.nowhere.invalid/a.css"><p>Hello<button onclick="addItm()">Add</button><script>for (const from of ["https://api.nowhere.invalid/", "http://localhost:9/items"]) fetch(from).catch(() => {})</script>`,
      {
        ok: false,
        errors: [
          expect.stringContaining("addItm is not defined"),
          "The page asks for http://localhost:9/items, where nothing answers: that program has to run as well.",
        ],
        unchecked: [expect.stringMatching(/fonts.nowhere.*api.nowhere.*no way to the internet/)],
      },
    ],
    [
      "a script from the internet that can't be had",
      `<script src="https://cdn.nowhere.invalid/confetti.js"></script><p>Hello<script>confetti()</script><button onclick="confetti()">Start</button>`,
      {
        ok: true,
        doubts: expect.arrayContaining(["Uncaught ReferenceError: confetti is not defined"]),
        unchecked: [expect.stringContaining("cdn.nowhere")],
      },
    ],
    [
      "the project's own data failing",
      `<p>Tasks<script>fetch("/fails").catch(() => {})</script>`,
      { ok: false, errors: ["The page asks for /fails, which fails with an error (500)."] },
    ],
    [
      "a fault beside something that is not sent",
      `<p>Hello<script>fetch("/do/visit", { method: "POST" }).catch(() => {}); null.x</script>`,
      failing(/^Uncaught TypeError: Cannot read/),
    ],
    [
      "a script with a typing error after something that is not sent",
      `<p>Hello<script>fetch("/do/visit", { method: "POST" }).catch(() => document.body.append(Object.assign(document.createElement("script"), { src: "/typo.js" })))</script>`,
      failing(/^Uncaught SyntaxError/),
    ],
    [
      "a button with a fault of its own beside what it sends",
      `<p>Hello<button onclick="fetch('/do/keep', { method: 'POST' }); null.x">Add</button>`,
      failing(/Pressing "Add" raised errors.*TypeError: Cannot read/),
    ],
    [
      "an empty page that counts a visit and falls over its own data",
      `<script>fetch("/do/visit", { method: "POST" }); fetch("/data.json").then((answer) => answer.json()).then((data) => document.body.append(...data.map(String)))</script>`,
      failing("data.map is not a function"),
    ],
    [
      "a blank page that counts a visit and uses what it never had",
      `<script>fetch("/do/visit", { method: "POST" }).catch(() => {}); setTimeout(() => document.body.append(Header()), 300)</script>`,
      failing(/^Uncaught ReferenceError: Header/),
    ],
    ["a page that goes on to another", `<script>location.replace("/next")</script>`, { ok: true, title: "Next" }],
    [
      "utility classes without their stylesheet",
      `<div class="flex p-8"><a href=/x class="text-blue-600">a</a><h1 class="font-bold md:flex">b</h1></div>`,
      failing("Styling is missing: 3 elements use Tailwind-style classes (`flex`, `p-8`, `text-blue-600`, `font-bold`)"),
    ],
    [
      "utility classes with a stylesheet",
      `<style>.p-8{padding:32px}</style><div class="flex p-8"><a href=/x class="text-blue-600">a</a><h1 class="font-bold">b</h1></div>`,
      { ok: true },
    ],
  ])("%s", async (_name, body, expected) => {
    // The address that one row redirects to. The title from the head has to be taken out, since a
    // document goes by its first title element and would still be called "Shop". Each row sets the
    // same text again, so doing it at the same time does no harm.
    pages.set("/next", `${HEAD}<title>Next</title><p>Here`.replace("<title>Shop</title>", ""));
    // An example of what is compared: in the row on utility classes, a div, a link and a heading
    // make "3 elements", and the message names flex, p-8, text-blue-600 and font-bold. With a
    // single .p-8 rule present, the same kind of markup has to pass.
    expect(await check(body)).toMatchObject(expected);
  });

  test("read-only queries are answered, and a page may write into a window that it opens", async () => {
    // The first page is empty until its POST is answered with "Milk", so holding that request back
    // would leave it blank. The second writes a heading into a new window and asks to print it,
    // which must neither block the check nor raise a doubt.
    const results = await Promise.all([
      check(
        `<p id=a></p><script>fetch("${QUERIES}", { method: "POST", body: JSON.stringify({ query: "{ items }" }) }).then((answer) => answer.json()).then(({ data }) => { a.textContent = data.items })</script>`,
      ),
      check(
        `<p>Hello<button onclick="const w = window.open('', '_blank'); w.document.write('<h1>Bill'); w.print()">Create</button>`,
      ),
    ]);
    // toEqual treats a missing key and undefined alike, so the short expected object also demands
    // that there are no doubts and nothing unchecked.
    expect(results.map(({ ok, blank, doubts, unchecked }) => ({ ok, blank, doubts, unchecked }))).toEqual(
      Array(2).fill({ ok: true, blank: false }),
    );
  });

  test("unfinished layout and content are reported without failing the check", async () => {
    // Most flaws stand next to a similar case that must not be reported: a form to a mail address,
    // a search form and one with its own handler beside the two lost forms, a logo link beside the
    // dead one, and large grey text beside small text of the same grey. The body margin is removed
    // so that the page is exactly as wide as its 420px block.
    const body = `<style>body{margin:0}</style>
      <form id=order method=post action="/order"><button>Order</button></form><form method=post action="mailto:mia@example.com"></form>
      <form id=ask action=thanks.html><textarea aria-label=Question></textarea></form><form action=found.html><input type=search aria-label=Search></form>
      <form onsubmit="return false"><input type=email aria-label=Email></form>
      <div style="width:420px">Wide enough for a desk</div>
      <a href="#">More</a> <a class=logo href="#">Logo</a> <section id=plans><a href="#plans">Get started</a></section>
      <p>Lorem ipsum, trusted by 10,000+ happy customers</p><p style="font-size:9px">small print</p>
      <p style="color:#888">hard to read</p><p style="color:#888;font-size:30px">large enough</p>`;
    const { ok, quality } = await check(body, { isPlain: true });
    expect(ok).toBe(true);
    // Compares the whole list in its order, so an extra finding fails as well. The 420px block
    // fits into 1280px but not into 390px, so the overflow shows up for the phone alone, while the
    // 9px text is reported at both widths.
    expect(quality!.map(({ check, where }) => `${check} ${where}`)).toEqual([
      "placeholder desktop 1280px",
      "dead-link desktop 1280px",
      "self-link desktop 1280px",
      "lost-form desktop 1280px",
      "claim desktop 1280px",
      "tiny-text desktop 1280px",
      "contrast desktop 1280px",
      "overflow phone 390px",
      "tiny-text phone 390px",
    ]);
    // Gives the text of the first finding of a kind. It is used here for kinds that occur once;
    // for tiny-text it would give the desktop finding and hide the one for the phone.
    const said = (check: string) => quality!.find((finding) => finding.check === check)!.detail;
    expect(said("overflow")).toBe(
      'the page is 420px wide in a 390px window, so it scrolls sideways: div ("Wide enough for a desk") 420px wide',
    );
    expect(said("dead-link")).toBe('links that go nowhere (href "#" or empty): a ("More")');
    // The full stop after form#ask closes the list, so the other forms must not be in it.
    expect(said("lost-form")).toContain('nobody gets what is sent: form#order ("Order"); form#ask.');
    expect(said("claim")).toContain("10,000+ happy customers.");
    // The grey #888 on white has a contrast of about 3.54, shown as 3.5. That is too little for
    // normal text but enough for large text, which is why the 30px paragraph is not named.
    expect(said("contrast")).toBe('text that is hard to read against its background: p ("hard to read") (contrast 3.5:1)');
  });

  test("a page that hangs fails at the timeout, what a slow check didn't reach is unchecked, and a closed port fails immediately", async () => {
    // The endless loop keeps the page from ever finishing, so only the deadline can end this
    // check; its 3,000 ms come back as "3s" in the message.
    const stuck = await check("<p>Hello<script>for (;;) ;</script>", { deadlineMs: 3_000 });
    expect(stuck).toMatchObject({ ok: false, timedOut: true, errors: [expect.stringContaining("within 3s")] });
    // Settling would take 60 s but the deadline is 30 s, so the check is certain to be cut short.
    // The error that the page raised before that must still be reported, and the part that wasn't
    // reached is listed as unchecked.
    const late = await check("<p>Hello<script>null.x</script>", { settleMs: 60_000, deadlineMs: 30_000 });
    const rest = { unchecked: ["the rest of the page, since this computer may be busy"] };
    expect(late).toMatchObject({ ...failing("Uncaught TypeError"), ...rest });
    // Separates the two cases: this page did load and answer, so it must not be described as one
    // that hangs.
    expect(late).not.toHaveProperty("timedOut");
    // Here the page itself is fine and only the press never returns. The page therefore passes,
    // and the effect of the button is left open.
    const stuckButton = await check(`<p>Dice<button onclick="for (;;) ;">Roll</button>`);
    expect(stuckButton).toMatchObject({ ok: true, unchecked: [expect.stringContaining('what pressing "Roll" does')] });
    // Nothing listens on a port that was just found free, so the connection is refused. verifyPage
    // is called directly because check would put a working address in front.
    const closed = `http://127.0.0.1:${await freePort()}/`;
    expect(await verifyPage(closed)).toMatchObject({
      ok: false,
      blank: true,
      errors: [`ERR_CONNECTION_REFUSED (-102) loading ${closed}`],
    });
  });

  test("hosts that the person hasn't allowed receive nothing, and are reported as unchecked", async () => {
    const received: string[] = [];
    // Counts connections, not requests, so that a mere preconnect, which opens a connection
    // without asking for anything, is noticed too.
    const other = createServer((_request, response) => response.end()).on("connection", () => received.push("connection"));
    await new Promise<void>((resolve) => other.listen(0, resolve));
    const { port } = other.address() as AddressInfo;
    // UDP and TCP ports are counted separately, so both servers can have the same number and a
    // single address leads to either.
    const datagrams = createSocket("udp4").on("message", () => received.push("datagram"));
    await new Promise<void>((resolve) => datagrams.bind(port, resolve));
    // The name of this computer isn't a loopback name, but leads to these servers.
    const address = `${hostname()}:${port}`;
    // Two relay entries for WebRTC, one for each transport, so that an attempt over UDP reaches
    // the datagram socket and one over TCP the server.
    const turn = ["udp", "tcp"].map((kind) => ({ urls: `turn:${address}?transport=${kind}`, username: "a", credential: "a" }));
    // Tries several ways out at once: a preconnect, a picture, a socket, a peer connection and a
    // fetch. The data channel and the local description are needed because a peer connection
    // contacts its relays only when it starts to gather addresses. The text stays at "Loading…"
    // when the fetch is refused.
    const page = `<h1>Weather</h1><p id=now>Loading…</p><link rel=preconnect href="http://${address}"><img alt=Map src="http://${address}/map">
      <script>new WebSocket("ws://${address}"); const peer = new RTCPeerConnection({ iceServers: ${JSON.stringify(turn)} });
      peer.createDataChannel(""); peer.setLocalDescription();
      fetch("http://${address}/now").then((answer) => answer.json()).then(({ text }) => { now.textContent = text })</script>`;
    try {
      // The stuck "Loading…" would normally count as an error. Here its cause is the missing
      // permission, so the page passes and the host is named as unchecked. The page's own address
      // still loads although mayReach always says no.
      expect(await check(page, { mayReach: () => false })).toMatchObject({
        ok: true,
        errors: [],
        unchecked: [expect.stringMatching(`^what comes from ${hostname()}: not allowed yet`)],
      });
      expect(received).toEqual([]);
    } finally {
      // These servers belong to this test alone and are closed even if an expectation fails;
      // otherwise they would stay open for the rest of the run.
      datagrams.close();
      other.close();
      other.closeAllConnections();
    }
  });

  test("a page whose scripts are still being compiled or run is neither empty nor faulty", async () => {
    const app = '<div id=root></div><script type=module src="/slow.js"></script>';
    // Finding the label "Add" proves that the check waited for the script and for its timer,
    // because the button doesn't exist before both are done.
    expect(await check(app)).toMatchObject({ ok: true, blank: false, errors: [], interaction: { label: "Add" } });
    // The same page with a script that never arrives. After 3 s the check gives up waiting, but an
    // empty frame is not called blank while its script is still on the way; the result names the
    // awaited address.
    expect(await check(app.replace("/slow.js", "/never"), { timeoutMs: 3_000 })).toMatchObject({
      ok: true,
      blank: false,
      errors: [],
      unchecked: ["the page: its script /never didn't arrive within 3s"],
      awaitedScript: `${origin}/never`,
    });
    const late = { ok: true, unchecked: ["the page: it didn't arrive within 1s"], awaitedScript: `${origin}/never` };
    // The page itself is the request that hangs, so check can't be used: it would publish a body
    // that is served at once. The awaited address is then that of the page.
    expect(await verifyPage(`${origin}/never`, { timeoutMs: 1_000, settleMs: 0 })).toMatchObject(late);
  });

  test("a cancelled check ends immediately", async () => {
    const begun = Date.now();
    // The signal fires after half a second, while the page would otherwise be given 20 s to
    // settle.
    await check("<p>Hello", { settleMs: 20_000, signal: AbortSignal.timeout(500) });
    // The limit is half the settling time: a check that ignored the signal would exceed it, while
    // a slow computer still has several seconds to spare.
    expect(Date.now() - begun).toBeLessThan(10_000);
  });

  test("checks don't share state", async () => {
    // The page is its own detector. On a first visit it shows "seen never" and stores "yes"; if a
    // later check got the same storage, the page would show "seen yes" and throw, which would
    // appear among the errors.
    const body =
      "<p id=a></p><script>a.textContent = 'seen ' + (localStorage.seen ?? 'never'); localStorage.seen = 'yes'; if (a.textContent !== 'seen never') throw new Error(a.textContent)</script>";
    // One check runs to its end before two others start together, so storage left behind and
    // storage shared at the same moment are both covered. All pages have the same origin, so
    // different paths alone would not keep them apart.
    const results = [await check(body), ...(await Promise.all([check(body), check(body)]))];
    expect(results.map(({ errors }) => errors)).toEqual([[], [], []]);
  });
});

// Stands outside the concurrent block and after it, so it starts once all the checks above are
// done.
test("no check changed data on a server, saved a download or left a window open", async () => {
  // Polls for up to 10 s, since a window may take a moment to disappear after its check has
  // returned.
  await vi.waitFor(() => expect(BrowserWindow.getAllWindows()).toEqual([]), 10_000);
  // Holds for every page above, including those whose buttons send, book or save: their attempts
  // count as a reaction, but none may have arrived.
  expect(posted).toEqual([]);
  // Covers the rows that save a file; the folder is removed only after this test, by afterAll.
  expect(readdirSync(downloads)).toEqual([]);
});
