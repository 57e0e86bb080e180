/** The running app of a task, as a view of its own laid over the window: it shares nothing with the studio's page. */
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, WebContents, WebContentsView } from "electron";
import type { Rectangle } from "../../bridge/records.ts";
import { answersForm, followForms, reloadForPerson } from "../../browser/form-resubmission.ts";
import { runPageScripts } from "../../browser/page-connection.ts";
import { followKeys } from "../../browser/page-shortcuts.ts";
import { attachOverlay, CARD_CORNERS, detachOverlay, isOverlayAttached } from "../../window/overlay-view.ts";
import { guardPreview } from "./guard.ts";

/** Chromium shows nothing smaller. */
const SMALLEST = 0.25;

/** A page that answers nothing for so long hangs: whatever it should show next would hang with it. */
const HANGS_MS = 3_000;

type Preview = {
  view: WebContentsView;
  /** Where the page keeps what people enter. */
  partition: string;
  key: string | null;
  arrived: Promise<unknown>;
  /** How many pixels of its own the page is laid out in; null for as many as there is room. */
  layout: number | null;
  rect: Rectangle | null;
};

type Collaborators = {
  createView: (partition: string) => WebContentsView;
  /** The partition that belongs to the project at an address, and to no other. */
  partitionOf: (url: string) => string;
  /** How far the window's studio page is zoomed. */
  zoomOf: (window: BaseWindow) => number;
  /** Whether a form may be sent again, as a reload does. */
  mayRepeat: (window: BaseWindow) => Promise<boolean>;
  openFromPreview: (page: WebContents, url: string) => void;
};

/** Names what is shown: another start of the app is another page, also on the same address. */
const previewKey = (url: string, run: number | null) => `${run ?? ""}|${url}`;

/** Ends what would go on showing an address as it was: workers and what they keep. What people stored in their app stays. */
async function forgetWorkers({ session }: WebContents, url: string) {
  const { origin } = new URL(url);
  await session.clearStorageData({ origin, storages: ["serviceworkers", "cachestorage"] }).catch(() => {});
}

const HAS_WORKER = "navigator.serviceWorker?.getRegistrations().then((workers) => workers.length > 0)";

/** One preview for each window, made at its first show. */
export function createLocalPreview({ createView, partitionOf, zoomOf, mayRepeat, openFromPreview }: Collaborators) {
  const previews = new WeakMap<BaseWindow, Preview>();
  const failed = new WeakSet<WebContents>();

  function newView(window: BaseWindow, partition: string): WebContentsView {
    const view = createView(partition);
    view.setBackgroundColor("#ffffff");
    followForms(view.webContents);
    followKeys(view.webContents, () => reloadPreview(window, true));
    runPageScripts(view.webContents, []);
    guardPreview(view.webContents, { openFromPreview, failed });
    // Chromium remembers how far it zoomed each site, and forgets it for a new one.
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
    // A view outlives its window unless somebody ends it.
    window.once("closed", () => {
      if (!preview.view.webContents.isDestroyed()) preview.view.webContents.close();
    });
    return preview;
  }

  /** A page laid out wider than its place is shown smaller, as a whole. */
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

  /** Puts a new view in the place of the one that is there, and its page ends. */
  function replace(window: BaseWindow, preview: Preview) {
    const { view } = preview;
    const wasShown = isOverlayAttached(window, view);
    detachOverlay(window, view);
    preview.view = newView(window, preview.partition);
    if (!view.webContents.isDestroyed()) view.webContents.close();
    if (wasShown) lay(window, preview);
  }
  /** Answers whether the page did hang. */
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
    // The address may have been another project's, or this one's before it was mended.
    await Promise.all([forgetWorkers(page, url), page.session.clearCache().catch(() => {})]);
    // Another page may have been asked for meanwhile.
    if (page.isDestroyed() || preview.key !== key || preview.view !== view) return;
    // A load that fails is tried again at the next show.
    const loaded = page.loadURL(url).catch(() => {});
    const there = new Promise<void>((resolve) => page.once("did-navigate", () => resolve()));
    // Some pages never finish loading.
    await Promise.race([loaded, there.then(() => pause(1_000))]);
  }

  /** The page on screen; null while there is none. */
  function shownPage(window: BaseWindow): WebContents | null {
    const view = previews.get(window)?.view;
    return view && isOverlayAttached(window, view) ? view.webContents : null;
  }

  /** Loads the page again. After a form was sent, only the person may have that, who is asked first. */
  async function reloadPreview(window: BaseWindow, isAsked: boolean) {
    const preview = previews.get(window);
    if (!preview) return;
    // A restart asks for both at once: a reload before the new page is there would bring back the one from before.
    await preview.arrived;
    const address = preview.view.webContents.getURL();
    if (await replaceIfHung(window, preview)) return load(preview, address);
    const page = preview.view.webContents;
    if (page.isDestroyed() || (answersForm(page) && !isAsked)) return;
    const hasWorker = await Promise.race([page.executeJavaScript(HAS_WORKER).catch(() => false), pause(HANGS_MS, false)]);
    if (hasWorker) await forgetWorkers(page, address);
    // Past the cache: a server may have called styles and scripts good for a year that were mended a moment ago.
    if (!page.isDestroyed())
      await reloadForPerson(
        page,
        () => mayRepeat(window),
        () => page.reloadIgnoringCache(),
      );
  }

  return {
    /**
     * Lays the app over a rectangle of the studio's page; `run` counts the app's starts. With a layout the page has that many
     * pixels across, however little room there is.
     */
    showPreview(window: BaseWindow, rect: Rectangle, url: string, run: number | null, layout: number | null = null) {
      const partition = partitionOf(url);
      const preview = previewOf(window, partition);
      const isOther = preview.partition !== partition;
      Object.assign(preview, { rect, layout, partition });
      // Another project's page must not be seen in this one's place, not even until this one is there.
      if (isOther || (preview.key && !preview.key.endsWith(previewKey(url, null)))) replace(window, preview);
      lay(window, preview);
      const key = previewKey(url, run);
      // What it shows already stays as it is, with everything typed into it.
      if (!isOther && preview.key === key && !failed.has(preview.view.webContents)) return;
      preview.key = key;
      preview.arrived = replaceIfHung(window, preview).then(() => {
        // Another page may have been asked for meanwhile.
        if (preview.key === key) return load(preview, url);
      });
    },
    /** Takes the view off the window; its page lives on as it is. */
    hidePreview(window: BaseWindow) {
      const view = previews.get(window)?.view;
      if (view) detachOverlay(window, view);
    },
    reloadPreview,
    shownPage,
    async picturePreview(window: BaseWindow): Promise<string | null> {
      const image = await shownPage(window)
        ?.capturePage()
        .catch(() => null);
      return image && !image.isEmpty() ? `data:image/png;base64,${image.toPNG().toString("base64")}` : null;
    },
  };
}
