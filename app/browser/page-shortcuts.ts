/** Keys that mean the page that the keyboard is in. Left alone, the application's menu would take them for the studio around it. */
import type { WebContents } from "electron";
import { isAgentPressing } from "./user-activation.ts";

/** Has F5 and Ctrl+R reload the page; `others` are letters and signs that go with Ctrl, too. */
export function followKeys(page: WebContents, reload: () => unknown, others: readonly [string, () => unknown][] = []) {
  const acts = new Map([["r", reload], ...others]);
  page.on("before-input-event", (event, { type, key, control, meta, alt }) => {
    const act = type === "keyDown" && !alt && (key === "F5" ? reload : (control || meta) && acts.get(key.toLowerCase()));
    if (!act) return;
    event.preventDefault();
    // The page must not go while it is asked.
    if (!isAgentPressing(page)) setImmediate(act);
  });
}
