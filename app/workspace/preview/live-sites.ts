/*
 * Shows the sites of servers in web views and ties those views to the studio windows. Each view
 * lives in the session partition derived from its host id, and that session is set up before the
 * first view in it is made. The live pages ask for views, zoom and the agent's window through
 * callbacks, and report their state back to the studio.
 */
import { app, session, type WebContents, WebContentsView } from "electron";
import { browserUserAgent } from "../../browser/addresses.ts";
import { serverSitePartition } from "../../browser/partitions.ts";
import { createKnownSites } from "../../remote/agent-tools/known-sites.ts";
import type { PreviewPanel } from "../../remote/agent-tools/server-access.ts";
import type { Servers } from "../../remote/set-up.ts";
import { openExternal } from "../../window/guards.ts";
import type { Windows } from "../../window/main-window.ts";
import { isExternallyOpenable } from "../../window/policy.ts";
import { createLivePages } from "./live-pages.ts";

type Collaborators = {
  windows: Pick<Windows, "homeView" | "agentStudioWindow" | "sendToStudio">;
  servers: Pick<Servers, "store" | "context">;
  openFromPreview: (page: WebContents, url: string) => void;
};

/** The sites of the person's servers, in the Preview of every window. */
export function setUpLiveSites({ windows, servers, openFromPreview }: Collaborators) {
  const prepared = new Set<string>();

  function createView(hostId: string) {
    const partition = serverSitePartition(hostId);
    // Views of one partition share its session, so one set-up serves them all. A second pass would
    // feed the already changed user agent through browserUserAgent again.
    if (!prepared.has(partition)) {
      prepared.add(partition);
      const own = session.fromPartition(partition);
      own.setUserAgent(browserUserAgent(own.getUserAgent(), app.getName()));
      own.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
      // Electron grants what no handler refuses; requests and synchronous checks are asked
      // separately, so both need a no.
      own.setPermissionCheckHandler(() => false);
    }
    return new WebContentsView({
      webPreferences: { partition, sandbox: true, contextIsolation: true, nodeIntegration: false },
    });
  }

  // These three go only into the agent's panel; the rest is returned for callers that name a
  // window.
  const { open, filesChanged, isShowing, ...pages } = createLivePages({
    createView,
    agentWindow: () => windows.agentStudioWindow() ?? null,
    zoomOf: (window) => windows.homeView(window)?.webContents.getZoomFactor() ?? 1,
    siteFor: createKnownSites(servers).siteFor,
    openFromPreview,
    openOutside: (url) => void (isExternallyOpenable(url) && openExternal(url)),
    tell: (window, state) => windows.sendToStudio(window, "remote:preview", state),
  });
  /** For the agent: the Preview of the window that it works in. */
  const panel: PreviewPanel = {
    open,
    close() {
      // Looked up at each call, since the agent's window can change; without one, nothing is
      // closed.
      const window = windows.agentStudioWindow();
      if (window) pages.close(window);
    },
    changed: filesChanged,
    showing: isShowing,
  };
  return { ...pages, panel };
}

export type LiveSites = ReturnType<typeof setUpLiveSites>;
