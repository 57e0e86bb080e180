/** The running app of a task, as a view of its own laid over the window: it shares nothing with the studio's page. */
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, WebContents, WebContentsView } from "electron";
import type { Rectangle } from "../../bridge/records.ts";
import { isLaidOver, layView, takeOff } from "../../window/laid-view.ts";
import { guardPreview } from "./guard.ts";

/** Those of the studio's cards, in its pixels. */
const CORNERS = 13;

type Preview = { view: WebContentsView; key: string | null; arrived: Promise<unknown> };

type Collaborators = {
  /** A view in a partition of its own that is kept only in memory. */
  createView: () => WebContentsView;
  /** How far the window's studio page is zoomed. */
  zoomOf: (window: BaseWindow) => number;
  openFromPreview: (page: WebContents, url: string) => void;
};

/** Names what is shown: another start of the app is another page, also on the same address. */
export const previewKey = (url: string, run: number | null) => `${run ?? ""}|${url}`;

/** Whether a show has to load the page. What it shows already stays as it is, with everything typed into it. */
export const previewNeedsLoad = (shown: string | null, url: string, run: number | null, failed: boolean) =>
  failed || shown !== previewKey(url, run);

/** One preview for each window, made at its first show. */
export function createLocalPreview({ createView, zoomOf, openFromPreview }: Collaborators) {
  const previews = new WeakMap<BaseWindow, Preview>();
  const failed = new WeakSet<WebContents>();

  function previewOf(window: BaseWindow): Preview {
    const known = previews.get(window);
    if (known) return known;
    const view = createView();
    view.setBackgroundColor("#ffffff");
    guardPreview(view.webContents, { openFromPreview, failed });
    const preview = { view, key: null, arrived: Promise.resolve() };
    previews.set(window, preview);
    // A view outlives its window unless somebody ends it.
    window.once("closed", () => {
      if (!view.webContents.isDestroyed()) view.webContents.close();
    });
    return preview;
  }

  return {
    /** Lays the app over a rectangle of the studio's page; `run` counts the app's starts. */
    showPreview(window: BaseWindow, rect: Rectangle, url: string, run: number | null) {
      const preview = previewOf(window);
      const { view } = preview;
      const page = view.webContents;
      layView(window, view, rect, { zoom: zoomOf(window), corners: CORNERS });
      if (!previewNeedsLoad(preview.key, url, run, failed.has(page))) return;
      preview.key = previewKey(url, run);
      failed.delete(page);
      // A load that fails is tried again at the next show.
      const loaded = page.loadURL(url).catch(() => {});
      const there = new Promise<void>((resolve) => page.once("did-navigate", () => resolve()));
      // Some pages never finish loading.
      preview.arrived = Promise.race([loaded, there.then(() => pause(1_000))]);
    },
    /** Takes the view off the window; its page lives on as it is. */
    hidePreview(window: BaseWindow) {
      const view = previews.get(window)?.view;
      if (view) takeOff(window, view);
    },
    async reloadPreview(window: BaseWindow) {
      const preview = previews.get(window);
      // A restart asks for both at once: a reload before the new page is there would bring back the one from before.
      await preview?.arrived;
      const page = preview?.view.webContents;
      // Past the cache: a server may have called styles and scripts good for a year that were mended a moment ago.
      if (page && !page.isDestroyed()) page.reloadIgnoringCache();
    },
    /** The page on screen; null while there is none. */
    shownPage(window: BaseWindow): WebContents | null {
      const view = previews.get(window)?.view;
      return view && isLaidOver(window, view) ? view.webContents : null;
    },
  };
}
