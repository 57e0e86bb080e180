/** State of the side panel, and functions to change it. */
import { createContext, useContext } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import type { BrowserTabState } from "../../../bridge/records.ts";
import { scopeToAccount } from "../../foundation/account-storage.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";
import { signedInAccount } from "../../foundation/session/token-store.ts";
import { localStore, tabStore } from "../../foundation/storage.ts";

export type PanelTabKind = "files" | "browser" | "canvas" | "video";
/** `url` and `title` are the latest of a browser tab. For a video, `title` is its file name. */
export type PanelTab = { id: string; kind: PanelTabKind; url?: string; title?: string };
export type WorkbenchState = {
  open: boolean;
  /** The panel covers the whole page area. */
  expanded: boolean;
  /** Width in px when not expanded. */
  width: number;
  /** In display order. */
  tabs: readonly PanelTab[];
  activeId: string | null;
};
export type Workbench = WorkbenchState & {
  /** State of each browser tab's page, as last reported by the shell. */
  pages: Readonly<Record<string, BrowserTabState>>;
  /** Opens the panel with a new tab and returns the tab's id. */
  addTab: (kind: PanelTabKind) => string;
  /** Closes the tab and deletes its data. */
  closeTab: (id: string) => void;
  selectTab: (id: string) => void;
  setOpen: (open: boolean) => void;
  toggle: () => void;
  setExpanded: (expanded: boolean) => void;
  setWidth: (width: number) => void;
  setTitle: (id: string, title: string) => void;
  /**
   * Opens a web page in a new tab of the panel. Resolves with false for pages of the Velmo web application, which open in the system browser.
   */
  openPage: (url: string) => Promise<boolean>;
};
export const WorkbenchContext = createContext<Workbench | null>(null);

/** Null on pages without a side panel. They also have no button and no shortcut for it. */
export const useMaybeWorkbench = () => useContext(WorkbenchContext);
export function useWorkbench(): Workbench {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error("useWorkbench must be used inside WorkbenchProvider");
  return workbench;
}

/** Element id, for the `aria-controls` of the button that opens the panel. */
export const SIDE_PANEL_ID = "side-panel";
export const WORKBENCH_KEY = "velmo:workbench";
export const PANEL_MIN_WIDTH = 360;
export const PANEL_DEFAULT_WIDTH = 560;
/** Maximum share of the window's width that the panel may use next to a page. */
export const PANEL_MAX_SHARE = 0.62;
/** Types of tabs, in menu order. */
export const PANEL_TAB_KINDS: readonly PanelTabKind[] = ["files", "browser", "canvas", "video"];

export const getBrowserBridge = (): VelmoDesktop["browser"] | null => getDesktopBridge()?.browser ?? null;

/** localStorage key for the strokes of a canvas, deleted when the tab is closed. */
export const canvasStorageKey = (tabId: string) => `velmo:canvas:${tabId}`;
export const newPanelTabId = () => `t-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

const isTab = (value: unknown): value is PanelTab => {
  const { id, kind } = (value ?? {}) as Partial<PanelTab>;
  return typeof id === "string" && /^[\w-]{1,64}$/.test(id) && PANEL_TAB_KINDS.includes(kind as PanelTabKind);
};

/** Parses a stored panel state. Invalid values are replaced by defaults. */
function parseState(stored: unknown): WorkbenchState {
  const { open, expanded, width, tabs, activeId } = (stored ?? {}) as Partial<Record<keyof WorkbenchState, unknown>>;
  // Video tabs aren't restored: the object URL of a local file is only valid until the page closes.
  const known = (Array.isArray(tabs) ? tabs : []).filter(isTab).filter(({ kind }) => kind !== "video");
  const kept = known.map(({ id, kind, url, title }) => ({
    id,
    kind,
    ...(typeof url === "string" && { url }),
    ...(typeof title === "string" && { title }),
  }));
  return {
    open: open === true,
    expanded: expanded === true,
    width: typeof width === "number" && width >= PANEL_MIN_WIDTH ? width : PANEL_DEFAULT_WIDTH,
    tabs: kept,
    activeId: (kept.find(({ id }) => id === activeId) ?? kept[0])?.id ?? null,
  };
}

const isAdditionalWindow = () => getDesktopBridge()?.isAdditionalWindow === true;
/** sessionStorage key for this window's own state, which a reload restores. */
const windowKey = (account: string | null) => `${WORKBENCH_KEY}:${account ?? ""}`;

/** Reads the account's panel state. The first window restores the tabs of all windows, additional ones start without tabs. */
export function readWorkbenchState(): WorkbenchState {
  scopeToAccount(WORKBENCH_KEY);
  const own = tabStore.read(windowKey(signedInAccount()));
  if (own) return parseState(own);
  const stored = parseState(localStore.read(WORKBENCH_KEY));
  return isAdditionalWindow() ? { ...stored, open: false, expanded: false, tabs: [], activeId: null } : stored;
}

/** Stores this window's panel state. In the list that all windows share, only this window's own tabs are changed. */
export function storeWorkbenchState(state: WorkbenchState, account: string | null) {
  const key = windowKey(account);
  const before = parseState(tabStore.read(key));
  tabStore.set(key, JSON.stringify(state));
  const stored = parseState(localStore.read(WORKBENCH_KEY));
  const own = new Set([...before.tabs, ...state.tabs].map(({ id }) => id));
  const others = stored.tabs.filter(({ id }) => !own.has(id));
  const shared = isAdditionalWindow()
    ? { ...stored, tabs: [...others, ...state.tabs] }
    : { ...state, tabs: [...state.tabs, ...others] };
  localStore.set(WORKBENCH_KEY, JSON.stringify(shared));
}

/** Adds a tab, or selects it if it exists. With `background`, the current tab stays selected. */
export function withTab(state: WorkbenchState, tab: PanelTab, { background = false, opens = true } = {}): WorkbenchState {
  const tabs = state.tabs.some(({ id }) => id === tab.id) ? state.tabs : [...state.tabs, tab];
  const stays = background && state.open && state.tabs.some(({ id }) => id === state.activeId);
  return { ...state, tabs, open: state.open || opens, activeId: stays ? state.activeId : tab.id };
}

/** Opens or closes the panel. An empty panel gets a browser tab when it opens. */
export const withOpen = (state: WorkbenchState, open: boolean): WorkbenchState =>
  open && !state.tabs.length ? withTab(state, { id: newPanelTabId(), kind: "browser" }) : { ...state, open };

/** Removes a tab. If it was selected, its right neighbour is selected, otherwise the left one. */
export function withoutTab(state: WorkbenchState, id: string): WorkbenchState {
  const index = state.tabs.findIndex((tab) => tab.id === id);
  if (index < 0) return state;
  const tabs = state.tabs.toSpliced(index, 1);
  const next = tabs[index] ?? tabs[index - 1];
  return { ...state, tabs, activeId: state.activeId === id ? (next?.id ?? null) : state.activeId };
}
