/*
 * Passes the studio page's requests about browser tabs on to the tabs of the window that sent
 * them. Ids and other fields come from the page unchecked, so each handler tests them before use.
 * `show` and `navigate` work through `browserTabsOf`; the others use `openTabsOf`, which may
 * return nothing, and then do nothing or answer null.
 */
import type { BaseWindow } from "electron";
import { isTabId, readRect } from "../bridge/page-input.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerBrowserIpc({ handleFromStudio, onFromStudio }: Bridge, services: ShellServices) {
  const openTabs = (window: BaseWindow) => services.browser.openTabsOf(window);

  // Without a readable rectangle or a valid id, the window's tabs are hidden.
  onFromStudio("browser:show", ({ window }, { id, rect }) => {
    const place = readRect(rect);
    if (place && isTabId(id)) services.browser.browserTabsOf(window).show(id, place);
    else openTabs(window)?.hide();
  });
  handleFromStudio(
    "browser:navigate",
    ({ window }, { id, input }) => {
      const url = isTabId(id) ? services.browser.toBrowserUrl(input) : null;
      // Returns the URL made from the input, so the page learns where the tab went. Null means a
      // bad id, an unusable input or a refused navigation.
      return url && services.browser.browserTabsOf(window).navigate(id as string, url) ? url : null;
    },
    null,
  );
  handleFromStudio("browser:open-velmo-page", (_message, { input }) => services.browser.openVelmoPage(input), false);
  onFromStudio("browser:command", ({ window }, { id, command }) => {
    if (isTabId(id) && typeof command === "string") openTabs(window)?.command(id, command);
  });
  handleFromStudio("browser:state", ({ window }, { id }) => (isTabId(id) ? (openTabs(window)?.state(id) ?? null) : null), null);
  handleFromStudio("browsing:clear", () => services.browser.clearBrowsingData(), {
    ok: false,
    cleared: [],
    error: "Not allowed.",
  });
}
