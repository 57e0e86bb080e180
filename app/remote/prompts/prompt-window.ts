import { type BaseWindow, ipcMain, type WebContents } from "electron";
import { openPrompt } from "../../window/prompt.ts";

type Prompt = {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** HTML of the page. Its `style` element must be empty, and it must define `render`, which receives `words`. */
  page: string;
  words: object;
  /** Preload script, and the IPC channel on which it sends the answer. */
  preload: string;
  channel: string;
  parent: BaseWindow | null;
  /** Closes the window. */
  signal?: AbortSignal;
};

/**
 * Shows a small prompt window for secrets that must not enter a chat. Resolves with the page's answer, or with null if the window was
 * closed or couldn't be shown. Never rejects. The caller validates the answer and makes sure that only one prompt is open.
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
    let open = true;
    function finish(answer: unknown) {
      if (!open) return;
      open = false;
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
