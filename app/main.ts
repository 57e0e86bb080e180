/** The composition root: which application this is, what it is made of, and the order in which it starts and ends. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { app, Menu, protocol, safeStorage, session } from "electron";
import { createBridge } from "./bridge/bridge.ts";
import { registerShellIpc, type ShellServices } from "./bridge/handlers/index.ts";
import { answerForMissingServices } from "./bridge/handlers/not-there-yet.ts";
import { setUpBrowser } from "./browser/set-up.ts";
import { setUpActivity } from "./engine/activity/set-up.ts";
import { setUpEngineBridge } from "./engine/bridge/set-up.ts";
import { setUpEngine } from "./engine/set-up.ts";
import { desktopServer, devOverride, readFlavor, trimAddress } from "./flavor.ts";
import { bringForward, endInOrder, giveUpStart, registerReturnLinks } from "./lifecycle.ts";
import { setUpServers } from "./remote/set-up.ts";
import { createSessionStore } from "./session-token/session-store.ts";
import { setUpTerminals } from "./terminals/set-up.ts";
import { createTestFlavor } from "./test-flavor/test-flavor.ts";
import { appIcon, createWindows } from "./window/main-window.ts";
import { buildMenu } from "./window/menu.ts";
import { serveBundledUi } from "./window/serve-studio.ts";
import { BUNDLED_UI_SCHEME, BUNDLED_UI_URL } from "./window/studio-scheme.ts";
import { setUpStudioZoom } from "./window/studio-zoom.ts";
import { setUpPreview } from "./workspace/preview/set-up.ts";
import { setUpQuestions } from "./workspace/questions.ts";
import { setUpWorkspace } from "./workspace/set-up.ts";

const here = import.meta.dirname;
const flavor = readFlavor(here);

// A failure nobody handled must not take the windows down with it.
process.on("uncaughtException", (error) => console.error("[velmo] uncaught exception in main:", error));
process.on("unhandledRejection", (reason) => console.error("[velmo] unhandled rejection in main:", reason));

// Before any path under the data folder is computed: a separate build never touches the released one's data.
const appName = flavor.separate ? flavor.name : "Velmo";
if (flavor.separate) app.setPath("userData", join(app.getPath("appData"), appName));
app.setName(appName);

const devEnv = (name: string) => devOverride(process.env, name, app.isPackaged);
const appUrl = desktopServer(devEnv("VELMO_DESKTOP_URL"), flavor);
const studioFolder = join(here, "web");
const uiUrl = trimAddress(
  devEnv("VELMO_DESKTOP_UI_URL") ?? (existsSync(join(studioFolder, "index.html")) ? BUNDLED_UI_URL : appUrl),
);
protocol.registerSchemesAsPrivileged([
  {
    scheme: BUNDLED_UI_SCHEME,
    privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true },
  },
]);

const sessionStore = createSessionStore(
  join(app.getPath("userData"), "session.bin"),
  {
    isAvailable: () => safeStorage.isEncryptionAvailable(),
    encrypt: (text) => safeStorage.encryptString(text),
    decrypt: (sealed) => safeStorage.decryptString(sealed),
  },
  console.warn,
);
const windows = createWindows({
  uiUrl,
  appUrl,
  title: flavor.title,
  folder: here,
  preload: join(here, PRELOAD_FILE),
  readToken: async () => sessionStore.get(),
  events: {
    created(window, page) {
      services.workspace?.attach(window);
      // Each document comes with a zoom of its own.
      page.on("did-navigate", () => studioZoom.applyStudioZoom(window));
    },
    pageReplaced(window) {
      services.preview?.cancelPick(window);
      services.preview?.hidePreview(window);
      services.browser?.openTabsOf(window)?.hide();
    },
    closed: () => {},
    lookAtToken: (window) => void engine.lookAtToken(window),
  },
});
const studioZoom = setUpStudioZoom(windows);
const bridge = createBridge({ windows, uiUrl, folder: here });
const engine = setUpEngine({
  windows,
  uiUrl,
  appUrl,
  session: sessionStore,
  offline: flavor.test,
  devEnv,
  workspace: () => services.workspace ?? null,
});
const activity = setUpActivity(windows, () => services.workspace?.busySessionId() ?? null);
const engineBridge = setUpEngineBridge({
  ...{ bridge, engine, appUrl, activity: activity.normalizer },
  workspace: () => services.workspace ?? null,
});
const questions = setUpQuestions(windows);
const terminals = setUpTerminals((dir) => services.workspace?.isAllowedDirectory(dir) ?? false);
// What the handlers of the bridge work with. A service joins when it is made; until then its channels say "not there yet".
const services: ShellServices = {
  ...{ session: sessionStore, engine, engineBridge, terminals },
  ...{ activity: activity.store, questions: questions.relay },
  servers: setUpServers({ windows, inOrder: questions.inOrder, detailsPreload: join(here, `server-details-${PRELOAD_FILE}`) }),
  browser: setUpBrowser(windows),
  preview: setUpPreview({ windows, browser: () => services.browser }),
  bringForward: () => bringForward(windows.mainAppWindow()),
};
const testFlavor = flavor.localServerPort
  ? createTestFlavor({ port: flavor.localServerPort, windows: () => windows, rebuildMenu: setMenu })
  : null;

function setMenu() {
  Menu.setApplicationMenu(buildMenu({ windows, zoom: studioZoom, uiUrl, appUrl, testMenu: testFlavor?.testMenu ?? null }));
}

async function start() {
  // It takes longest, so it starts while the rest is made ready.
  const testServer = testFlavor?.startTestServer();
  registerReturnLinks(flavor.separate);
  const icon = appIcon(here);
  if (icon && !icon.isEmpty()) app.dock?.setIcon(icon);
  windows.installCoworkersAuthInjection();
  if (uiUrl === BUNDLED_UI_URL) serveBundledUi(session.fromPartition("persist:velmo"), { folder: studioFolder, uiUrl, appUrl });
  registerShellIpc(bridge, services);
  services.workspace = setUpWorkspace({ bridge, engine, appUrl, folder: here, engineBridge });
  // A shell that crashed may have left its engine running.
  void engine.shutdownCodeAgent();
  setMenu();
  if (testServer && !(await testServer)) return;
  answerForMissingServices(bridge);
  windows.createWindow();
  app.on("activate", () => {
    if (!windows.mainAppWindow()) windows.createWindow();
  });
}

if (!app.requestSingleInstanceLock()) {
  console.log(`[velmo] ${appName} is already open; its window comes forward.`);
  app.quit();
} else {
  const forward = () => bringForward(windows.mainAppWindow());
  app.on("second-instance", forward);
  app.on("open-url", (event) => {
    event.preventDefault();
    forward();
  });
  void app.whenReady().then(() => start().catch(giveUpStart));
  // Whoever starts something that outlives a call adds its stop here.
  endInOrder({
    first: [engine.shutdownCodeAgent, () => services.workspace?.shutdown()],
    last: [engine.shutdownCodeAgent, () => terminals.closeAll(), () => testFlavor?.stop()],
  });
  app.on("window-all-closed", () => {
    if (process.platform !== "darwin") app.quit();
  });
}
