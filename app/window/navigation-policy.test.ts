/*
 * Checks the URL rules for the home view, popups, the system browser, mail links and message
 * senders. Most tests are tables whose rows hold an input and its expected results, which also
 * fill the placeholders in the test's name. The rules are pure functions, so plain strings and
 * objects are enough and no Electron window is needed.
 */
import { expect, test } from "vitest";
import {
  isAllowedInAppNavigation,
  isAllowedInAppRedirect,
  isAppMailLink,
  isExternallyOpenable,
  isGatewayFailure,
  isPopupInApp,
  isServerHome,
  isStudioSender,
  studioPageOf,
} from "./navigation-policy.ts";

const UI = "velmo://app";
/**
 * Differs from `UI` in scheme and host. The origin passed to a rule decides whose pages count as
 * its own.
 */
const SERVER = "http://127.0.0.1:47390";

// Near misses matter most here. "notgithub.com" lacks the dot before the suffix, and
// "github.com.evil.example" doesn't end with it. "about:blank#more" passes in the home view, which
// accepts the whole `about:` scheme, but a popup needs exactly "about:blank". Port 47391 is
// another origin than 47390.
test.each([
  ["velmo://app/workspace/1", true, false],
  ["blob:velmo://app/0b6d", true, false],
  ["about:blank", true, true],
  ["about:blank#more", true, false],
  ["http://accounts.google.com/signin", true, false],
  ["https://github.com/login", true, false],
  ["https://notgithub.com/login", false, false],
  ["https://github.com.evil.example/login", false, false],
  [`${SERVER}/gatekeeper/connect`, false, true],
  ["http://127.0.0.1:47391/", false, false],
  ["velmo://other/", false, false],
  ["javascript:alert(1)", false, false],
  ["no address", false, false],
])("%s: allowed in the home view %s, as a popup of the server %s", (url, inPlace, popup) => {
  expect(isAllowedInAppNavigation(url, UI)).toBe(inPlace);
  expect(isAllowedInAppRedirect(url, true, UI)).toBe(inPlace);
  // Frames inside the page pass before the URL is even parsed, so this holds for "no address" too.
  expect(isAllowedInAppRedirect(url, false, UI)).toBe(true);
  expect(isPopupInApp(url, SERVER)).toBe(popup);
});

// Scheme and a non-empty host decide, so localhost passes. `undefined` covers callers that hand
// over something other than a string.
test.each([
  ["https://example.com/a", true],
  ["http://localhost:3000", true],
  ["mailto:me@example.com", false],
  ["file:///etc/passwd", false],
  ["javascript:alert(1)", false],
  ["smb://host/share", false],
  ["ms-settings:privacy", false],
  [undefined, false],
])("%s opens in the system browser: %s", (url, openable) => expect(isExternallyOpenable(url)).toBe(openable));

// Both conditions are needed: the second row fails on the page's origin, the third on the link's
// scheme.
test.each([
  ["mailto:hello@velmo.example?subject=Hi", `${UI}/startups/dashboard`, true],
  ["mailto:hello@velmo.example", "https://accounts.google.com/signin", false],
  ["tel:+911234", UI, false],
])("%s from %s opens in the system's mail program: %s", (url, page, goes) => expect(isAppMailLink(url, page, UI)).toBe(goes));

// A match keeps path and query and changes the origin. The last row has a listed path but fails on
// its origin.
test.each([
  [`${SERVER}/startups/dashboard?tab=api`, `${UI}/startups/dashboard?tab=api`],
  [`${SERVER}/startups/api-docs`, null],
  [`${SERVER}/gatekeeper/sample/callback`, null],
  ["https://example.com/startups/dashboard", null],
])("a popup's link to %s opens in the studio as %s", (url, address) =>
  expect(studioPageOf(url, { uiUrl: UI, appUrl: SERVER })).toBe(address),
);

test.each([
  [`${SERVER}/`, true],
  [`${SERVER}/support/`, false],
  ["https://example.com/", false],
])("a popup's link to %s returns to the studio: %s", (url, returns) => expect(isServerHome(url, SERVER)).toBe(returns));

test("a gateway error counts only for a page of the application itself", () => {
  // Only codes from the gateway set count; 500 and 404 aren't in it.
  expect([502, 530, 500, 404].map((status) => isGatewayFailure("velmo://app/x", status, UI))).toEqual([true, true, false, false]);
  expect(isGatewayFailure("https://example.com/", 502, UI)).toBe(false);
});

test("only the top frame of the home view, while it shows the studio, is accepted as the studio", () => {
  const top = { url: "velmo://app/local/1" };
  const webContents = { mainFrame: top };
  const view = { webContents };
  // The spread comes last, so each case replaces just the fields it names in an otherwise valid
  // message.
  const from = (message: object) => isStudioSender({ sender: webContents, senderFrame: top, ...message }, view, UI);
  expect(from({})).toBe(true);
  // Has a studio address but is another object: frames are compared by identity.
  expect(from({ senderFrame: { url: "velmo://app/frame" } })).toBe(false);
  expect(from({ senderFrame: null })).toBe(false);
  expect(from({ sender: {} })).toBe(false);
  // Changes the shared frame object, so sender and frame still match and only the origin check can
  // reject.
  top.url = "https://accounts.google.com/signin";
  expect(from({})).toBe(false);
});
