/** The shell's side of the bridge: how a handler is registered on a channel of the table, and who may call it. */
import { app, type BaseWindow, ipcMain, type WebContents, type WebFrameMain } from "electron";
import type { AnswerOf, PayloadOf, RequestChannel, SendChannel } from "../bridge/channels.ts";
import type { Windows } from "../window/main-window.ts";
import { isStudioSender } from "../window/navigation-policy.ts";
import { offlinePage } from "../window/offline.ts";
import { openWindows } from "../window/open-windows.ts";
import { appSenderCheck, isOfflinePageSender } from "./sender-check.ts";

/** A message as it arrived: the sending page, and the frame of it that spoke. */
export type Message = { sender: WebContents; senderFrame: WebFrameMain | null };
/** A message that a window's studio page sent; `window` is that window. */
export type StudioMessage = Message & { window: BaseWindow };

type Answering<Channel extends RequestChannel, From> = (
  message: From,
  payload: PayloadOf<Channel>,
) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>;
type Acting<Channel extends SendChannel, From> = (message: From, payload: PayloadOf<Channel>) => void;

/**
 * Registers handlers on the channels of the table. What a page sends is never trusted: a payload's fields are `unknown`,
 * and an absent payload arrives as an empty record.
 */
export function createBridge({ windows, uiUrl, folder }: { windows: Windows; uiUrl: string; folder: string }) {
  const ipcSender = appSenderCheck(app.isPackaged, uiUrl);
  const showing = (page: WebContents) => openWindows().find((window) => windows.homeView(window)?.webContents === page);

  /** The window that shows the sending page, else the first one open. */
  const senderWindow = ({ sender }: Message) => showing(sender) ?? openWindows()[0] ?? null;

  /** The window whose studio page sent the message; null for every other sender. */
  function studioWindow(message: Message): BaseWindow | null {
    const window = senderWindow(message);
    return window && isStudioSender(message, windows.homeView(window), uiUrl) ? window : null;
  }

  /** Answers requests from any page of the application. */
  function handleFromApp<Channel extends RequestChannel>(channel: Channel, handler: Answering<Channel, Message>) {
    ipcMain.handle(channel, (message, payload) => {
      ipcSender.assert(message);
      return handler(message, payload ?? {});
    });
  }

  /** Acts on one-way messages from any page of the application, and from the one other kind of sender that `alsoFrom` accepts. */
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
    /** Answers requests from a window's studio page. Other callers get the answer `refused`, or hear only "Not allowed.". */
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
    /** Acts on one-way messages from a window's studio page; all others are dropped. */
    onFromStudio<Channel extends SendChannel>(channel: Channel, handler: Acting<Channel, StudioMessage>) {
      onFromApp(channel, ({ sender, senderFrame }, payload) => {
        const window = studioWindow({ sender, senderFrame });
        if (window) handler({ sender, senderFrame, window }, payload);
      });
    },
    /** Whether the offline page, shown in a window's home view, sent the message. */
    fromOfflinePage: (message: Message) =>
      showing(message.sender) !== undefined && isOfflinePageSender(message, offlinePage(folder)),
    /** Shows an address in the window's home view; a load that fails reports itself through the page's events. */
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
