import { app, type BaseWindow, dialog } from "electron";
import { openWindows } from "./window/open-windows.ts";

const QUIT_HOLD = 5_000;
/** Timeout in ms for the `last` stops. They only release ports and files, which the next start may need immediately. */
const LAST_HOLD = 1_500;

/** Registers this application for `velmo://` links. Only the installed, released application may do that. */
export function registerReturnLinks(separate: boolean) {
  if (!app.isPackaged || separate) {
    console.log(`[velmo] velmo:// links not registered (packaged=${app.isPackaged}, separate=${separate})`);
    return;
  }
  try {
    console.log(`[velmo] velmo:// links registered: ${app.setAsDefaultProtocolClient("velmo")}`);
  } catch (error) {
    console.warn("[velmo] could not register velmo:// links:", error);
  }
}

export function bringWindowForward(window: BaseWindow | null) {
  const what = window ? `window ${window.id}, minimized=${window.isMinimized()}` : "no window";
  console.log(`[velmo] bring window forward: ${what}`);
  if (!window) return;
  if (window.isMinimized()) window.restore();
  window.show();
  if (process.platform !== "win32") {
    window.focus();
    return;
  }
  // Windows doesn't let a background process take the focus, unless its window is briefly always on top.
  window.setAlwaysOnTop(true);
  window.focus();
  setTimeout(() => {
    if (!window.isDestroyed()) window.setAlwaysOnTop(false);
  }, 300);
}

/**
 * Shows the error and quits. Otherwise a start that fails before the first window leaves an invisible process, whose lock blocks every
 * later start.
 */
export function showStartErrorAndQuit(error: unknown) {
  console.error("[velmo] start failed:", error);
  process.exitCode = 1;
  dialog.showErrorBox(`${app.name} could not start`, error instanceof Error ? error.message : String(error));
  app.quit();
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

type Stop = () => unknown;
export type Endings = {
  /** Whether the application may quit now. Asks the person if something would be lost. */
  mayEnd?: () => Promise<boolean>;
  /** Functions that stop running work. Quitting waits for them, 5 seconds at most. */
  first: Stop[];
  /** Functions that stop what open windows may still need. They run after the last window has closed, with a short timeout. */
  last: Stop[];
};

/** Whether a quit was requested and not cancelled. */
let quitting = false;
export const isQuitting = () => quitting;

type AtWork = {
  /** Whether a task is working. */
  tasks: () => boolean;
  /** Whether the window has open terminals on servers. They end with the window. */
  hasTerminals: () => boolean;
  /** Returns the names of the servers on which a program is running in these terminals. */
  busyServers: () => Promise<string[]>;
};

/**
 * Asks for confirmation before a window closes while a program runs in one of its server terminals, or while a task works and this is the
 * last window. Except on macOS, closing the last window quits the application, and a single key is enough for that. An explicit quit isn't
 * confirmed here.
 */
export function askBeforeClosing(window: BaseWindow, { tasks, hasTerminals, busyServers }: AtWork) {
  let asking = false;
  let agreed = false;
  const stopsTasks = () => process.platform !== "darwin" && openWindows().length === 1 && tasks();

  async function mayClose(): Promise<boolean> {
    const servers = hasTerminals() ? await busyServers() : [];
    const stops = stopsTasks();
    if (window.isDestroyed() || !(stops || servers.length)) return true;
    const ends =
      servers.length > 0 && `Something is still running in a terminal on ${servers.join(" and ")}. Closing the window ends it.`;
    const { response } = await dialog.showMessageBox(window, {
      message: stops ? "Close Velmo while a task is working?" : "Close the window while something is running?",
      detail: [stops && "This is the last window. Closing it stops the task where it is.", ends].filter(Boolean).join("\n\n"),
      buttons: stops ? ["Keep Velmo open", "Close Velmo"] : ["Keep it open", "Close window"],
      cancelId: 0,
      defaultId: 0,
      noLink: true,
    });
    return response === 1;
  }
  async function ask() {
    // The window may have been closed by other means.
    if (asking || window.isDestroyed()) return;
    asking = true;
    agreed = await mayClose().finally(() => {
      asking = false;
    });
    if (agreed && !window.isDestroyed()) window.close();
  }
  window.on("close", (event) => {
    if (quitting || agreed || !(stopsTasks() || hasTerminals())) return;
    event.preventDefault();
    setImmediate(ask);
  });
}

let runAfterQuit: (() => void) | null = null;

/**
 * Quits the application and runs `last` at the very end, when the next start can get the single-instance lock. If the person cancels the
 * quit, `last` is forgotten.
 */
export function quitThen(last: () => void) {
  runAfterQuit = last;
  app.quit();
}

/**
 * Stops everything in order, however the quit was requested. A stop function that fails or hangs doesn't prevent the others from running.
 */
export function stopInOrder(endings: Endings) {
  const { first, last } = endings;
  const ask = (stops: Stop[]) =>
    Promise.allSettled(
      stops.map(async (stop) => {
        await stop();
      }),
    );
  let stopped = false;
  let asking = false;
  app.on("before-quit", (event) => {
    if (stopped) return;
    event.preventDefault();
    quitting = true;
    if (!endings.mayEnd) return stopFirst();
    if (asking) return;
    asking = true;
    void endings
      .mayEnd()
      .catch(() => true)
      .then((may) => {
        asking = false;
        if (may) return stopFirst();
        runAfterQuit = null;
        quitting = false;
      });
  });
  function stopFirst() {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise((resolve) => {
      timer = setTimeout(resolve, QUIT_HOLD);
    });
    void Promise.race([ask(first), late]).then(() => {
      clearTimeout(timer);
      // Each quit request has a timeout of its own. The first one to finish quits the application.
      if (stopped) return;
      stopped = true;
      app.quit();
    });
  }
  app.on("will-quit", (event) => {
    event.preventDefault();
    void Promise.race([ask(last), pause(LAST_HOLD)]).then(() => {
      const work = runAfterQuit;
      runAfterQuit = null;
      if (!work) return leave();
      app.releaseSingleInstanceLock();
      // A process that `work` starts may need a moment.
      setImmediate(leave);
      work();
    });
  });
  const leave = () => app.exit(Number(process.exitCode ?? 0));
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => app.quit());
}
