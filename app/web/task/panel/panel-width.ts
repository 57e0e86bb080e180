import { useEffect, useMemo, useRef, useState } from "react";
import { LAYOUT_RESET_EVENT, MIN_CHAT_WIDTH, taskPanelWidthSetting } from "../../foundation/layout-sizes.ts";

export const MIN_TASK_PANEL_WIDTH = 360;
export const MAX_TASK_PANEL_WIDTH = 1600;

/** Maximum panel width for a given row width, so that the chat keeps its minimum width. */
export const mostPanelWidth = (row: number) =>
  Math.round(Math.min(MAX_TASK_PANEL_WIDTH, Math.max(MIN_TASK_PANEL_WIDTH, row - MIN_CHAT_WIDTH)));

export const clampTaskPanelWidth = (width: number, row: number) =>
  Number.isFinite(width)
    ? Math.round(Math.min(mostPanelWidth(row), Math.max(MIN_TASK_PANEL_WIDTH, width)))
    : MIN_TASK_PANEL_WIDTH;

/** Default width as a share of the row. */
const USUAL_SHARE = 0.46;

/**
 * Width of a task's side panel, stored on this computer, and the callbacks of the resize handle. `over`: the window is too narrow for both,
 * so the panel covers the chat.
 */
export function useTaskPanelWidth(rowWidth: () => number, rowRight: () => number | null) {
  // The chosen width is stored unclamped, so that it is restored when the window grows again.
  const [chosen, setChosen] = useState(taskPanelWidthSetting.get);
  const [row, setRow] = useState(innerWidth);
  const width = clampTaskPanelWidth(chosen ?? row * USUAL_SHARE, row);
  const latest = useRef({ width, rowWidth, rowRight });
  latest.current = { width, rowWidth, rowRight };

  const controls = useMemo(() => {
    const measure = () => setRow(latest.current.rowWidth());
    const set = (wanted: number) => {
      const next = clampTaskPanelWidth(wanted, latest.current.rowWidth());
      latest.current.width = next;
      setChosen(next);
      measure();
    };
    const store = () => taskPanelWidthSetting.set(latest.current.width);
    return {
      measure,
      /** Resizes the panel so that its edge follows the pointer. */
      drag: (pointerX: number) => set((latest.current.rowRight() ?? pointerX) - pointerX),
      endDrag: store,
      /** Moves the handle to the right by `pixels`, which makes the panel narrower. */
      step(pixels: number) {
        set(latest.current.width - pixels);
        store();
      },
      reset() {
        taskPanelWidthSetting.set(null);
        setChosen(null);
      },
    };
  }, []);
  useEffect(() => {
    const reset = () => setChosen(null);
    window.addEventListener(LAYOUT_RESET_EVENT, reset);
    return () => window.removeEventListener(LAYOUT_RESET_EVENT, reset);
  }, []);
  return { width, over: row < MIN_CHAT_WIDTH + MIN_TASK_PANEL_WIDTH, ...controls };
}
