/*
 * Joins the local preview, its outgoing links and the element picker into one object for the
 * handlers. The picker works on whichever page the preview has on screen, and what it picks is
 * sent to the studios.
 */
import { WebContentsView } from "electron";
import type { SideBrowser } from "../../handlers/browser.ts";
import type { LocalPreview } from "../../handlers/preview.ts";
import { openExternal } from "../../window/guards.ts";
import type { Windows } from "../../window/main-window.ts";
import { createElementPicker } from "./element-picker.ts";
import { createLinksOut } from "./links-out.ts";
import { createLocalPreview } from "./local-preview.ts";

type Collaborators = {
  windows: Pick<Windows, "homeView" | "agentStudioWindow" | "notifyStudios">;
  /** The side panel's browser, once there is one. */
  browser: () => SideBrowser | undefined;
};

/** The Preview of every window: the running app laid over it, its links, and the picking of an element in it. */
export function setUpPreview({ windows, browser }: Collaborators): LocalPreview {
  const openFromPreview = createLinksOut({
    open(url) {
      // Window and browser are looked up per link, because the browser may not exist yet during
      // set-up. If either is missing, the address goes to openExternal instead.
      const window = windows.agentStudioWindow();
      const tabs = window && browser()?.browserTabsOf(window);
      if (tabs) tabs.create(url, { background: false, person: true });
      else void openExternal(url);
    },
  });
  const { shownPage, ...preview } = createLocalPreview({
    // Without a "persist:" prefix the partition stays in memory, and its fixed name makes the
    // previews of all windows share one session.
    createView: () =>
      new WebContentsView({
        webPreferences: { partition: "velmo-preview", sandbox: true, contextIsolation: true, nodeIntegration: false },
      }),
    zoomOf: (window) => windows.homeView(window)?.webContents.getZoomFactor() ?? 1,
    openFromPreview,
  });
  const picker = createElementPicker({
    shownPreviewContents(window) {
      // Null while no preview is laid over the window, and passed on as such.
      const page = shownPage(window);
      return page && { page, source: "local" };
    },
    tellPicked: (picked) => windows.notifyStudios("preview:picked", picked),
  });
  return { ...preview, ...picker };
}
