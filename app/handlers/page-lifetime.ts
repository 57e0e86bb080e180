import type { WebContents } from "electron";

/**
 * Returns a function that starts watching a page. `gone` is called with the page's id whenever its document ends: after a reload, a crash
 * or the end of the page. Resources of that document can then be released.
 */
export function watchPageLifetime(gone: (page: number) => void) {
  const watched = new WeakSet<WebContents>();
  return (page: WebContents) => {
    if (watched.has(page)) return;
    watched.add(page);
    const { id } = page;
    page.on("did-start-navigation", (event) => {
      if (event.isMainFrame && !event.isSameDocument) gone(id);
    });
    page.on("render-process-gone", () => gone(id));
    page.once("destroyed", () => gone(id));
  };
}
