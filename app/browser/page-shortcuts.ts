/** Keyboard shortcuts for the focused web page. Without them, the application menu would apply F5 or Ctrl+R to the studio. */
import type { WebContents } from "electron";
import { isAgentPressing } from "./user-activation.ts";

/** Reloads the page on F5 and Ctrl+R. `others`: further keys that are pressed with Ctrl or Cmd, with their actions. */
export function handleShortcuts(page: WebContents, reload: () => unknown, others: readonly [string, () => unknown][] = []) {
  const acts = new Map([["r", reload], ...others]);
  page.on("before-input-event", (event, { type, key, control, meta, alt }) => {
    const act = type === "keyDown" && !alt && (key === "F5" ? reload : (control || meta) && acts.get(key.toLowerCase()));
    if (!act) return;
    event.preventDefault();
    // Run the action after this event: it may destroy the page, which is still handling the event.
    if (!isAgentPressing(page)) setImmediate(act);
  });
}
