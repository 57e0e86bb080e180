import type { BaseWindow, WebContents } from "electron";
import type { AnswerOf } from "../bridge/channels.ts";
import type { BrowserTabState, Rectangle } from "../bridge/records.ts";
import type { SiteLimit } from "./before-unload.ts";
import type { BrowserConsoleEntry, BrowserNetworkEntry } from "./page-logs.ts";

/** The tabs of one window's side panel, as the studio uses them. */
export type BrowserTabs = {
  /**
   * Opens a tab, empty if `url` is "", and returns its id. `person`: whether the person opened it, not the agent. `siteLimit`: the sites to
   * which the URL may redirect, for the agent.
   */
  create: (url: string, how: { background: boolean; person: boolean; siteLimit?: SiteLimit }) => string;
  show: (id: string, rect: Rectangle) => void;
  hide: () => void;
  /** Returns false if the browser may not open the URL. */
  navigate: (id: string, url: string, siteLimit?: SiteLimit | null) => boolean;
  command: (id: string, command: string, siteLimit?: SiteLimit | null) => void;
  state: (id: string) => BrowserTabState | null;
};

/** The same tabs, as the agent uses them. */
export type AgentTabs = Omit<BrowserTabs, "show" | "hide"> & {
  /** All tabs that have a page, in order of first use. */
  list: () => (BrowserTabState & { shown: boolean })[];
  /** Number of open popup windows, such as login windows. */
  windows: () => number;
  /** The page and its logs; null for a tab without a page. `visit` is another number for each document. */
  inspect: (
    id: string,
  ) => { contents: WebContents; console: BrowserConsoleEntry[]; network: BrowserNetworkEntry[]; visit: number } | null;
  /**
   * Shows in the tab that the agent is working there, until the returned function is called. Until then, the tab and the pages that it opens
   * may only load sites that `siteLimit` allows.
   */
  markDriving: (id: string, siteLimit: SiteLimit) => () => void;
  /** Number of texts typed by the person that are no longer on the tab's pages. */
  lost: (id: string) => Promise<number>;
  /** Whether the agent may act in the tab. If not, the tab shows from then on that the person has taken over. */
  mayAct: (id: string) => boolean;
  /** Starts an agent action. Returns a function that says whether the person has left the tab alone since. */
  begin: (id: string) => () => boolean;
  /** Gives control of the tab back to the agent. */
  handBack: (id: string) => void;
  /** Keeps the page rendered while `work` runs, even if the tab is hidden. */
  awake: <Result>(id: string, work: () => Promise<Result>) => Promise<Result>;
  /** Shows an open tab. Returns false while the person is typing in the visible one. */
  select: (id: string) => boolean;
  closeTab: (id: string) => void;
};

export type SideBrowser = {
  /** The window's tabs, created on first use. */
  browserTabsOf: (window: BaseWindow) => BrowserTabs & AgentTabs;
  /** The window's tabs, or null if they weren't created yet. */
  openTabsOf: (window: BaseWindow) => BrowserTabs | null;
  /** Converts address bar input to a URL; null if the browser may not open it. */
  toBrowserUrl: (input: unknown) => string | null;
  /** Opens a page of the Velmo web application in the system browser, because tabs may not show it. Returns false for all other pages. */
  openVelmoPage: (input: unknown) => boolean;
  /** Call when quitting: persists the logins that sites limit to the browser session. */
  persistLogins: () => Promise<void>;
  clearBrowsingData: () => Promise<AnswerOf<"browsing:clear">>;
};
