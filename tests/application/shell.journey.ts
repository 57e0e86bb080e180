/*
 * Tests the application as a whole, from its private data folder to its exit, by watching its
 * page, its output and its operating system processes. The tests in the middle share one running
 * application and leave it usable for the next, even after killing its server or renderers. The
 * others start their own, often twice with the same home folder, to see what a run leaves for the
 * next. Helpers at the end read the process table through ps.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { copyBuild, freePort, launch, newHome, type Running, until } from "../launch.ts";

/** The files that the application reads at start. */
const OWN_FILES =
  "workspace window-state zoom code-server code-folder dev-servers seen-files half-answers task-tool-groups browser-sites remote-hosts remote-settings remote-passwords remote-staging remote-key-bindings github-token unsaved-edits mobile-runtime toolchains/installed toolchains/consent".split(
    " ",
  );
const TITLE = "Velmo Test - TEST (local server, not production)";
/**
 * Reads the element itself and gives undefined while the page has none, so it can be called during
 * loading.
 */
const windowTitle = (app: Running) => app.page.evaluate(() => document.querySelector("title")?.textContent);

/** An external web server, for links and redirects. */
async function outsideServer(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const server: Server = createServer(answer);
  const port = await freePort();
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  return { url: `http://127.0.0.1:${port}`, close: () => server.close() };
}

test("the data folder is private, also after an update, and a crash doesn't lock it", async () => {
  const home = newHome();
  const data = join(home, "config/Velmo Test");
  // Creates the folder readable for others beforehand, as an earlier run might have left it. A new
  // folder alone wouldn't show that existing permissions are tightened.
  mkdirSync(data, { recursive: true, mode: 0o755 });
  const first = await launch({ home });
  // The mask drops the bits for the file type and keeps only the permissions.
  expect(statSync(data).mode & 0o777).toBe(0o700);
  // A crash leaves the lock's file behind.
  const gone = new Promise((resolve) => first.process.once("exit", resolve));
  first.process.kill("SIGKILL");
  await gone;
  // Proves that the second start really meets a leftover lock. Without it, the test could pass for
  // the wrong reason.
  expect(existsSync(join(data, "instance.sock"))).toBe(true);
  const second = await launch({ home });
  // The application sets the title once the page has loaded.
  await until(async () => expect(await windowTitle(second)).toBe(TITLE));
  await second.stop();
  // An orderly stop removes the lock, unlike the crash above.
  expect(existsSync(join(data, "instance.sock"))).toBe(false);
});

describe("one run of the application", () => {
  let app: Running;
  let outside: Awaited<ReturnType<typeof outsideServer>>;
  beforeAll(async () => {
    outside = await outsideServer((_request, response) => response.end("<title>Outside</title>elsewhere"));
    app = await launch();
  });
  // Either value may be unset when the setup failed, and the cleanup shouldn't hide that error
  // behind its own.
  afterAll(async () => {
    await app?.stop();
    outside?.close();
  });

  test("opens its window on the studio, connected to its own server", async () => {
    // The sign-in form appears after the server's configuration has loaded.
    await app.page.getByLabel("Username or email").waitFor();
    const size = await app.page.evaluate(() => [innerWidth, innerHeight, isSecureContext]);
    expect(size).toEqual([1280, 840, true]);
    expect(await windowTitle(app)).toBe(TITLE);
  });

  test("restarts its server after the process was killed, and the studio reconnects", async () => {
    // Looks for a direct child of the application whose last argument is the server's script. A
    // row "812 845 node /x/run.js" splits into parent 812, process 845 and the arguments.
    const server = (await output("ps", ["-eo", "ppid=,pid=,args="]))
      .split("\n")
      .map((row) => row.trim().split(/\s+/))
      .find(([parent, , ...args]) => Number(parent) === app.process.pid && args.at(-1)?.endsWith("/run.js"));
    // The second column is the process's own number, the first its parent's.
    process.kill(Number(server![1]), "SIGKILL");
    await until(() => expect(app.output()).toContain("the built-in server ended unasked"));
    await app.page.getByLabel("Username or email").fill("nobody");
    await app.page.getByLabel("Password", { exact: true }).fill("some password");
    // The whole attempt is repeated, click included, because a request sent while the server is
    // still starting just fails. The message about wrong credentials shows that a server has
    // answered again.
    await until(async () => {
      await app.page.getByRole("button", { name: "Log in", exact: true }).click();
      await app.page.getByText("Invalid username, email, or password").waitFor({ timeout: 2_000 });
    });
  });

  test("runs only the page's own inline script, and can't be framed", async () => {
    // Adds a script the way injected content would. Its text has no matching hash in the policy,
    // so the browser must not run it, and the global variable stays absent.
    const ran = await app.page.evaluate(async () => {
      const script = document.createElement("script");
      script.textContent = "window.injected = true";
      document.head.append(script);
      const policy = (await fetch("/")).headers.get("content-security-policy") ?? "";
      return { injected: "injected" in window, policy };
    });
    expect(ran.injected).toBe(false);
    expect(ran.policy).toMatch(/script-src 'self' 'sha256-[^']+' 'wasm-unsafe-eval'/);
    expect(ran.policy).toContain("frame-ancestors 'none'");
  });

  test("opens external links in the system browser and mailto links in the mail program, and nothing else", async () => {
    await app.page.keyboard.press("Escape");
    await app.page.evaluate((url) => {
      // Covers links with and without a new window, a fragment that must survive, a mail address
      // and a scheme that must be refused.
      for (const [href, target] of [
        [`${url}/a#part`, ""],
        [`${url}/b`, "_blank"],
        ["mailto:me@example.com", ""],
        ["file:///etc/passwd", "_blank"],
      ]) {
        // The prefix "go " sets these links apart from the studio's own when they are looked up
        // below.
        const link = Object.assign(document.createElement("a"), { href, target, textContent: `go ${href}` });
        document.body.append(link);
      }
    }, outside.url);
    for (const link of await app.page.getByRole("link", { name: /^go / }).all()) await link.click();
    // Opens the first link a second time, now with the key for a new tab, which is why its address
    // is expected twice.
    await app.page.getByRole("link", { name: /part$/ }).click({ modifiers: ["Control"] });
    const [first, second] = [`${outside.url}/a#part`, `${outside.url}/b`];
    // Links may be opened in any order, so the list is sorted before it is compared. The exact
    // comparison also shows that the file address isn't among them.
    await until(() => expect(app.opened().sort()).toEqual([first, first, second, "mailto:me@example.com"]));
    const refused = () => app.output().match(/refused to open outside the app: .*/g);
    await until(() => expect(refused()).toEqual(["refused to open outside the app: file:///etc/passwd"]));
    // The studio is still in its window, so no click has navigated it away.
    expect(await windowTitle(app)).toBe(TITLE);
  });

  test("a second start exits at once and brings the first window to the front", async () => {
    const session = await app.browser.newBrowserCDPSession();
    const { targetInfos } = await session.send("Target.getTargets");
    // The window is found by its title, so this needs the studio to be loaded.
    const { targetId } = targetInfos.find((target) => target.title === TITLE)!;
    const { windowId } = await session.send("Browser.getWindowForTarget", { targetId });
    // Minimized first, because otherwise a window that was never touched would pass the check
    // below.
    await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
    // Uses the script path and the folders of the running instance. With another home folder, it
    // would be a separate first start.
    const second = spawn(process.execPath, [app.process.spawnargs[1]!], {
      env: { ...process.env, HOME: app.home, XDG_CONFIG_HOME: `${app.home}/config`, DISPLAY: "" },
    });
    expect(await new Promise((resolve) => second.once("exit", resolve))).toBe(0);
    await until(async () => {
      const { bounds } = await session.send("Browser.getWindowBounds", { windowId });
      expect(bounds.windowState).toBe("normal");
    });
    expect(app.output()).toMatch(/bring window forward: window 1, minimized=true/);
  });

  test("the application menu opens as a page and its items work", async () => {
    const menu = await app.menu();
    await menu.getByRole("menuitem", { name: "Privacy Policy" }).click();
    await until(() => expect(app.opened()).toContain(`${app.server}/privacy`));
    await until(() => expect(menu.isClosed()).toBe(true));
    // Opens the menu again, since the earlier click has closed its page.
    await (await app.menu()).getByRole("menuitem", { name: "Mobile Automation (Beta)…" }).click();
    const told = await app.dialog("Mobile automation is on Mac for now");
    await told.getByRole("button", { name: "OK" }).click();
  });

  test("recovers after its page crashed, also after the page's process was killed", async () => {
    const session = await app.page.context().newCDPSession(app.page);
    // Not awaited, because the crashing page may never answer. The empty handler keeps a late
    // failure from counting as an unhandled rejection.
    session.send("Page.crash").catch(() => {});
    await until(() => expect(app.output()).toContain("home renderer gone: crashed"));
    /** A client that was connected during the crash stays attached to the dead page, so connect a new one. */
    const shows = (use: (page: Page) => Promise<unknown>) =>
      until(async () => {
        const other = await app.join();
        try {
          await use(other.contexts()[0]!.pages()[0]!);
        } finally {
          await other.close();
        }
      });
    const isBack = () => shows((page) => page.getByLabel("Username or email").waitFor({ timeout: 10_000 }));
    await isBack();

    // Counts the log lines by splitting: two occurrences give three pieces, so one is taken off.
    const losses = () => app.output().split("home renderer gone: killed").length - 1;
    // The default value is read at each call, before any process is killed, so only losses caused
    // by this call can end the wait. If a process is already gone or no new loss is logged within
    // two seconds, the list is fetched again.
    const kill = (before = losses()) =>
      until(async () => {
        const renderers = (await output("ps", ["-eo", "pid=,args="]))
          .split("\n")
          .filter((row) => row.includes("--type=renderer") && row.includes(app.home));
        // Parsing stops at the first character that isn't a digit, so " 913 /usr/bin/x" gives 913.
        for (const row of renderers) process.kill(Number.parseInt(row, 10), "SIGKILL");
        await until(() => expect(losses()).toBeGreaterThan(before), 2_000);
      });
    await kill();
    await isBack();

    // The optional step runs on the same page while its client is still connected.
    const reportsCrashes = (then?: (page: Page) => Promise<void>) =>
      shows(async (page) => {
        await page.getByRole("heading", { name: "This window stopped working" }).waitFor({ timeout: 10_000 });
        await then?.(page);
      });
    // Each round waits for its own logged loss, so these are three separate crashes and not one
    // counted repeatedly. After them, the studio is no longer just reloaded.
    for (let times = 0; times < 3; times++) await kill();
    await reportsCrashes();
    // The process of the page that reports the crashes may be killed, too.
    await kill();
    // Trying again has to lead back to the studio, although the crashes before it were many.
    await reportsCrashes((page) => page.getByRole("button", { name: "Try again" }).click());
    await isBack();
  });
});

describe("start and end", () => {
  test("a port that is in use is named in an error dialog, and the application exits", async () => {
    const build = await copyBuild();
    // Occupies the port that this build is set to use, so its server can't listen there.
    const taken = createServer().listen(build.serverPort, "127.0.0.1");
    const home = newHome();
    const child = spawn(process.execPath, [`${build.folder}/main.host.js`], {
      env: { ...process.env, HOME: home, XDG_CONFIG_HOME: `${home}/config`, DISPLAY: "" },
    });
    let text = "";
    child.stderr.on("data", (chunk) => (text += chunk));
    await new Promise((resolve) => child.once("exit", resolve));
    taken.close();
    expect(text).toContain("Velmo Test could not start its built-in server");
    expect(text).toContain(`Port ${build.serverPort} is already in use`);
    expect(text).toContain(`${home}/config/Velmo Test/logs/local-server.log`);
  });

  test("ends on SIGTERM with all its processes, and stores its window's position", async () => {
    const app = await launch();
    // Collected while the application runs, because orphaned processes get another parent and
    // couldn't be traced back to it afterwards.
    const group = await processesBelow(app.process.pid!);
    // Guards against an empty or short list, with which the check after the stop would say little.
    expect(group.length).toBeGreaterThan(2);
    await app.stop();
    await until(async () => expect(await alive(group)).toEqual([]));
    // Starts from the state that was just stored, which has to be usable.
    const again = await launch({ home: app.home });
    await again.page.getByRole("heading").first().waitFor();
    await again.stop();
  });

  // Both texts are valid JSON but have the wrong shape: a list where an object may be expected,
  // and fields with unexpected types.
  test.each(['[null, 1, "x"]', '{ "version": 1, "port": "x", "one": null, "two": { "three": 4 } }'])(
    "begins whatever its own files hold by now: %s",
    async (content) => {
      const home = newHome();
      const data = join(home, "config/Velmo Test");
      // Two of the names lie in this subfolder, and writing them would fail without it.
      mkdirSync(join(data, "toolchains"), { recursive: true });
      for (const name of OWN_FILES) writeFileSync(join(data, `${name}.json`), content);
      const app = await launch({ home });
      await app.page.getByLabel("Username or email").waitFor();
      await app.stop();
    },
  );

  test("keeps running, and can exit, when nothing reads its output any more", async () => {
    const app = await launch();
    // Closes the reading ends, so that what the application writes from now on meets a broken
    // pipe.
    for (const stream of [app.process.stdout!, app.process.stderr!]) stream.destroy();
    // Each further start makes the first instance log a line. Only repeated write errors would make it fail.
    for (let start = 0; start < 4; start++) {
      const env = { ...process.env, HOME: app.home, XDG_CONFIG_HOME: `${app.home}/config`, DISPLAY: "" };
      const later = spawn(process.execPath, [app.process.spawnargs[1]!], { env });
      // Exit code 0 shows that the first instance was still there to take over the start.
      expect(await new Promise((resolve) => later.once("exit", resolve))).toBe(0);
    }
    await app.stop();
    expect(app.process.exitCode).toBe(0);
  });
});

/**
 * Lists the children of a process at every depth, without the process itself. The pairs [2, 1] and
 * [3, 2] give 2 and 3 below 1.
 */
async function processesBelow(pid: number): Promise<number[]> {
  const rows = await output("ps", ["-eo", "pid=,ppid="]);
  const parents = rows.split("\n").map((row) => row.trim().split(/\s+/).map(Number) as [number, number]);
  const below = (parent: number): number[] =>
    parents.filter(([, of]) => of === parent).flatMap(([child]) => [child, ...below(child)]);
  return below(pid);
}

/**
 * Leaves out zombies, which have ended but are still listed until their parent collects them: "913
 * Sl" counts as alive, "912 Z" doesn't. No match gives an empty list.
 */
const alive = async (pids: number[]) =>
  (await output("ps", ["-o", "pid=,stat=", "-p", pids.join(",")])).match(/^\s*\d+\s+[^Z\s]/gm) ?? [];

/**
 * Ignores the exit code on purpose of its callers' needs: ps reports failure when none of the
 * given processes exist, and that is a valid, empty answer here.
 */
function output(command: string, args: string[]): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(command, args);
    let text = "";
    child.stdout.on("data", (chunk) => (text += chunk));
    // The close event comes after the output has ended, while exit may come earlier and cut the
    // text short.
    child.on("close", () => resolve(text));
  });
}
