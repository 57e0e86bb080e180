/*
 * Runs the updater with the real `AppImageUpdater` against a local HTTP server and a temporary
 * folder, so files are really downloaded, checked and replaced. `feed` is what the server offers,
 * and a test can change it between two checks. `lifetime` emits the end of the application, at
 * which a waiting update is installed. `installed` builds an application with prepared answers to
 * its questions, and needs the server from `beforeEach` because it reads its port.
 */
import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, request, type Server } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createUpdater, type UpdateClient } from "./updater.ts";
import { sha512Base64 } from "./verify.ts";

// The library uses Electron for network requests and for the application. These classes replace it with Node.
const load = createRequire(import.meta.url);
const { AppImageUpdater } = load("electron-updater");
const { HttpExecutor, configureRequestUrl } = load("builder-util-runtime");
class NodeRequests extends HttpExecutor {
  createRequest(options: object, callback: (response: unknown) => void) {
    return request(options, callback);
  }
  download(
    url: URL,
    destination: string,
    options: { cancellationToken: { createPromise: (work: unknown) => Promise<unknown> } },
  ) {
    // The token's promise connects the download with cancelling: `onCancel` registers what has to
    // be done then.
    return options.cancellationToken.createPromise(
      (resolve: (file: string) => void, reject: (e: Error) => void, onCancel: unknown) => {
        const target = {};
        configureRequestUrl(url, target);
        const callback = (error: Error | null) => (error ? reject(error) : resolve(destination));
        // The 0 is the number of redirects followed so far.
        this.doDownload(target, { destination, options, onCancel, callback, responseHandler: null }, 0);
      },
    );
  }
}

/**
 * The new version is a shell script that creates the file `installed` next to itself. That file
 * proves that the new version was started, not only copied.
 */
const NEW = Buffer.from(`#!/bin/sh\ntouch "$(dirname "$0")/installed"\n`);
let folder: string;
let server: Server;
/**
 * Without a `minimum` the server answers 404 for the policy. `ready` holds back the download until
 * it resolves.
 */
let feed: { version: string; sha512: string; size: number; minimum: string | null; ready: Promise<void> };
let lifetime: EventEmitter;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "velmo-updates-"));
  // By default the feed describes `NEW` correctly, and its version is newer than the installed
  // 1.1.0.
  feed = { version: "1.2.0", sha512: sha512Base64(NEW), size: NEW.length, minimum: null, ready: Promise.resolve() };
  lifetime = new EventEmitter();
  server = createServer((asked, answer) => {
    if (asked.url?.includes("desktop-policy.json")) {
      answer.writeHead(feed.minimum ? 200 : 404).end(JSON.stringify({ minimumVersion: feed.minimum }));
    } else if (asked.url?.includes(".yml")) {
      // Read at each request, so a test can publish another version while its application exists.
      const { version, sha512, size } = feed;
      // A second file with its own hash and size. The updater must compare the download with the
      // entry for the file it fetched.
      const other = `  - url: Velmo-arm64.AppImage\n    sha512: ${sha512Base64(Buffer.from("other"))}\n    size: 5\n`;
      const file = `  - url: Velmo.AppImage\n    sha512: ${sha512}\n    size: ${size}\n`;
      answer.end(`version: ${version}\nfiles:\n${file + other}path: Velmo.AppImage\nsha512: ${sha512}\n`);
    } else void feed.ready.then(() => answer.end(NEW));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // As long as the file contains "old", nothing was installed.
  writeFileSync(join(folder, "Velmo.AppImage"), "old");
  // The library takes the path of the file to replace from this variable.
  vi.stubEnv("APPIMAGE", join(folder, "Velmo.AppImage"));
  // Keeps the output quiet, and lets a test wait for a certain warning.
  for (const level of ["warn", "info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  // `close` alone would wait for connections that are still open, such as a download that was held
  // back.
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true, force: true });
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * A function runs at the moment of the click, so a test can change files between the question and
 * its answer.
 */
type Answer = number | (() => number);
/** Creates an installed application of version 1.1.0. The person clicks the given buttons, and leaves further questions open. */
const installed = (...answers: Answer[]) => installedAs(null, ...answers);
function installedAs(kept: "unsigned" | null, ...answers: Answer[]) {
  const appUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const client = new AppImageUpdater(null, {
    version: "1.1.0",
    name: "velmo",
    isPackaged: true,
    appUpdateConfigPath: join(folder, "app-update.yml"),
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: async () => {},
    quit: () => {},
    relaunch: () => {},
    // The library's own work at the end of the application listens to the same event as the
    // updater's, so one `emit` triggers both.
    onQuit: (last: (code: number) => void) => lifetime.once("quit", () => last(0)),
  });
  // This name puts the downloads into `cache` in the test's folder, where the tests look for them.
  writeFileSync(join(folder, "app-update.yml"), "updaterCacheDirName: cache\n");
  client.httpExecutor = new NodeRequests();
  // The real method would quit and start the installer. The tests only need to know whether it was
  // called.
  const quitAndInstall = vi.spyOn(client, "quitAndInstall").mockImplementation(() => {});
  const asked: { message: string; detail: string; signal?: AbortSignal }[] = [];
  const quit = vi.fn();
  const opened: string[] = [];
  const updater = createUpdater({
    kept,
    appName: "Velmo",
    version: "1.1.0",
    appUrl,
    packagedFor: "https://velmo.example",
    site: "velmo.example",
    program: process.env.APPIMAGE ?? null,
    getAutoUpdater: async () => client as UpdateClient,
    ask: (question) => {
      asked.push(question);
      // Each question uses up one answer. When none is left, the question stays open like a dialog
      // that nobody clicks.
      const answer = answers.shift();
      return new Promise((resolve) => {
        if (answer !== undefined) resolve(typeof answer === "number" ? answer : answer());
        // The updater can withdraw an open question with the signal, which then counts as the
        // second button.
        question.signal?.addEventListener("abort", () => resolve(1));
      });
    },
    hasWindow: () => true,
    quit,
    quitThen: (last) => last(),
    onQuit: (last) => lifetime.once("quit", last),
    openExternal: async (url) => void opened.push(url),
    capture: () => {},
    checkSignature: async () => null,
  });
  return { updater, asked, opened, quitAndInstall, quit, check: () => updater.checkForUpdate({ userInitiated: false }) };
}
const NO_UPDATE = { message: "Update required", buttons: ["Download Installer", "Quit Velmo"] };
const messages = (asked: { message: string }[]) => asked.map(({ message }) => message);

test("downloads and offers a newer version, and installs it at the end of the application, unless the file was changed", async () => {
  // The answer 1 is the second button: the person doesn't restart now, so the update waits for the
  // end of the application.
  const app = installed(1);
  await app.check();
  await vi.waitFor(() => expect(messages(app.asked)).toEqual(["Update ready to install."]));
  expect(app.asked[0]!.detail).toMatch(/^Version 1\.2\.0 downloaded\./);
  const fetched = join(folder, "cache/pending/Velmo.AppImage");
  expect(readFileSync(fetched)).toEqual(NEW);
  // The file passed its check after the download and changes only now, so it has to be checked
  // again right before the installation.
  writeFileSync(fetched, "#!/bin/sh\ntouch /tmp/never\n");
  lifetime.emit("quit");
  expect(readFileSync(join(folder, "Velmo.AppImage"), "utf8")).toBe("old");

  // Without the cache the second application has to download the file again. The listeners of the
  // first one were registered with `once` and have already run.
  rmSync(join(folder, "cache"), { recursive: true });
  const next = installed(1);
  await next.check();
  await vi.waitFor(() => expect(next.asked).toHaveLength(1));
  lifetime.emit("quit");
  expect(existsSync(join(folder, "installed"))).toBe(true);
  expect(readFileSync(join(folder, "Velmo.AppImage"))).toEqual(NEW);
});

test("a file that doesn't match the feed is neither offered nor installed; a person who must update can download the installer", async () => {
  // The download no longer matches the feed's hash. The minimum is above 1.1.0, so the person
  // can't go on without an update.
  feed.sha512 = sha512Base64(Buffer.from("something else"));
  feed.minimum = "1.1.5";
  // No answer is given, so the question stays open, and `quit` must not be called below.
  const app = installed();
  await app.check();
  await vi.waitFor(() => expect(app.asked.at(-1)).toMatchObject(NO_UPDATE));
  lifetime.emit("quit");
  expect(app.quitAndInstall).not.toHaveBeenCalled();
  expect(app.quit).not.toHaveBeenCalled();
  expect(readFileSync(join(folder, "Velmo.AppImage"), "utf8")).toBe("old");
});

test("a rejected file isn't installed if the application ends while a newer version is being downloaded", async () => {
  // Only the size is wrong here. The hash still matches the file.
  feed.size = NEW.length + 1;
  const app = installed();
  await app.check();
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalledWith(expect.stringContaining("update refused")));
  // Releases the second download. Until then the application ends with the refused file as the
  // only one that has arrived.
  let deliver = () => {};
  const ready = new Promise<void>((resolve) => (deliver = resolve));
  // The second check finds a newer version with the right size, but its file is held back by
  // `ready`.
  Object.assign(feed, { version: "1.3.0", size: NEW.length, ready });
  await app.check();
  lifetime.emit("quit");
  expect(readFileSync(join(folder, "Velmo.AppImage"), "utf8")).toBe("old");
  deliver();
  await vi.waitFor(() => expect(app.asked[0]?.detail).toMatch(/^Version 1\.3\.0/));
});

test("reports a file that was changed before the restart, and downloads it again", async () => {
  const fetched = join(folder, "cache/pending/Velmo.AppImage");
  const swapThenRestart = () => {
    writeFileSync(fetched, "#!/bin/sh\ntouch /tmp/never\n");
    return 0;
  };
  // The first answer changes the file and then chooses the restart, and the second closes the
  // report. The third question, about the new download, stays open.
  const app = installed(swapThenRestart, 0);
  await app.check();
  await vi.waitFor(() => expect(app.asked).toHaveLength(3));
  expect(messages(app.asked)).toEqual(["Update ready to install.", "The update was not installed.", "Update ready to install."]);
  expect(app.quitAndInstall).not.toHaveBeenCalled();
  // The changed file was replaced by a correct one, not merely refused.
  expect(readFileSync(fetched)).toEqual(NEW);
});

test("reports an application that can't be replaced in its folder, and doesn't quit", async () => {
  // The program disappears between the question and the click, so there is nothing left to
  // replace.
  const app = installed(() => {
    rmSync(join(folder, "Velmo.AppImage"));
    return 0;
  }, 0);
  await app.check();
  // There is no third question: unlike a changed file, this problem isn't followed by a new
  // download.
  await vi.waitFor(() => expect(messages(app.asked)).toEqual(["Update ready to install.", "The update was not installed."]));
  expect(app.quitAndInstall).not.toHaveBeenCalled();
});

test("below the minimum version the person can only update or quit", async () => {
  feed.minimum = "1.1.5";
  // The feed offers the version that is already installed, so there is no update that could meet
  // the minimum of 1.1.5.
  feed.version = "1.1.0";
  // An installation that is kept from updating itself must give the same way out as one that finds
  // no update.
  for (const kept of [null, "unsigned"] as const) {
    // The answer 0 is "Download Installer", which opens the address and then quits.
    const stuck = installedAs(kept, 0);
    await stuck.check();
    await vi.waitFor(() => expect(stuck.quit).toHaveBeenCalled());
    expect(stuck.asked).toEqual([expect.objectContaining(NO_UPDATE)]);
    expect(stuck.opened).toEqual([expect.stringMatching(/^http:/)]);
  }

  // Now a version above the minimum exists, so the first button of the same message installs it
  // instead of opening a download.
  feed.version = "1.2.0";
  const app = installed(0);
  await app.check();
  await vi.waitFor(() => expect(app.quitAndInstall).toHaveBeenCalled());
  expect(messages(app.asked)[0]).toBe("Update required");

  const leaving = installed(1);
  await leaving.check();
  // The second button leaves the application. Either way of ending it counts here, with or without
  // the installation.
  await vi.waitFor(() => expect(leaving.quit.mock.calls.length + leaving.quitAndInstall.mock.calls.length).toBeGreaterThan(0));
});
