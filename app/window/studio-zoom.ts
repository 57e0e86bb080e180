import { join } from "node:path";
import { app, type BaseWindow, type WebContents, WebContentsView } from "electron";
import type { Windows } from "./main-window.ts";
import { openWindows } from "./open-windows.ts";
import { createZoomController, createZoomStore } from "./zoom.ts";

/** Zooms the studio page of every window, without the views over it. Call this before the first window is created. */
export function setUpStudioZoom({ homeView }: Pick<Windows, "homeView">) {
  const store = createZoomStore(join(app.getPath("userData"), "zoom.json"));
  const zoom = createZoomController(store.load(), {
    save: store.save,
    apply: () => openWindows().forEach(applyStudioZoom),
  });

  function applyStudioZoom(window: BaseWindow) {
    const page = window.isDestroyed() ? null : homeView(window)?.webContents;
    if (page && !page.isDestroyed() && page.getZoomFactor() !== zoom.current()) page.setZoomFactor(zoom.current());
  }

  /** Whether the page is a window's studio or a view over it. */
  const inStudioWindow = (page: WebContents) =>
    openWindows().some((window) => {
      const home = homeView(window);
      const views = [home, ...window.contentView.children];
      return home && views.some((view) => view instanceof WebContentsView && view.webContents === page);
    });

  app.on("web-contents-created", (_event, page: WebContents) => {
    page.on("before-input-event", (event, input) => {
      if (inStudioWindow(page) && zoom.handleInput(input, process.platform)) event.preventDefault();
    });
  });
  return { ...zoom, applyStudioZoom };
}
