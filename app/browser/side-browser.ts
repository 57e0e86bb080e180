import type { BaseWindow, WebContents } from "electron";
import type { AnswerOf } from "../bridge/channels.ts";
import type { Rectangle, TabState } from "../bridge/records.ts";
import type { ConsoleEntry, NetworkEntry } from "./page-logs.ts";

/** The tabs of one window's side panel. */
export type BrowserTabs = {
  /** Opens a page, or an empty tab, and gives its tab's id; `person` says that their own click opened it, and not the agent. */
  create: (url: string, how: { background: boolean; person: boolean }) => string;
  show: (id: string, rect: Rectangle) => void;
  hide: () => void;
  /** False when the tab may not load that address. */
  navigate: (id: string, url: string) => boolean;
  command: (id: string, command: string) => void;
  state: (id: string) => TabState | null;
};

/** The same tabs, for the agent that works in them beside the person. */
export type AgentTabs = Omit<BrowserTabs, "show" | "hide"> & {
  /** Every tab that has a page, in the order of their first use. */
  list: () => (TabState & { shown: boolean })[];
  /** How many windows of their own the pages have open, such as for signing in. */
  windows: () => number;
  /** What the reading tools look into; null for a tab without a page. `visit` changes with each document. */
  inspect: (id: string) => { contents: WebContents; console: ConsoleEntry[]; network: NetworkEntry[]; visit: number } | null;
  /** Says in the tab that the agent works there, until `rest`. */
  markDriving: (id: string) => void;
  rest: (id: string) => void;
  /** How much of what the person wrote in the tab has gone from its pages. */
  lost: (id: string) => Promise<number>;
  /** Whether the tab is the agent's to act in, and not the person's; where it isn't, the tab says whose it is from then on. */
  mayAct: (id: string) => boolean;
  /** The agent begins to act in the tab. Tells, at any moment after that, whether the person has left it alone. */
  begin: (id: string) => () => boolean;
  /** The person has written to the agent, who may go on there. */
  handBack: (id: string) => void;
  /** Keeps a page drawn while something is done with it, also when nobody sees it. */
  awake: <Result>(id: string, work: () => Promise<Result>) => Promise<Result>;
  /** Brings an open tab to the front of the panel; false while the person writes in the one that is there. */
  select: (id: string) => boolean;
  closeTab: (id: string) => void;
};

export type SideBrowser = {
  /** The window's tabs, made when they are first asked for. */
  browserTabsOf: (window: BaseWindow) => BrowserTabs & AgentTabs;
  /** The same, but only when they have been made. */
  openTabsOf: (window: BaseWindow) => BrowserTabs | null;
  /** What was typed as an address to load; null for one that the browser may not open. */
  toBrowserUrl: (input: unknown) => string | null;
  clearBrowsingData: () => Promise<AnswerOf<"browsing:clear">>;
};
