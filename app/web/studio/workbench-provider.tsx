/*
 * Holds the side panel's state in one object and offers it, merged with the operations on it,
 * through a context. The state starts from what was stored and is written back after each change.
 * Operations are functional updates, so several in a row build on each other's result.
 */
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { localStore } from "../foundation/storage.ts";
import { LAYOUT_RESET_EVENT } from "./layout-sizes.ts";
import {
  canvasStorageKey,
  newPanelTabId,
  PANEL_DEFAULT_WIDTH,
  PANEL_MIN_WIDTH,
  readWorkbenchState,
  WORKBENCH_KEY,
  WorkbenchContext,
  withoutTab,
} from "./workbench.ts";

/** Keeps the side panel's tabs and size, also when the application is closed. */
export function WorkbenchProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(readWorkbenchState);
  useEffect(() => localStore.set(WORKBENCH_KEY, JSON.stringify(state)), [state]);
  // The operations read no captured state, so the empty dependency list is right and their
  // identity stays the same across renders.
  const operations = useMemo(() => {
    const change = (patch: Partial<typeof state>) => setState((before) => ({ ...before, ...patch }));
    return {
      addTab(kind: (typeof state.tabs)[number]["kind"]) {
        // Made outside the updater, because the caller needs the id and an updater may run twice.
        const id = newPanelTabId();
        setState((before) => ({ ...before, open: true, tabs: [...before.tabs, { id, kind }], activeId: id }));
        return id;
      },
      closeTab(id: string) {
        localStore.remove(canvasStorageKey(id));
        setState((before) => withoutTab(before, id));
      },
      selectTab: (activeId: string) => change({ activeId }),
      setOpen: (open: boolean) => change({ open }),
      toggle: () => setState((before) => ({ ...before, open: !before.open })),
      setExpanded: (expanded: boolean) => change({ expanded }),
      // There is no upper limit here; 612.6 is stored as 613 if the minimum is not higher.
      setWidth: (width: number) => change({ width: Math.max(PANEL_MIN_WIDTH, Math.round(width)) }),
    };
  }, []);
  useEffect(() => {
    // Tabs, the active tab and `open` survive a layout reset.
    const reset = () => setState((before) => ({ ...before, expanded: false, width: PANEL_DEFAULT_WIDTH }));
    window.addEventListener(LAYOUT_RESET_EVENT, reset);
    return () => window.removeEventListener(LAYOUT_RESET_EVENT, reset);
  }, []);
  const workbench = useMemo(() => ({ ...state, ...operations }), [state, operations]);
  return <WorkbenchContext value={workbench}>{children}</WorkbenchContext>;
}
