import { randomUUID } from "node:crypto";
import { browserOf, screenBrowser } from "./browsers.ts";
import { offerPage, withdrawPage } from "./pages.ts";
import { session } from "./session.ts";

type Asking = {
  width: number;
  height: number;
  /** Its place on the screen; else it opens in the middle of the window. */
  left?: number;
  top?: number;
  signal?: AbortSignal;
  /** Whether it goes away, as a menu does, when the person turns to the window behind it; else it comes back to the front. */
  passing?: boolean;
  /** What the window shows next, for an answer that isn't the last one. */
  next?: (form: URLSearchParams) => string | null;
};

/** Without a screen no page can size its window, so it is high enough for every question. */
const ENOUGH = 700;

/** Shows a page in a small window of its own and waits for what it sends. Closing the window sends nothing. */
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
        // A window that loads another page meanwhile is asked anew.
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
    browser.openHostPage(path, browser.headless ? { ...size, height: ENOUGH } : size).then(
      (made) => {
        targetId = made;
        if (over) void browser.send("Target.closeTarget", { targetId }).catch(() => {});
        else void stayInFront();
      },
      () => finish(null),
    );
  });
}

/** A question before the first window, such as a start that failed, opens the browser that the window would have used. */
function startForDialog() {
  return browserOf(session.fromPartition("persist:velmo"));
}
