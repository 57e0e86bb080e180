/** How the rest of the studio asks a task's page to open one of its side panel's tabs. */
export type TaskPanelRequest = { id: string; tab: string };
/** Fired on the window with the task's id as its detail. */
export const TASK_PANEL_REQUEST_EVENT = "velmo:task-panel-request";

let pending: TaskPanelRequest | null = null;

/** Waits for the task's page, which may not be open yet; a newer request takes its place. */
export function requestTaskPanel(id: string, tab: string) {
  pending = { id, tab };
  window.dispatchEvent(new CustomEvent(TASK_PANEL_REQUEST_EVENT, { detail: { id } }));
}

/** The tab asked of this task, once. */
export function takeTaskPanelRequest(id: string): string | null {
  if (pending?.id !== id) return null;
  const { tab } = pending;
  pending = null;
  return tab;
}
