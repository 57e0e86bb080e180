import { bringDesktopWindowForward } from "./desktop.ts";
import { readPreferences } from "./look/preferences.ts";

export type FinishedOutcome = "completed" | "failed" | "stopped";
const TITLES: Record<FinishedOutcome, string> = {
  completed: "Task completed",
  failed: "Task failed",
  stopped: "Task stopped",
};

/**
 * Shows a system notification for a finished task, if the person enabled that and isn't looking at this window. `force` skips both checks.
 * Returns whether a notification was shown.
 */
export async function notifyTaskFinished(title: string, outcome: FinishedOutcome, { force = false } = {}): Promise<boolean> {
  const looksHere = document.visibilityState === "visible" && document.hasFocus();
  if (!force && (looksHere || !readPreferences().taskNotifications)) return false;
  if (typeof Notification === "undefined") return false;
  const permission = Notification.permission === "default" ? await Notification.requestPermission() : Notification.permission;
  if (permission !== "granted") return false;
  const body = title || "A task on this computer";
  const notification = new Notification(TITLES[outcome], { body, tag: `velmo-task:${title}`, silent: false });
  notification.onclick = () => {
    window.focus();
    bringDesktopWindowForward();
  };
  return true;
}
