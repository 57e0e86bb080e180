import { readRect } from "../bridge/page-input.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerServerSiteIpc({ handleFromStudio, onFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("remote:site-offers", () => services.serverTools.siteOffers());
  handleFromStudio("remote:show-site", (_message, { hostId, url }) => services.serverTools.showSite(hostId, url));
  handleFromStudio("remote:preview-state", ({ window }) => services.liveSites.state(window));
  onFromStudio("remote:preview-bounds", ({ window }, { rect }) => services.liveSites.place(window, readRect(rect)));
  onFromStudio("remote:preview-action", ({ window }, { action }) => services.liveSites.act(window, action));
  handleFromStudio("remote:deploy-action", async (_message, { id, action }) => {
    if (action === "deploy" || action === "undo-deploy") await services.liveSites.deployAction(id, action);
  });
}
