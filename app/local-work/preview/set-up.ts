import { type BaseWindow, session, type WebContents, WebContentsView } from "electron";
import { isLoopbackAppUrl } from "../../bridge/page-input.ts";
import type { Rectangle, Result } from "../../bridge/records.ts";
import { askToRepeat } from "../../browser/navigation-prompts.ts";
import { allowOpenedPort, mayOpenOutside, useOutsideProxy } from "../../browser/outside-proxy.ts";
import type { SideBrowser } from "../../browser/side-browser.ts";
import { createReloadDebouncer } from "../../remote/site-address.ts";
import type { Windows } from "../../window/main-window.ts";
import { openExternal } from "../../window/navigation-guards.ts";
import { ALLOWED_PERMISSIONS } from "../../window/permissions.ts";
import { appPartition } from "./app-partitions.ts";
import { createElementPicker } from "./element-picker.ts";
import { createLinksOut } from "./external-links.ts";
import type { HostQuestions } from "./host-questions.ts";
import { createLocalPreview } from "./local-preview.ts";

/** Preview of a project that runs on this computer, in an overlay view, and the element picker. */
export type LocalPreview = {
  showPreview: (window: BaseWindow, rect: Rectangle, url: string, run: number | null, layout: number | null) => void;
  hidePreview: (window: BaseWindow) => void;
  /** Returns a screenshot, which replaces the page while a part of the studio covers it. */
  picturePreview: (window: BaseWindow) => Promise<string | null>;
  /** Reloads the page without caches. `isAsked`: the person clicked for it. */
  reloadPreview: (window: BaseWindow, isAsked: boolean) => void;
  startPick: (window: BaseWindow) => Promise<Result>;
  cancelPick: (window: BaseWindow) => { ok: boolean };
};

type LinksOut = { browser: SideBrowser; hosts: HostQuestions };

/** Opens external links of previewed pages in the side panel's browser of the same window. */
export const setUpLinksOut = ({ browser, hosts }: LinksOut) =>
  createLinksOut({
    mayOpen(page, url, isClicked) {
      if (isClicked) hosts.forgetRefusals(new URL(url).hostname);
      return mayOpenOutside(page, url);
    },
    open(window, url) {
      if (browser.openVelmoPage(url)) return;
      // The window may have been closed while the person was asked.
      if (window.isDestroyed()) void openExternal(url);
      else browser.browserTabsOf(window).create(url, { background: false, person: true });
    },
  });

type Collaborators = {
  windows: Pick<Windows, "homeView" | "sendToStudio">;
  hosts: HostQuestions;
  openFromPreview: ReturnType<typeof setUpLinksOut>;
  /** Returns the visible page of a server's site, which replaces the project's own page. */
  serverPage: (window: BaseWindow) => WebContents | null;
  /** Returns the name of the storage of the project that is served at a URL. */
  storageAt: (url: string) => string | null;
  /** Whether the running project with this storage name listens on a port of this computer. */
  isProjectPort: (port: number, storage: string | null) => Promise<boolean>;
  /** Calls the listener with the URL of a project's page each time that the page has passed its check. */
  onPageWorks: (listener: (url: string) => void) => void;
};

/** Apps on this computer may use the camera and other devices. Pages of other sites in them only get `ALLOWED_PERMISSIONS`. */
function limitToOwnApps(partition: string) {
  const mayHave = (permission: string, url: string) => isLoopbackAppUrl(url) || ALLOWED_PERMISSIONS.includes(permission);
  const storage = session.fromPartition(partition);
  storage.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) =>
    answer(mayHave(permission, requestingUrl)),
  );
  storage.setPermissionCheckHandler((_page, permission, origin) => mayHave(permission, origin));
}

/** Creates the Preview of every window: the running app, its links, and the element picker. */
export function setUpPreview({
  windows,
  openFromPreview,
  hosts,
  serverPage,
  storageAt,
  isProjectPort,
  onPageWorks,
}: Collaborators): LocalPreview {
  const preview = createLocalPreview({
    partitionOf: (url) => appPartition(storageAt(url)),
    createView(partition) {
      limitToOwnApps(partition);
      const view = new WebContentsView({
        webPreferences: { partition, sandbox: true, contextIsolation: true, nodeIntegration: false },
      });
      view.webContents.setWebRTCIPHandlingPolicy("disable_non_proxied_udp");
      return view;
    },
    zoomOf: (window) => windows.homeView(window)?.webContents.getZoomFactor() ?? 1,
    mayRepeat: askToRepeat,
    openFromPreview,
    forgetRefusals: hosts.forgetRefusals,
  });
  onPageWorks((url) => void preview.retryFailed(url));
  const picker = createElementPicker({
    shownPreviewContents(window) {
      const ofServer = serverPage(window);
      if (ofServer) return { page: ofServer, source: "remote" };
      const page = preview.shownPage(window);
      return page && { page, source: "local" };
    },
    tellPicked: (window, picked) => windows.sendToStudio(window, "preview:picked", picked),
  });

  /** Partitions that have their proxy. */
  const proxied = new Set<string>();
  const proxies = new Map<string, Promise<unknown>>();
  const shown = new WeakMap<BaseWindow, string>();
  /** The window that last showed each partition. */
  const lastWindows = new Map<string, BaseWindow>();
  /** What a window shows as soon as its partition has the proxy. */
  const next = new WeakMap<BaseWindow, () => void>();

  /** Sends the partition's connections through a proxy, which asks the person about new hosts and other programs of this computer. */
  async function useProxy(partition: string, url: string) {
    const storage = storageAt(url);
    const reload = createReloadDebouncer(() => {
      const window = lastWindows.get(partition);
      if (window && !window.isDestroyed() && shown.get(window) === partition) void preview.reloadPreview(window, false);
    });
    const isOwnPort = (port: number) => isProjectPort(port, storage);
    const decisions = { mayReach: hosts.mayReach, isOwnPort, onLate: reload.trigger };
    await useOutsideProxy(session.fromPartition(partition), decisions, url);
    proxied.add(partition);
  }

  return {
    ...preview,
    ...picker,
    showPreview(window, rect, url, run, layout) {
      const partition = appPartition(storageAt(url));
      shown.set(window, partition);
      lastWindows.set(partition, window);
      const show = () => {
        next.delete(window);
        if (window.isDestroyed()) return;
        allowOpenedPort(session.fromPartition(partition), url);
        preview.showPreview(window, rect, url, run, layout);
      };
      if (proxied.has(partition)) return show();
      // The previous project's page must not stay visible.
      preview.hidePreview(window);
      next.set(window, show);
      if (!proxies.has(partition)) proxies.set(partition, useProxy(partition, url));
      proxies.get(partition)!.then(
        () => next.get(window) === show && show(),
        (error) => console.error("[velmo] the Preview has no proxy:", error),
      );
    },
    async picturePreview(window) {
      const image = await (serverPage(window) ?? preview.shownPage(window))?.capturePage().catch(() => null);
      return image && !image.isEmpty() ? `data:image/png;base64,${image.toPNG().toString("base64")}` : null;
    },
    hidePreview(window) {
      next.delete(window);
      preview.hidePreview(window);
    },
  };
}
