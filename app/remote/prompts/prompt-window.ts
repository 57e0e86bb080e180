import { app, type BaseWindow, BrowserWindow, ipcMain, type WebContents } from "electron";
import STYLE from "./prompt.css?raw";

/** A question that nobody answers in this time ends unanswered. */
export const PROMPT_TIMEOUT_MS = 600_000;

type Prompt = {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** The page's HTML, with an empty style; it offers `render`, which takes the words as plain data. */
  page: string;
  words: object;
  /** The bridge script, and the one channel on which it answers. */
  preload: string;
  channel: string;
  parent: BaseWindow | null;
  /** Takes the question back. */
  signal?: AbortSignal;
};

/**
 * Asks in a small window of the application's own, for what must pass through no chat. Gives what the window's page sent, or
 * null when it was closed, took too long or could not be shown. It never rejects; the caller checks the answer and sees to it
 * that only one such window is open.
 */
export function askInWindow({ title, page, words, preload, channel, parent, signal, ...size }: Prompt): Promise<unknown> {
  return new Promise((resolve) => {
    const above = parent && !parent.isDestroyed() ? parent : null;
    const window = new BrowserWindow({
      ...size,
      useContentSize: true,
      title,
      show: false,
      alwaysOnTop: true,
      autoHideMenuBar: true,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      ...(above && { parent: above, modal: true }),
      // The studio's own partition, whose windows are always ones that a person can see.
      webPreferences: { preload, partition: "persist:velmo", sandbox: true, contextIsolation: true, nodeIntegration: false },
    });
    const { webContents } = window;
    const answered = ({ sender }: { sender: WebContents }, answer: unknown) => {
      if (sender === webContents) finish(answer);
    };
    const closed = () => finish(null);
    const timer = setTimeout(closed, PROMPT_TIMEOUT_MS);
    let open = true;
    function finish(answer: unknown) {
      if (!open) return;
      open = false;
      clearTimeout(timer);
      ipcMain.removeListener(channel, answered);
      above?.removeListener("closed", closed);
      signal?.removeEventListener("abort", closed);
      if (!window.isDestroyed()) window.destroy();
      resolve(answer ?? null);
    }

    ipcMain.on(channel, answered);
    window.once("closed", closed);
    above?.once("closed", closed);
    signal?.addEventListener("abort", closed, { once: true });
    window.setMenuBarVisibility(false);
    webContents.on("will-navigate", (event) => event.preventDefault());
    webContents.setWindowOpenHandler(() => ({ action: "deny" }));

    async function show() {
      const html = page.replace("<style></style>", () => `<style>${STYLE}</style>`);
      await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
      await webContents.executeJavaScript(`render(${JSON.stringify(words)})`);
      if (!open || window.isDestroyed()) return;
      window.show();
      window.focus();
      if (process.platform === "darwin") app.focus({ steal: true });
      else window.flashFrame(true);
    }
    show().catch((error) => {
      if (open) console.error(`[velmo] could not show the ${title.toLowerCase()} window:`, (error as Error).message);
      finish(null);
    });
  });
}
