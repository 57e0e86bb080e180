/*
 * Checks which requests a guard lets begin before and after `holdBack`. Two tables each make a
 * fresh guard per row, since what was read and whether the page is used are kept inside it. They
 * look at the outcome in the same turn as the question: a permitted request is answered at once, a
 * refused one only after a timer.
 */
import { expect, test } from "vitest";
import { createRequestGuard } from "./request-guard.ts";

const OWN = "localhost:5173/";
const ELSEWHERE = "shop.example/";

test.each([
  ["the project's own socket", `ws://${OWN}`, "GET", "webSocket", true, false],
  ["a socket to somewhere else", `wss://${ELSEWHERE}`, "GET", "webSocket", false, false],
  ["a file from somewhere else", `https://${ELSEWHERE}`, "GET", "script", true, false],
  ["data for somewhere else", `https://${ELSEWHERE}`, "POST", "xhr", false, false],
  ["the project's own data", `http://${OWN}`, "POST", "xhr", true, false],
  ["what a page reports by the way", `http://${OWN}`, "POST", "ping", false, false],
  ["what replaces the project's data", `http://${OWN}`, "PUT", "xhr", false, false],
  ["a file of the project", `http://${OWN}`, "GET", "script", true, true],
  ["what was read from the project", `http://${OWN}notes?page=2`, "GET", "xhr", true, true],
  ["a page that was open", `http://${OWN}notes`, "GET", "mainFrame", true, true],
  ["what was read from somewhere else", `https://${ELSEWHERE}`, "GET", "xhr", true, false],
])("%s may begin before the page is used and while it is", (_what, url, method, resourceType, before, during) => {
  // Compares with an `http` origin even for sockets, because the guard turns `ws` into `http`
  // before it asks.
  const guard = createRequestGuard((address) => new URL(address).origin === "http://localhost:5173");
  const begins = () => {
    let begun = false;
    guard.ask({ url, method, resourceType }, ({ cancel }) => {
      begun = !cancel;
    });
    return begun;
  };
  // Has to come before `holdBack`: this first asking also records a GET as read, which is why
  // `notes?page=2` may go again afterwards.
  const first = begins();
  guard.holdBack();
  expect([first, begins()]).toEqual([before, during]);
});

test.each([
  ["the same address at another place in it", "/notes#end", "GET", "mainFrame", true],
  ["a page never read", "/usun-wszystko", "GET", "mainFrame", false],
  ["data never read", "/notes?kg=25", "GET", "xhr", false],
  ["a picture never read", "/vote/3", "GET", "image", false],
  ["a part of the program", "/later.js?v=3", "GET", "script", true],
  ["a script that does more than answer", "/add?name=Alex", "GET", "script", false],
  ["a message to an address that was read", "/notes", "POST", "xhr", false],
])("once the page is used: %s", async (_what, path, method, resourceType, goes) => {
  const guard = createRequestGuard(() => true);
  // The key of a reading is method, address without fragment, and body, not the resource type. So
  // `/notes#end` as a page matches this xhr, while `/notes?kg=25` does not.
  guard.ask({ url: `http://${OWN}notes`, method: "GET", resourceType: "xhr" }, () => {});
  guard.holdBack();
  let begun = false;
  // `OWN` already ends in a slash, so the one in `path` is cut off.
  guard.ask({ url: `http://${OWN}${path.slice(1)}`, method, resourceType }, () => {
    begun = true;
  });
  expect(begun).toBe(goes);
  // `held` is filled before the refusal's timer starts, so nothing has to be awaited.
  expect(guard.held()).toEqual(goes ? [] : [resourceType === "mainFrame" ? "another page" : "a message to the server"]);
});

test("a page at rest saves nothing by itself, and gets what it needs to show anything", () => {
  const guard = createRequestGuard(() => true);
  const answers: string[] = [];
  const ask = (name: string) =>
    guard.ask({ url: `http://${OWN}${name}`, method: "POST", resourceType: "xhr" }, ({ cancel }) => {
      answers.push(cancel ? `not ${name}` : name);
    });
  ask("query");
  guard.rest(true);
  ask("more");
  expect(answers).toEqual(["query"]);
  guard.rest(false);
  guard.rest(true);
  ask("autosave");
  expect(answers).toEqual(["query", "more"]);
  guard.end();
  expect(answers).toEqual(["query", "more", "not autosave"]);
});
