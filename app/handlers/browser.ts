import type { BaseWindow } from "electron";
import type { AnswerOf } from "../bridge/channels.ts";
import { isTabId, readRect } from "../bridge/page-input.ts";
import type { Rectangle, TabState } from "../bridge/records.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

/** The tabs of one window's side panel. */
export type BrowserTabs = {
  /** Opens a page and gives its tab's id; `person` says that their own click opened it, and not the agent. */
  create: (url: string, how: { background: boolean; person: boolean }) => string;
  show: (id: string, rect: Rectangle) => void;
  hide: () => void;
  /** False when the tab may not load that address. */
  navigate: (id: string, url: string) => boolean;
  command: (id: string, command: string) => void;
  state: (id: string) => TabState | null;
};

export type SideBrowser = {
  /** The window's tabs, made when they are first asked for. */
  browserTabsOf: (window: BaseWindow) => BrowserTabs;
  /** The same, but only when they have been made. */
  openTabsOf: (window: BaseWindow) => BrowserTabs | null;
  /** What was typed as an address to load; null for one that the browser may not open. */
  toBrowserUrl: (input: unknown) => string | null;
  clearBrowsingData: () => Promise<AnswerOf<"browsing:clear">>;
};

export function registerBrowserIpc({ remoteHandle, onFromStudio }: Bridge, services: ShellServices) {
  const openTabs = (window: BaseWindow) => services.browser?.openTabsOf(window);

  onFromStudio("browser:show", ({ window }, { id, rect }) => {
    const place = readRect(rect);
    if (place && isTabId(id)) services.browser?.browserTabsOf(window).show(id, place);
    else openTabs(window)?.hide();
  });
  remoteHandle(
    "browser:navigate",
    ({ window }, { id, input }) => {
      const url = isTabId(id) ? services.browser?.toBrowserUrl(input) : null;
      return url && services.browser?.browserTabsOf(window).navigate(id as string, url) ? url : null;
    },
    null,
  );
  onFromStudio("browser:command", ({ window }, { id, command }) => {
    if (isTabId(id) && typeof command === "string") openTabs(window)?.command(id, command);
  });
  remoteHandle("browser:state", ({ window }, { id }) => (isTabId(id) ? (openTabs(window)?.state(id) ?? null) : null), null);
  remoteHandle("browsing:clear", () => services.browser?.clearBrowsingData() ?? { ok: true, cleared: [] }, {
    ok: false,
    cleared: [],
    error: "Not allowed.",
  });
}
