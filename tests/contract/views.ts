/*
 * Checks how a view's page behaves beside the window's own page: injected scripts, entered keys,
 * size, history, zoom and pictures. Each entry receives the test server's address and does its
 * work inside `withViews`, which hands it a hidden window, a loaded home page and a second view
 * that is not in the window yet. Tests that need the view attached add it themselves. Whatever
 * settles later is polled with `until`, and a failed assertion rejects the promise that the runner
 * awaits.
 */
import assert from "node:assert/strict";
import { BaseWindow, WebContentsView } from "electron";
import type { Point } from "./main.ts";

/**
 * The pauses add up to 60 × 50 ms, so it gives up after 3 s plus the time that the checks take. A
 * check that throws ends the wait at once.
 */
async function until(check: () => boolean | Promise<boolean>) {
  for (let tries = 0; tries < 60; tries++) {
    if (await check()) return;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  throw new assert.AssertionError({ message: "it never came to that" });
}

/** Opens a window with its own page and one overlaid page. */
async function withViews(
  server: string,
  work: (window: BaseWindow, home: WebContentsView, view: WebContentsView) => Promise<void>,
) {
  const window = new BaseWindow({ width: 1000, height: 700, show: false });
  const home = new WebContentsView({ webPreferences: { partition: "persist:contract" } });
  window.contentView.addChildView(home);
  home.setBounds({ x: 0, y: 0, width: 1000, height: 700 });
  // Left out of the window on purpose of the tests that look at a view before it is shown; without
  // bounds it has no set size either.
  const view = new WebContentsView({ webPreferences: { partition: "contract-view" } });
  try {
    await home.webContents.loadURL(`${server}/?html=home`);
    await work(window, home, view);
  } finally {
    // The view may never have been attached, or may have been removed again, so it is closed
    // separately from the window. This also runs when `work` throws.
    if (!view.webContents.isDestroyed()) view.webContents.close();
    window.destroy();
  }
}
/**
 * Measured in CSS pixels, so the result changes with the zoom factor as well as with the bounds.
 */
const size = (view: WebContentsView) => view.webContents.executeJavaScript("innerWidth + 'x' + innerHeight");

export const views: Point[] = [
  [
    "a script of the shell's own runs before those of each page, in a world that they can't reach, and tells the shell of it",
    (server) =>
      withViews(server, async (_window, _home, view) => {
        const { debugger: tools } = view.webContents;
        const heard: string[] = [];
        tools.on("message", (_event: unknown, method: string, params: { name: string; payload: string }) => {
          if (method === "Runtime.bindingCalled" && params.name === "tellShell") heard.push(params.payload);
        });
        const world = "contract";
        // Not awaited: the page may navigate immediately.
        tools.attach("1.3");
        // The commands go out before the load starts and are awaited after it, so a rejected one
        // still fails the test. The script reports 'first' only if the page has not yet set
        // `data-theirs`; had the page's script run earlier, its value would end the payload
        // instead.
        const sent = Promise.all([
          tools.sendCommand("Page.enable"),
          tools.sendCommand("Runtime.addBinding", { name: "tellShell", executionContextName: world }),
          tools.sendCommand("Page.addScriptToEvaluateOnNewDocument", {
            worldName: world,
            runImmediately: true,
            source: "globalThis.mine = document.documentElement?.dataset.theirs ?? 'first'; tellShell(location.search + mine)",
          }),
        ]);
        for (const name of ["one", "two"]) {
          // `typeof` gives "undefined" for a name that does not exist instead of throwing, so two
          // hidden names join to "undefinedundefined".
          const html = `<script>document.documentElement.dataset.theirs = typeof mine + typeof tellShell</script>`;
          await view.webContents.loadURL(`${server}/?name=${name}&html=${encodeURIComponent(html)}`);
          await sent;
          // The payload is the query followed by `mine`, such as "?name=one&html=...first".
          // Matching the name keeps the first page's message from passing for the second's.
          await until(() => heard.some((text) => text.startsWith(`?name=${name}`) && text.endsWith("first")));
          const theirs = await view.webContents.executeJavaScript("document.documentElement.dataset.theirs");
          assert.equal(theirs, "undefinedundefined");
          const { frameTree } = await tools.sendCommand("Page.getFrameTree");
          const place = { frameId: frameTree.frame.id, worldName: world };
          // This has to give back the world in which the script already ran, because `mine` exists
          // only there; an empty new world would fail the comparison below.
          const { executionContextId: contextId } = await tools.sendCommand("Page.createIsolatedWorld", place);
          const { result } = await tools.sendCommand("Runtime.evaluate", { expression: "mine", contextId });
          assert.equal(result.value, "first");
        }
      }),
  ],
  [
    "a key that the shell enters itself is told of before the call returns, or never",
    (server) =>
      withViews(server, async (window, _home, view) => {
        const { webContents: page } = view;
        window.contentView.addChildView(view);
        view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
        await page.loadURL(`${server}/?html=${encodeURIComponent("<input autofocus>")}`);
        page.debugger.attach("1.3");
        let isEntering = false;
        // Compares each key event with the flag, which is true only while `sendCommand` itself is
        // running. An event that came after the call returned would find it false.
        page.on("before-input-event", () => assert.ok(isEntering));
        const key = { type: "keyDown" as const, key: "a", code: "KeyA", text: "a", windowsVirtualKeyCode: 65 };
        await page.executeJavaScript("document.querySelector('input').focus()");
        isEntering = true;
        const entered = page.debugger.sendCommand("Input.dispatchKeyEvent", key);
        // Cleared before the await, so that only an event raised synchronously within the call
        // passes.
        isEntering = false;
        await entered;
        // Shows that the key reached the page's input, whether or not an event told of it.
        await until(async () => (await page.executeJavaScript("document.querySelector('input').value")) === "a");
      }),
  ],
  [
    "a page has the size of its view before any window shows it, and follows it afterwards",
    (server) =>
      withViews(server, async (window, home, view) => {
        view.setBounds({ x: 500, y: 100, width: 400, height: 300 });
        await view.webContents.loadURL(server);
        // Read without polling: the size must already be right after loading, though the view has
        // no window. The later change to 320x200 may take a moment to reach the page.
        assert.equal(await size(view), "400x300");
        window.contentView.addChildView(view);
        assert.deepEqual(window.contentView.children, [home, view]);
        view.setBounds({ x: 500, y: 100, width: 320, height: 200 });
        await until(async () => (await size(view)) === "320x200");
        window.contentView.removeChildView(view);
        assert.deepEqual(window.contentView.children, [home]);
        // A removed view must keep its page running, so that it can still answer scripts.
        assert.equal(await view.webContents.executeJavaScript("1 + 1"), 2);
      }),
  ],
  [
    "nothing lies before the first page that a view shows",
    (server) =>
      withViews(server, async (_window, _home, view) => {
        const { navigationHistory } = view.webContents;
        await view.webContents.loadURL(`${server}/?html=first`);
        await until(() => navigationHistory.length() === 1);
        await view.webContents.loadURL(`${server}/?html=second`);
        await until(() => navigationHistory.canGoBack());
        // Two loads give the indexes 0 and 1. A blank entry before the first page would make this
        // 2.
        assert.equal(navigationHistory.getActiveIndex(), 1);
      }),
  ],
  [
    "a zoomed page lays out in fewer pixels",
    (server) =>
      withViews(server, async (_window, _home, view) => {
        view.setBounds({ x: 0, y: 0, width: 600, height: 300 });
        await view.webContents.loadURL(server);
        view.webContents.setZoomFactor(1.5);
        // The view stays 600 by 300, and 600 / 1.5 = 400 and 300 / 1.5 = 200.
        await until(async () => (await size(view)) === "400x200");
        assert.equal(view.webContents.getZoomFactor(), 1.5);
      }),
  ],
  [
    "a page beneath the window's own can be pictured",
    (server) =>
      withViews(server, async (window, _home, view) => {
        view.setBounds({ x: 0, y: 0, width: 200, height: 100 });
        await view.webContents.loadURL(`${server}/?html=${encodeURIComponent("<body style='background:red'>")}`);
        // Index 0 puts the view below `home`, whose bounds cover it completely, so the picture has
        // to come from a page that is hidden from sight.
        window.contentView.addChildView(view, 0);
        const picture = await view.webContents.capturePage();
        assert.equal(picture.isEmpty(), false);
        assert.deepEqual(picture.getSize(), { width: 200, height: 100 });
      }),
  ],
];
