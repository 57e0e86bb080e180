/** Keeps a previewed app on pages of this computer. All other pages open in the browser. */
import type { WebContents } from "electron";
import { isLoopbackAppUrl } from "../../bridge/page-input.ts";
import { trackUserActivation } from "../../browser/user-activation.ts";

const ABORTED = -3;

type Collaborators = {
  openFromPreview: (url: string) => void;
  /** Contains the page if its last load failed. */
  failed: WeakSet<WebContents>;
  /** Contains the page if the app's server answered its last request with an HTTP error. */
  httpErrors: WeakSet<WebContents>;
};

export function guardPreview(page: WebContents, { openFromPreview, failed, httpErrors }: Collaborators) {
  trackUserActivation(page);
  page.setWindowOpenHandler(({ url }) => {
    openFromPreview(url);
    return { action: "deny" };
  });
  const keepInside = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
    if (event.isMainFrame === false || isLoopbackAppUrl(event.url)) return;
    event.preventDefault();
    openFromPreview(event.url);
  };
  page.on("will-navigate", keepInside);
  // The app's own server may redirect to another site.
  page.on("will-redirect", keepInside);
  // Ignore `beforeunload` prompts: the page would keep the version from before a restart.
  page.on("will-prevent-unload", (event) => event.preventDefault());

  page.on("did-fail-load", (_event, code, _description, _url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) failed.add(page);
  });
  page.on("did-navigate", (_event, _url, status) => void (status >= 400 ? httpErrors.add(page) : httpErrors.delete(page)));
  page.on("did-finish-load", () => failed.delete(page));
  page.on("render-process-gone", () => failed.add(page));
}
