import { join } from "node:path";
import type { WebContents } from "electron";
import { isGatewayFailure, isUiOrigin } from "./navigation-policy.ts";

/** Chromium's error code for a load that was cancelled by a later one. */
const ABORTED = -3;

/** Timeout in ms for the studio's first response. A shorter one would interrupt a slow server. */
const RESPONSE_TIMEOUT = 30_000;

/** Returns the path of the offline page in the folder of the main process's modules. */
export const offlinePage = (folder: string) => join(folder, "chrome", "offline.html");

/** Shows the offline page in a home view when a page can't be loaded, with a button back to the studio. */
export function showOfflineWhenUnreachable(page: WebContents, { uiUrl, file }: { uiUrl: string; file: string }) {
  // Errors of the offline page itself are ignored, because it is a local file.
  const show = (query: Record<string, string>) => void page.loadFile(file, { query }).catch(() => {});

  let waiting: NodeJS.Timeout | undefined;
  /** Whether the page already says that the server doesn't respond. */
  let isReported = false;
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    clearTimeout(waiting);
    if (!isUiOrigin(url, uiUrl)) return;
    waiting = setTimeout(() => {
      // Showing the report cancels the load. The report's own retries may then take as long as the server needs. A URL that turned into a
      // download leaves the page unchanged.
      if (!isReported && !page.isDestroyed() && page.isLoadingMainFrame()) show({ reason: "server" });
    }, RESPONSE_TIMEOUT);
  });
  page.on("did-fail-load", (_event, code, _description, address, isMainFrame) => {
    if (!isMainFrame || code === ABORTED) return;
    if (!address || isUiOrigin(address, uiUrl)) show({ reason: "network" });
    else if (/^https?:/i.test(address)) show({ reason: "elsewhere", address });
  });
  page.on("did-navigate", (_event, address, status) => {
    clearTimeout(waiting);
    isReported = address.endsWith("?reason=server");
    if (isGatewayFailure(address, status, uiUrl)) show({ reason: "server" });
  });
}
