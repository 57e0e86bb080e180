import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import type { EventEmitter } from "node:events";
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AnyRouter } from "@tanstack/react-router";
import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import { EARLY_TIMERS } from "./early-timers.ts";
import { afterFile } from "./test-cleanup.ts";

/** The studio's router, a global of the router's library. */
declare const __TSR_ROUTER__: AnyRouter;

const root = join(import.meta.dirname, "..");

/** Deletes a folder after the test file. Test workers are killed, so they can't clean up on exit. */
const removeAtEnd = (folder: string) => afterFile(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

let nextPort = Math.floor(Math.random() * 10_000);
/**
 * Returns a port that is free and not assigned to another run. The port may be used later, so it is below the range from which the system
 * assigns ports.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 20_000 + (nextPort++ % 10_000);
    // Reserves the number with a UDP socket: other runs see it as taken, while the TCP port stays free.
    const claim = createSocket("udp4").unref();
    const server = createServer();
    if (
      (await begins(claim, () => claim.bind(port, "127.0.0.1"))) &&
      (await begins(server, () => server.listen(port, "127.0.0.1")))
    ) {
      await new Promise((closed) => server.close(closed));
      return port;
    }
    claim.close();
  }
}
const begins = (socket: EventEmitter, begin: () => void) =>
  new Promise<boolean>((resolve) => {
    socket.once("listening", () => resolve(true)).once("error", () => resolve(false));
    begin();
  });

export type Running = {
  /** The studio's page. */
  page: Page;
  browser: Browser;
  /** Connects to the window as a further DevTools client. The caller closes it. */
  join: () => Promise<Browser>;
  /** The pages of partitions whose names start with this. Each persistent partition has its own browser process. */
  pagesOf: (partition: string) => Promise<Page[]>;
  /** The built-in server's URL. */
  server: string;
  /** The folder with the run's settings, accounts and files. */
  home: string;
  process: ChildProcess;
  /** The application's output so far. */
  output: () => string;
  /** URLs and paths that were opened in external programs, one line each. */
  opened: () => string[];
  /** Resolves with the open dialog, or the next one. */
  dialog: (name?: string | RegExp) => Promise<Page>;
  /** Resolves with the window that asks for a password or similar, as soon as its field is editable. */
  prompt: (limit?: number) => Promise<Page>;
  /** Opens the application menu with its key. A selection closes the menu. */
  menu: () => Promise<Page>;
  stop: () => Promise<void>;
};

type Options = {
  home?: string;
  env?: NodeJS.ProcessEnv;
  args?: string[];
  build?: Build;
  /** Delay in ms before the test connects: connecting while the window opens slows the start. */
  joinAfter?: number;
  /** The beginning of the URL of the window's page. */
  startsAt?: string;
};
export type Build = { folder: string; serverPort: number };

/** The `resources` folder of a package to test in place of the local build. */
const packaged = process.env.VELMO_PACKAGE;

/** Copies the package. Its large programs are hard links. */
function copyOfPackage(name: string): string {
  const resources = join(packaged!, "..", name, "resources");
  cpSync(join(packaged!, "app"), join(resources, "app"), { recursive: true });
  for (const part of ["bin", "local-server"]) execFileSync("cp", ["-al", join(packaged!, part), resources]);
  return join(resources, "app/dist/app");
}

/** Copies the built application and gives its server its own port, so that runs don't conflict. */
export async function copyBuild(): Promise<Build> {
  const serverPort = await freePort();
  const folder = packaged ? copyOfPackage(String(serverPort)) : join(root, "dist/runs", String(serverPort));
  if (!packaged) cpSync(join(root, "dist/app"), folder, { recursive: true });
  writeFileSync(join(folder, "flavor.json"), JSON.stringify({ name: "test", port: serverPort }));
  const assets = join(folder, "web/assets");
  for (const name of readdirSync(assets).filter((name) => name.endsWith(".js"))) {
    const text = readFileSync(join(assets, name), "utf8");
    if (text.includes("127.0.0.1:47390"))
      writeFileSync(join(assets, name), text.replaceAll("127.0.0.1:47390", `127.0.0.1:${serverPort}`));
  }
  if (EARLY_TIMERS) {
    const entry = /assets\/[^"]+\.js/.exec(readFileSync(join(folder, "web/index.html"), "utf8"))![0];
    writeFileSync(join(folder, "web", entry), EARLY_TIMERS + readFileSync(join(folder, "web", entry), "utf8"));
  }
  removeAtEnd(folder);
  return { folder, serverPort };
}

/** Starts the built application with its own home folder and connects to its window. It ends with the test file at the latest. */
export async function launch({
  home = newHome(),
  env = {},
  args = [],
  build,
  joinAfter = 0,
  startsAt = "http://velmo-app.localhost/",
}: Options = {}): Promise<Running> {
  const { folder, serverPort } = build ?? (await copyBuild());
  const debugging = await freePort();
  const openedFile = join(home, "opened.txt");
  let text = "";
  const child = spawn(process.execPath, [join(folder, "main.host.js"), `--remote-debugging-port=${debugging}`, ...args], {
    cwd: packaged ? home : root,
    env: {
      ...process.env,
      HOME: home,
      XDG_CONFIG_HOME: join(home, "config"),
      XDG_DATA_HOME: join(home, "data"),
      VELMO_HOST_OPENED: openedFile,
      // A packaged server finds the studio itself.
      ...(!packaged && { VELMO_STUDIO_DIR: join(folder, "web") }),
      DISPLAY: "",
      ...(EARLY_TIMERS && { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(EARLY_TIMERS)}` }),
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (chunk) => (text += chunk));
  await new Promise((resolve) => setTimeout(resolve, joinAfter));
  const failed = (error: unknown) => {
    child.kill("SIGTERM");
    throw new Error(`The application did not open: ${error}\n${text}`);
  };
  const joined = until(() => chromium.connectOverCDP(`http://127.0.0.1:${debugging}`, { timeout: 5_000 }), 45_000);
  const browser = await joined.catch(failed);
  for (const context of browser.contexts()) context.setDefaultTimeout(60_000);
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const studio = () => required(pages().find((item) => item.url().startsWith(startsAt)));
  const page = await until(studio, 60_000).catch(failed);
  // The page appears before the built-in server has started, and its scripts run only afterwards.
  await page.waitForLoadState("domcontentloaded", { timeout: 60_000 }).catch(failed);
  const others = new Map<string, Promise<Browser>>();
  async function stop() {
    for (const one of [browser, ...(await Promise.all(others.values()))]) await one.close().catch(() => {});
    if (child.exitCode !== null || child.signalCode !== null) return;
    const gone = new Promise((resolve) => child.once("exit", resolve));
    child.kill("SIGTERM");
    const timer = setTimeout(() => child.kill("SIGKILL"), 15_000);
    await gone;
    clearTimeout(timer);
  }
  afterFile(stop);
  return {
    page,
    browser,
    join: () => chromium.connectOverCDP(`http://127.0.0.1:${debugging}`),
    async pagesOf(partition) {
      for (const [, name = "", address = ""] of text.matchAll(/DevTools for the pages of (\S+): (http\S+)/g)) {
        if (name.startsWith(partition) && !others.has(address)) others.set(address, chromium.connectOverCDP(address));
      }
      const joined = await Promise.all(others.values());
      return joined.flatMap((one) => one.contexts()).flatMap((context) => context.pages());
    },
    server: `http://127.0.0.1:${serverPort}`,
    home,
    process: child,
    output: () => text,
    opened: () => (existsSync(openedFile) ? readFileSync(openedFile, "utf8").trim().split("\n") : []),
    dialog: (name) =>
      until(async () => {
        for (const item of pages()) {
          if (!item.url().startsWith("http://velmo-host.localhost/")) continue;
          if (await item.getByRole("dialog", { name }).count()) return item;
        }
        throw new Error(`No dialog${name ? ` "${name}"` : ""} opened.`);
      }, 15_000),
    prompt: (limit) =>
      until(async () => {
        const item = pages().find((item) => item.url().startsWith("data:text/html"));
        if (!(await item?.locator("input:focus").count())) throw new Error("Nothing is asked for in a window of its own.");
        return item!;
      }, limit),
    async menu() {
      const menu = async () => {
        for (const item of pages()) {
          if (item.url().startsWith("http://velmo-host.localhost/") && (await item.getByRole("menubar").count())) return item;
        }
      };
      // F10 would close a menu that is still open after the last selection.
      await until(async () => {
        if (await menu()) throw new Error("The menu is still open.");
      }, 15_000);
      await page.keyboard.press("F10");
      return until(async () => {
        const opened = await menu();
        if (!opened) throw new Error("The menu did not open.");
        return opened;
      }, 15_000);
    },
    stop,
  };
}

export function newHome(): string {
  const home = mkdtempSync(join(tmpdir(), "velmo-run-"));
  removeAtEnd(home);
  return home;
}

function required<T>(value: T | undefined): T {
  if (value === undefined) throw new Error("Not there yet.");
  return value;
}

/** Retries until `attempt` succeeds, for at most `limit` ms. */
export async function until<T>(attempt: () => T | Promise<T>, limit = 60_000): Promise<T> {
  const end = Date.now() + limit;
  for (let pause = 10; ; pause = Math.min(2 * pause, 100)) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > end) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}

/**
 * Navigates within the studio like a link, which takes a tenth of a page load's CPU time. An open page keeps its state. Use `page.goto` or
 * `page.reload` to test the load itself, and after changes of the session, `localStorage` or Playwright routes.
 */
export async function goTo(page: Page, path: string): Promise<void> {
  await page.evaluate(async (href) => {
    await __TSR_ROUTER__.navigate({ href });
    // Waits until the new page is rendered and its effects have run.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  }, path);
}

/** Clicks a button of a question, and repeats the click if the misclick guard ignored it because the question had just moved. */
export async function answer(button: Locator) {
  const element = (await button.elementHandle())!;
  await element.evaluate((node) => node.addEventListener("click", () => node.setAttribute("data-pressed", "")));
  do await element.click();
  while (!(await element.evaluate((node) => node.hasAttribute("data-pressed"))));
}

function builtInServer({ process: shell }: Running): number {
  const [, pid] = execFileSync("ps", ["-eo", "ppid=,pid=,args="], { encoding: "utf8" })
    .split("\n")
    .map((line) => line.trim().split(/\s+/))
    .find(([parent, , ...args]) => Number(parent) === shell.pid && args.at(-1)?.endsWith("/run.js"))!;
  return Number(pid);
}

/** Kills the built-in server like a crash. The application restarts it. */
export const killServer = (app: Running) => void process.kill(builtInServer(app), "SIGKILL");

/** Kills the server while a request is waiting: the server is paused first, so it never handles the request. */
export async function killServerDuring(app: Running, ask: () => Promise<unknown>) {
  const server = builtInServer(app);
  process.kill(server, "SIGSTOP");
  await ask();
  process.kill(server, "SIGKILL");
}

/** Kills the server and delays its restart until `meanwhile` has finished, so that the offline state can be tested reliably. */
export async function withoutServer<T>(app: Running, meanwhile: () => Promise<T>): Promise<T> {
  app.process.kill("SIGSTOP");
  try {
    killServer(app);
    return await meanwhile();
  } finally {
    app.process.kill("SIGCONT");
  }
}
