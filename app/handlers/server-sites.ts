import { readRect } from "../bridge/page-input.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerServerSiteIpc({ handleFromStudio, onFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("remote:site-offers", () => services.serverTools.siteOffers());
  handleFromStudio("remote:show-site", ({ window }, { hostId, url }) =>
    services.liveSites.actIn(window, () => services.serverTools.showSite(hostId, url)),
  );
  handleFromStudio("remote:preview-state", ({ window }) => services.liveSites.state(window));
  onFromStudio("remote:preview-bounds", ({ window }, { rect }) => services.liveSites.place(window, readRect(rect)));
  onFromStudio("remote:preview-action", ({ window }, { action }) => services.liveSites.act(window, action));
  handleFromStudio("remote:deploy-action", async ({ window }, { id, action }) => {
    if (action !== "deploy" && action !== "undo-deploy") return;
    await services.liveSites.actIn(window, () => services.liveSites.deployAction(id, action));
  });
}
