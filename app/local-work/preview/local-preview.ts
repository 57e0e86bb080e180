/** Shows the running app of a task in an overlay view, which shares nothing with the studio's page. */
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, WebContents, WebContentsView } from "electron";
import type { Rectangle } from "../../bridge/records.ts";
import { isFormResponse, reloadForPerson, trackFormSubmissions } from "../../browser/form-resubmission.ts";
import { runPageScripts } from "../../browser/page-connection.ts";
import { handleShortcuts } from "../../browser/page-shortcuts.ts";
import { attachOverlay, CARD_CORNERS, detachOverlay, isOverlayAttached } from "../../window/overlay-view.ts";
import { guardPreview } from "./guard.ts";

/** Minimum zoom factor of Chromium. */
const SMALLEST = 0.25;

/** A page that doesn't respond for this many ms hangs. The next page in the same view would hang, too. */
const HANGS_MS = 3_000;

type Preview = {
  view: WebContentsView;
  /** Browser partition that contains the app's data. */
  partition: string;
  key: string | null;
  arrived: Promise<unknown>;
  /** Width in px at which the page is laid out, or null for the available width. */
  layout: number | null;
  rect: Rectangle | null;
};

type Collaborators = {
  createView: (partition: string) => WebContentsView;
  /** Returns the partition that belongs only to the project at this URL. */
  partitionOf: (url: string) => string;
  /** Returns the zoom factor of the window's studio page. */
  zoomOf: (window: BaseWindow) => number;
  /** Asks whether a form may be sent again, which a reload does. */
  mayRepeat: (window: BaseWindow) => Promise<boolean>;
  openFromPreview: (window: BaseWindow, page: WebContents, url: string) => void;
  /** Called when the person reloads the page, which may then ask again for hosts that they refused. */
  forgetRefusals: () => void;
};

/** Identifies what is shown. After another start of the app, it is another page, even at the same URL. */
const previewKey = (url: string, run: number | null) => `${run ?? ""}|${url}`;

/** Deletes service workers and their caches, which would serve the old version of a URL. Data that people stored in the app stays. */
async function forgetWorkers({ session }: WebContents, url: string) {
  const { origin } = new URL(url);
  await session.clearStorageData({ origin, storages: ["serviceworkers", "cachestorage"] }).catch(() => {});
}

const HAS_WORKER = "navigator.serviceWorker?.getRegistrations().then((workers) => workers.length > 0)";

/** Creates one preview for each window, on first use. */
export function createLocalPreview({
  createView,
  partitionOf,
  zoomOf,
  mayRepeat,
  openFromPreview,
  forgetRefusals,
}: Collaborators) {
  const previews = new Map<BaseWindow, Preview>();
  const failed = new WeakSet<WebContents>();
  const httpErrors = new WeakSet<WebContents>();

  function newView(window: BaseWindow, partition: string): WebContentsView {
    const view = createView(partition);
    view.setBackgroundColor("#ffffff");
    trackFormSubmissions(view.webContents);
    handleShortcuts(view.webContents, () => reloadPreview(window, true));
    runPageScripts(view.webContents, []);
    const page = view.webContents;
    guardPreview(page, { openFromPreview: (url) => openFromPreview(window, page, url), failed, httpErrors });
    // Chromium stores the zoom factor for each site, and resets it for a new one.
    view.webContents.on("did-navigate", () => {
      const preview = previews.get(window);
      if (preview?.view === view) scale(window, preview);
    });
    return view;
  }

  function previewOf(window: BaseWindow, partition: string): Preview {
    const known = previews.get(window);
    if (known) return known;
    const view = newView(window, partition);
    const preview: Preview = { view, partition, key: null, arrived: Promise.resolve(), layout: null, rect: null };
    previews.set(window, preview);
    // A view isn't destroyed with its window.
    window.once("closed", () => {
      previews.delete(window);
      if (!preview.view.webContents.isDestroyed()) preview.view.webContents.close();
    });
    return preview;
  }

  /** Zooms out if the page is laid out wider than the available space. */
  function scale(window: BaseWindow, { view, layout, rect }: Preview) {
    if (!rect || view.webContents.isDestroyed()) return;
    const room = rect.width * zoomOf(window);
    view.webContents.setZoomFactor(layout && layout > room ? Math.max(SMALLEST, room / layout) : 1);
  }

  function lay(window: BaseWindow, preview: Preview) {
    if (!preview.rect) return;
    attachOverlay(window, preview.view, preview.rect, { zoom: zoomOf(window), corners: CARD_CORNERS });
    scale(window, preview);
  }

  async function answers(page: WebContents): Promise<boolean> {
    if (page.isDestroyed() || page.isCrashed()) return false;
    const answered = page.executeJavaScript("1").then(
      () => true,
      () => true,
    );
    return Promise.race([answered, pause(HANGS_MS, false)]);
  }

  /** Replaces the view with a new one, and closes its page. */
  function replace(window: BaseWindow, preview: Preview) {
    const { view } = preview;
    const wasShown = isOverlayAttached(window, view);
    detachOverlay(window, view);
    preview.view = newView(window, preview.partition);
    if (!view.webContents.isDestroyed()) view.webContents.close();
    if (wasShown) lay(window, preview);
  }
  /** Returns whether the page was hanging. */
  async function replaceIfHung(window: BaseWindow, preview: Preview): Promise<boolean> {
    const { view } = preview;
    if (!view.webContents.getURL() || (await answers(view.webContents)) || preview.view !== view) return false;
    replace(window, preview);
    return true;
  }

  async function load(preview: Preview, url: string) {
    const { key, view } = preview;
    const page = view.webContents;
    failed.delete(page);
    // The URL may have belonged to another project, or to an earlier version of this one.
    await Promise.all([forgetWorkers(page, url), page.session.clearCache().catch(() => {})]);
    // Race condition: another page may have been requested since.
    if (page.isDestroyed() || preview.key !== key || preview.view !== view) return;
    // A load that fails is repeated when the preview is shown again.
    const loaded = page.loadURL(url).catch(() => {});
    const there = new Promise<void>((resolve) => page.once("did-navigate", () => resolve()));
    // Some pages never finish loading.
    await Promise.race([loaded, there.then(() => pause(1_000))]);
  }

  /** Returns the visible page, or null. */
  function shownPage(window: BaseWindow): WebContents | null {
    const view = previews.get(window)?.view;
    return view && isOverlayAttached(window, view) ? view.webContents : null;
  }

  /** Reloads the page. If that would send a form again, it needs a click of the person (`isAsked`) and a confirmation. */
  async function reloadPreview(window: BaseWindow, isAsked: boolean) {
    if (isAsked) forgetRefusals();
    const preview = previews.get(window);
    if (!preview) return;
    // A restart requests the new page and a reload at the same time. An earlier reload would bring back the old page.
    await preview.arrived;
    const address = preview.view.webContents.getURL();
    if (await replaceIfHung(window, preview)) return load(preview, address);
    const page = preview.view.webContents;
    if (page.isDestroyed() || (isFormResponse(page) && !isAsked)) return;
    const hasWorker = await Promise.race([page.executeJavaScript(HAS_WORKER).catch(() => false), pause(HANGS_MS, false)]);
    if (hasWorker) await forgetWorkers(page, address);
    // Bypass the cache: a server may have allowed the browser to cache files that have changed since.
    if (!page.isDestroyed())
      await reloadForPerson(
        page,
        () => mayRepeat(window),
        () => page.reloadIgnoringCache(),
      );
  }

  return {
    /**
     * Shows the app over a rectangle of the studio's page. `run`: number of the app's start. `layout`: width of the page in px, however
     * little space there is.
     */
    showPreview(window: BaseWindow, rect: Rectangle, url: string, run: number | null, layout: number | null = null) {
      const partition = partitionOf(url);
      const preview = previewOf(window, partition);
      const isOther = preview.partition !== partition;
      Object.assign(preview, { rect, layout, partition });
      // Another project's page must not be visible here, not even until this one has loaded.
      if (isOther || (preview.key && !preview.key.endsWith(previewKey(url, null)))) replace(window, preview);
      lay(window, preview);
      const key = previewKey(url, run);
      // A page that is already shown stays as it is, with everything that was typed into it.
      if (!isOther && preview.key === key && !failed.has(preview.view.webContents)) return;
      preview.key = key;
      preview.arrived = replaceIfHung(window, preview).then(() => {
        // Race condition: another page may have been requested since.
        if (preview.key === key) return load(preview, url);
      });
    },
    /** Removes the view from the window. Its page keeps running. */
    hidePreview(window: BaseWindow) {
      const view = previews.get(window)?.view;
      if (view) detachOverlay(window, view);
    },
    reloadPreview,
    /** Reloads the page in each window where it couldn't be loaded or is an HTTP error. Other pages keep what was typed into them. */
    async retryFailed(url: string) {
      for (const [window, preview] of previews) {
        if (!preview.key?.endsWith(previewKey(url, null))) continue;
        await preview.arrived;
        const page = preview.view.webContents;
        if (failed.has(page) || httpErrors.has(page)) await reloadPreview(window, false);
      }
    },
    shownPage,
  };
}
