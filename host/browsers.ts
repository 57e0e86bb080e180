/** Which Chromium has the pages of a partition, and their start and end. */
import { existsSync, readFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { app } from "./app.ts";
import { Browser } from "./browser.ts";
import { hookedSocketServers, relaySockets } from "./relay.ts";
import { browsers as partitionBrowsers, type Session } from "./session.ts";

const browsers = new Set<Browser>();
const homes = new Map<string, Promise<Browser>>();
let inMemory: Promise<Browser> | null = null;
let onScreenBrowser: Promise<Browser> | null = null;
let screenTaken = false;

/**
 * The browser of a partition, started when its first page is made. The first persistent partition is the window's own.
 * Without a screen its browser also carries the partitions that live in memory, so that one DevTools client finds their
 * pages; with one they live in a browser of their own, which shows nothing.
 */
export function browserOf(session: Session): Promise<Browser> {
  const known = homes.get(session.partition);
  if (known) return known;
  const started = session.persistent ? startPersistent(session) : startInMemory();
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

function startInMemory(): Promise<Browser> {
  if (onScreenBrowser && !app.hasScreen) return onScreenBrowser;
  inMemory ??= launch(null, false);
  return inMemory;
}

async function launch(profile: string | null, onScreen: boolean, session?: Session): Promise<Browser> {
  const folder = profile ?? (await mkdtemp(join(tmpdir(), "velmo-host-")));
  // Pages that are drawn in the window have to be as sharp as it is, which only the start can say.
  const density = onScreen ? 1 : ((await screenBrowser()?.density()) ?? 1);
  const sharp = density === 1 ? [] : [`--force-device-scale-factor=${density}`];
  const browser = new Browser(folder, onScreen, !profile, [...sharp, ...(session ? await socketRules(session) : [])]);
  browsers.add(browser);
  void browser.chromium.ended.then(() => browsers.delete(browser));
  await browser.start();
  if (!onScreen && app.commandLine.hasSwitch("remote-debugging-port")) {
    const port = await debuggingPort(folder, browser);
    console.log(`[velmo] DevTools for the pages of ${profile ? basename(profile) : "memory"}: http://127.0.0.1:${port}`);
  }
  return browser;
}

/** Chromium answers before it has written down where else it listens. */
async function debuggingPort(folder: string, browser: Browser): Promise<string | undefined> {
  const file = join(folder, "DevToolsActivePort");
  while (!existsSync(file) && browsers.has(browser)) await pause(20);
  return readFileSync(file, "utf8").split("\n")[0];
}

/** Sends Chromium through a relay to the servers whose WebSocket handshakes the partition's hook wants to see. */
async function socketRules(session: Session): Promise<string[]> {
  // A hook that is set in the same turn as the first page is made counts too.
  await new Promise(setImmediate);
  const rules = await Promise.all(
    hookedSocketServers(session).map(
      async (server) => `MAP ${server.host}:${server.port} 127.0.0.1:${await relaySockets(session, server)}`,
    ),
  );
  return rules.length ? [`--host-resolver-rules=${rules.join(",")}`] : [];
}

/** For tests and the host's own pages: the browser with the window, when there is one. */
export function screenBrowser(): Browser | undefined {
  return [...browsers].find((browser) => browser.onScreen);
}

export async function closeBrowsers() {
  await Promise.all([...browsers].map((browser) => browser.chromium.close()));
}

process.on("exit", () => {
  for (const browser of browsers) browser.chromium.kill();
});
