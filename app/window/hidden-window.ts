import { BrowserWindow, type Session, session } from "electron";
import { keepAside } from "./open-windows.ts";

/**
 * Opens a page that nobody sees and that has no way to reach the person: no dialogs, popups, sounds or permissions. The caller
 * destroys the window.
 */
export function openHiddenWindow({ partition, width, height }: { partition: string; width: number; height: number }) {
  session.fromPartition(partition).setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  const window = new BrowserWindow({
    show: false,
    width,
    height,
    useContentSize: true,
    webPreferences: {
      partition,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: false,
      disableDialogs: true,
    },
  });
  keepAside(window);
  const { webContents } = window;
  webContents.setAudioMuted(true);
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  // Nobody is there to be asked whether the page may be left.
  webContents.on("will-prevent-unload", (event) => event.preventDefault());
  return {
    window,
    webContents,
    /** Settles when the page has loaded, also one that was led on to another address, and rejects when it cannot. */
    async load(url: string) {
      try {
        await webContents.loadURL(url);
      } catch (error) {
        // The page has sent itself on to another address: that one is what a person would see.
        if (!/ERR_ABORTED/.test((error as Error).message)) throw error;
        if (webContents.isLoading()) await new Promise<void>((done) => webContents.once("did-stop-loading", () => done()));
      }
    },
  };
}

/** Keeps the pages of a partition from saving files; gives the way to let them again. */
export function refuseDownloads(browsing: Session, onRefused: () => void = () => {}) {
  const refuse = (event: { preventDefault: () => void }) => {
    event.preventDefault();
    onRefused();
  };
  browsing.on("will-download", refuse);
  return () => browsing.off("will-download", refuse);
}
