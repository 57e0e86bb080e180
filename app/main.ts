/**
 * Entry point: selects the flavour and its data folder, allows one instance, and serves the studio's pages. It must stay small: a second
 * instance ends here, and the host starts its browser while the rest of the application is still loading.
 */
import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { app, protocol, safeStorage, session } from "electron";
import { desktopServer, devOverride, readFlavor, trimAddress } from "./flavor.ts";
import { type Endings, isQuitting, showStartErrorAndQuit, stopInOrder } from "./lifecycle.ts";
import { createSessionStore } from "./session-token/session-store.ts";
import { startTestServer, type TestServer } from "./test-flavor/test-server.ts";
import { limitPermissions } from "./window/permissions.ts";
import { installCoworkersAuthInjection, serveBundledUi } from "./window/serve-studio.ts";
import { BUNDLED_UI_SCHEME, BUNDLED_UI_URL } from "./window/studio-scheme.ts";

const here = import.meta.dirname;
const FLAVOR = readFlavor(here);

// Ignore write errors on stdout and stderr, such as EPIPE after the terminal was closed. Logging them would cause the next one.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
// An unhandled error must not close the windows.
process.on("uncaughtException", (error) => console.error("[velmo] uncaught exception in main:", error));
process.on("unhandledRejection", (reason) => console.error("[velmo] unhandled rejection in main:", reason));

// Otherwise Windows would run a `git.exe` from the current folder instead of Git. `envForPrograms` removes the variable again, because
// programs of a project may rely on the default.
if (process.platform === "win32") process.env.NoDefaultCurrentDirectoryInExePath = "1";

// Do this before any path in the data folder is computed: a separate build must never touch the released application's data.
const APP_NAME = FLAVOR.separate ? FLAVOR.name : "Velmo";
if (FLAVOR.separate) app.setPath("userData", join(app.getPath("appData"), APP_NAME));
app.setName(APP_NAME);
// Must be the id of the shortcut. Otherwise Windows shows no notifications, and doesn't group the windows with the pinned icon.
if (process.platform === "win32" && app.isPackaged) app.setAppUserModelId(FLAVOR.appId);

// Only this account may read the data folder, which contains all local chats. Earlier versions created it with the system's default.
const dataFolder = app.getPath("userData");
mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
try {
  chmodSync(dataFolder, 0o700);
} catch (error) {
  console.warn("[velmo] the data folder could not be made private:", (error as Error).message);
}

// Writes `localStorage` to disk after a second instead of minutes, so that a crash loses less.
app.commandLine.appendSwitch("enable-aggressive-domstorage-flushing");

const devEnv = (name: string) => devOverride(process.env, name, app.isPackaged);
const APP_URL = desktopServer(devEnv("VELMO_DESKTOP_URL"), FLAVOR);
const BUNDLED_UI_DIR = join(here, "web");
const UI_URL = trimAddress(
  devEnv("VELMO_DESKTOP_UI_URL") ?? (existsSync(join(BUNDLED_UI_DIR, "index.html")) ? BUNDLED_UI_URL : APP_URL),
);
protocol.registerSchemesAsPrivileged([
  {
    scheme: BUNDLED_UI_SCHEME,
    privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true },
  },
]);

async function start(endings: Endings) {
  const sessionStore = createSessionStore(
    join(dataFolder, "session.bin"),
    {
      isAvailable: () => safeStorage.isEncryptionAvailable(),
      encrypt: (text) => safeStorage.encryptString(text),
      decrypt: (sealed) => safeStorage.decryptString(sealed),
    },
    console.warn,
  );
  const partition = session.fromPartition("persist:velmo");
  installCoworkersAuthInjection(partition, { uiUrl: UI_URL, appUrl: APP_URL, readToken: async () => sessionStore.get() });
  limitPermissions(partition, [UI_URL, APP_URL]);
  let testServer: TestServer | null = null;
  if (UI_URL === BUNDLED_UI_URL) {
    serveBundledUi(partition, {
      folder: BUNDLED_UI_DIR,
      uiUrl: UI_URL,
      appUrl: APP_URL,
      mayRun: async () => (await testServer?.isUp) ?? true,
    });
  }
  // Let the host start its browser now: this takes longest until the first page is shown.
  await setImmediate();
  if (FLAVOR.localServerPort) testServer = startTestServer(FLAVOR.localServerPort, () => !isQuitting());
  const { startApplication } = await import("./application.ts");
  await startApplication({
    folder: here,
    flavor: FLAVOR,
    appUrl: APP_URL,
    uiUrl: UI_URL,
    devEnv,
    sessionStore,
    testServer,
    endings,
  });
}

if (!app.requestSingleInstanceLock()) {
  console.log(`[velmo] ${APP_NAME} is already open; its window comes forward.`);
  app.quit();
} else {
  const endings: Endings = { first: [], last: [] };
  stopInOrder(endings);
  void app.whenReady().then(() => start(endings).catch(showStartErrorAndQuit));
}
