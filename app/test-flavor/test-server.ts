import { join } from "node:path";
import { app, dialog, safeStorage } from "electron";
import { createLocalServer } from "./local-server.ts";
import { createOpenRouterKeyStore } from "./openrouter-key.ts";

/** Starts the test flavour's server. This happens before the rest of the application is loaded, because the studio waits for the server. */
export function startTestServer(port: number, isWanted: () => boolean) {
  const data = app.getPath("userData");
  const logFile = join(data, "logs", "local-server.log");
  const openRouterKeys = createOpenRouterKeyStore(join(data, "openrouter-key.bin"), safeStorage);
  const besideApp = app.isPackaged
    ? join(process.resourcesPath ?? "", "local-server")
    : join(app.getAppPath(), "local-server", "build");
  const server = createLocalServer({
    dir: process.env.VELMO_LOCAL_SERVER_DIR || besideApp,
    port,
    dataDir: join(data, "Local Server Data"),
    logFile,
    admins: ["testadmin"],
    getOpenRouterKey: openRouterKeys.get,
    isWanted,
  });
  /** Resolves with false if the server didn't start. The error was shown then, and the application quits. */
  const isUp = server.start().then(
    () => true,
    (error: Error) => {
      dialog.showErrorBox(
        `${app.name} could not start its built-in server`,
        `${error.message}\n\nIf another copy of ${app.name} is open, close it and try again. Details are in ${logFile}.`,
      );
      process.exitCode = 1;
      app.quit();
      return false;
    },
  );
  return { ...server, keys: openRouterKeys, logFile, isUp };
}

export type TestServer = ReturnType<typeof startTestServer>;
