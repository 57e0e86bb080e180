import { useMemo, useRef, useState } from "react";
import { MIN_CHAT_WIDTH } from "../../foundation/layout-sizes.ts";
import { defineSetting, numberOrNull } from "../../foundation/setting.ts";

const widthSetting = defineSetting("velmo:task-panel-width", numberOrNull);
export const MIN_TASK_PANEL_WIDTH = 360;
export const MAX_TASK_PANEL_WIDTH = 1600;

/** The widest that the panel may be in a row that the chat shares. */
export const mostPanelWidth = (row: number) =>
  Math.round(Math.min(MAX_TASK_PANEL_WIDTH, Math.max(MIN_TASK_PANEL_WIDTH, row - MIN_CHAT_WIDTH)));

export const clampTaskPanelWidth = (width: number, row: number) =>
  Number.isFinite(width)
    ? Math.round(Math.min(mostPanelWidth(row), Math.max(MIN_TASK_PANEL_WIDTH, width)))
    : MIN_TASK_PANEL_WIDTH;

/** Of the row, until the person chooses a width. */
const USUAL_SHARE = 0.46;

/**
 * The width of a task's side panel, kept on this computer; its members are those of the handle that changes it. `over`: there is
 * no room for both, as in a window that is zoomed in, and the panel lies over the chat.
 */
export function useTaskPanelWidth(rowWidth: () => number, rowRight: () => number | null) {
  // What the person chose comes back when a window that became too small for it grows again.
  const [chosen, setChosen] = useState(widthSetting.get);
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
    const store = () => widthSetting.set(latest.current.width);
    return {
      measure,
      /** To where the pointer is across the window. */
      drag: (pointerX: number) => set((latest.current.rowRight() ?? pointerX) - pointerX),
      endDrag: store,
      /** The line moves to the right by so many pixels, and the panel gets narrower. */
      step(pixels: number) {
        set(latest.current.width - pixels);
        store();
      },
      reset() {
        widthSetting.set(null);
        setChosen(null);
      },
    };
  }, []);
  return { width, over: row < MIN_CHAT_WIDTH + MIN_TASK_PANEL_WIDTH, ...controls };
}
