import { type BaseWindow, ipcMain, type WebContents } from "electron";
import { openPrompt } from "../../window/prompt.ts";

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
export function askInWindow({ channel, parent, signal, ...prompt }: Prompt): Promise<unknown> {
  return new Promise((resolve) => {
    const above = parent && !parent.isDestroyed() ? parent : null;
    const { window, shown } = openPrompt({ ...prompt, above });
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
    shown.catch((error) => {
      if (open) console.error(`[velmo] could not show the ${prompt.title.toLowerCase()} window:`, (error as Error).message);
      finish(null);
    });
  });
}
