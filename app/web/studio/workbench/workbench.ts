/** The side panel's state, and how the studio's frame and pages reach it. */
import { createContext, useContext } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import type { TabState } from "../../../bridge/records.ts";
import { scopeToAccount } from "../../foundation/account-storage.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";
import { localStore } from "../../foundation/storage.ts";

export type PanelTabKind = "files" | "browser" | "canvas" | "video";
/** `url` and `title` are those that a browser tab showed last; a video's title says what plays. */
export type PanelTab = { id: string; kind: PanelTabKind; url?: string; title?: string };
export type WorkbenchState = {
  open: boolean;
  /** It takes the whole page area, and the page is hidden. */
  expanded: boolean;
  /** In pixels, while it is not expanded. */
  width: number;
  /** In the order of the strip. */
  tabs: readonly PanelTab[];
  activeId: string | null;
};
export type Workbench = WorkbenchState & {
  /** What the shell last told of each browser tab's page. */
  pages: Readonly<Record<string, TabState>>;
  /** Opens the panel with a new tab in front, and answers with the tab's id. */
  addTab: (kind: PanelTabKind) => string;
  /** Whatever the tab kept is gone with it. */
  closeTab: (id: string) => void;
  selectTab: (id: string) => void;
  setOpen: (open: boolean) => void;
  toggle: () => void;
  setExpanded: (expanded: boolean) => void;
  setWidth: (width: number) => void;
  setTitle: (id: string, title: string) => void;
  /** Opens a web page in the panel. */
  openPage: (url: string) => void;
};
export const WorkbenchContext = createContext<Workbench | null>(null);

/** Null where no side panel is offered: its button and its keys are then away too. */
export const useMaybeWorkbench = () => useContext(WorkbenchContext);
export function useWorkbench(): Workbench {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error("useWorkbench must be used inside WorkbenchProvider");
  return workbench;
}

/** The page's element, by which the button that opens the panel names it. */
export const SIDE_PANEL_ID = "side-panel";
export const WORKBENCH_KEY = "velmo:workbench";
export const PANEL_MIN_WIDTH = 360;
export const PANEL_DEFAULT_WIDTH = 560;
/** How much of the window the panel may take beside a page. */
export const PANEL_MAX_SHARE = 0.62;
/** What can be opened in the panel, in the order of its menus. */
export const PANEL_TAB_KINDS: readonly PanelTabKind[] = ["files", "browser", "canvas", "video"];

export const getBrowserBridge = (): VelmoDesktop["browser"] | null => getDesktopBridge()?.browser ?? null;

/** Where a canvas keeps its strokes until its tab is closed. */
export const canvasStorageKey = (tabId: string) => `velmo:canvas:${tabId}`;
export const newPanelTabId = () => `t-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

const isTab = (value: unknown): value is PanelTab => {
  const { id, kind } = (value ?? {}) as Partial<PanelTab>;
  return typeof id === "string" && /^[\w-]{1,64}$/.test(id) && PANEL_TAB_KINDS.includes(kind as PanelTabKind);
};

/** The panel as this account left it; whatever of it is damaged gets its default. */
export function readWorkbenchState(): WorkbenchState {
  scopeToAccount(WORKBENCH_KEY);
  const stored = localStore.read(WORKBENCH_KEY) as Partial<Record<keyof WorkbenchState, unknown>> | null;
  const { open, expanded, width, tabs, activeId } = stored ?? {};
  // A chosen video was only lent to the page that played it.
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

/** Adds a tab, or shows the one that is there. `background` leaves the person on the tab that they see. */
export function withTab(state: WorkbenchState, tab: PanelTab, { background = false, opens = true } = {}): WorkbenchState {
  const tabs = state.tabs.some(({ id }) => id === tab.id) ? state.tabs : [...state.tabs, tab];
  const stays = background && state.open && state.tabs.some(({ id }) => id === state.activeId);
  return { ...state, tabs, open: state.open || opens, activeId: stays ? state.activeId : tab.id };
}

/** Shown or hidden by the person. One that has nothing to show begins with a web page. */
export const withOpen = (state: WorkbenchState, open: boolean): WorkbenchState =>
  open && !state.tabs.length ? withTab(state, { id: newPanelTabId(), kind: "browser" }) : { ...state, open };

/** Without the tab. Its neighbour at the right comes to the front when it was there, else the one at the left. */
export function withoutTab(state: WorkbenchState, id: string): WorkbenchState {
  const index = state.tabs.findIndex((tab) => tab.id === id);
  if (index < 0) return state;
  const tabs = state.tabs.toSpliced(index, 1);
  const next = tabs[index] ?? tabs[index - 1];
  return { ...state, tabs, activeId: state.activeId === id ? (next?.id ?? null) : state.activeId };
}
