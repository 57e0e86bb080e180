import { randomUUID } from "node:crypto";
import { browserOf, screenBrowser } from "./browser.ts";
import { offerPage, withdrawPage } from "./pages.ts";
import { session } from "./session.ts";

/** Shows a page in a small window of its own and waits for what it sends. Closing the window sends nothing. */
export async function askOnPage(
  html: string,
  size: { width: number; height: number },
  signal?: AbortSignal,
): Promise<URLSearchParams | null> {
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
    offerPage(path, () => ({ html, answer: finish }));
    void browser.chromium.ended.then(() => finish(null));
    signal?.addEventListener("abort", () => finish(null), { once: true });
    browser.openHostPage(path, size).then(
      (made) => {
        targetId = made;
        void browser.closeOpening().catch(() => {});
        if (over) void browser.send("Target.closeTarget", { targetId }).catch(() => {});
      },
      () => finish(null),
    );
  });
}

/** A question before the first window, such as a start that failed, opens the browser that the window would have used. */
function startForDialog() {
  return browserOf(session.fromPartition("persist:velmo"));
}
