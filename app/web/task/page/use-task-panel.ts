import { useCallback, useEffect, useRef, useState } from "react";
import type { WorkspaceSnapshot } from "../../../bridge/records.ts";
import { TASK_PANEL_REQUEST_EVENT, takeTaskPanelRequest } from "../../engine/task-panel-request.ts";
import { PAGE_MIN_WIDTH, useWindowWidth } from "../../studio/panel-layout.ts";
import { useMaybeWorkbench } from "../../studio/workbench/workbench.ts";
import { showsApp, useActivitySignals } from "../panel/activity-signals.ts";
import type { ActivitySignal } from "../panel/auto-switch-tab.ts";
import { panelOpenerOf } from "../panel/panel-opener.ts";
import { type Asked, isTaskPanelTab, type TaskPanelTab } from "../panel/panel-tabs.ts";
import { MIN_TASK_PANEL_WIDTH, mostPanelWidth, useTaskPanelWidth } from "../panel/panel-width.ts";
import { readStoredPanel, savePanel } from "./task-view-state.ts";

/** Minimum window width in pixels for opening the panel automatically. In a narrower window, the panel would cover the chat. */
const ROOM_TO_OPEN = PAGE_MIN_WIDTH + MIN_TASK_PANEL_WIDTH;

type Task = { id: string; folder: string | null; busy: boolean; state: WorkspaceSnapshot | null };

/** State of the task's side panel: open or closed, active tab, width. Restores the stored state of the task. */
export function useTaskPanel({ id, folder, busy, state }: Task) {
  const [left] = useState(() => readStoredPanel(id));
  const [wanted, setWanted] = useState(left?.open ?? false);
  const lastTab = useRef<TaskPanelTab>(left?.tab ?? "preview");
  const [openedBy, setOpenedBy] = useState<ActivitySignal | null>(null);
  const [tabRequest, setTabRequest] = useState<Asked<{ tab: TaskPanelTab }>>(null);
  const [focusChange, setFocusChange] = useState<Asked<{ path: string }>>(null);
  const opener = panelOpenerOf(id, left?.open === false);
  const workbench = useMaybeWorkbench();
  // Only one panel fits beside the chat. The window's own panel hides the task's panel while it is open.
  const open = wanted && !workbench?.open;

  // After the panel was closed, it must not scroll to the requested file again.
  useEffect(() => {
    if (!open) setFocusChange(null);
  }, [open]);

  const openOn = useCallback((first: TaskPanelTab, sign: ActivitySignal | null = null) => {
    lastTab.current = first;
    setOpenedBy(sign);
    setWanted(true);
  }, []);
  const onTab = useCallback(
    (shown: TaskPanelTab) => {
      lastTab.current = shown;
      savePanel(id, { open: true, tab: shown });
    },
    [id],
  );
  /** Whether the agent has worked since this page opened. The project runs after the turn, when the agent no longer works. */
  const hasWorked = useRef(false);
  hasWorked.current ||= busy;
  useActivitySignals({ sessionId: id, folder: folder ?? "", state }, (sign) => {
    // Without such work, the signal comes from an earlier state and not from a new step.
    if (!hasWorked.current || innerWidth < ROOM_TO_OPEN || workbench?.open) return;
    const tab = opener.on(sign, open);
    if (tab) openOn(tab, sign);
  });
  useEffect(() => {
    if (!busy) opener.requestEnded();
  }, [busy, opener]);

  useEffect(() => {
    const take = () => {
      const tab = takeTaskPanelRequest(id);
      if (!isTaskPanelTab(tab)) return;
      setTabRequest({ tab, nonce: performance.now() });
      latest.current.makeRoom();
      openOn(tab);
    };
    take();
    window.addEventListener(TASK_PANEL_REQUEST_EVENT, take);
    return () => window.removeEventListener(TASK_PANEL_REQUEST_EVENT, take);
  }, [id, openOn]);

  const row = useRef<HTMLDivElement>(null);
  const makeRoom = () => {
    if (workbench?.open) workbench.setOpen(false);
  };
  const latest = useRef({ open, makeRoom });
  latest.current = { open, makeRoom };

  function show(tab: TaskPanelTab) {
    opener.toggled(true);
    makeRoom();
    openOn(tab);
  }
  function toggle() {
    if (!open) return show(lastTab.current);
    opener.toggled(false);
    setWanted(false);
    savePanel(id, { open: false, tab: lastTab.current });
  }
  /** Opens the Changes tab at a file. */
  const showChange = useCallback(
    (path: string) => {
      if (!latest.current.open) {
        latest.current.makeRoom();
        opener.toggled(true);
        openOn("changes");
      }
      setFocusChange({ path, nonce: performance.now() });
    },
    [opener, openOn],
  );

  const rowWidth = () => row.current?.clientWidth ?? innerWidth;
  const { width, over, measure, drag, endDrag, step, reset } = useTaskPanelWidth(
    rowWidth,
    () => row.current?.getBoundingClientRect().right ?? null,
  );
  const isNarrow = useWindowWidth() < ROOM_TO_OPEN;
  // Opening the window's own panel also changes the available width.
  useEffect(() => {
    const sizes = new ResizeObserver(measure);
    if (row.current) sizes.observe(row.current);
    return () => sizes.disconnect();
  }, [measure]);
  return {
    open,
    toggle,
    /** Opens the Preview. Null unless the app is running and the window is too narrow for opening the panel automatically. */
    showApp: isNarrow && !open && showsApp(state, folder ?? "") ? () => show("preview") : null,
    showChange,
    row,
    width,
    over: open && over,
    /** Requests of the page to the panel, such as which tab to show. */
    asked: { initialTab: lastTab.current, openedBy, tabRequest, focusChange },
    onTab,
    handle: {
      value: width,
      min: MIN_TASK_PANEL_WIDTH,
      max: mostPanelWidth(rowWidth()),
      onDrag: drag,
      onDragEnd: endDrag,
      onStep: step,
      onReset: reset,
    },
  };
}
