import { app, type BaseWindow, BrowserWindow } from "electron";
import STYLE from "./prompt.css?raw";

type Prompt = {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor?: string;
  /** The page's HTML with an empty `<style>` element for the shared styles. Its function `render` gets `words` as plain data. */
  page: string;
  words: object;
  /** Parent window, which is blocked while this one asks something. */
  above?: BaseWindow | null;
  /** The window only informs: it isn't modal and doesn't stay in front. */
  tells?: boolean;
  preload?: string;
};

/**
 * Opens a small window of the application, always on top if it asks something. Its page can't navigate. The caller handles the answer and
 * destroys the window. `shown` rejects if the page can't be shown.
 */
export function openPrompt({ page, words, above, tells = false, preload, ...options }: Prompt) {
  const window = new BrowserWindow({
    ...options,
    useContentSize: true,
    show: false,
    alwaysOnTop: !tells,
    autoHideMenuBar: true,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    ...(above && { parent: above, modal: !tells }),
    webPreferences: {
      ...(preload && { preload }),
      // The studio's partition, whose windows are always visible.
      partition: "persist:velmo",
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  });
  const { webContents } = window;
  window.setMenuBarVisibility(false);
  webContents.on("will-navigate", (event) => event.preventDefault());
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));

  async function show() {
    const html = page.replace("<style></style>", () => `<style>${STYLE}</style>`);
    await window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
    await webContents.executeJavaScript(`render(${JSON.stringify(words)})`);
    if (window.isDestroyed()) return;
    window.show();
    window.focus();
    if (tells) return;
    if (process.platform === "darwin") app.focus({ steal: true });
    else window.flashFrame(true);
  }
  return { window, shown: show() };
}
