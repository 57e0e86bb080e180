/** Decides when the closed side panel of a task opens automatically. */
import { type ActivitySignal, PANEL_TAB_FOR_KIND } from "./auto-switch-tab.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** State per task. A panel that the person closed stays closed until they open it. */
export function createPanelOpener(closedByPerson = false) {
  let opened = false;
  return {
    /** Returns the tab to open at the first activity of a request. Returns null to leave the panel unchanged. */
    on(sign: ActivitySignal, isOpen: boolean): TaskPanelTab | null {
      if (isOpen || closedByPerson || opened) return null;
      opened = true;
      return PANEL_TAB_FOR_KIND[sign];
    },
    /** Called when the person opens or closes the panel. */
    toggled(isOpen: boolean) {
      closedByPerson = !isOpen;
    },
    requestEnded() {
      opened = false;
    },
  };
}

const openers = new Map<string, ReturnType<typeof createPanelOpener>>();
/** Returns the opener of a task. It outlives the task page. `closedBefore`: the stored panel state is "closed". */
export function panelOpenerOf(taskId: string, closedBefore: boolean) {
  const opener = openers.get(taskId) ?? createPanelOpener(closedBefore);
  openers.set(taskId, opener);
  return opener;
}
