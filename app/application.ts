/** Composition root: creates all parts of the application, and defines the order in which they start and stop. */
import { join } from "node:path";
import { app, Menu, session } from "electron";
import { createAnalytics, NOOP_ANALYTICS } from "./analytics/analytics.ts";
import { setUpBrowserAgent, setUpSiteConsent } from "./browser/agent/set-up.ts";
import { setUpBrowser } from "./browser/set-up.ts";
import { setUpBuilds } from "./builds/set-up.ts";
import { setUpSigning } from "./builds/signing/set-up.ts";
import { setUpToolchains } from "./builds/toolchains/set-up.ts";
import { followProxySettings } from "./common/proxy-settings.ts";
import { setUpActivity } from "./engine/activity/set-up.ts";
import { createToolCallOrigins } from "./engine/events/tool-call-origin.ts";
import { setUpEngine } from "./engine/set-up.ts";
import { setUpEngineBridge } from "./engine/studio/set-up.ts";
import type { Flavor } from "./flavor.ts";
import { setUpGithub } from "./github/set-up.ts";
import { createBridge } from "./handlers/bridge.ts";
import { registerShellIpc } from "./handlers/index.ts";
import type { ShellServices } from "./handlers/services.ts";
import { askBeforeClosing, bringWindowForward, type Endings, quitThen, registerReturnLinks } from "./lifecycle.ts";
import { createHostQuestions } from "./local-work/preview/host-questions.ts";
import { setUpLiveSites } from "./local-work/preview/live-sites.ts";
import { setUpLinksOut, setUpPreview } from "./local-work/preview/set-up.ts";
import { setUpWorkspace } from "./local-work/set-up.ts";
import { adoptShellPath } from "./login-path.ts";
import { setUpPhone } from "./phone/set-up.ts";
import { setUpQuestions } from "./questions/set-up.ts";
import { setUpReferences } from "./references/set-up.ts";
import { setUpServerTools } from "./remote/agent-tools/set-up.ts";
import { setUpServers } from "./remote/set-up.ts";
import type { SessionStore } from "./session-token/session-store.ts";
import { setUpTerminals } from "./terminals/set-up.ts";
import { createTestFlavor } from "./test-flavor/test-flavor.ts";
import type { TestServer } from "./test-flavor/test-server.ts";
import { setUpUpdates } from "./updates/set-up.ts";
import { appIcon, createWindows } from "./window/main-window.ts";
import { buildMenu } from "./window/menu.ts";
import { closeExcludedWindows } from "./window/open-windows.ts";
import { setUpStudioZoom } from "./window/studio-zoom.ts";
import { warnOfDamagedFiles, warnOfForeignSecrets } from "./window/unreadable-data.ts";

/**
 * What the caller has prepared before the start. `endings` stays the caller's object: the start
 * only adds to its lists and sets `mayEnd`.
 */
type Given = {
  /** Folder with the application's own files. */
  folder: string;
  flavor: Flavor;
  appUrl: string;
  uiUrl: string;
  devEnv: (name: string) => string | undefined;
  sessionStore: SessionStore;
  /** The server of the test flavour, which is already starting. */
  testServer: TestServer | null;
  /** Add a stop function here for everything that outlives a call. */
  endings: Endings;
};

/**
 * Connects the parts first, then registers the endings and application events, and opens the
 * window near the end. Some parts need each other, so the earlier one gets a function that reads
 * the later constant when called. Calling such a function during set-up throws a ReferenceError.
 * The body itself awaits nothing, so application events can't arrive while constants are still
 * unassigned.
 */
export async function startApplication({ folder, flavor, appUrl, uiUrl, devEnv, sessionStore, testServer, endings }: Given) {
  followProxySettings((url) => session.defaultSession.resolveProxy(url));
  // Use the PATH of the person's terminal, also for the engine, its commands and projects.
  const ending = new AbortController();
  // Registered before the lookup starts, so that quitting can abort a lookup that is still
  // running.
  endings.last.push(() => ending.abort());
  const shellPath = adoptShellPath(ending.signal);

  const analytics = flavor.separate
    ? NOOP_ANALYTICS
    : createAnalytics({ appDir: folder, userDataDir: app.getPath("userData"), version: app.getVersion() });
  // No window exists yet, so nobody has answered the question about analytics. The event waits in
  // the client's queue until the page's answer arrives through `allowAnalytics`.
  analytics.capture("desktop_app_opened", { locale: app.getLocale(), packaged: app.isPackaged });

  // These callbacks use `services`, `engine`, `builds`, `servers` and `studioZoom`, which are
  // assigned further down. That works because the first window is created after all of them.
  const windows = createWindows({
    uiUrl,
    appUrl,
    title: flavor.title,
    folder,
    preload: join(folder, PRELOAD_FILE),
    events: {
      created(window, page) {
        services.codeWorkspace.attach(window);
        askBeforeClosing(window, {
          // A long build continues after the turn that started it.
          tasks: () => engine.feed.turns.working().length > 0 || builds.areRunning(),
          // Limited to the terminals of this window's page; turns and builds above count for the
          // whole application.
          hasTerminals: () => servers.terminals.isOpenIn(page.id),
          busyServers: () => servers.terminals.busyIn(page.id),
        });
        // Every document starts with its own zoom factor.
        page.on("did-navigate", () => studioZoom.applyStudioZoom(window));
      },
      // The new document doesn't know what the old one had placed in this window, so the element
      // picker, the Preview, the live site and the browser tabs are withdrawn.
      pageReplaced(window) {
        services.preview.cancelPick(window);
        services.preview.hidePreview(window);
        services.liveSites.place(window, null);
        services.browser.openTabsOf(window)?.hide();
      },
      lookAtToken: (window) => void engine.lookAtToken(window),
    },
  });
  // Null without a test server, hence the `?.` at its later uses. `setMenu` can be passed here
  // because function declarations are hoisted, but it must not run before `phone` and `updates`
  // are assigned.
  const testFlavor = testServer && createTestFlavor({ server: testServer, windows, rebuildMenu: setMenu });
  const studioZoom = setUpStudioZoom(windows);
  const bridge = createBridge({ windows, uiUrl, folder });
  const engine = setUpEngine({
    windows,
    uiUrl,
    appUrl,
    session: sessionStore,
    offline: flavor.test,
    devEnv,
    instructionsFile: join(folder, "agent-instructions.md"),
    // A function, because the workspace is itself created with this engine.
    workspace: () => services.codeWorkspace,
    identify: analytics.identify,
    hasServers: () => services.servers.store.list().length > 0,
  });
  const activity = setUpActivity({ windows, engine });
  const questions = setUpQuestions({ windows, taskOf: createToolCallOrigins(engine.feed), titleOf: engine.titleOf });
  const toolchains = setUpToolchains({ windows, engine, questions, appUrl, shellPath, folder, capture: analytics.capture });
  const terminals = setUpTerminals((dir) => services.codeWorkspace.isAllowedDirectory(dir));
  // One consent object serves the agent's tab, the Preview, live sites, the workspace and the
  // browser agent, so they all decide by the same permissions.
  const siteConsent = setUpSiteConsent({
    questions,
    appUrl,
    servers: () => services.servers.list().map(({ name }) => name),
  });
  // Same check as `hosts` below, but the question names the agent's tab as the place that wants to
  // reach the hosts.
  const tabHosts = createHostQuestions({
    isAllowed: siteConsent.mayPreviewReach,
    ask: (asked) => siteConsent.permitPreviewHosts(asked, "the agent’s tab"),
  });
  // The wrapper is needed: reading `codeWorkspace.isProjectPort` directly at this point would
  // throw, because the workspace is created later.
  const isProjectPort = (port: number) => codeWorkspace.isProjectPort(port);
  // Browser and live sites depend on each other: live sites open links through `openFromPreview`,
  // which needs the browser. The browser therefore gets a function that looks up `liveSites` when
  // called.
  const browser = setUpBrowser(windows, siteConsent.forget, () => liveSites.unload(), { ...tabHosts, isOwnPort: isProjectPort });
  const passwordPreload = join(folder, `password-${PRELOAD_FILE}`);
  const servers = setUpServers({
    windows,
    questions,
    engine,
    preloads: {
      details: join(folder, `server-details-${PRELOAD_FILE}`),
      password: passwordPreload,
    },
  });
  const signing = setUpSigning({ windows, questions, passwordPreload });
  const hosts = createHostQuestions({ isAllowed: siteConsent.mayPreviewReach, ask: siteConsent.permitPreviewHosts });
  // Shared by live sites and the local Preview, so links leave both in the same way.
  const openFromPreview = setUpLinksOut({ browser, hosts });
  const liveSites = setUpLiveSites({ windows, servers, questions, hosts, openFromPreview });
  const serverTools = setUpServerTools({ engine, servers, preview: liveSites.panel, activity: activity.remote });
  // Must come after `toolchains` and `activity`, whose values it takes directly, and before
  // `builds`, which takes the workspace itself.
  const codeWorkspace = setUpWorkspace({
    windows,
    engine,
    appUrl,
    installNode: toolchains.installNode,
    activity,
    mayReach: siteConsent.mayPreviewReach,
  });
  const builds = setUpBuilds({
    windows,
    engine,
    questions,
    workspace: codeWorkspace,
    signing,
    ensureToolchains: toolchains.ensure,
  });
  // Passed to all handlers of the bridge.
  const services: ShellServices = {
    session: sessionStore,
    engine,
    engineBridge: setUpEngineBridge({ windows, engine, folders: () => services.codeWorkspace }),
    codeWorkspace: codeWorkspace,
    builds,
    terminals,
    activity: activity.store,
    questions: questions.relay,
    servers,
    serverTools,
    liveSites,
    signing,
    github: setUpGithub({ windows, flavor }),
    browser,
    preview: setUpPreview({
      windows,
      openFromPreview,
      hosts,
      serverPage: liveSites.shownPage,
      storageAt: codeWorkspace.storageAt,
      isProjectPort: codeWorkspace.isProjectPort,
      onPageWorks: codeWorkspace.onPageWorks,
    }),
    bringWindowForward: () => bringWindowForward(windows.mainAppWindow()),
    allowAnalytics: analytics.allow,
    openTestMenu: testFlavor?.openTestMenu ?? null,
  };
  setUpReferences({ engine, questions, workspace: codeWorkspace });
  setUpBrowserAgent({
    windows,
    browser,
    engine,
    questions,
    consent: siteConsent,
    resolveToolDir: codeWorkspace.resolveToolDir,
    isOwnProject: codeWorkspace.isProjectUrl,
    isOwnPort: isProjectPort,
    // Answers null if the address belongs to none of the servers. Otherwise it runs the `preview`
    // tool there: for a site of the server "web", the result is `{ server: "web", result }`, with
    // "web" also passed as `host`.
    async remoteSite(url) {
      const server = serverTools.siteFor(url)?.name;
      return server === undefined ? null : { server, result: await serverTools.call("preview", { host: server, url }) };
    },
  });
  // Receives `setMenu` one line before `updates` is assigned, so the set-up must not rebuild the
  // menu immediately, only later.
  const phone = setUpPhone({ engine, windows, questions, workspace: codeWorkspace, appUrl, folder, rebuildMenu: setMenu });
  const updates = setUpUpdates({ flavor, appUrl, windows, capture: analytics.capture, quitThen });
  // Builds the whole menu anew on each call, so the phone's items and the test menu are read
  // again. Whoever changes them has to call this.
  function setMenu() {
    const { checkForUpdate } = updates;
    const testMenu = testFlavor?.testMenu ?? null;
    const phoneItems = phone.menuItems();
    Menu.setApplicationMenu(buildMenu({ windows, zoom: studioZoom, uiUrl, appUrl, phoneItems, checkForUpdate, testMenu }));
  }

  // Register these before the remaining start-up steps, so that quitting during the start also stops everything.
  endings.mayEnd = async () => {
    const may = await services.codeWorkspace.mayEnd();
    // If ending was refused after the main window had closed, the application would go on without
    // one, so it gets a new window.
    if (!may && !windows.mainAppWindow()) windows.createWindow();
    return may;
  };
  // `void` discards the promise of the analytics, so this entry gives its caller nothing to wait
  // for. Functions listed without a wrapper are called without their object and must not rely on
  // `this`.
  endings.first.push(
    closeExcludedWindows,
    () => void analytics.shutdown(),
    browser.persistLogins,
    liveSites.persistLogins,
    engine.shutdownCodeAgent,
    () => servers.tunnels.closeAll(),
    () => services.codeWorkspace.shutdown(),
    () => builds.stopAll(),
    phone.stop,
  );
  // `shutdownCodeAgent` is in both lists and also runs at the start, so it must tolerate repeated
  // calls and an engine that isn't running.
  endings.last.push(
    engine.shutdownCodeAgent,
    () => terminals.closeAll(),
    () => services.servers.closeAll(),
    () => testServer?.stop(),
  );
  app.on("second-instance", services.bringWindowForward);
  app.on("open-url", (event) => {
    // Electron expects this call from an application that handles the event itself. The address
    // isn't used here; the link only brings the window forward.
    event.preventDefault();
    services.bringWindowForward();
  });
  // With this listener, Electron no longer quits by itself, so the call is needed. On macOS, the
  // application stays open without windows, and `activate` below opens one again.
  app.on("window-all-closed", () => {
    if (process.platform !== "darwin") app.quit();
  });

  registerReturnLinks(flavor.separate);
  const icon = appIcon(folder);
  // An image that couldn't be loaded is empty and would not make a usable icon. `app.dock` exists
  // on macOS only.
  if (icon && !icon.isEmpty()) app.dock?.setIcon(icon);
  // Has to precede the first window, because its page can send messages as soon as it loads.
  registerShellIpc(bridge, services);
  // A crashed run may have left its engine running.
  void engine.shutdownCodeAgent();
  // The earliest point in this function where the menu is built: `phone` and `updates` now exist.
  setMenu();
  windows.createWindow();
  // Node loads its fetch implementation with the first `Response`. Do that while the window opens, not when its page waits for a response.
  setImmediate(() => new Response());
  void testFlavor?.tellOfDamage();
  // Gets the function, not a window, so the warning can look up the window when it needs one.
  warnOfDamagedFiles(windows.primaryWindow);
  if (sessionStore.isForeign()) warnOfForeignSecrets(windows.primaryWindow);
  updates.keepCurrent();
  app.on("activate", () => {
    // The event also arrives while a window is open, so the check prevents a second main window.
    if (!windows.mainAppWindow()) windows.createWindow();
  });
}
