/*
 * Builds the test menu and carries out its actions on the saved API key and the local server. The
 * server receives the key only in its start message, so saving or removing a key ends with a
 * restart. After a successful restart the studios are reloaded, and a damaged database is
 * reported. The menu's text and enabled items are fixed when it is built, so `rebuildMenu` must
 * follow each change of the key.
 */
import { dirname } from "node:path";
import {
  app,
  type BaseWindow,
  clipboard,
  dialog,
  Menu,
  type MenuItemConstructorOptions,
  type MessageBoxOptions,
  shell,
} from "electron";
import { OPENROUTER_KEYS } from "../common/openrouter.ts";
import { SYSTEM_USER } from "../common/system-user.ts";
import { testModelUrl } from "../common/test-model.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { KEY_PREFIX, looksLikeOpenRouterKey } from "./openrouter-key.ts";
import type { TestServer } from "./test-server.ts";

type Collaborators = { server: TestServer; windows: Windows; rebuildMenu: () => void };

/** The test flavour's menu, for its server and the API key of its AI chat. */
export function createTestFlavor({ server, windows, rebuildMenu }: Collaborators) {
  const { keys: openRouterKeys } = server;

  /** Shows a warning if the server's database was damaged: otherwise the person's account would disappear without an explanation. */
  async function tellOfDamage() {
    // Waits for the first start to succeed or fail, because the server reports a damaged file in
    // its messages while starting. The path can be taken once, so a later restart doesn't repeat
    // the same warning.
    await server.isUp;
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
      // `restart` stops the old server first, so none is running after a failure, and the studios
      // are left as they are.
      return;
    }
    windows.reloadStudios();
    await tellOfDamage();
  }

  async function ask(options: MessageBoxOptions) {
    const window = windows.primaryWindow();
    return window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options);
  }

  async function saveOpenRouterKeyFromClipboard() {
    const key = (await clipboard.readText()).trim();
    if (!looksLikeOpenRouterKey(key)) {
      const { response } = await ask({
        type: "warning",
        message: "No OpenRouter key on the clipboard.",
        detail: `Copy the OpenRouter API key you were authorised to use (it starts with ${KEY_PREFIX}), then choose this again.`,
        buttons: ["OK", "Get a Key"],
        defaultId: 0,
        cancelId: 0,
      });
      // Closing the dialog counts as button 0, so the page opens only on an explicit choice.
      if (response === 1) await openExternal(OPENROUTER_KEYS);
      return;
    }
    const { response } = await ask({
      type: "question",
      message: "Use the OpenRouter key on the clipboard for AI chat?",
      detail: `AI requests from ${app.name} will be billed to that OpenRouter account. The key is kept only on this computer, encrypted for your ${SYSTEM_USER}, and the clipboard is cleared.`,
      buttons: ["Use This Key", "Cancel"],
      defaultId: 0,
      cancelId: 1,
    });
    if (response !== 0) return;
    try {
      openRouterKeys.set(key);
    } catch (error) {
      // Saving fails if the computer cannot encrypt or the file cannot be written. The clipboard
      // keeps the key then, so the person can try again.
      await ask({ type: "error", message: "The key was not saved.", detail: (error as Error).message });
      return;
    }
    // Must come after the key is saved, as the clipboard may hold the person's only copy.
    clipboard.clear();
    rebuildMenu();
    await restartTestServer();
  }

  async function removeKey() {
    // The running server still has the old key until the restart below. Clearing doesn't fail if
    // no key is saved.
    openRouterKeys.clear();
    rebuildMenu();
    await restartTestServer();
  }

  function testMenu(): MenuItemConstructorOptions {
    const key = openRouterKeys.has() ? "on (OpenRouter key saved)" : "off (no OpenRouter key)";
    return {
      label: "Test",
      submenu: [
        { label: `AI chat: ${testModelUrl() ? "on (VELMO_TEST_MODEL_URL)" : key}`, enabled: false },
        { label: "Use OpenRouter Key from Clipboard…", click: () => void saveOpenRouterKeyFromClipboard() },
        { label: "Remove OpenRouter Key", enabled: openRouterKeys.has(), click: () => void removeKey() },
        { type: "separator" },
        { label: "Restart Built-in Server", click: () => void restartTestServer() },
        { label: "Open Server Log Folder", click: () => void shell.openPath(dirname(server.logFile)) },
        { label: "Open Data Folder", click: () => void shell.openPath(app.getPath("userData")) },
      ],
    };
  }

  // Builds the menu anew at each opening, so it shows the current state of the key without
  // `rebuildMenu`.
  const openTestMenu = (window: BaseWindow) => Menu.buildFromTemplate([testMenu()]).popup({ window });

  return { tellOfDamage, testMenu, openTestMenu };
}
