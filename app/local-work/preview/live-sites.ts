import { AsyncLocalStorage } from "node:async_hooks";
import { app, type BaseWindow, session, type WebContents, WebContentsView } from "electron";
import { browserUserAgent } from "../../browser/addresses.ts";
import { askToLeave, askToRepeat } from "../../browser/navigation-prompts.ts";
import { useOutsideProxy } from "../../browser/outside-proxy.ts";
import { serverSitePartition, serverTunnelPartition } from "../../browser/partitions.ts";
import { persistSessionCookies } from "../../browser/session-cookies.ts";
import type { Questions } from "../../questions/set-up.ts";
import { createKnownSites } from "../../remote/agent-tools/known-sites.ts";
import type { AgentPreview } from "../../remote/agent-tools/set-up.ts";
import type { Servers } from "../../remote/set-up.ts";
import { createStagingActions } from "../../remote/staging/staging-actions.ts";
import { pageInCopy, showsCopy } from "../../remote/staging/staging-url.ts";
import type { Windows } from "../../window/main-window.ts";
import { openExternal } from "../../window/navigation-guards.ts";
import { isExternallyOpenable } from "../../window/navigation-policy.ts";
import type { HostQuestions } from "./host-questions.ts";
import { createLivePages } from "./live-pages.ts";

type Collaborators = {
  windows: Pick<Windows, "homeView" | "agentStudioWindow" | "sendToStudio">;
  servers: Pick<Servers, "store" | "context" | "staging" | "audit">;
  questions: Pick<Questions, "askOneAtATime">;
  hosts: HostQuestions;
  openFromPreview: (window: BaseWindow, page: WebContents, url: string) => void;
};

/** Shows the sites of the person's servers in the Preview of every window. */
export function setUpLiveSites({ windows, servers, questions, hosts, openFromPreview }: Collaborators) {
  const { staging } = servers;
  const prepared = new Set<string>();
  /** Finds the window for the pages that the running action opens. */
  const findWindow = new AsyncLocalStorage<() => BaseWindow | null>();
  function currentWindow(): BaseWindow | null {
    const window = findWindow.getStore()?.();
    return window && !window.isDestroyed() ? window : windows.agentStudioWindow();
  }
  /** Runs an action of the person. Pages that it opens appear in the window where they clicked. */
  const actIn = <Result>(window: BaseWindow, action: () => Result): Result => findWindow.run(() => window, action);

  /** Sets up a server's partition for its sites, or for its tunnels, and returns the partition's name. */
  function prepare(hostId: string, isTunnel: boolean): string {
    const partition = isTunnel ? serverTunnelPartition(hostId) : serverSitePartition(hostId);
    if (prepared.has(partition)) return partition;
    prepared.add(partition);
    const own = session.fromPartition(partition);
    // The proxy starts before the first page can send a request. The port of a tunnel is allowed when its page is opened.
    if (isTunnel) {
      const onLate = () => void filesChanged({ id: hostId });
      void useOutsideProxy(own, { mayReach: hosts.mayReach, isOwnPort: () => false, onLate });
    }
    own.setUserAgent(browserUserAgent(own.getUserAgent(), app.getName()));
    own.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
    own.setPermissionCheckHandler(() => false);
    return partition;
  }
  function createView(hostId: string, isTunnel: boolean) {
    const partition = prepare(hostId, isTunnel);
    const view = new WebContentsView({
      webPreferences: { partition, sandbox: true, contextIsolation: true, nodeIntegration: false, safeDialogs: true },
    });
    if (isTunnel) view.webContents.setWebRTCIPHandlingPolicy("disable_non_proxied_udp");
    return view;
  }

  const {
    openRemotePreview: open,
    remoteFilesChanged: filesChanged,
    showing,
    stagingChanged,
    ...pages
  } = createLivePages({
    createView,
    currentWindow,
    zoomOf: (window) => windows.homeView(window)?.webContents.getZoomFactor() ?? 1,
    siteFor: createKnownSites(servers).siteFor,
    stagingOf(hostId) {
      const last = staging.last(hostId);
      const entry = staging.get(hostId);
      const site = entry?.siteUrl && URL.canParse(entry.siteUrl) ? new URL(entry.siteUrl).hostname : null;
      return {
        staging: entry && { site, liveDir: entry.liveDir, canUndo: entry.lastDeploy !== null },
        deployed: Boolean(last?.ended && last.lastDeploy),
        stages: Boolean(last?.always),
        busy: actions.busyWith(hostId),
      };
    },
    pageInCopy: (page, url) => pageInCopy(staging.get(page.hostId), page, url),
    showsCopy: (page) => showsCopy(staging.get(page.hostId), page),
    stagingAction: (window, action) => void actIn(window, () => actions.stagingAction(window, action)),
    mayRepeat: askToRepeat,
    mayLeave: askToLeave,
    forgetRefusals: hosts.forgetRefusals,
    openFromPreview,
    openOutside: (url) => void (isExternallyOpenable(url) && openExternal(url)),
    tell: (window, state) => windows.sendToStudio(window, "remote:preview", state),
  });
  const actions = createStagingActions({
    ...servers,
    ...questions,
    pages: { open, showing, filesChanged, state: pages.state, stagingChanged },
  });
  staging.follow(stagingChanged);
  /** For the agent: access to the Preview of the window that shows its task. */
  const panel: AgentPreview = {
    open,
    close() {
      const window = currentWindow();
      if (window) pages.close(window);
    },
    changed: filesChanged,
    showing,
    during: (task, call) => findWindow.run(() => windows.agentStudioWindow(task), call),
  };
  return {
    ...pages,
    panel,
    actIn,
    deployAction: actions.deployAction,
    /** Call when quitting: persists the logins that sites limit to the browser session. */
    async persistLogins() {
      for (const partition of prepared) await persistSessionCookies(session.fromPartition(partition));
    },
    /** Closes all pages before the browsing data is cleared. Returns a function that loads them again. */
    unload() {
      // Clearing may start a partition's browser, which must have the proxy.
      for (const { id } of servers.store.list()) prepare(id, true);
      return pages.unload();
    },
  };
}

export type LiveSites = ReturnType<typeof setUpLiveSites>;
