/** When the side panel moves by itself to what the agent does, and when it leaves the person in peace. */
import { defineSetting, oneOf } from "../../foundation/setting.ts";
import type { TaskPanelTab } from "./panel-tabs.ts";

/** What the agent began: a command, a change of a file here, or a page that is shown. */
export type Sign = "command" | "edit" | "preview";
/** Where it can be seen. */
export const TAB_OF_SIGN: Readonly<Record<Sign, TaskPanelTab>> = { preview: "preview", edit: "changes", command: "activity" };

/** How long a tab that the person chose stays. */
export const FOLLOW_HOLD_MS = 30_000;
export const followSetting = defineSetting("velmo:panel-follow", oneOf("on", "off"));

export type Standing = {
  following: boolean;
  active: TaskPanelTab;
  /** The Preview stays, whatever else happens. */
  pinned: boolean;
  /** When the person last chose a tab. */
  chosenAt: number | null;
  now: number;
  /** The open file has changes that are not saved. */
  dirty: boolean;
  hasActivity: boolean;
  /** The Preview has a page to look at. */
  pageShows: boolean;
};

/** The tab to move to; null to stay. */
export function followDecision(sign: Sign, standing: Standing): TaskPanelTab | null {
  const { following, active, pinned, chosenAt, now, dirty, hasActivity, pageShows } = standing;
  if (!following || (chosenAt !== null && now - chosenAt < FOLLOW_HOLD_MS) || (active === "files" && dirty)) return null;
  const target = TAB_OF_SIGN[sign];
  // Whoever asked for a change of a page wants to see it there.
  if (target === active || ((pinned || pageShows) && active === "preview") || (target === "activity" && !hasActivity))
    return null;
  return target;
}

/**
 * Each sign counts once in a request, also when it was not followed; every new page is considered afresh. A panel that an edit
 * has just opened stays with the changes: the request's commands don't take it away.
 */
export function createFollower(openedBy: Sign | null = null) {
  const handled = new Set<Sign>(openedBy === "edit" ? ["edit", "command"] : []);
  return {
    on(sign: Sign, standing: Standing): TaskPanelTab | null {
      if (sign !== "preview" && handled.has(sign)) return null;
      handled.add(sign);
      return followDecision(sign, standing);
    },
    requestEnded: () => handled.clear(),
  };
}
