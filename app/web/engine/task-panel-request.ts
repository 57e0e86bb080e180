/** Lets other parts of the studio open a tab in the side panel of a task's page. */
export type TaskPanelRequest = { id: string; tab: string };
/** Window event; its detail is `{ id }`, the task's id. */
export const TASK_PANEL_REQUEST_EVENT = "velmo:task-panel-request";

let pending: TaskPanelRequest | null = null;

/** The request is stored until the task's page takes it. A newer request replaces it. */
export function requestTaskPanel(id: string, tab: string) {
  pending = { id, tab };
  window.dispatchEvent(new CustomEvent(TASK_PANEL_REQUEST_EVENT, { detail: { id } }));
}

/** Returns the requested tab once, then null. */
export function takeTaskPanelRequest(id: string): string | null {
  if (pending?.id !== id) return null;
  const { tab } = pending;
  pending = null;
  return tab;
}
