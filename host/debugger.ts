import { EventEmitter } from "node:events";
import { Preventable } from "./app.ts";
import type { Answer, Command, DevToolsEvent, Params } from "./devtools.ts";

type Send = <Name extends Command>(method: Name, params?: Params<Name>) => Promise<Answer<Name>>;

/** A DevTools session of a page, for callers that speak the protocol themselves. */
export class Debugger extends EventEmitter {
  #send: Send;
  #attached = false;

  constructor(send: Send) {
    super();
    this.#send = send;
  }
  attach(_version?: string) {
    if (this.#attached) throw new Error("Another debugger is already attached to the target.");
    this.#attached = true;
  }
  detach() {
    if (!this.#attached) return;
    this.#attached = false;
    this.emit("detach", new Preventable(), "target closed");
  }
  isAttached = () => this.#attached;
  // The shell's own type, Electron's, knows neither the methods nor their answers.
  // biome-ignore lint/suspicious/noExplicitAny: callers read the fields of the method that they name
  sendCommand(method: string, params?: any): Promise<any> {
    if (!this.#attached) return Promise.reject(new Error("No target available"));
    return this.#send(method as Command, params);
  }
  /** Passes on what Chromium tells of the page. */
  tell({ method, params }: DevToolsEvent) {
    if (this.#attached) this.emit("message", new Preventable(), method, params, "");
  }
}
