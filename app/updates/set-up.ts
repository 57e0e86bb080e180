/*
 * Connects the updater to Electron and the operating system. It first determines whether something
 * keeps this installation from updating itself, then passes dialogs, quitting, signature checks
 * and the update library to `createUpdater` as functions, so that the updater can also run without
 * Electron. The caller gets the updater's methods and `keepCurrent`, which has to be called once
 * to start the regular checks.
 */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { app, dialog } from "electron";
import { envForWindowsTools, POWERSHELL } from "../common/commands.ts";
import { type Flavor, PRODUCTION_SERVER } from "../flavor.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { createUpdater } from "./updater.ts";
import { namesPublisher, verifyAuthenticode } from "./verify.ts";

const FIRST_CHECK = 6_000;
const BETWEEN_CHECKS = 24 * 60 * 60_000;

type Given = {
  flavor: Flavor;
  appUrl: string;
  windows: Windows;
  capture: (event: string, properties: Record<string, unknown>) => void;
  quitThen: (last: () => void) => void;
};

/**
 * Returns the first reason that applies, or null if there is none. A separate flavor that also
 * isn't packaged therefore gives "separate".
 */
function whyKept(flavor: Flavor) {
  if (flavor.separate) return "separate";
  if (!app.isPackaged) return "unpackaged";
  if ((process as { windowsStore?: boolean }).windowsStore) return "store";
  // Only Windows needs a publisher in the update settings, because the signature of an installer
  // is compared with that name. Other platforms get null here.
  return process.platform === "win32" && !namesPublisher(join(process.resourcesPath ?? "", "app-update.yml")) ? "unsigned" : null;
}

async function runPowerShell(script: string, env: Record<string, string>): Promise<string> {
  const args = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", script];
  // Variables of the caller win over those of the base environment. After 60 seconds the process
  // is killed and the promise rejects.
  const options = { env: { ...envForWindowsTools(), ...env }, timeout: 60_000, windowsHide: true };
  return (await promisify(execFile)(POWERSHELL, args, options)).stdout;
}

/** Creates the updater of this application, which checks for updates after the start and every day. */
export function setUpUpdates({ flavor, appUrl, windows, capture, quitThen }: Given) {
  const updater = createUpdater({
    kept: whyKept(flavor),
    appName: flavor.name,
    version: app.getVersion(),
    appUrl,
    packagedFor: PRODUCTION_SERVER,
    site: new URL(PRODUCTION_SERVER).hostname,
    program: process.env.APPIMAGE ?? null,
    // The library is loaded when the updater asks for it, not at the start of the application.
    getAutoUpdater: async () => (await import("electron-updater")).default.autoUpdater,
    async ask(question) {
      // Closing the dialog counts as the second button if the question has buttons. Without any
      // there is only the standard button, with index 0.
      const options = { ...question, noLink: true, defaultId: 0, cancelId: question.buttons ? 1 : 0 };
      const window = windows.primaryWindow();
      // With a window the dialog is attached to it. Without one it must still appear, so it is
      // shown on its own.
      const { response } = await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
      return response;
    },
    hasWindow: () => windows.primaryWindow() !== null,
    quit: () => app.quit(),
    // On macOS, the system's own updater waits until the application has ended.
    quitThen: process.platform === "darwin" ? (last) => last() : quitThen,
    onQuit: (last) => void app.once("quit", last),
    openExternal,
    capture,
    checkSignature: (publisherNames, file) => verifyAuthenticode({ file, publisherNames, runPowerShell }),
  });
  return {
    ...updater,
    /** Starts the checks, the first one shortly after the window opens. */
    keepCurrent() {
      const check = () => void updater.checkForUpdate({ userInitiated: false });
      // `unref` keeps the timers from holding the process open. The interval first fires after a
      // whole day, so the early check needs its own timer.
      setTimeout(check, FIRST_CHECK).unref();
      setInterval(check, BETWEEN_CHECKS).unref();
    },
  };
}
