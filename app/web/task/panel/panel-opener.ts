/** When a task's closed side panel opens by itself. */
import type { Sign } from "./follow.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

export const PANEL_TAB_FOR_KIND: Readonly<Record<Sign, TaskPanelTab>> = {
  preview: "preview",
  edit: "changes",
  command: "activity",
};

/** One for each task's page. A panel that the person closed stays closed until they open it. */
export function createPanelOpener() {
  let closedByPerson = false;
  let opened = false;
  return {
    /** The tab to open on the first sign of work in a request; null to leave the panel as it is. */
    on(sign: Sign, isOpen: boolean): TaskPanelTab | null {
      if (isOpen || closedByPerson || opened) return null;
      opened = true;
      return PANEL_TAB_FOR_KIND[sign];
    },
    /** The person opened or closed the panel. */
    toggled(isOpen: boolean) {
      closedByPerson = !isOpen;
    },
    requestEnded() {
      opened = false;
    },
  };
}
