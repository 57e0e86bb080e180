import { BrowserWindow, type Session, session } from "electron";
import { excludeWindow } from "./open-windows.ts";

/** Opens a page in a hidden window without dialogs, popups, sound and permissions. The caller must destroy the window. */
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
  excludeWindow(window);
  const { webContents } = window;
  webContents.setAudioMuted(true);
  // Without this, WebRTC connections would bypass the partition's proxy.
  webContents.setWebRTCIPHandlingPolicy("disable_non_proxied_udp");
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  // Skip the `beforeunload` dialog: there is no person to confirm it.
  webContents.on("will-prevent-unload", (event) => event.preventDefault());
  return {
    window,
    webContents,
    /** Resolves when the page has loaded, also after a client-side redirect. Rejects if it can't be loaded. */
    async load(url: string) {
      try {
        await webContents.loadURL(url);
      } catch (error) {
        // The page redirected itself. Wait for the new page, which is the one that a person would see.
        if (!/ERR_ABORTED/.test((error as Error).message)) throw error;
        if (webContents.isLoading()) await new Promise<void>((done) => webContents.once("did-stop-loading", () => done()));
      }
    },
  };
}

/** Blocks downloads in a partition. Returns a function that allows them again. */
export function refuseDownloads(browsing: Session, onRefused: () => void = () => {}) {
  const cancel = (event: { preventDefault: () => void }) => {
    event.preventDefault();
    onRefused();
  };
  browsing.on("will-download", cancel);
  return () => browsing.off("will-download", cancel);
}
