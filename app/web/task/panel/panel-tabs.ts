/*
 * One list fixes the ids, labels, icons and order of the side panel's tabs, and the type guard
 * checks against that same list instead of a second set of ids.
 */
import { Activity, AppWindow, FileDiff, Files, type Icon, ListChecks, SquareTerminal } from "../../ui/index.ts";

export type TaskPanelTab = "preview" | "files" | "changes" | "terminal" | "activity" | "tasks";

/** In display order. */
export const PANEL_TABS: readonly { id: TaskPanelTab; label: string; Icon: Icon }[] = [
  { id: "preview", label: "Preview", Icon: AppWindow },
  { id: "files", label: "Files", Icon: Files },
  { id: "changes", label: "Changes", Icon: FileDiff },
  { id: "terminal", label: "Terminal", Icon: SquareTerminal },
  { id: "activity", label: "Activity", Icon: Activity },
  { id: "tasks", label: "Tasks", Icon: ListChecks },
];

/**
 * An id added to the type but not to the list is rejected here.
 */
export const isTaskPanelTab = (value: unknown): value is TaskPanelTab => PANEL_TABS.some(({ id }) => id === value);

/** A request to a component. A new `nonce` repeats the request. */
export type Asked<Fields> = (Fields & { nonce: number }) | null;
