/*
 * Tests the install link over real HTTP connections on the loopback network, and the choice of the
 * address that it listens on. Different loopback source addresses act as different phones, since
 * the server tells phones apart by IP address. The link tests share one APK path and one list of
 * ended links, which are reset after each test.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import type { NetworkInterfaceInfo } from "node:os";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { serveApkOnce } from "./install-server.ts";
import { lanAddresses } from "./lan-address.ts";
import { createPhoneInstall } from "./phone-install.ts";

const home = mkdtempSync(join(tmpdir(), "velmo-install-"));
const apk = join(home, "Tide clock-1.2.0.apk");
// Small enough for the kernel to buffer completely before the phone has received it.
const bytes = Buffer.alloc(300_000, "apk");
const ended: { file: string; completed: boolean }[] = [];
/**
 * The address is injected because `lanAddresses` excludes loopback addresses.
 */
const install = createPhoneInstall({ onOver: (link) => ended.push(link), addresses: async () => ["127.0.0.1"] });

/**
 * Writes the APK again each time, because `afterEach` deletes it, and turns a failed start into an
 * exception.
 */
async function start() {
  writeFileSync(apk, bytes);
  const link = await install.start(apk);
  if (!link.ok) throw new Error(link.error);
  return link.url;
}
/** Sends a request as a phone. Each number is a separate IP address. */
const ask = (url: string, { phone = 2, method = "GET" } = {}) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    request(url, { method, localAddress: `127.0.0.${phone}`, agent: false }, resolve)
      .once("error", reject)
      .end();
  });
/**
 * Returns the status and the number of bytes received. A connection that breaks off makes the loop
 * throw, so a partial download can't pass as a whole one.
 */
async function fetched(answer: IncomingMessage) {
  const parts: Buffer[] = [];
  for await (const part of answer) parts.push(part);
  return [answer.statusCode, Buffer.concat(parts).length];
}
const NOT_FOUND = [404, "Not found".length];

// Stopping comes before clearing the list, so that a link ended here leaves no entry for the next
// test.
afterEach(() => {
  install.stop();
  ended.length = 0;
  rmSync(apk, { force: true });
});

test("serves the app to one phone, also if its browser disconnects and another app downloads it", async () => {
  const url = await start();
  // 24 random bytes make 32 base64url characters, and the space in the file name becomes a hyphen.
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/[\w-]{32}\/Tide-clock-1\.2\.0\.apk$/);
  // A HEAD request neither ends the link nor ties it to this phone.
  expect(await fetched(await ask(url, { method: "HEAD" }))).toEqual([200, 0]);
  const browser = await ask(url);
  await new Promise((resolve) => browser.once("data", resolve));
  browser.pause();
  // The server has finished writing at this point.
  for (let again = 0; again < 20; again++) await fetched(await ask(url, { method: "HEAD" }));
  browser.destroy();
  // This phone received only a part, so the link still works for another phone.
  const whole = await ask(`${url}?again`, { phone: 4 });
  expect(whole.headers["content-disposition"]).toBe('attachment; filename="Tide-clock-1.2.0.apk"');
  expect(await fetched(whole)).toEqual([200, bytes.length]);
  // Polls because the server reports the download only after the phone's connection has closed,
  // which can be later than the last byte read here.
  await expect.poll(() => ended).toEqual([{ file: apk, completed: true }]);
  expect(await fetched(await ask(url, { phone: 3 }))).toEqual(NOT_FOUND);
  // Closing the dialog must not interrupt the phone's repeated download.
  install.stop();
  // The server keeps accepting phone 4 because its address was stored after the complete download;
  // phone 3 got a 404 for the same reason.
  expect(await fetched(await ask(url, { phone: 4 }))).toEqual([200, bytes.length]);
  expect(ended).toHaveLength(1);
});

test("waits for a slow phone to receive the whole file, also after the link has expired", async () => {
  writeFileSync(apk, bytes);
  const onOver = (completed: boolean) => ended.push({ file: apk, completed });
  // Calls the server directly to set a lifetime of 2 s, which passes during the wait of 6.5 s
  // below.
  const { url } = await serveApkOnce({ file: apk, address: "127.0.0.1", lifetime: 2_000, onOver });
  const slow = await ask(url);
  await new Promise((resolve) => slow.once("data", resolve));
  slow.pause();
  // Longer than Node.js's default keep-alive timeout of 5 s.
  await new Promise((resolve) => setTimeout(resolve, 6_500));
  expect(ended).toEqual([]);
  // The running download keeps the server open, so a new request gets a 404 and not a refused
  // connection.
  expect(await fetched(await ask(url))).toEqual(NOT_FOUND);
  slow.resume();
  await expect.poll(() => ended).toEqual([{ file: apk, completed: true }]);
}, 20_000);

test("a link ends when its dialog closes, a new link is created, or after 20 wrong requests", async () => {
  const first = await start();
  const url = await start();
  expect(ended).toEqual([{ file: apk, completed: false }]);
  await expect(ask(first)).rejects.toThrow("ECONNREFUSED");
  rmSync(apk);
  // A missing APK gives 410 and doesn't count as a wrong request, so the loop below still needs
  // all 20.
  expect((await ask(url)).statusCode).toBe(410);
  for (let wrong = 0; wrong < 20; wrong++) {
    // Without its last character the path is wrong for both methods. The server closes after the
    // twentieth answer has been sent, so that one is still a 404.
    expect(await fetched(await ask(url.slice(0, -1), { method: wrong % 2 ? "GET" : "POST" }))).toEqual(NOT_FOUND);
  }
  await expect.poll(() => ended).toHaveLength(2);
  await expect(ask(url)).rejects.toThrow("ECONNREFUSED");

  const closed = await start();
  install.stop();
  await expect(ask(closed)).rejects.toThrow("ECONNREFUSED");
  // Stops while the start is still pending, which must give an error and not a link that nobody
  // can close.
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
// Columns: name, network interfaces, address of the outgoing interface, expected first address. In
// the VPN case `tun0` ranks 2 (virtual, outgoing) and `wlan0` ranks 1 (real, not outgoing), so
// Wi-Fi wins although traffic leaves through the tunnel.
test.each([
  [
    "the outgoing interface comes first",
    { virbr9: at("192.168.122.1"), br0: at("10.0.0.9"), ...wifi },
    "192.168.1.24",
    "192.168.1.24",
  ],
  ["VPN tunnels come last", { tun0: at("10.8.0.2"), ...wifi }, "10.8.0.2", "192.168.1.24"],
  [
    "a tunnel without a MAC address is excluded",
    { wg0: at("10.8.0.2", { mac: "00:00:00:00:00:00" }), ...wifi },
    "10.8.0.2",
    "192.168.1.24",
  ],
  [
    "a point-to-point network is excluded",
    { "Ethernet 3": at("10.8.0.2", { netmask: "255.255.255.255" }) },
    "10.8.0.2",
    undefined,
  ],
  [
    "a virtual adapter is used if there is no other",
    { lo: at("127.0.0.1", { internal: true }), eth0: at("8.8.8.8"), docker0: at("172.17.0.1") },
    null,
    "172.17.0.1",
  ],
])("of this computer's addresses, %s", async (_what, interfaces, way, first) => {
  // Passing the outgoing address replaces the socket lookup, so the result doesn't depend on this
  // computer's network.
  expect((await lanAddresses(interfaces, Promise.resolve(way)))[0]).toBe(first);
});
