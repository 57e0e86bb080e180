import { expect, test } from "vitest";
import { browserUserAgent, toBrowserUrl, toVelmoAppUrl, withoutSignIn } from "./addresses.ts";

test.each([
  ["localhost:3000", "http://localhost:3000/"],
  ["127.0.0.1:5173/app", "http://127.0.0.1:5173/app"],
  ["[::1]:8080", "http://[::1]:8080/"],
  ["app.localhost:3000", "http://app.localhost:3000/"],
  ["0.0.0.0:8000", "http://0.0.0.0:8000/"],
  ["192.168.0.5", "https://192.168.0.5/"],
  ["example.com/a?b", "https://example.com/a?b"],
  ["about:blank", "about:blank"],
  ["file:///my notes", null],
  ["mailto:me@example.com", null],
  ["javascript:alert(1)", null],
  ["velmo.example", null],
  ["https://app.velmo.example/x", null],
  ["https://app.velmo.example./x", null],
  ["  ", null],
])("%s opens %s", (typed, url) => expect(toBrowserUrl(typed)).toBe(url));

test.each([
  ["velmo.example", "https://velmo.example/"],
  ["https://app.velmo.example./x", "https://app.velmo.example./x"],
  ["velmo.example.com", null],
  ["file://velmo.example/x", null],
  ["mailto:me@velmo.example", null],
  ["two words", null],
])("%s as a page of the web application: %s", (typed, url) => expect(toVelmoAppUrl(typed)).toBe(url));

test.each(["two words", "1.2.3", "single", "site:example.com tea"])("%s is searched", (typed) => {
  expect(toBrowserUrl(typed)).toMatch(new RegExp(`[?]q=${encodeURIComponent(typed)}$`));
});

test("sites see an ordinary browser", () => {
  expect(browserUserAgent("Mozilla/5.0 (X11) Velmo/1.2 Chrome/156 Electron/45 Safari/537", "Velmo")).toBe(
    "Mozilla/5.0 (X11) Chrome/156 Safari/537",
  );
});

test("user name and password are removed from an address", () => {
  const address = (start: string) => `http://${start}example.com/a?b=c@d#e`;
  for (const start of ["ann:tea@", "ann@", ""]) expect(withoutSignIn(address(start))).toBe(address(""));
});
