/*
 * Checks the site comparison, the reload debounce, the load-failure sentences and the GitHub check
 * with plain inputs and fake timers, so nothing here loads a page or waits in real time.
 */
import { expect, test, vi } from "vitest";
import { createReloadDebouncer, describeLoadFailure, isConfirmed, isGithubPage } from "./site-address.ts";

test.each([
  ["http://www.shop.example/cart", true],
  ["https://shop.example:443/", true],
  ["https://shop.example:8080/", false],
  ["https://blog.shop.example/", false],
  ["ftp://shop.example/", false],
  ["shop.example", false],
])("%s belongs to the confirmed site: %s", (address, expected) => {
  expect(isConfirmed("https://shop.example/", address)).toBe(expected);
  expect(isConfirmed("", address)).toBe(false);
});

test("several changes trigger one reload, after a delay", () => {
  // Must run before the debouncer is created, because its default `setTimeout` and `clearTimeout`
  // are looked up at that moment.
  vi.useFakeTimers();
  const reload = vi.fn();
  const reloads = createReloadDebouncer(reload);
  // Triggers fall at 0, 200 and 400 ms and the clock stops at 899 ms, one short of 400 + 500.
  for (const pause of [200, 200, 499]) {
    reloads.trigger();
    vi.advanceTimersByTime(pause);
  }
  expect([reload.mock.calls.length, reloads.pending]).toEqual([0, true]);
  vi.advanceTimersByTime(1);
  expect([reload.mock.calls.length, reloads.pending]).toEqual([1, false]);
  reloads.trigger();
  reloads.stop();
  vi.advanceTimersByTime(1_000);
  expect(reload).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test.each([
  [-105, "ERR_NAME_NOT_RESOLVED", "The address could not be found."],
  [-201, "ERR_CERT_DATE_INVALID", "The site’s security certificate is not valid"],
  [-999, "ERR_SOMETHING_ODD", "The page could not be loaded (something odd)."],
  [-999, "", "The page could not be loaded."],
])("a page that failed with %i", (code, name, sentence) => {
  // `toContain` lets a row give just the start of a longer sentence.
  expect(describeLoadFailure(code, name)).toContain(sentence);
});

test("only https://github.com URLs count as GitHub pages", () => {
  const addresses = [
    "https://github.com/a/b/pull/1",
    "http://github.com/a",
    "https://github.com.example/a",
    "https://github.com@evil.example/",
  ];
  // The last address has `github.com` as its user name; its host is `evil.example`.
  expect(addresses.filter(isGithubPage)).toEqual(addresses.slice(0, 1));
});
