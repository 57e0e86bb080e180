import { EventEmitter } from "node:events";
import { Preventable } from "./app.ts";
import type { Command, DevToolsEvent, Params, ProtocolResult } from "./devtools.ts";

type Send = <Name extends Command>(method: Name, params?: Params<Name>, sessionId?: string) => Promise<ProtocolResult<Name>>;

/** A DevTools session of a page, for callers that speak the protocol themselves. */
export class Debugger extends EventEmitter {
  #send: Send;
  #attached = false;
  /** The frames with a process of their own, by their session, and the session that each was announced on. */
  #frames = new Map<string, { params: object; on: string }>();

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
  sendCommand(method: string, params?: any, sessionId = ""): Promise<any> {
    if (!this.#attached) return Promise.reject(new Error("No target available"));
    if (method !== "Target.setAutoAttach") return this.#send(method as Command, params, sessionId || undefined);
    // The host follows a page's frames anyhow; whoever asks for that hears of those that are there.
    for (const { params, on } of [...this.#frames.values()]) {
      if (on === sessionId) this.emit("message", new Preventable(), "Target.attachedToTarget", params, on);
    }
    return Promise.resolve({});
  }
  /** Passes on what Chromium tells of the page, or of a frame of it that has a session of its own. */
  tell({ method, params }: DevToolsEvent, sessionId: string) {
    if (method === "Target.attachedToTarget") this.#frames.set(params.sessionId, { params, on: sessionId });
    if (method === "Target.detachedFromTarget") this.#frames.delete(params.sessionId);
    if (this.#attached) this.emit("message", new Preventable(), method, params, sessionId);
  }
}
