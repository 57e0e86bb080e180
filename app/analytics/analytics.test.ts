/*
 * Tests the analytics client with real HTTP requests to a server on this computer, which records
 * what arrives. A fresh folder and server are set up before each test, and `create` points the
 * client at both through its settings. The client sends in the background, so the first test
 * awaits `shutdown` before it looks at the recorded requests.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import { CONFIG_FILE, createAnalytics, installId, NOOP_ANALYTICS, readAnalyticsConfig } from "./analytics.ts";

type Sent = { event: string; distinct_id: string; properties: Record<string, unknown> };
let folder: string;
let service: Server;
let host: string;
const sent: Sent[] = [];
let requests = 0;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "velmo-analytics-"));
  sent.length = 0;
  requests = 0;
  service = createServer(async (request, response) => {
    // Counted before the body is parsed, so a request with an unreadable body counts too.
    requests++;
    sent.push((await json(request)) as Sent);
    response.setHeader("content-type", "application/json").end("{}");
  });
  // Port 0 lets the system choose a free port, so `host` can only be built after this.
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  host = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
});
afterEach(() => {
  // `fetch` may keep connections open for reuse, which could delay the server's end.
  service.closeAllConnections();
  service.close();
  rmSync(folder, { recursive: true, force: true });
});

const create = (key: string) =>
  createAnalytics({
    appDir: folder,
    userDataDir: folder,
    version: "1.2.3",
    env: { VELMO_POSTHOG_KEY: key, VELMO_POSTHOG_HOST: host },
  });

test("sends nothing before the person allows it; then sends the queued events, and links the installation to the account", async () => {
  const analytics = create("key");
  analytics.capture("desktop_app_opened", { locale: "de" });
  await analytics.shutdown();
  expect(requests).toBe(0);
  analytics.allow(true);
  analytics.identify("ada");
  // Neither a repeated account nor null sends anything, so one alias event is expected below.
  analytics.identify("ada");
  analytics.identify(null);
  analytics.capture("toolchains_installed");
  await analytics.shutdown();
  const id = installId(folder);
  expect(sent.map(({ event, distinct_id }) => [event, distinct_id])).toEqual([
    ["desktop_app_opened", id],
    ["$create_alias", "ada"],
    ["toolchains_installed", "ada"],
  ]);
  expect(sent[0]!.properties).toMatchObject({ platform: "desktop", app_version: "1.2.3", locale: "de" });
  // The flag is set at capture, not when sending: the first event was queued while the id was
  // still anonymous.
  expect(sent.map(({ properties }) => properties.$process_person_profile)).toEqual([false, undefined, undefined]);

  const before = requests;
  const refused = create("key");
  refused.capture("desktop_app_opened");
  // A refusal discards the queued event, and later ones aren't queued again.
  refused.allow(false);
  refused.capture("desktop_app_opened");
  await refused.shutdown();
  expect(requests).toBe(before);
});

test("without a key nothing is sent; a blank setting counts as missing", () => {
  expect(create("  ")).toBe(NOOP_ANALYTICS);
  writeFileSync(join(folder, CONFIG_FILE), '{ "posthogKey": "file", "posthogHost": "https://eu.example//" }');
  const config = readAnalyticsConfig(folder, { VELMO_POSTHOG_KEY: " " });
  expect(config).toEqual({ key: "file", host: "https://eu.example" });
  // The pattern accepts lower-case digits only, so this id is replaced by a new one, which the
  // next call reads back.
  writeFileSync(join(folder, "analytics-id"), "0F9E8D7C-0000-4000-8000-000000000000\n");
  expect(installId(folder)).toMatch(/^[0-9a-f-]{36}$/);
  expect(readFileSync(join(folder, "analytics-id"), "utf8")).toBe(`${installId(folder)}\n`);
});
