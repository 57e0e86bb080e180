import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import type { NetworkInterfaceInfo } from "node:os";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { lanAddresses } from "./lan-address.ts";
import { createPhoneInstall } from "./phone-install.ts";

const home = mkdtempSync(join(tmpdir(), "velmo-install-"));
const apk = join(home, "Tide clock-1.2.0.apk");
// The system takes all of it at once, long before a phone has it.
const bytes = Buffer.alloc(300_000, "apk");
const ended: { file: string; completed: boolean }[] = [];
const install = createPhoneInstall({ onOver: (link) => ended.push(link), addresses: async () => ["127.0.0.1"] });

async function start() {
  writeFileSync(apk, bytes);
  const link = await install.start(apk);
  if (!link.ok) throw new Error(link.error);
  return link.url;
}
/** Asks as a phone does: each has an address of its own. */
const ask = (url: string, { phone = 2, method = "GET" } = {}) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    request(url, { method, localAddress: `127.0.0.${phone}`, agent: false }, resolve)
      .once("error", reject)
      .end();
  });
async function fetched(answer: IncomingMessage) {
  const parts: Buffer[] = [];
  for await (const part of answer) parts.push(part);
  return [answer.statusCode, Buffer.concat(parts).length];
}
const NOT_FOUND = [404, "Not found".length];

afterEach(() => {
  install.stop();
  ended.length = 0;
  rmSync(apk, { force: true });
});

test("one phone gets the app, also when its browser hangs up first and another program goes on", async () => {
  const url = await start();
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/[\w-]{32}\/Tide-clock-1\.2\.0\.apk$/);
  expect(await fetched(await ask(url, { method: "HEAD" }))).toEqual([200, 0]);
  const browser = await ask(url);
  await new Promise((resolve) => browser.once("data", resolve));
  browser.pause();
  // Meanwhile the server is done with it.
  for (let again = 0; again < 20; again++) await fetched(await ask(url, { method: "HEAD" }));
  browser.destroy();
  // It has a few pieces, and nobody has the app: whoever comes next gets it.
  const whole = await ask(`${url}?again`, { phone: 4 });
  expect(whole.headers["content-disposition"]).toBe('attachment; filename="Tide-clock-1.2.0.apk"');
  expect(await fetched(whole)).toEqual([200, bytes.length]);
  await expect.poll(() => ended).toEqual([{ file: apk, completed: true }]);
  expect(await fetched(await ask(url, { phone: 3 }))).toEqual(NOT_FOUND);
  // Whoever closes the card now does not cut off the phone.
  install.stop();
  expect(await fetched(await ask(url, { phone: 4 }))).toEqual([200, bytes.length]);
  expect(ended).toHaveLength(1);
});

test("a phone that is slow has the app when it has all of it", async () => {
  const slow = await ask(await start());
  await new Promise((resolve) => slow.once("data", resolve));
  slow.pause();
  // A server's patience with a silent connection usually ends after five seconds.
  await new Promise((resolve) => setTimeout(resolve, 6_500));
  expect(ended).toEqual([]);
  slow.resume();
  await expect.poll(() => ended).toEqual([{ file: apk, completed: true }]);
}, 20_000);

test("a link ends with its card, with the next link, and after 20 wrong requests", async () => {
  const first = await start();
  const url = await start();
  expect(ended).toEqual([{ file: apk, completed: false }]);
  await expect(ask(first)).rejects.toThrow("ECONNREFUSED");
  rmSync(apk);
  expect((await ask(url)).statusCode).toBe(410);
  for (let wrong = 0; wrong < 20; wrong++) {
    expect(await fetched(await ask(url.slice(0, -1), { method: wrong % 2 ? "GET" : "POST" }))).toEqual(NOT_FOUND);
  }
  await expect.poll(() => ended).toHaveLength(2);
  await expect(ask(url)).rejects.toThrow("ECONNREFUSED");

  const closed = await start();
  install.stop();
  await expect(ask(closed)).rejects.toThrow("ECONNREFUSED");
  const overtaken = install.start(apk);
  install.stop();
  expect(await overtaken).toEqual({ ok: false, error: "The install link was closed." });
  const alone = createPhoneInstall({ onOver: () => {}, addresses: async () => [] });
  expect(await alone.start(apk)).toMatchObject({ error: expect.stringContaining("not on a Wi-Fi or local network") });
});

const at = (address: string, more: Partial<NetworkInterfaceInfo> = {}) =>
  [
    { address, internal: false, family: "IPv4", mac: "a4:5e:60:c1:2f:08", netmask: "255.255.255.0", ...more },
  ] as NetworkInterfaceInfo[];
const wifi = { wlan0: at("192.168.1.24") };
test.each([
  ["the way out comes first", { virbr9: at("192.168.122.1"), br0: at("10.0.0.9"), ...wifi }, "192.168.1.24", "192.168.1.24"],
  ["no tunnel comes first", { tun0: at("10.8.0.2"), ...wifi }, "10.8.0.2", "192.168.1.24"],
  ["nor one by another name", { wg0: at("10.8.0.2", { mac: "00:00:00:00:00:00" }), ...wifi }, "10.8.0.2", "192.168.1.24"],
  [
    "and where there is nothing else, none",
    { "Ethernet 3": at("10.8.0.2", { netmask: "255.255.255.255" }) },
    "10.8.0.2",
    undefined,
  ],
  [
    "a virtual one is better than none",
    { lo: at("127.0.0.1", { internal: true }), eth0: at("8.8.8.8"), docker0: at("172.17.0.1") },
    null,
    "172.17.0.1",
  ],
])("of this computer's addresses, %s", async (_what, interfaces, way, first) => {
  expect((await lanAddresses(interfaces, Promise.resolve(way)))[0]).toBe(first);
});
