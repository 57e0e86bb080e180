/*
 * Checks createTokenStore with an in-memory shell and browser storage: where a token ends up after
 * migration, and who wins if the person signs in or out meanwhile. The kept function returns the
 * session token, the shell's token and the browser's copy, in that order.
 */
import { expect, test } from "vitest";
import { createTokenStore } from "./token-store.ts";

function setUp(inShell: string | null, inBrowser: string | null, shellPresent = true) {
  const shell = {
    token: inShell,
    // Returns the initial token even after set or clear, like an answer that was already on its
    // way.
    get: async () => inShell,
    set: (token: string) => (shell.token = token),
    clear: () => (shell.token = null),
  };
  const browser = new Map(inBrowser ? [["authToken", inBrowser]] : []);
  const storage = {
    get: (key: string) => browser.get(key) ?? null,
    set: (key: string, value: string) => void browser.set(key, value),
    remove: (key: string) => void browser.delete(key),
  };
  const store = createTokenStore(() => (shellPresent ? shell : null), storage);
  return { store, kept: () => [store.getSessionToken(), shell.token, browser.get("authToken") ?? null] };
}

// Columns: name, shell token, browser token, whether the shell is present, expected result of
// kept.
test.each([
  ["the shell's token takes precedence", "A", "B", true, ["A", "A", null]],
  ["a token in localStorage moves to the shell", null, "B", true, ["B", "B", null]],
  ["signed out", null, null, true, [null, null, null]],
  ["a web page keeps using localStorage", null, "B", false, ["B", null, "B"]],
])("migration at start: %s", async (_name, inShell, inBrowser, present, expected) => {
  const { store, kept } = setUp(inShell, inBrowser, present);
  await store.migrateSessionToken();
  expect(kept()).toEqual(expected);
});

test("a sign-in or sign-out during the migration takes precedence", async () => {
  const signedIn = setUp("old", null);
  // Left pending at the shell's read, so that the next call runs in between. It marks the store as
  // loaded, and the migration then discards "old".
  const asked = signedIn.store.migrateSessionToken();
  signedIn.store.setSessionToken("new");
  await asked;
  expect(signedIn.kept()).toEqual(["new", "new", null]);

  const signedOut = setUp("old", "older");
  const askedToo = signedOut.store.migrateSessionToken();
  signedOut.store.clearSessionToken();
  await askedToo;
  expect(signedOut.kept()).toEqual([null, null, null]);
});
