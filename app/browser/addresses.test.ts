/*
 * Checks how address bar input becomes a URL, a search or null, and how the browser decides
 * whether a URL leads to this computer. The first tests are pure input and output tables. The last
 * two replace the DNS lookup with a mock and call `resolveDomain` before `isOnThisComputer`,
 * because the latter only reads what earlier lookups stored. That store belongs to the module and
 * outlives a test, so each of the two uses its own domain.
 */
import { networkInterfaces } from "node:os";
import { afterEach, expect, test, vi } from "vitest";
import { browserUserAgent, isOnThisComputer, resolveDomain, toBrowserUrl, toVelmoAppUrl, withoutSignIn } from "./addresses.ts";

/**
 * `vi.mock` is moved above the imports, so the mock that its factory returns must be hoisted too.
 */
const lookup = vi.hoisted(() => vi.fn<(domain: string) => Promise<{ address: string }[]>>());
vi.mock("node:dns/promises", () => ({ lookup }));
afterEach(() => void vi.useRealTimers());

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

// "1.2.3" has neither four number groups nor a final label of letters, and the space in
// "site:example.com tea" rules out a URL scheme.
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

test("this computer's addresses in its networks are known without a DNS query", () => {
  const addresses = Object.values(networkInterfaces()).flatMap((all) => all ?? []);
  // An IPv6 address needs brackets in a URL, or its colons would be read as a port.
  for (const { address, family } of addresses)
    expect(isOnThisComputer(`http://${family === "IPv6" ? `[${address}]` : address}:3000/`), address).toBe(true);
  for (const url of ["http://198.51.100.7/", "http://[2001:db8::7]/", "about:blank"]) expect(isOnThisComputer(url)).toBe(false);
  expect(lookup).not.toHaveBeenCalled();
});

test("a domain belongs to this computer as long as it leads here", async () => {
  const url = "http://myapp.test:3000/";
  const isLocalAfter = async (answer: () => Promise<{ address: string }[]>) => {
    lookup.mockImplementationOnce(answer);
    await resolveDomain(url);
    return isOnThisComputer(url);
  };
  // One local address among several is enough.
  const here = async () => [{ address: "198.51.100.7" }, { address: "127.0.1.1" }];
  const fails = () => Promise.reject(new Error("ENOTFOUND"));
  expect(await isLocalAfter(fails)).toBe(false);
  expect(await isLocalAfter(here)).toBe(true);
  expect(isOnThisComputer("http://myapp.test./")).toBe(true);
  // A failed lookup keeps the earlier result. Only an answer without a local address removes the
  // domain.
  expect(await isLocalAfter(fails)).toBe(true);
  expect(await isLocalAfter(async () => [{ address: "198.51.100.7" }])).toBe(false);
});

test("pages wait only briefly for a DNS server that doesn't respond, and its late answer counts", async () => {
  vi.useFakeTimers();
  const url = "http://slow.test/";
  let answer = (_found: { address: string }[]) => {};
  // The reset clears earlier calls, which the count below would otherwise include.
  lookup.mockReset().mockReturnValue(new Promise((resolve) => (answer = resolve)));
  // Both calls share one pending lookup.
  const both = Promise.all([resolveDomain(url), resolveDomain(url)]);
  // Exactly the time limit of a lookup, so both calls end without an answer.
  await vi.advanceTimersByTimeAsync(2_000);
  await both;
  // The next page of the domain doesn't wait again.
  await resolveDomain(url);
  expect(lookup).toHaveBeenCalledOnce();
  expect(isOnThisComputer(url)).toBe(false);
  answer([{ address: "127.0.0.1" }]);
  await vi.waitFor(() => expect(isOnThisComputer(url)).toBe(true));
});
