/*
 * Holds the side panel's state for one window and offers it, with the functions that change it,
 * through `WorkbenchContext`. The state is read from storage once at mount, and an effect writes
 * each change back. Actions in the interface and events from the desktop shell's browser both end
 * in `setState` updaters, mostly built on `withTab`, `withoutTab` and `withOpen`. The live `pages`
 * are kept apart and aren't stored. The `closedByPerson` ref links the two sides: closing the
 * panel sets it, and the shell's events consult it before opening the panel.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import type { BrowserTabState } from "../../../bridge/records.ts";
import { LAYOUT_RESET_EVENT } from "../../foundation/layout-sizes.ts";
import { signedInAccount } from "../../foundation/session/token-store.ts";
import { localStore } from "../../foundation/storage.ts";
import { addToast } from "../../ui/index.ts";
import {
  canvasStorageKey,
  getBrowserBridge,
  newPanelTabId,
  PANEL_DEFAULT_WIDTH,
  PANEL_MIN_WIDTH,
  readWorkbenchState,
  SIDE_PANEL_ID,
  storeWorkbenchState,
  WorkbenchContext,
  withOpen,
  withoutTab,
  withTab,
} from "./workbench.ts";

/** Returns whether the person is typing in the panel. Switching tabs would then interrupt them. */
function isWritten() {
  const at = document.activeElement;
  if (!document.hasFocus() || !at?.closest(`#${SIDE_PANEL_ID}`)) return false;
  // An empty input doesn't count as typing, but an editable element counts even when it is empty.
  return at.matches("input, textarea") ? (at as HTMLInputElement).value !== "" : (at as HTMLElement).isContentEditable;
}

/** State of this window's side panel. Persisted, so that tabs and sizes are restored after a restart. */
export function WorkbenchProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(readWorkbenchState);
  // Fixed at mount, so that this window's state keeps being stored under the account it was read
  // for, even if the sign-in changes meanwhile.
  const [account] = useState(signedInAccount);
  useEffect(() => storeWorkbenchState(state, account), [state, account]);
  const [pages, setPages] = useState<Readonly<Record<string, BrowserTabState>>>({});
  /** After the person has closed the panel, pages and agents can't open it again. */
  const closedByPerson = useRef(false);
  // Clears the mark once the panel is open. `&&=` assigns only when the mark is set, so this
  // effect can never set it.
  useEffect(() => {
    closedByPerson.current &&= !state.open;
  }, [state.open]);
  // Built once, so updaters must start from `before`; the `state` of this closure would be that of
  // the first render. The stable object also keeps the shell subscription below from being renewed
  // on every change.
  const operations = useMemo(() => {
    const change = (patch: Partial<typeof state>) => setState((before) => ({ ...before, ...patch }));
    return {
      addTab(kind: (typeof state.tabs)[number]["kind"]) {
        const id = newPanelTabId();
        setState((before) => withTab(before, { id, kind }));
        return id;
      },
      // Without a browser bridge the result is undefined, which counts as not outside, so the page
      // gets a tab.
      async openPage(url: string) {
        const isOutside = await getBrowserBridge()?.openVelmoPage(url);
        if (!isOutside) setState((before) => withTab(before, { id: newPanelTabId(), kind: "browser", url }));
        return !isOutside;
      },
      closeTab(id: string) {
        // The strokes are read before they are removed, because Undo needs them. Undo writes them
        // back before it adds the tab, so they are in place when the canvas mounts. The tab
        // returns with its old id, but at the end of the list and selected.
        const sheet = canvasStorageKey(id);
        const strokes = localStore.get(sheet);
        localStore.remove(sheet);
        if (strokes && strokes !== "[]") {
          const onClick = () => {
            localStore.set(sheet, strokes);
            setState((before) => withTab(before, { id, kind: "canvas" }));
          };
          addToast({ title: "The drawing is gone with its tab.", action: { label: "Undo", onClick } }, { timeout: 20_000 });
        }
        // If the shell answers with `onClosed`, `closeTab` runs again for this id. That does no
        // harm: the strokes are already gone, and `withoutTab` returns the state unchanged for an
        // unknown id.
        getBrowserBridge()?.command(id, "close");
        setState((before) => withoutTab(before, id));
      },
      setTitle: (id: string, title: string) =>
        setState((before) => ({ ...before, tabs: before.tabs.map((tab) => (tab.id === id ? { ...tab, title } : tab)) })),
      selectTab: (activeId: string) => change({ activeId }),
      setOpen(open: boolean) {
        closedByPerson.current = !open;
        setState((before) => withOpen(before, open));
      },
      toggle() {
        // Set in both directions, since the outcome is known only inside the updater. If the panel
        // opens, the effect on `state.open` clears it again.
        closedByPerson.current = true;
        setState((before) => withOpen(before, !before.open));
      },
      // Called on every navigation: an unchanged state isn't rendered or stored again.
      setExpanded: (expanded: boolean) => setState((before) => (before.expanded === expanded ? before : { ...before, expanded })),
      // Only the lower limit is kept here: 200 becomes 360, and 559.6 becomes 560. The upper one
      // depends on the window and is applied by the resize handle and CSS.
      setWidth: (width: number) => change({ width: Math.max(PANEL_MIN_WIDTH, Math.round(width)) }),
    };
  }, []);
  useEffect(() => {
    const reset = () => setState((before) => ({ ...before, expanded: false, width: PANEL_DEFAULT_WIDTH }));
    window.addEventListener(LAYOUT_RESET_EVENT, reset);
    return () => window.removeEventListener(LAYOUT_RESET_EVENT, reset);
  }, []);
  useEffect(() => {
    const browser = getBrowserBridge();
    if (!browser) return;
    const ends = [
      browser.onState((page) => {
        setPages((before) => ({ ...before, [page.id]: page }));
        const { id, url } = page;
        // A blank page must not overwrite the address and title that the tab would be restored
        // with.
        if (!url || url === "about:blank") return;
        const title = page.title || url;
        setState((before) => {
          const tab = before.tabs.find((tab) => tab.id === id);
          // Returning `before` itself makes React skip the update, so repeated reports of the same
          // page aren't stored again.
          if (!tab || (tab.url === url && tab.title === title)) return before;
          return { ...before, tabs: before.tabs.map((other) => (other === tab ? { ...tab, url, title } : other)) };
        });
      }),
      browser.onOpened(({ id, url, background, person }) => {
        const opens = person || !closedByPerson.current;
        // A page opened by the person comes to the front unless `background` is set; any other
        // page stays behind while the person is typing. `withTab` honours this only if the panel
        // is open and has a selected tab.
        const isBehind = background || (!person && isWritten());
        setState((before) => withTab(before, { id, kind: "browser", ...(url && { url }) }, { background: isBehind, opens }));
      }),
      browser.onSelect(({ id }) => {
        if (isWritten()) return;
        const opens = !closedByPerson.current;
        // In a panel that the person closed, the selection still changes but the panel stays
        // closed. Unknown ids are ignored, so that `activeId` doesn't point to a missing tab.
        setState((before) =>
          before.tabs.some((tab) => tab.id === id) ? { ...before, activeId: id, open: before.open || opens } : before,
        );
      }),
      browser.onClosed(({ id }) => operations.closeTab(id)),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [operations]);
  const workbench = useMemo(() => ({ ...state, pages, ...operations }), [state, pages, operations]);
  return <WorkbenchContext value={workbench}>{children}</WorkbenchContext>;
}
