import type { WebContents } from "electron";

/**
 * Gives a function that watches a page from its first call on. `gone` hears of the page, by its id, whenever its document ends: by a
 * reload, a crash or with the page. What that document held open is nobody's then.
 */
export function createDocumentWatch(gone: (page: number) => void) {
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
