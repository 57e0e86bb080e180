/*
 * Runs the application and calls `velmoDesktop` from inside its page, to pin down what that object
 * offers and what the shell refuses. The first group shares one running application, so a test
 * that switches to full screen, adds a frame or visits another address undoes that before it ends.
 * The second group launches its own applications, because it stops them and looks at the file they
 * leave in their home folder. Functions passed to `evaluate` run in the page, so they get outside
 * values only as arguments and hand back plain data.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { basename, dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newAccount } from "../accounts.ts";
import { freePort, launch, newHome, type Running, until } from "../launch.ts";
import { pickFolder } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;

/**
 * These three add up to 122, the `functions` count that the first test expects. A new bridge
 * function therefore changes one of them, and `functions` and `total` there as well.
 */
const REQUESTS = 76;
const SENDS = 22;
const EVENTS = 24;

const token = ({ page }: Running) => page.evaluate(() => velmoDesktop.auth.get());
async function signIn(app: Running, text: unknown) {
  await app.page.evaluate((value) => velmoDesktop.auth.set(value as string), text);
  return token(app);
}

/** Subscribes to every event, calls every other function of the bridge, and returns the errors and the received events. */
function callEverything(page: Page) {
  return page.evaluate(async () => {
    const failures: string[] = [];
    const heard: string[] = [];
    const counts = { requests: 0, sends: 0, events: 0 };
    const visit = async (table: object) => {
      for (const [name, member] of Object.entries(table)) {
        if (typeof member === "object") await visit(member);
        if (typeof member !== "function") continue;
        if (/^on[A-Z]/.test(name)) {
          counts.events++;
          member(() => heard.push(name));
          continue;
        }
        // What a function returns tells its kind: undefined means a one-way send, and anything
        // else is awaited as a promise.
        const answer = member();
        if (answer === undefined) counts.sends++;
        else {
          counts.requests++;
          // An answer counts as a failure here and is recorded under the member's name. From a
          // rejection, the text before "Not allowed" is cut off, so that the same refusal of
          // different members gives equal strings, which the Set below merges.
          await answer.then(
            () => failures.push(`${name} was answered`),
            (error: Error) => failures.push(error.message.slice(error.message.indexOf("Not allowed"))),
          );
        }
      }
    };
    await visit(velmoDesktop);
    // The subscriptions outlive this call. With the list on the page's global object, a test can
    // still read the events that arrive after the return.
    Object.assign(globalThis, { heard });
    return { counts, failures: [...new Set(failures)] };
  });
}

/** Uses the application menu, which works whatever the window shows. */
async function toggleFullScreen(app: Running) {
  const menu = await app.menu();
  await menu.getByRole("menuitem", { name: /full ?screen/i }).click();
}

describe("the bridge between page and shell", () => {
  let app: Running;
  beforeAll(async () => {
    app = await launch();
  });
  // If the launch failed, `app` is undefined, and `?.` avoids a second error on top of the first.
  afterAll(() => app?.stop());

  test("gives the studio only the documented members", async () => {
    const found = await app.page.evaluate(() => {
      // Flattens nested tables, so `total` counts the leaves and not the tables: 127 members with
      // 122 functions leave 5 plain values.
      const all = (table: object): unknown[] =>
        Object.values(table).flatMap((item) => (typeof item === "object" ? all(item) : [item]));
      const members = all(velmoDesktop);
      const { surface, chrome, platform } = velmoDesktop;
      const foreign = ["require", "process", "module", "ipcRenderer"].filter((name) => name in globalThis);
      return {
        total: members.length,
        functions: members.filter((item) => typeof item === "function").length,
        surface,
        chrome,
        platform,
        foreign,
      };
    });
    expect(found).toEqual({
      total: 127,
      functions: 122,
      surface: "home",
      chrome: "inset",
      platform: process.platform,
      foreign: [],
    });
  });

  test("reports full screen to a late subscriber immediately", async () => {
    // Each call subscribes anew and resolves with the first value it receives. Nothing changes the
    // window in between, so the promise settles only if subscribing alone delivers the current
    // state.
    const first = () => app.page.evaluate(() => new Promise((resolve) => velmoDesktop.onFullscreenChange(resolve)));
    expect(await first()).toBe(false);
    await toggleFullScreen(app);
    await until(async () => expect(await first()).toBe(true));
    await toggleFullScreen(app);
    await until(async () => expect(await first()).toBe(false));
  });

  test.each(["", "allow-scripts", "allow-scripts allow-same-origin"])(
    "does not reach into a frame (sandbox %j)",
    async (sandbox) => {
      const element = await app.page.evaluateHandle(async (permissions) => {
        const frame = document.createElement("iframe");
        // The empty case sets no attribute at all, which gives an ordinary frame with the page's
        // origin. An empty `sandbox` attribute would instead be the strictest setting.
        if (permissions) frame.setAttribute("sandbox", permissions);
        frame.srcdoc = "<p>made by an agent";
        // The listener has to exist before the frame is attached, or the load event could be
        // missed.
        const loaded = new Promise((resolve) => frame.addEventListener("load", resolve));
        document.body.append(frame);
        await loaded;
        return frame;
      }, sandbox);
      const frame = await element.contentFrame();
      expect(await frame!.evaluate(() => [document.body.textContent, "velmoDesktop" in globalThis])).toEqual([
        "made by an agent",
        false,
      ]);
      await element.evaluate((node) => node.remove());
    },
  );

  test("serves a folder's files only after the person has picked the folder", async () => {
    const dir = join(app.home, "projects", "shop");
    mkdirSync(dir, { recursive: true });
    writeFileSync(join(dir, "a.txt"), "one");
    const read = () => app.page.evaluate((folder) => velmoDesktop.local.files.read(folder, "a.txt"), dir);
    expect(await read()).toEqual({ ok: false, error: "That folder is not one you opened in Velmo." });

    await pickFolder(app, dir);
    const file = await read();
    expect(file).toMatchObject({ ok: true, content: "one", bom: false });

    // Another program saves the file in between: its text is preserved.
    writeFileSync(join(dir, "a.txt"), "theirs");
    const save = (version: unknown) =>
      app.page.evaluate(
        ([folder, base]) => velmoDesktop.local.files.write(folder as string, "a.txt", "mine", base as string, false),
        [dir, version],
      );
    // The version was read while the file held "one", but the file now holds "theirs", so the
    // write is based on an outdated version. The `in` check is there for the type, since a failed
    // read has no version.
    expect(await save("version" in file ? file.version : "")).toMatchObject({ ok: false, conflict: true });
    expect(await save(undefined)).toEqual({ ok: false, error: "Nothing says which version this edits." });
    expect(readFileSync(join(dir, "a.txt"), "utf8")).toBe("theirs");
  });

  test("saves an export at the chosen path, and asks before it replaces a file", async () => {
    const save = (text: string) =>
      app.page.evaluate((words) => {
        const bytes = new TextEncoder().encode(words);
        return velmoDesktop.saveFile({ bytes, suggestedName: "Q3 report: final?", extension: ".pdf" });
      }, text);
    const target = join(app.home, "chosen.pdf");
    const choose = async (path: string) => {
      const dialog = await app.dialog("Save as");
      const proposed = await dialog.getByLabel("Path").inputValue();
      // The suggested name "Q3 report: final?" arrives as "Q3 report- final.pdf": the colon
      // becomes a hyphen, the question mark is dropped and the extension is added. The proposed
      // folder must exist.
      expect([basename(proposed), existsSync(dirname(proposed))]).toEqual(["Q3 report- final.pdf", true]);
      await dialog.getByLabel("Path").fill(path);
      await dialog.getByRole("button", { name: "Save" }).click();
    };
    // Not awaited yet, because the promise settles only after the dialog is answered. The path is
    // entered without an extension and comes back as chosen.pdf; the size 5 is the length of
    // "first".
    const first = save("first");
    await choose(join(app.home, "chosen"));
    expect(await first).toEqual({ ok: true, path: target, size: 5 });

    const second = save("second");
    await choose(target);
    const question = await app.dialog(/already exists/);
    // Declining the replacement leads back to the "Save as" dialog, so that one has to be canceled
    // too before the call settles.
    await question.getByRole("button", { name: "Cancel" }).click();
    await (await app.dialog("Save as")).getByRole("button", { name: "Cancel" }).click();
    expect(await second).toEqual({ ok: false, canceled: true });
    expect(readFileSync(target, "utf8")).toBe("first");

    // Just one folder is opened for the two calls, the one that contains the saved file. The path
    // that was never saved has no effect.
    await app.page.evaluate((path) => {
      velmoDesktop.showSavedFile("/etc/passwd");
      velmoDesktop.showSavedFile(path);
    }, target);
    await until(() => expect(app.opened()).toEqual([app.home]));
  });

  test("rejects all calls of another site's page in the same window, and sends it no events", async () => {
    const port = await freePort();
    const outside = createServer((_request, response) => {
      response.setHeader("content-type", "text/html").end("<title>Outside</title>");
    }).listen(port, "127.0.0.1");
    const studio = app.page.url();
    const account = await newAccount(app, "grace");
    await signIn(app, account);
    await app.page.goto(`http://127.0.0.1:${port}/`);
    const before = app.output().length;
    const refusal = `IPC refused: sender is not the app (origin http://127.0.0.1:${port})`;
    const { counts, failures } = await callEverything(app.page);
    expect(counts).toEqual({ requests: REQUESTS, sends: SENDS, events: EVENTS });
    const told = [`Not allowed: IPC from http://127.0.0.1:${port} (sender is not the app).`, "Not allowed."];
    expect(failures.sort()).toEqual(told.sort());
    // Splitting at a text that occurs n times gives n + 1 pieces. 76 requests and 22 sends make 98
    // logged refusals, hence 99 pieces. The sends return nothing to the page, so the log is where
    // their refusal shows.
    await until(() => expect(app.output().slice(before).split(refusal)).toHaveLength(REQUESTS + SENDS + 1));
    // Switching there and back provokes events that a subscriber could hear, and restores the
    // window.
    await toggleFullScreen(app);
    await toggleFullScreen(app);
    // `onFullscreenChange` is emitted by the bridge script itself. No event came from the shell.
    expect(await app.page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard)).toEqual(["onFullscreenChange"]);
    await app.page.goto(studio);
    // The foreign page also called `auth.set` and `auth.clear`, so an unchanged token shows that
    // neither had an effect.
    expect(await token(app)).toBe(account);
    outside.close();
  });
});

describe("the session token", () => {
  const file = (home: string) => join(home, "config/Velmo Test/session.bin");

  test("signs in again after a restart, from an encrypted file, until the person signs out", async () => {
    const first = await launch();
    expect(await token(first)).toBe(null);
    const account = await newAccount(first, "ada");
    expect(await signIn(first, account)).toBe(account);
    // `signIn` returns the token that is stored afterwards. A text with a space, one of 4097
    // characters and a number each leave the earlier token in place.
    for (const wrong of ["two words", "x".repeat(4097), 7]) expect(await signIn(first, wrong)).toBe(account);
    await first.stop();
    // The mask drops the file type bits from the mode. What remains must be read and write access
    // for the owner alone.
    expect(statSync(file(first.home)).mode & 0o777).toBe(0o600);
    // latin1 turns each byte into one character, so binary content can be searched for the token
    // as plain text.
    expect(readFileSync(file(first.home), "latin1")).not.toContain(account);

    const second = await launch({ home: first.home });
    expect(await token(second)).toBe(account);
    await second.page.evaluate(() => velmoDesktop.auth.clear());
    expect(await token(second)).toBe(null);
    expect(existsSync(file(first.home))).toBe(false);
    await second.stop();
  });

  test("lasts for one run if the system has no secret store", async () => {
    const home = newHome();
    const app = await launch({ home, env: { VELMO_HOST_SECRETS: "off" } });
    const account = await newAccount(app, "alan");
    expect(await signIn(app, account)).toBe(account);
    await app.stop();
    expect(existsSync(file(home))).toBe(false);
  });
});
