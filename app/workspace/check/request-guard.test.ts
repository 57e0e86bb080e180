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
  ["a file of the project", `http://${OWN}`, "GET", "script", true, true],
  ["what is read from the project", `http://${OWN}notes`, "GET", "xhr", true, true],
  ["a call that undoes something", `http://${OWN}notes?do=reset`, "GET", "xhr", true, false],
  ["a page that undoes something", `http://${OWN}notes/clear`, "GET", "mainFrame", true, false],
])("%s may begin before the page is used and while it is", (_what, url, method, resourceType, before, during) => {
  const guard = createRequestGuard((address) => new URL(address).origin === "http://localhost:5173");
  const begins = () => {
    let begun = false;
    guard.ask({ url, method, resourceType }, ({ cancel }) => {
      begun = !cancel;
    });
    return begun;
  };
  const first = begins();
  guard.holdBack();
  expect([first, begins()]).toEqual([before, during]);
});
