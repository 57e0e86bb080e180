/*
 * Builds the application menu as plain data and then turns it into an Electron menu. Page commands
 * find their target at click time: Electron passes the active window, and `page` takes a
 * BrowserWindow's own page, else the window's home view, else the active tab. Where none exists,
 * the command does nothing. On macOS an application menu goes in front, and quitting and the
 * update check move there from File and Help.
 */
import { app, type BaseWindow, BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import type { Windows } from "./main-window.ts";
import { openExternal } from "./navigation-guards.ts";
import type { ZoomController } from "./zoom.ts";

type Collaborators = {
  windows: Windows;
  zoom: Pick<ZoomController, "zoomIn" | "zoomOut" | "reset">;
  /**
   * Address that New Task loads in the home view.
   */
  uiUrl: string;
  appUrl: string;
  /** Items of the File menu for the agent's phone. */
  phoneItems: MenuItemConstructorOptions[];
  /**
   * The menu discards the result, so failures have to be handled inside the function.
   */
  checkForUpdate: (options: { userInitiated: boolean }) => unknown;
  /** The menu of the test flavour's server; null in all other builds. */
  testMenu: (() => MenuItemConstructorOptions) | null;
  /**
   * Defaults to the running system. Passing "darwin" or "win32" yields that layout on any host.
   */
  platform?: NodeJS.Platform;
};

/** Creates the application menu: commands of the native application, not of the studio page. */
export function menuTemplate({
  windows,
  zoom,
  uiUrl,
  appUrl,
  phoneItems,
  checkForUpdate,
  testMenu,
  platform = process.platform,
}: Collaborators) {
  const mac = platform === "darwin";
  /** Returns the page of the active window, which may be a popup. */
  const page = (window: BaseWindow | undefined) =>
    window instanceof BrowserWindow ? window.webContents : (windows.homeView(window) ?? windows.activeTabView())?.webContents;
  const separator: MenuItemConstructorOptions = { type: "separator" };
  const site = (label: string, path: string): MenuItemConstructorOptions => ({
    label,
    // `openExternal` resolves to false instead of rejecting, so dropping its promise leaves no
    // unhandled error.
    click: () => void openExternal(appUrl + path),
  });

  // Shared by both layouts but inserted once: after About on macOS, in Help elsewhere.
  const updates: MenuItemConstructorOptions = {
    label: "Check for Updates…",
    click: () => void checkForUpdate({ userInitiated: true }),
  };

  /**
   * Without a shortcut: a person who closes tabs with Ctrl+W easily presses it once too often, and closing the last window quits the
   * application.
   */
  const closeWindow: MenuItemConstructorOptions = { label: "Close Window", click: (_item, window) => window?.close() };

  const template: MenuItemConstructorOptions[] = [
    {
      label: "File",
      submenu: [
        { label: "Reload", accelerator: "CmdOrCtrl+R", click: (_item, window) => page(window)?.reload() },
        { label: "Hard Reload", accelerator: "CmdOrCtrl+Shift+R", click: (_item, window) => page(window)?.reloadIgnoringCache() },
        separator,
        ...phoneItems,
        separator,
        { role: mac ? "close" : "quit" },
      ],
    },
    { role: "editMenu" },
    {
      label: "View",
      submenu: [
        {
          label: "New Task",
          accelerator: "CmdOrCtrl+N",
          // Unlike `page`, this has no fallback to the active tab: the studio must not replace a
          // tab's content. Without a home view the whole chain is skipped. Load errors are dropped
          // here because the page's own events report them.
          click: (_item, window) =>
            void windows
              .homeView(window)
              ?.webContents.loadURL(uiUrl)
              .catch(() => {}),
        },
        { label: "Back", accelerator: "CmdOrCtrl+[", click: (_item, window) => page(window)?.navigationHistory.goBack() },
        { label: "Forward", accelerator: "CmdOrCtrl+]", click: (_item, window) => page(window)?.navigationHistory.goForward() },
        separator,
        { role: "togglefullscreen" },
        separator,
        { label: "Reset Zoom (100%)", accelerator: "CmdOrCtrl+0", click: () => void zoom.reset() },
        { label: "Zoom In", accelerator: "CmdOrCtrl+=", click: () => void zoom.zoomIn() },
        { label: "Zoom Out", accelerator: "CmdOrCtrl+-", click: () => void zoom.zoomOut() },
        ...(app.isPackaged
          ? []
          : [
              separator,
              {
                label: "Toggle Developer Tools",
                accelerator: mac ? "Alt+Command+I" : "Ctrl+Shift+I",
                // The parameter types are written out because TypeScript doesn't infer them from
                // the template's type inside a spread conditional.
                click: (_item: unknown, window: BaseWindow | undefined) => page(window)?.toggleDevTools(),
              },
            ]),
      ],
    },
    mac ? { role: "windowMenu" } : { label: "Window", submenu: [{ role: "minimize" }, { role: "zoom" }, closeWindow] },
    ...(testMenu ? [testMenu()] : []),
    {
      role: "help",
      label: "Help",
      submenu: [
        site("Help and Support", "/support/"),
        ...(mac ? [] : [updates]),
        separator,
        site("Open Velmo in Browser", ""),
        site("About Velmo", "/about"),
        site("Privacy Policy", "/privacy"),
        site("Terms of Service", "/terms"),
      ],
    },
  ];
  if (!mac) return template;
  // "-" marks a separator. `as const` keeps the literal types, so what remains after the "-" check
  // is a valid role.
  const standard = ["services", "-", "hide", "hideOthers", "unhide", "-", "quit"] as const;
  const rest = standard.map((role): MenuItemConstructorOptions => (role === "-" ? separator : { role }));
  const first: MenuItemConstructorOptions[] = [{ role: "about" }, updates, separator];
  // macOS uses the first entry as the application menu, so this one has to precede File.
  return [{ label: app.name, submenu: [...first, ...rest] }, ...template];
}

/**
 * Only builds the menu; the caller has to install it. `app.isPackaged` and `testMenu` are read
 * once here, not each time the menu opens.
 */
export const buildMenu = (collaborators: Collaborators) => Menu.buildFromTemplate(menuTemplate(collaborators));
