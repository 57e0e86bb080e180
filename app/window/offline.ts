import { join } from "node:path";
import type { WebContents } from "electron";
import { isGatewayFailure, isUiOrigin } from "./navigation-policy.ts";

/** A load that a later one took the place of. */
const ABORTED = -3;

/** How long the studio may take until it answers at all. Less would cut off one that is only slow. */
const PATIENCE = 30_000;

/** Where the page lies in the folder of the shell's modules. */
export const offlinePage = (folder: string) => join(folder, "chrome", "offline.html");

/** Shows the application's own page in a home view, with a way back, whenever something else could not be shown there. */
export function showOfflineWhenUnreachable(page: WebContents, { uiUrl, file }: { uiUrl: string; file: string }) {
  // A failure of this page itself reports nothing: it isn't on the web.
  const show = (query: Record<string, string>) => void page.loadFile(file, { query }).catch(() => {});

  let waiting: NodeJS.Timeout | undefined;
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    clearTimeout(waiting);
    if (!isUiOrigin(url, uiUrl)) return;
    waiting = setTimeout(() => {
      // An address that became a download leaves the page as it was.
      if (!page.isDestroyed() && page.isLoadingMainFrame()) show({ reason: "server" });
    }, PATIENCE);
  });
  page.on("did-fail-load", (_event, code, _description, address, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return;
    if (!address || isUiOrigin(address, uiUrl)) show({ reason: "network" });
    else if (/^https?:/i.test(address)) show({ reason: "elsewhere", address });
  });
  page.on("did-navigate", (_event, address, status) => {
    clearTimeout(waiting);
    if (isGatewayFailure(address, status, uiUrl)) show({ reason: "server" });
  });
}
