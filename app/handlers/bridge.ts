/** The main process's side of the bridge: registers handlers on its channels, and checks who may call them. */
import { app, type BaseWindow, ipcMain, type WebContents, type WebFrameMain } from "electron";
import type { AnswerOf, PayloadOf, RequestChannel, SendChannel } from "../bridge/channels.ts";
import type { Windows } from "../window/main-window.ts";
import { isStudioSender } from "../window/navigation-policy.ts";
import { offlinePage } from "../window/offline.ts";
import { openWindows } from "../window/open-windows.ts";
import { appSenderCheck, isOfflinePageSender } from "./sender-check.ts";

/** A message with its sender: the page, and the frame in it. */
export type Message = { sender: WebContents; senderFrame: WebFrameMain | null };
/** A message from a window's studio page. */
export type StudioMessage = Message & { window: BaseWindow };

type Answering<Channel extends RequestChannel, From> = (
  message: From,
  payload: PayloadOf<Channel>,
) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>;
type Acting<Channel extends SendChannel, From> = (message: From, payload: PayloadOf<Channel>) => void;

/**
 * Creates the functions that register handlers. A page's data is never trusted: the fields of a payload are `unknown`, and a missing
 * payload becomes an empty object.
 */
export function createBridge({ windows, uiUrl, folder }: { windows: Windows; uiUrl: string; folder: string }) {
  const ipcSender = appSenderCheck(app.isPackaged, uiUrl);
  const showing = (page: WebContents) => openWindows().find((window) => windows.homeView(window)?.webContents === page);

  /** Returns the window that shows the sending page, or else the first open window. */
  const senderWindow = ({ sender }: Message) => showing(sender) ?? openWindows()[0] ?? null;

  /** Returns the window whose studio page sent the message, or null for any other sender. */
  function studioWindow(message: Message): BaseWindow | null {
    const window = senderWindow(message);
    return window && isStudioSender(message, windows.homeView(window), uiUrl) ? window : null;
  }

  /** Handles requests from any page of the application. */
  function handleFromApp<Channel extends RequestChannel>(channel: Channel, handler: Answering<Channel, Message>) {
    ipcMain.handle(channel, (message, payload) => {
      ipcSender.assert(message);
      return handler(message, payload ?? {});
    });
  }

  /** Handles one-way messages from any page of the application, and from other senders that `alsoFrom` accepts. */
  function onFromApp<Channel extends SendChannel>(
    channel: Channel,
    handler: Acting<Channel, Message>,
    alsoFrom?: (message: Message) => boolean,
  ) {
    ipcMain.on(channel, (message, payload) => {
      if (alsoFrom?.(message) || ipcSender.allows(message)) handler(message, payload ?? {});
    });
  }

  return {
    senderWindow,
    studioWindow,
    handleFromApp,
    onFromApp,
    /**
     * Handles requests from a window's studio page. Other pages of the application get `refused`, all other senders the error "Not
     * allowed.".
     */
    handleFromStudio<Channel extends RequestChannel>(
      channel: Channel,
      handler: Answering<Channel, StudioMessage>,
      refused?: AnswerOf<Channel>,
    ) {
      ipcMain.handle(channel, ({ sender, senderFrame }, payload) => {
        const message = { sender, senderFrame };
        const isApp = ipcSender.allows(message);
        const window = isApp ? studioWindow(message) : null;
        if (window) return handler({ ...message, window }, payload ?? {});
        if (refused === undefined || !isApp) throw new Error("Not allowed.");
        return refused;
      });
    },
    /** Handles one-way messages from a window's studio page. Messages from other senders are dropped. */
    onFromStudio<Channel extends SendChannel>(channel: Channel, handler: Acting<Channel, StudioMessage>) {
      onFromApp(channel, ({ sender, senderFrame }, payload) => {
        const window = studioWindow({ sender, senderFrame });
        if (window) handler({ sender, senderFrame, window }, payload);
      });
    },
    /** Whether the message comes from the offline page in a window's home view. */
    fromOfflinePage: (message: Message) =>
      showing(message.sender) !== undefined && isOfflinePageSender(message, offlinePage(folder)),
    /** Loads a URL in the window's home view. Load errors are reported by the page's events. */
    loadHome(window: BaseWindow | null, url: string) {
      const page = windows.homeView(window)?.webContents;
      if (page && !page.isDestroyed()) void page.loadURL(url).catch(() => {});
    },
    createWindow: windows.createWindow,
    coworkersPageUrl: windows.coworkersPageUrl,
    uiUrl,
    primaryWindow: windows.primaryWindow,
    notifyStudios: windows.notifyStudios,
    sendToStudio: windows.sendToStudio,
  };
}

export type Bridge = ReturnType<typeof createBridge>;
