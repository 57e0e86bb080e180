import { app, type BaseWindow, dialog } from "electron";
import { openWindows } from "./window/open-windows.ts";

const QUIT_HOLD = 5_000;
/** What is asked last only has to let go of its ports and files, which the next start may want at once. */
const LAST_HOLD = 1_500;

/** Makes this application the system's handler of `velmo://` links. Only the installed, released one may be. */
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

export function bringForward(window: BaseWindow | null) {
  const what = window ? `window ${window.id}, minimized=${window.isMinimized()}` : "no window";
  console.log(`[velmo] bring window forward: ${what}`);
  if (!window) return;
  if (window.isMinimized()) window.restore();
  window.show();
  if (process.platform !== "win32") {
    window.focus();
    return;
  }
  // Windows keeps a background process behind the one in use, unless its window is briefly topmost.
  window.setAlwaysOnTop(true);
  window.focus();
  setTimeout(() => {
    if (!window.isDestroyed()) window.setAlwaysOnTop(false);
  }, 300);
}

/** A start that fails before the first window would leave nothing to see and a lock that keeps every later start out. */
export function giveUpStart(error: unknown) {
  console.error("[velmo] start failed:", error);
  process.exitCode = 1;
  dialog.showErrorBox(`${app.name} could not start`, error instanceof Error ? error.message : String(error));
  app.quit();
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

type Stop = () => unknown;
export type Endings = {
  /** Whether the application may end now; asks the person when something would be lost. */
  mayEnd?: () => Promise<boolean>;
  /** Running work. Every quit request asks it to stop and is held, 5 seconds at most, until it has. */
  first: Stop[];
  /** What open windows may still need: asked to stop when the last one has closed, and given a moment for it. */
  last: Stop[];
};

/** Somebody asked for the application's end, and nobody has refused it. */
let quitting = false;
export const isQuitting = () => quitting;

type AtWork = {
  /** Whether a task works. */
  tasks: () => boolean;
  /** Whether the window has terminals open on servers, which end with it. */
  hasTerminals: () => boolean;
  /** The servers on which something runs in them. */
  busyServers: () => Promise<string[]>;
};

/**
 * The last window takes the application with it, except on a Mac, and a single key closes it: while a task is at work, or
 * something runs in a terminal of the window, the person is asked first. Whoever quits means it.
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
    // Closed from outside, it is gone already.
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

let afterwards: (() => void) | null = null;

/** Ends the application and does this last, when the next start finds it gone; forgotten when the person chooses to stay. */
export function quitThen(last: () => void) {
  afterwards = last;
  app.quit();
}

/** Takes the application down in order, whoever asks for it. No stop that fails or hangs keeps another from being asked. */
export function endInOrder(endings: Endings) {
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
        afterwards = null;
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
      // Each request waited by itself; the first wait to end lets the application go.
      if (stopped) return;
      stopped = true;
      app.quit();
    });
  }
  app.on("will-quit", (event) => {
    event.preventDefault();
    void Promise.race([ask(last), pause(LAST_HOLD)]).then(() => {
      const work = afterwards;
      afterwards = null;
      if (!work) return leave();
      app.releaseSingleInstanceLock();
      // What it starts may need a moment to begin.
      setImmediate(leave);
      work();
    });
  });
  const leave = () => app.exit(Number(process.exitCode ?? 0));
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => app.quit());
}
