import { dirname, join } from "node:path";
import { app, clipboard, dialog, type MenuItemConstructorOptions, type MessageBoxOptions, safeStorage, shell } from "electron";
import type { Windows } from "../window/main-window.ts";
import { createLocalServer } from "./local-server.ts";
import { createOpenRouterKeyStore, KEY_PREFIX, looksLikeOpenRouterKey } from "./openrouter-key.ts";

type Collaborators = { port: number; windows: () => Windows; rebuildMenu: () => void };

/** The test flavour's own server, the key of its AI chat, and the menu that looks after both. */
export function createTestFlavor({ port, windows, rebuildMenu }: Collaborators) {
  const data = app.getPath("userData");
  const logFile = join(data, "logs", "local-server.log");
  const keys = createOpenRouterKeyStore(join(data, "openrouter-key.bin"), safeStorage);
  const besideApp = app.isPackaged
    ? join(process.resourcesPath ?? "", "local-server")
    : join(app.getAppPath(), "local-server", "build");
  let quitting = false;
  app.once("before-quit", () => {
    quitting = true;
  });
  const server = createLocalServer({
    dir: process.env.VELMO_LOCAL_SERVER_DIR || besideApp,
    port,
    dataDir: join(data, "Local Server Data"),
    logFile,
    admins: ["testadmin"],
    getOpenRouterKey: keys.get,
    isWanted: () => !quitting,
  });

  /** False when the server did not come up: the person has been told and the application is quitting. */
  async function startTestServer(): Promise<boolean> {
    try {
      await server.start();
      return true;
    } catch (error) {
      dialog.showErrorBox(
        `${app.name} could not start its built-in server`,
        `${(error as Error).message}\n\nIf another copy of ${app.name} is open, close it and try again. Details are in ${logFile}.`,
      );
      process.exitCode = 1;
      app.quit();
      return false;
    }
  }

  /** Said over the first window: the person would find their account gone without a word. */
  async function tellOfDamage() {
    const file = server.takeDamagedFile();
    if (!file) return;
    await ask({
      type: "warning",
      message: "The built-in server’s data was damaged, so it starts empty.",
      detail: `Create your account again to go on. Nothing was deleted: the damaged data lies at ${file}.`,
    });
  }

  async function restartTestServer() {
    try {
      await server.restart();
    } catch (error) {
      dialog.showErrorBox(`${app.name} could not restart its built-in server`, (error as Error).message);
      return;
    }
    windows().reloadStudios();
    await tellOfDamage();
  }

  async function ask(options: MessageBoxOptions) {
    const window = windows().primaryWindow();
    return window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options);
  }

  async function saveOpenRouterKeyFromClipboard() {
    const key = (await clipboard.readText()).trim();
    if (!looksLikeOpenRouterKey(key)) {
      await ask({
        type: "warning",
        message: "No OpenRouter key on the clipboard.",
        detail: `Copy the OpenRouter API key you were authorised to use (it starts with ${KEY_PREFIX}), then choose this again.`,
      });
      return;
    }
    const { response } = await ask({
      type: "question",
      message: "Use the OpenRouter key on the clipboard for AI chat?",
      detail: `AI requests from ${app.name} will be billed to that OpenRouter account. The key is kept only on this computer, encrypted for your Windows user, and the clipboard is cleared.`,
      buttons: ["Use This Key", "Cancel"],
      defaultId: 0,
      cancelId: 1,
    });
    if (response !== 0) return;
    try {
      keys.set(key);
    } catch (error) {
      await ask({ type: "error", message: "The key was not saved.", detail: (error as Error).message });
      return;
    }
    clipboard.clear();
    rebuildMenu();
    await restartTestServer();
  }

  async function removeKey() {
    keys.clear();
    rebuildMenu();
    await restartTestServer();
  }

  function testMenu(): MenuItemConstructorOptions {
    return {
      label: "Test",
      submenu: [
        { label: `AI chat: ${keys.has() ? "on (OpenRouter key saved)" : "off (no OpenRouter key)"}`, enabled: false },
        { label: "Use OpenRouter Key from Clipboard…", click: () => void saveOpenRouterKeyFromClipboard() },
        { label: "Remove OpenRouter Key", enabled: keys.has(), click: () => void removeKey() },
        { type: "separator" },
        { label: "Restart Built-in Server", click: () => void restartTestServer() },
        { label: "Open Server Log Folder", click: () => void shell.openPath(dirname(logFile)) },
        { label: "Open Data Folder", click: () => void shell.openPath(data) },
      ],
    };
  }

  return { startTestServer, tellOfDamage, testMenu, stop: server.stop };
}
