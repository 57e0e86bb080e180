/** When a task's closed side panel opens by itself. */
import { type Sign, TAB_OF_SIGN } from "./auto-switch-tab.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** One for each task. A panel that the person closed stays closed until they open it. */
export function createPanelOpener(closedByPerson = false) {
  let opened = false;
  return {
    /** The tab to open on the first sign of work in a request; null to leave the panel as it is. */
    on(sign: Sign, isOpen: boolean): TaskPanelTab | null {
      if (isOpen || closedByPerson || opened) return null;
      opened = true;
      return TAB_OF_SIGN[sign];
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

const openers = new Map<string, ReturnType<typeof createPanelOpener>>();
/** The task's own, also when its page comes again. `closedBefore`: the person had closed the panel when they left. */
export function panelOpenerOf(taskId: string, closedBefore: boolean) {
  const opener = openers.get(taskId) ?? createPanelOpener(closedBefore);
  openers.set(taskId, opener);
  return opener;
}
