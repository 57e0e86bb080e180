/** The Preview after a form was submitted: a reload after a file change must not submit the form again. */
import { setTimeout as pause } from "node:timers/promises";
import { app, BaseWindow, type WebContents, WebContentsView } from "electron";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createLivePages } from "../../app/local-work/preview/live-pages.ts";
import { createLocalPreview } from "../../app/local-work/preview/local-preview.ts";
import { closeBrowsers } from "../../host/browsers.ts";
import { newHome, until } from "../launch.ts";
import { startPageServer } from "../page-server.ts";

let server: Awaited<ReturnType<typeof startPageServer>>;
let window: BaseWindow;
beforeAll(async () => {
  // Without a listener, closing the last window would quit this process.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  server = await startPageServer();
  window = new BaseWindow({ width: 1200, height: 800 });
});
afterAll(() => closeBrowsers());

/**
 * The standing answer is no. The test grants a yes with mockResolvedValueOnce, which covers one
 * call, so later reloads are refused again.
 */
const mayRepeat = vi.fn(async () => false);
/**
 * Holds the contents of the view made last, so the test can watch the page without knowing which
 * preview created it.
 */
let page: WebContents;
function createView() {
  const view = new WebContentsView({ webPreferences: { partition: "shown-pages" } });
  page = view.webContents;
  return view;
}
const rest = { createView, mayRepeat, mayLeave: async () => true, zoomOf: () => 1, openFromPreview: () => {} };

/**
 * Returns the same shape as ofProject, so one test body drives both. The asked list holds each way
 * a person can request a reload: two here, one for a project.
 */
function ofServer() {
  const pages = createLivePages({
    ...rest,
    currentWindow: () => window,
    siteFor: () => null,
    stagingOf: () => ({ staging: null, deployed: false, stages: false, busy: null }),
    pageInCopy: () => null,
    showsCopy: () => false,
    stagingAction: () => {},
    forgetRefusals: () => {},
    openOutside: () => {},
    tell: () => {},
  });
  const host = { id: "shop", name: "Shop" } as Parameters<typeof pages.openRemotePreview>[0];
  return {
    show: (url: string) => void pages.openRemotePreview(host, url),
    fileChanged: () => void pages.remoteFilesChanged(host),
    asked: [() => pages.act(window, "reload"), () => pages.act(window, "hard-reload")],
    end: () => pages.close(window),
  };
}
function ofProject() {
  const preview = createLocalPreview({ ...rest, partitionOf: () => "velmo-preview", forgetRefusals: () => {} });
  return {
    show: (url: string) => preview.showPreview(window, { x: 0, y: 0, width: 600, height: 600 }, url, 1),
    fileChanged: () => void preview.reloadPreview(window, false),
    asked: [() => void preview.reloadPreview(window, true)],
    end: () => preview.hidePreview(window),
  };
}

test.each([
  ["a server's site", ofServer],
  ["a project", ofProject],
])("in the Preview of %s a form is sent again only when the person says so", async (_name, create) => {
  const shown = create();
  const thanks = server.page("<title>Thanks</title><p>Thank you");
  const form = server.page(
    `<title>Shop</title><form method="post" action="${thanks}?stay"><input name="order" value="tea"></form>`,
  );
  // Both checks are needed, because a title can already be set while the page is still loading.
  const isAt = (title: string) =>
    until(() => {
      expect(page.getTitle()).toBe(title);
      expect(page.isLoading()).toBe(false);
    });
  shown.show(form);
  await isAt("Shop");
  const loads = vi.fn();
  // Attached after the first load, so the count of 1 below is the reload alone. The title is
  // "Shop" before and after, so isAt could not show that a reload took place.
  page.on("did-navigate", loads);
  shown.fileChanged();
  await until(() => expect(loads).toHaveBeenCalledTimes(1));
  await isAt("Shop");

  // Both cases post to the same server, so orders are counted from here.
  const before = server.posted.length;
  const orders = () => server.posted.length - before;
  await page.executeJavaScript("document.forms[0].submit()");
  await isAt("Thanks");
  expect(orders()).toBe(1);
  shown.fileChanged();
  // A form that is not sent gives no event to wait for, so a fixed time has to pass. The file
  // change must not even raise the question.
  await pause(1_500);
  expect([orders(), mayRepeat.mock.calls.length]).toEqual([1, 0]);
  for (const [at, press] of shown.asked.entries()) {
    press();
    await until(() => expect(mayRepeat).toHaveBeenCalledTimes(1));
    await pause(300);
    // With two ways to ask, the refused presses leave 1 and then 2 orders, and the granted ones
    // make 2 and then 3.
    expect(orders()).toBe(1 + at);
    mayRepeat.mockClear();
    mayRepeat.mockResolvedValueOnce(true);
    press();
    await until(() => expect(orders()).toBe(2 + at));
    await isAt("Thanks");
    // Drops the call made by the granted press, or the next round and the next case would count it
    // too.
    mayRepeat.mockClear();
  }
  shown.end();
});
