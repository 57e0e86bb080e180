import { EventEmitter } from "node:events";

/** Registry of the application's handlers for page messages. Each event contains its sender. */
export class IpcMain<Event> extends EventEmitter {
  // biome-ignore lint/suspicious/noExplicitAny: payloads are checked by the shell's handlers
  #handlers = new Map<string, (event: Event, ...args: any[]) => unknown>();

  // biome-ignore lint/suspicious/noExplicitAny: as above
  handle(channel: string, handler: (event: Event, ...args: any[]) => unknown) {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.#handlers.set(channel, handler);
  }

  async answer(channel: string, event: Event, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  }
}
