import { EventEmitter } from "node:events";
import type { WebContents, WebFrameMain } from "./web-contents.ts";

export type IpcMainEvent = { sender: WebContents; senderFrame: WebFrameMain | null; returnValue: unknown };
// biome-ignore lint/suspicious/noExplicitAny: payloads are checked by the shell's handlers
type Handler = (event: IpcMainEvent, ...args: any[]) => unknown;

class IpcMain extends EventEmitter {
  #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler) {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string) {
    this.#handlers.delete(channel);
  }

  async answer(channel: string, event: IpcMainEvent, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  }
}

export const ipcMain = new IpcMain();
