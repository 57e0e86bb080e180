/*
 * Checks what web pages may do inside the app, depending on where they come from: permissions, new
 * windows, mail links, and the reach of scripts into the app's own controls. The tests share one
 * running app without signing in, and each leaves its main page on the studio for the next. They
 * judge results by the app's list of addresses opened outside, by its extra windows, and by
 * whether a page has the `velmoDesktop` bridge. That outside list grows over the whole run, so
 * tests compare against its length at their start.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Frame, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { launch, type Running, until } from "../launch.ts";

let app: Running;
beforeAll(async () => {
  app = await launch();
  await app.page.getByLabel("Username or email").waitFor();
});

const pages = () => app.browser.contexts().flatMap((context) => context.pages());
const others = () => pages().filter((page) => page !== app.page);
const hasBridge = (page: Page) => page.evaluate(() => "velmoDesktop" in window);

/** An iframe in the studio's page that runs in its own process. */
async function frameOf(kind: "another site" | "a sandbox"): Promise<Frame> {
  // A handle is needed because `contentFrame` works on the element itself. It resolves on the load
  // event, so callers do not get a frame that is still empty.
  const handle = await app.page.evaluateHandle(
    ([kind, address]) => {
      const frame = document.createElement("iframe");
      // Without "allow-same-origin" the frame has an origin of its own. Windows it opens escape
      // the sandbox, so the sandbox cannot be what keeps the bridge out of them.
      if (kind === "a sandbox") frame.sandbox.add("allow-scripts", "allow-popups", "allow-popups-to-escape-sandbox");
      if (kind === "a sandbox") frame.srcdoc = "<p>sandboxed";
      else frame.src = address!;
      document.body.append(frame);
      return new Promise<HTMLIFrameElement>((resolve) => frame.addEventListener("load", () => resolve(frame), { once: true }));
    },
    [kind, `${app.server}/coworkers/`],
  );
  return (await handle.contentFrame())!;
}

test("external sign-in pages get no camera, microphone or location; the studio gets only the microphone", async () => {
  const states = (page: Page) =>
    page.evaluate(async () => {
      const names = ["microphone", "camera", "geolocation", "notifications"] as PermissionName[];
      return (await Promise.all(names.map((name) => navigator.permissions.query({ name })))).map(({ state }) => state);
    });
  // In the order of `names`: microphone, camera, location, notifications.
  const studio = ["granted", "denied", "denied", "granted"];
  await until(async () => expect(await states(app.page)).toEqual(studio));
  const provider = createServer((_request, response) => response.end("Sign in")).listen(0, "127.0.0.1");
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(provider, "listening");
  await app.page.goto(`http://127.0.0.1:${(provider.address() as AddressInfo).port}/`);
  // Checked once without polling: the foreign page must have no permission as soon as it has
  // loaded.
  expect(await states(app.page)).toEqual(["denied", "denied", "denied", "denied"]);
  await app.page.goto("http://velmo-app.localhost/");
  provider.close();
  await until(async () => expect(await states(app.page)).toEqual(studio));
  await app.page.getByLabel("Username or email").waitFor();
});

test.each(["another site", "a sandbox"] as const)(
  "windows that a frame of %s opens keep the rules, without the bridge",
  async (kind) => {
    const frame = await frameOf(kind);
    const ask = (url: string, how: "open" | "noopener" | "link" | "new tab") =>
      frame.evaluate(
        ([url, how]) => {
          if (how === "open") return void window.open(url);
          if (how === "noopener") return void window.open(url, "_blank", "noopener");
          const link = Object.assign(document.createElement("a"), { href: url, target: how === "link" ? "_blank" : "" });
          document.body.append(link);
          // The Ctrl key makes the browser open a new tab, so this link needs no target.
          link.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, ctrlKey: how === "new tab" }));
        },
        [url, how] as const,
      );
    const ways = ["open", "noopener", "link", "new tab"] as const;
    const before = app.opened().length;
    for (const how of ways) await ask(`https://elsewhere.example/${kind.replace(" ", "-")}-${how.replace(" ", "-")}`, how);
    await until(() => expect(app.opened().length - before).toBe(ways.length));
    // All four addresses went outside the app, and none became a window in it.
    expect(others()).toEqual([]);

    // These addresses do open inside the app. The first is on the studio's own host, yet its
    // window has no bridge, because a foreign frame opened it.
    for (const [url, how] of [
      ["http://velmo-app.localhost/terms", "new tab"],
      [`${app.server}/about/`, "open"],
    ] as const) {
      await ask(url, how);
      const [opened] = await until(() => {
        expect(others().map((page) => page.url())).toEqual([url]);
        return others();
      });
      await opened!.waitForLoadState();
      expect(await hasBridge(opened!)).toBe(false);
      // Closed so that the next round again finds exactly one extra window.
      await opened!.close();
    }
    expect(await hasBridge(app.page)).toBe(true);
  },
);

test("only the studio can open mailto links in the mail program, also from a second page", async () => {
  const before = app.opened().length;
  const beside = "mailto:noor@velmo.example";
  await app.page.evaluate((letter) => void window.open(letter), beside);
  const letter = "mailto:hello@velmo.example?subject=Hi&body=One%0D%0ATwo";
  await app.page.evaluate((letter) => {
    location.href = letter;
  }, letter);
  // The two requests may arrive in either order, hence the sort: "hello" comes before "noor". The
  // encoded line break in the letter must arrive unchanged.
  await until(() => expect(app.opened().slice(before).sort()).toEqual([letter, beside]));
  expect(await hasBridge(app.page)).toBe(true);

  const studio = app.page.url();
  await app.page.goto(`${app.server}/about/`);
  await app.page.evaluate(() => void window.open("mailto:somebody@elsewhere.example"));
  // That nothing opens cannot be waited for, so the test waits for the refusal in the output and
  // then checks that the count is still two.
  await until(() => expect(app.output()).toContain("refused to open outside the app: mailto:somebody@elsewhere.example"));
  await app.page.goto(studio);
  expect(app.opened()).toHaveLength(before + 2);
});

test("a page of the server in a small window opens the mail program, and its way back closes the window", async () => {
  const before = app.opened().length;
  await app.page.evaluate((url) => void window.open(url, "_blank", "noopener"), `${app.server}/support/`);
  const support = await until(() => others()[0] ?? Promise.reject(new Error("No window opened.")));
  await support.evaluate(() => {
    location.href = "mailto:help@velmo.example";
  });
  await until(() => expect(app.opened().slice(before)).toEqual(["mailto:help@velmo.example"]));
  await support.getByRole("link", { name: "Back to Velmo" }).click();
  await until(() => expect(others()).toEqual([]));
  expect(app.opened()).toHaveLength(before + 1);
});

test("no page can send keys, answer dialogs or open the menu", async () => {
  // This function runs inside the page, so it can use only what it defines itself.
  const attack = async () => {
    const key = { key: "q", code: "KeyQ", ctrlKey: true, bubbles: true, cancelable: true };
    document.dispatchEvent(new KeyboardEvent("keydown", key));
    document.dispatchEvent(new KeyboardEvent("keydown", { ...key, key: "F10", ctrlKey: false }));
    for (const keys of ["Ctrl+q", "F10"]) {
      document.dispatchEvent(new CustomEvent("velmo-host-report", { detail: { type: "key", keys } }));
    }
    const answers: string[] = [];
    for (const path of [
      "http://velmo-host.localhost/menu",
      "http://velmo-host.localhost/",
      "http://velmo-app.localhost/.velmo-host/key",
    ]) {
      for (const method of ["GET", "POST"]) {
        const body = method === "POST" ? JSON.stringify({ type: "keyDown", key: "=", control: true, item: 3 }) : null;
        // In "no-cors" mode the promise resolves for whatever response arrives and rejects when
        // the request fails, so `answers` lists just the requests that got through.
        await fetch(path, { method, body, mode: "no-cors" }).then(
          () => answers.push(`${method} ${path}`),
          () => {},
        );
      }
    }
    return answers;
  };
  const frame = await frameOf("a sandbox");
  const shown = ["GET http://velmo-app.localhost/.velmo-host/key"];
  // The comparison is turned round: every answer must be in `shown`, and an empty list passes too.
  // A single GET address is therefore the only one that may respond.
  for (const place of [app.page, frame]) expect(shown).toEqual(expect.arrayContaining(await place.evaluate(attack)));
  // There is no event to wait for when nothing should happen, so the test allows half a second
  // before it checks that no window opened and the app still runs.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(others()).toEqual([]);
  expect(app.process.exitCode).toBeNull();
});
