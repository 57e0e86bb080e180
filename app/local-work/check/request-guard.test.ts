/*
 * Checks which requests the guard lets through before and after `holdBack`, and what it records
 * about the blocked ones. Each test builds a fresh guard for a project on localhost that may also
 * reach one other host, sends requests through it, and reads its lists. The order of calls
 * matters: reads sent before `holdBack` are remembered, and afterwards a read passes only if it is
 * among them. Fake timers replace the guard's delay before a refusal.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRequestGuard } from "./request-guard.ts";

/**
 * Has no scheme, so that the same host serves for http and ws addresses, and ends in a slash, so
 * that paths can be appended directly.
 */
const OWN = "localhost:5173/";
const ELSEWHERE = "shop.example/";
const CHAT = `http://${OWN}socket.io/?EIO=4&transport=polling&sid=a`;
/**
 * Keys in `more` land beside `query`. One that GraphQL requests don't have, such as `save`, makes
 * the guard treat the body as a possible change.
 */
const asking = (query: string, more = {}) => JSON.stringify({ query, ...more });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function guarded() {
  const guard = createRequestGuard({
    // Compares with the http origin only. Sockets of the project still match, because the guard
    // turns ws into http before it asks.
    isOwn: (address) => new URL(address).origin === "http://localhost:5173",
    mayReach: (host) => host === "shop.example",
  });
  const goes = (url: string, method: string, resourceType: string, body?: string) => {
    let answer: boolean | undefined;
    guard.ask({ url, method, resourceType, body }, (mayGo) => {
      answer = mayGo;
    });
    // A refusal arrives only after a timer, so without this `answer` would still be undefined.
    // Running the timers also makes the guard count an awaited response as missing.
    vi.runAllTimers();
    return answer;
  };
  return { guard, goes };
}

// The two booleans are the answers before and after `holdBack`, and the optional last string is
// the body. True and then false marks what is refused during use even if it was sent before:
// requests to another host, and the opening of a socket. In "saveList" the guard finds the word
// "save" because it splits camel case first, while "addresses" and "updated" pass because a letter
// follows the word.
test.each<[string, string, string, string, boolean, boolean, string?]>([
  ["the project's own socket", `ws://${OWN}`, "GET", "webSocket", true, false],
  ["a socket to somewhere else", `wss://${ELSEWHERE}`, "GET", "webSocket", false, false],
  ["a file from somewhere else", `https://${ELSEWHERE}`, "GET", "script", true, false],
  ["a list that is saved by a GET request", `http://${OWN}saveList?items=[]`, "GET", "xhr", false, false],
  ["a command in a query", `http://${OWN}api?do=delete`, "GET", "xhr", false, false],
  ["an image whose URL contains such a word", `https://${ELSEWHERE}300?text=Add`, "GET", "image", true, false],
  ["a socket that saves", `ws://${OWN}notes/save?text=a`, "GET", "webSocket", false, false],
  ["a form that adds", `http://${OWN}add?name=Alex`, "GET", "mainFrame", false, false],
  ["a page to add something", `http://${OWN}notes/add`, "GET", "mainFrame", true, true],
  ["a file with such a name", `http://${OWN}add.md`, "GET", "xhr", true, true],
  ["addresses and settings", `http://${OWN}addresses/settings?sort=updated`, "GET", "xhr", true, true],
  ["data for somewhere else", `https://${ELSEWHERE}`, "POST", "xhr", false, false],
  ["data for the project", `http://${OWN}`, "POST", "xhr", false, false, "[]"],
  ["a beacon (ping)", `http://${OWN}`, "POST", "ping", false, false],
  ["a PUT request for the project's data", `http://${OWN}`, "PUT", "xhr", false, false],
  ["a file of the project", `http://${OWN}`, "GET", "script", true, true],
  ["what was read from the project", `http://${OWN}notes?page=2`, "GET", "xhr", true, true],
  ["a page that was open", `http://${OWN}notes`, "GET", "mainFrame", true, true],
  ["what was read from somewhere else", `https://${ELSEWHERE}`, "GET", "xhr", true, false],
  ["a query", `http://${OWN}api`, "POST", "xhr", true, true, asking('{ notes(by: "mutation") { text } }')],
  ["several queries", `http://${OWN}api`, "POST", "xhr", true, true, `[${asking("query A { a }")}]`],
  ["a mutation", `http://${OWN}api`, "POST", "xhr", false, false, asking("fragment F on A { a } mutation { add }")],
  [
    "a GraphQL mutation after a string",
    `http://${OWN}api`,
    "POST",
    "xhr",
    false,
    false,
    asking('{ a(b: """#""") } mutation { add }'),
  ],
  ["a query among other data", `http://${OWN}api`, "POST", "xhr", false, false, asking("{ a }", { save: true })],
  ["a search text that isn't GraphQL", `http://${OWN}api`, "POST", "xhr", false, false, asking("delete from notes")],
  ["socket.io's greeting", CHAT, "POST", "xhr", true, true, "40"],
  ["an event over socket.io", CHAT, "POST", "xhr", false, false, '40\x1e42["join"]'],
  ["a message over a socket", `ws://${OWN}`, "SEND", "webSocket", false, false, '{"type":"save"}'],
  ["a subscription", `ws://${OWN}`, "SEND", "webSocket", true, true, `{"type":"subscribe","payload":${asking("{ a }")}}`],
])("%s: allowed before the page is used, and while it is used", (_what, url, method, resourceType, before, during, body) => {
  const { guard, goes } = guarded();
  // This first call also makes the guard remember the request if it is a read, which the second
  // call depends on.
  const first = goes(url, method, resourceType, body);
  guard.holdBack();
  expect([first, goes(url, method, resourceType, body)]).toEqual([before, during]);
});

test.each([
  ["the same address at another place in it", "notes#end", "GET", "mainFrame", true],
  ["a page never read", "usun-wszystko", "GET", "mainFrame", false],
  ["data never read", "notes?kg=25", "GET", "xhr", false],
  ["a picture never read", "vote/3", "GET", "image", false],
  ["a script URL that may change data", "book.js?name=Alex", "GET", "script", false],
  ["a message to an address that was read", "notes", "POST", "xhr", false],
])("once the page is used: %s", (_what, path, method, resourceType, expected) => {
  const { guard, goes } = guarded();
  // The only request remembered in these cases. The key consists of method, address without
  // fragment, and body, so "notes#end" matches even as a page, while "notes?kg=25" and a POST
  // don't.
  goes(`http://${OWN}notes`, "GET", "xhr");
  guard.holdBack();
  expect(goes(`http://${OWN}${path}`, method, resourceType)).toBe(expected);
  expect(guard.held()).toEqual(expected ? [] : [resourceType === "mainFrame" ? "another page" : "a message to the server"]);
});

test("a blocked request counts as missing at once, and explains errors only after its delayed failure", () => {
  const { guard, goes } = guarded();
  goes(`http://${OWN}seen`, "POST", "ping");
  // Requests of development tools are blocked too, but leave no trace in the lists. The socket.io
  // body is an event, so it doesn't pass as a mere sign of life.
  for (const tool of ["__nextjs_original-stack-frames", "browser-sync/socket.io/?EIO=3&transport=polling&sid=a"])
    goes(`http://${OWN}${tool}`, "POST", "xhr", '42["a"]');
  for (const tool of ["hot", "livereload", "docs/_next/webpack-hmr"]) goes(`ws://${OWN}${tool}`, "SEND", "webSocket", "{}");
  expect([guard.lacking(), guard.goesWithout()]).toEqual([[], false]);
  // Asks the guard directly, because `goes` would run the timers and the state before the delayed
  // refusal couldn't be seen. The path ends in "/hot" like that of a tool, but only a SEND to
  // exactly "/hot" is exempt.
  guard.ask({ url: `http://${OWN}drinks/hot?a`, method: "POST", resourceType: "xhr" }, () => {});
  expect([guard.lacking(), guard.goesWithout()]).toEqual([["POST /drinks/hot"], false]);
  vi.runAllTimers();
  expect(guard.goesWithout()).toBe(true);
  goes(`wss://${ELSEWHERE}live`, "GET", "webSocket");
  // Requests to the project are listed by path, others with their origin.
  expect(guard.lacking()).toEqual(["POST /drinks/hot", "GET wss://shop.example/live"]);
});

test("hosts that the person hasn't allowed are blocked and listed, and explain missing content", () => {
  const { guard, goes } = guarded();
  const blocked = [
    goes("https://new.example/data?text=secret", "GET", "xhr"),
    goes("https://new.example/a.png", "GET", "image"),
    goes("wss://live.example/", "GET", "webSocket"),
    goes("https://look.example/a.css", "GET", "stylesheet"),
  ];
  expect(blocked).toEqual([false, false, false, false]);
  // Another port of this computer needs no permission, although it isn't the project's own origin.
  expect(["http://127.0.0.1:4000/", `https://${ELSEWHERE}`].map((url) => goes(url, "GET", "xhr"))).toEqual([true, true]);
  expect(guard.notAllowed()).toEqual(["new.example", "live.example", "look.example"]);
  // The image is left out because no script waits for it, while a stylesheet counts if its host
  // isn't allowed. The query is cut off, so "text=secret" doesn't show up.
  expect(guard.lacking()).toEqual(["GET https://new.example/data", "GET wss://live.example/", "GET https://look.example/a.css"]);
  // Stays empty because each of these was blocked for its host, not because it could have changed
  // data.
  expect(guard.lackingChanges()).toEqual([]);
});
