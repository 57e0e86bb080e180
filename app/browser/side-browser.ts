import type { BaseWindow } from "electron";
import type { AnswerOf } from "../bridge/channels.ts";
import type { Rectangle, TabState } from "../bridge/records.ts";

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
