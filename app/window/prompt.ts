import { app, type BaseWindow, BrowserWindow } from "electron";
import STYLE from "./prompt.css?raw";

type Prompt = {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor?: string;
  /** The page's HTML, with an empty style for the looks of all of them; it offers `render`, which takes the words as plain data. */
  page: string;
  words: object;
  /** The window that it belongs to and holds back meanwhile. */
  above?: BaseWindow | null;
  /** It asks nothing: whatever the person works with stays in front of it. */
  tells?: boolean;
  preload?: string;
};

/**
 * Opens a small window of the application's own, before all others while it asks something. The page can go nowhere. Whoever opens it
 * listens for the answer and destroys it; `shown` fails when it could not be shown.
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
      // The studio's own partition, whose windows are always ones that a person can see.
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
