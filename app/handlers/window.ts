import type { Bridge } from "./bridge.ts";

/** Where the home view goes when its page asks: back to the studio, or to the Agents page. */
export function registerWindowIpc({ onFromApp, senderWindow, fromOfflinePage, loadHome, coworkersPageUrl, uiUrl }: Bridge) {
  onFromApp("shell:retry-home", (message) => loadHome(senderWindow(message), uiUrl), fromOfflinePage);
  onFromApp("shell:open-coworkers", (message, agentId) => {
    loadHome(senderWindow(message), coworkersPageUrl(typeof agentId === "string" ? agentId : null));
  });
}
