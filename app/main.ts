/**
 * The entry: which application this is, where its data lies, one instance of it, and the studio's pages. It stays small: a later
 * start ends here, and the host readies its browser for those pages while the application itself is still being loaded.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { app, protocol, safeStorage, session } from "electron";
import { desktopServer, devOverride, readFlavor, trimAddress } from "./flavor.ts";
import { type Endings, endInOrder, giveUpStart, isQuitting } from "./lifecycle.ts";
import { createSessionStore } from "./session-token/session-store.ts";
import { startTestServer, type TestServer } from "./test-flavor/test-server.ts";
import { limitPermissions } from "./window/permissions.ts";
import { serveBundledUi, signInCoworkersPages } from "./window/serve-studio.ts";
import { BUNDLED_UI_SCHEME, BUNDLED_UI_URL } from "./window/studio-scheme.ts";

const here = import.meta.dirname;
const flavor = readFlavor(here);

// Its words may outlive whoever reads them, such as a closed terminal: told as failures, they would bring forth more words without end.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
// A failure nobody handled must not take the windows down with it.
process.on("uncaughtException", (error) => console.error("[velmo] uncaught exception in main:", error));
process.on("unhandledRejection", (reason) => console.error("[velmo] unhandled rejection in main:", reason));

// Else Windows would take a `git.exe` that lies in the folder at work for Git. What a project runs may count on it (`envForPrograms`).
if (process.platform === "win32") process.env.NoDefaultCurrentDirectoryInExePath = "1";

// Before any path under the data folder is computed: a separate build never touches the released one's data.
const appName = flavor.separate ? flavor.name : "Velmo";
if (flavor.separate) app.setPath("userData", join(app.getPath("appData"), appName));
app.setName(appName);
// The id of its shortcut: without it, Windows shows none of its notifications and sets its windows beside the pinned one.
if (process.platform === "win32" && app.isPackaged) app.setAppUserModelId(flavor.appId);

// What pages remember is on the disk a second later, and not minutes: a crash takes the rest.
app.commandLine.appendSwitch("enable-aggressive-domstorage-flushing");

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

async function start(endings: Endings) {
  const sessionStore = createSessionStore(
    join(app.getPath("userData"), "session.bin"),
    {
      isAvailable: () => safeStorage.isEncryptionAvailable(),
      encrypt: (text) => safeStorage.encryptString(text),
      decrypt: (sealed) => safeStorage.decryptString(sealed),
    },
    console.warn,
  );
  const partition = session.fromPartition("persist:velmo");
  signInCoworkersPages(partition, { uiUrl, appUrl, readToken: async () => sessionStore.get() });
  limitPermissions(partition, [uiUrl, appUrl]);
  let testServer: TestServer | null = null;
  if (uiUrl === BUNDLED_UI_URL) {
    serveBundledUi(partition, { folder: studioFolder, uiUrl, appUrl, mayRun: async () => (await testServer?.isUp) ?? true });
  }
  // The host starts its browser in this pause: nothing takes longer until the first page, so nothing goes before it.
  await setImmediate();
  if (flavor.localServerPort) testServer = startTestServer(flavor.localServerPort, () => !isQuitting());
  const { startApplication } = await import("./application.ts");
  await startApplication({ folder: here, flavor, appUrl, uiUrl, devEnv, sessionStore, testServer, endings });
}

if (!app.requestSingleInstanceLock()) {
  console.log(`[velmo] ${appName} is already open; its window comes forward.`);
  app.quit();
} else {
  const endings: Endings = { first: [], last: [] };
  endInOrder(endings);
  void app.whenReady().then(() => start(endings).catch(giveUpStart));
}
