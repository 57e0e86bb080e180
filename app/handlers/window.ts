import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

/** Channels for navigation that a page requests: back to the studio, to the Agents page, or to a page in a new window. */
export function registerWindowIpc(bridge: Bridge, services: Pick<ShellServices, "openTestMenu">) {
  const { onFromApp, onFromStudio, senderWindow, fromOfflinePage, loadHome, createWindow, coworkersPageUrl, uiUrl } = bridge;
  onFromApp("shell:retry-home", (message) => loadHome(senderWindow(message), uiUrl), fromOfflinePage);
  onFromApp("shell:open-coworkers", (message, agentId) => {
    loadHome(senderWindow(message), coworkersPageUrl(typeof agentId === "string" ? agentId : null));
  });
  onFromStudio("shell:open-test-menu", ({ window }) => services.openTestMenu?.(window));
  onFromStudio("shell:open-window", (_message, path) => {
    if (typeof path === "string" && path.startsWith("/")) createWindow(uiUrl + path);
  });
}
