import { EventEmitter } from "node:events";
import { Preventable } from "./app.ts";
import type { Command, DevToolsEvent, Params, ProtocolResult } from "./devtools.ts";

type Send = <Name extends Command>(method: Name, params?: Params<Name>, sessionId?: string) => Promise<ProtocolResult<Name>>;

/** A page's DevTools session for callers that use the protocol directly. */
export class Debugger extends EventEmitter {
  #send: Send;
  #attached = false;
  /** Frames with processes of their own, by session, each with the session that announced it. */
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
  // Electron's type for this method is untyped, too.
  // biome-ignore lint/suspicious/noExplicitAny: callers read the fields of the method that they name
  sendCommand(method: string, params?: any, sessionId = ""): Promise<any> {
    if (!this.#attached) return Promise.reject(new Error("No target available"));
    if (method !== "Target.setAutoAttach") return this.#send(method as Command, params, sessionId || undefined);
    // The host is already attached to the page's frames. Emit the events for the existing ones.
    for (const { params, on } of [...this.#frames.values()]) {
      if (on === sessionId) this.emit("message", new Preventable(), "Target.attachedToTarget", params, on);
    }
    return Promise.resolve({});
  }
  /** Forwards an event of the page, or of a frame with its own session. */
  tell({ method, params }: DevToolsEvent, sessionId: string) {
    if (method === "Target.attachedToTarget") this.#frames.set(params.sessionId, { params, on: sessionId });
    if (method === "Target.detachedFromTarget") this.#frames.delete(params.sessionId);
    if (this.#attached) this.emit("message", new Preventable(), method, params, sessionId);
  }
}
