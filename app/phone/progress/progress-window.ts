import type { BaseWindow } from "electron";
import { openPrompt } from "../../window/prompt.ts";
import PAGE from "./progress.html?raw";

/** The page reports a click on Stop by navigating to this URL. The navigation is intercepted, and the domain doesn't exist. */
const STOP_URL = "https://phone-setup.velmo.invalid/stop";
/** Maximum number of log lines that a reopened window shows. */
const MAX_LINES = 1_000;

export type Progress = {
  /** Adds a line to the log. */
  say: (line: string) => void;
  /** Sets the window's heading to the current step. */
  step: (line: string) => void;
  /** Focuses the window. Reopens it if the person has closed it: the operation continues without the window. */
  show: () => void;
  /** Hides the Stop button, because the operation has ended. */
  ended: () => void;
  close: () => void;
};

/** `onStop` is called when the person clicks Stop. Without it, the window has no such button. */
export function openProgressWindow(parent: BaseWindow | null, title: string, onStop?: () => void): Progress {
  let stopUrl = onStop ? STOP_URL : null;
  let heading = "Starting…";
  let lines: string[] = [];
  let open: ReturnType<typeof openPrompt> | null = null;

  function show() {
    if (open && !open.window.isDestroyed()) return open.window.focus();
    open = openPrompt({
      title,
      width: 660,
      height: 420,
      minWidth: 420,
      minHeight: 240,
      backgroundColor: "#fafaf8",
      above: parent?.isDestroyed() ? null : parent,
      tells: true,
      page: PAGE,
      words: { title, heading, said: lines, stopUrl },
    });
    open.window.webContents.on("will-navigate", ({ url }) => {
      if (url === STOP_URL) onStop?.();
    });
    open.shown.catch(() => {});
  }
  async function tell(said: string[]) {
    if (!open) return;
    const { window, shown } = open;
    const words = { title, heading, said, stopUrl };
    // Wait for the page to load. If the window was closed, the next one gets all lines.
    await shown.then(() => window.webContents.executeJavaScript(`render(${JSON.stringify(words)})`)).catch(() => {});
  }
  show();
  return {
    say(line) {
      lines = [...lines.slice(1 - MAX_LINES), line];
      void tell([line]);
    },
    step(line) {
      heading = line;
      void tell([]);
    },
    show,
    ended() {
      stopUrl = null;
      void tell([]);
    },
    close() {
      if (open && !open.window.isDestroyed()) open.window.destroy();
      open = null;
    },
  };
}
