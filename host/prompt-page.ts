import { randomUUID } from "node:crypto";
import { browserOf, screenBrowser } from "./browsers.ts";
import { offerPage, withdrawPage } from "./pages.ts";
import { session } from "./session.ts";

type Asking = {
  width: number;
  height: number;
  /** Position on the screen. The default is the centre of the window. */
  left?: number;
  top?: number;
  signal?: AbortSignal;
  /** Whether the page closes when the window behind it gets the focus, as a menu does. Otherwise the page comes to the front again. */
  passing?: boolean;
  /** Returns the HTML of the next page, or null if this was the last answer. */
  next?: (form: URLSearchParams) => string | null;
};

/** Window height in headless mode, where a page can't resize its window. High enough for every dialog. */
const HEADLESS_HEIGHT = 700;

/** Shows a page in a small window and resolves with the submitted form, or with null if the window is closed. */
export async function askOnPage(html: string, { signal, next, passing, ...size }: Asking): Promise<URLSearchParams | null> {
  const browser = screenBrowser() ?? (await startForDialog());
  const path = randomUUID();
  return new Promise((resolve) => {
    let targetId = "";
    let over = false;
    const finish = (form: URLSearchParams | null) => {
      if (!withdrawPage(path)) return;
      over = true;
      stop();
      void browser.send("Target.closeTarget", { targetId }).catch(() => {});
      resolve(form);
    };
    const stop = browser.chromium.listen(({ method, params }) => {
      if (method === "Target.targetDestroyed" && params.targetId === targetId) finish(null);
    });
    async function stayInFront() {
      while (!over) {
        // If the window is loading another page, the script fails. Retry it.
        await browser.frontFocused().catch(() => new Promise((done) => setTimeout(done, 500)));
        if (over) return;
        if (passing) finish(null);
        else await browser.send("Target.activateTarget", { targetId }).catch(() => {});
      }
    }
    const answer = (form: URLSearchParams) => {
      const more = next?.(form);
      if (more) return more;
      finish(form);
    };
    offerPage(path, { html, answer });
    void browser.chromium.ended.then(() => finish(null));
    signal?.addEventListener("abort", () => finish(null), { once: true });
    browser.openHostPage(path, browser.headless ? { ...size, height: HEADLESS_HEIGHT } : size).then(
      (made) => {
        targetId = made;
        if (over) void browser.send("Target.closeTarget", { targetId }).catch(() => {});
        else void stayInFront();
      },
      () => finish(null),
    );
  });
}

/** Starts the browser for a dialog before the first window, such as an error at the start. The window will use the same browser. */
function startForDialog() {
  return browserOf(session.fromPartition("persist:velmo"));
}
