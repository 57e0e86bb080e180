/**
 * Replacement for the part of Electron that the application uses, based on an installed Chromium. The build resolves "electron" to this
 * file.
 */
import { registerScheme } from "./addresses.ts";
import { app } from "./app.ts";
import "./desktop-clipboard.ts";
import { errorBoxClosed } from "./dialog.ts";
import { session } from "./session.ts";

export { app } from "./app.ts";
export { clipboard } from "./clipboard.ts";
export type { ContextMenuParams } from "./context-menu-params.ts";
export { dialog, type MessageBoxOptions } from "./dialog.ts";
export type { DownloadItem } from "./downloads.ts";
export { WebFrameMain } from "./frame.ts";
export { Menu, MenuItem, type MenuItemConstructorOptions } from "./menu.ts";
export { NativeImage, nativeImage } from "./native-image.ts";
export { net } from "./net.ts";
export { ipcMain } from "./page-bridge.ts";
export { safeStorage } from "./safe-storage.ts";
export { screen } from "./screen.ts";
export { Session, session } from "./session.ts";
export { shell } from "./shell.ts";
export { WebContents, webContents } from "./web-contents.ts";
export { type Rectangle, WebContentsView } from "./web-contents-view.ts";
export { BaseWindow, BrowserWindow } from "./window.ts";

/**
 * Schemes are registered for the whole application, while `handle` is the one of the default
 * session.
 */
export const protocol = {
  registerSchemesAsPrivileged(schemes: { scheme: string; privileges?: object }[]) {
    // Checked before the loop, so a late call registers none of its schemes. Of each entry, just
    // the name is passed on; `privileges` has no effect here.
    if (app.isReady()) throw new Error("protocol.registerSchemesAsPrivileged should be called before app is ready");
    for (const { scheme } of schemes) registerScheme(scheme);
  },
  handle: session.defaultSession.protocol.handle,
};

// Assigned here so that `app` can reach the function without an import of `dialog.ts`, which
// itself imports `app.ts`.
app.errorBoxClosed = errorBoxClosed;
