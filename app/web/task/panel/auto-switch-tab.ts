/** Decides when the side panel switches tabs automatically to show the agent's work. */
import { defineSetting, oneOf } from "../../foundation/setting.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** New activity of the agent: a command, a changed file in the folder, or a page in the Preview. */
export type ActivitySignal = "command" | "edit" | "preview";
/** Tab that shows the activity. */
export const PANEL_TAB_FOR_KIND: Readonly<Record<ActivitySignal, TaskPanelTab>> = {
  preview: "preview",
  edit: "changes",
  command: "activity",
};

/** Time in ms without automatic switching after the person chose a tab. */
export const FOLLOW_HOLD_MS = 30_000;
export const autoSwitchSetting = defineSetting("velmo:panel-follow", oneOf("on", "off"));

export type PanelState = {
  following: boolean;
  active: TaskPanelTab;
  /** The Preview is pinned: the panel never switches away from it. */
  pinned: boolean;
  /** Time when the person last chose a tab. */
  chosenAt: number | null;
  now: number;
  /** The open file has unsaved changes. */
  dirty: boolean;
  hasActivity: boolean;
  /** The Preview has a page to show. */
  pageShows: boolean;
};

/** Returns the tab to switch to, or null to stay. */
export function followDecision(sign: ActivitySignal, standing: PanelState): TaskPanelTab | null {
  const { following, active, pinned, chosenAt, now, dirty, hasActivity, pageShows } = standing;
  if (!following || (chosenAt !== null && now - chosenAt < FOLLOW_HOLD_MS) || (active === "files" && dirty)) return null;
  const target = PANEL_TAB_FOR_KIND[sign];
  // Stays in the Preview if it has a page: the person probably waits for a change of that page.
  if (target === active || ((pinned || pageShows) && active === "preview") || (target === "activity" && !hasActivity))
    return null;
  return target;
}

/**
 * Each kind of signal is handled once per request, even if the tab didn't switch. Only "preview" is handled each time. If an edit opened
 * the panel, commands of the same request don't switch away from the Changes tab.
 */
export function createTabSwitcher(openedBy: ActivitySignal | null = null) {
  const handled = new Set<ActivitySignal>(openedBy === "edit" ? ["edit", "command"] : []);
  return {
    on(sign: ActivitySignal, standing: PanelState): TaskPanelTab | null {
      if (sign !== "preview" && handled.has(sign)) return null;
      handled.add(sign);
      return followDecision(sign, standing);
    },
    requestEnded: () => handled.clear(),
  };
}
