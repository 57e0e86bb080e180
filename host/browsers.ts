/** Assigns partitions to Chromium processes, and starts and stops these. */
import { existsSync, readFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { app } from "./app.ts";
import { Browser } from "./browser.ts";
import { writePreferences } from "./preferences.ts";
import { hookedSocketServers, relaySockets } from "./relay.ts";
import { browsers as partitionBrowsers, type Session } from "./session.ts";
import { isClientOf } from "./socket-owner.ts";

const browsers = new Set<Browser>();
const homes = new Map<string, Promise<Browser>>();
/** Browsers of the in-memory partitions: `limited` for those with a proxy. */
const inMemory: { limited?: Promise<Browser>; free?: Promise<Browser> } = {};
let onScreenBrowser: Promise<Browser> | null = null;
let screenTaken = false;

/**
 * Returns the browser of a partition, and starts it for the first page. The first persistent partition gets the browser with the window.
 * In-memory partitions share a headless browser, and those with a proxy share another one. Set the proxy before the browser is needed.
 */
export function browserOf(session: Session): Promise<Browser> {
  const known = homes.get(session.partition);
  if (known) return known;
  const started = session.persistent ? startPersistent(session) : startInMemory(session);
  homes.set(session.partition, started);
  return started;
}

partitionBrowsers.of = browserOf;

function startPersistent(session: Session): Promise<Browser> {
  const name = session.partition.replace(/^persist:/, "") || "default";
  const onScreen = !screenTaken;
  screenTaken = true;
  const folder = join(app.getPath("userData"), "Partitions", name.replace(/[^\w-]/g, "_"));
  if (!onScreen) return launch(folder, false, session);
  onScreenBrowser = launch(folder, true, session).catch((error: Error) => {
    process.exitCode = 1;
    if (app.hasScreen) error.message += "\nTo run Velmo without a display, empty DISPLAY for its start: DISPLAY= npm start";
    throw error;
  });
  return onScreenBrowser;
}

function startInMemory(session: Session): Promise<Browser> {
  const kind = session.proxy.proxyRules ? "limited" : "free";
  // Without a screen, the window's browser is headless, too.
  if (kind === "free" && onScreenBrowser && !app.hasScreen) return onScreenBrowser;
  inMemory[kind] ??= launch(null, false, session);
  return inMemory[kind];
}

async function launch(profile: string | null, onScreen: boolean, session?: Session): Promise<Browser> {
  const folder = profile ?? (await mkdtemp(join(tmpdir(), "velmo-host-")));
  // Pages that are drawn into the window need the screen's pixel ratio, which can only be set at the start.
  const density = onScreen ? 1 : ((await screenBrowser()?.density()) ?? 1);
  const sharp = density === 1 ? [] : [`--force-device-scale-factor=${density}`];
  writePreferences(folder, session?.checksSpelling ?? true);
  const browser = new Browser(folder, onScreen, !profile, [
    ...sharp,
    ...(session ? [...(await socketRules(session)), ...proxySwitches(session)] : []),
  ]);
  browsers.add(browser);
  void browser.chromium.ended.then(() => browsers.delete(browser));
  await browser.start();
  if (!onScreen && app.commandLine.hasSwitch("remote-debugging-port")) {
    const port = await debuggingPort(folder, browser);
    console.log(`[velmo] DevTools for the pages of ${profile ? basename(profile) : "memory"}: http://127.0.0.1:${port}`);
  }
  return browser;
}

/**
 * Chromium arguments for pages that may reach others only through a proxy. WebRTC would bypass it, and would look up the names of its servers
 * itself: a page could send data in such a name.
 */
const ONLY_BY_PROXY = [
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--host-resolver-rules=MAP * ~NOTFOUND,EXCLUDE localhost,EXCLUDE *.localhost,EXCLUDE 127.0.0.1,EXCLUDE ::1",
];

/** Returns Chromium arguments for a partition with a proxy. In memory, each partition's browser context has its own proxy. */
function proxySwitches({ persistent, proxy: { proxyRules, proxyBypassRules = "" } }: Session): string[] {
  if (!proxyRules) return [];
  if (!persistent) return ONLY_BY_PROXY;
  // Only pages may use the proxy, so disable Chromium's own requests.
  const nowhere = "http://127.0.0.1:9/";
  return [
    ...ONLY_BY_PROXY,
    `--proxy-server=${proxyRules}`,
    `--proxy-bypass-list=${proxyBypassRules}`,
    `--gaia-url=${nowhere}`,
    `--component-updater=url-source=${nowhere}`,
  ];
}

/** Chromium accepts commands before it has written the file with its debugging port. */
async function debuggingPort(folder: string, browser: Browser): Promise<string | undefined> {
  const file = join(folder, "DevToolsActivePort");
  while (!existsSync(file) && browsers.has(browser)) await pause(20);
  return readFileSync(file, "utf8").split("\n")[0];
}

/**
 * Returns Chromium arguments that redirect WebSocket connections through a relay, for servers whose handshakes a hook of the partition
 * needs to see.
 */
async function socketRules(session: Session): Promise<string[]> {
  // Include hooks that are set in the same turn in which the first page is created.
  await new Promise(setImmediate);
  const isOwnClient = (client: Socket) =>
    isClientOf(
      client,
      [...browsers].map(({ chromium }) => chromium.process.pid),
    );
  const rules = await Promise.all(
    hookedSocketServers(session).map(
      async (server) => `MAP ${server.host}:${server.port} 127.0.0.1:${await relaySockets(session, server, isOwnClient)}`,
    ),
  );
  return rules.length ? [`--host-resolver-rules=${rules.join(",")}`] : [];
}

/** Returns the browser with the window, if it runs. For tests and the host's own pages. */
export function screenBrowser(): Browser | undefined {
  return [...browsers].find((browser) => browser.onScreen);
}

export async function closeBrowsers() {
  await Promise.all([...browsers].map((browser) => browser.chromium.close()));
}

process.on("exit", () => {
  for (const browser of browsers) browser.chromium.kill();
});
