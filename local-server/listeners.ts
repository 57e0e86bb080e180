import { RpcTarget } from "capnweb";
import type { Subscription } from "../server-api/index.ts";

type Stub = { dup(): unknown; onRpcBroken(callback: () => void): void; [Symbol.dispose](): void };

class Listening extends RpcTarget implements Subscription {
  #end: () => void;
  constructor(end: () => void) {
    super();
    this.#end = end;
  }
  [Symbol.dispose]() {
    this.#end();
  }
}

/** Releases a one-way call to a listener without waiting for its result, so both sides free its memory at once. */
export function releaseCall(call: Disposable) {
  call[Symbol.dispose]();
}

/** Pages that subscribe to one topic. A listener is released when its subscription, its connection or its sign-in ends. */
export class Listeners<Listener extends Stub> {
  #kept = new Set<Listener>();

  /** `greet` sends the current state to the new listener, before any later change. `left` is called after the listener was removed. */
  add(listener: Listener, signedOut: AbortSignal, greet: (listener: Listener) => void, left = () => {}): Subscription {
    const kept = listener.dup() as Listener;
    const end = () => {
      signedOut.removeEventListener("abort", end);
      if (!this.#kept.delete(kept)) return;
      kept[Symbol.dispose]();
      left();
    };
    this.#kept.add(kept);
    kept.onRpcBroken(end);
    signedOut.addEventListener("abort", end, { once: true });
    greet(kept);
    return new Listening(end);
  }

  get isEmpty() {
    return !this.#kept.size;
  }

  tell(each: (listener: Listener) => void) {
    for (const listener of this.#kept) each(listener);
  }
}

/** A set of `Listeners` per topic, such as the chats of each workspace. */
export class ListenersByTopic<Listener extends Stub> {
  #topics = new Map<string, Listeners<Listener>>();

  of(topic: string): Listeners<Listener> {
    const known = this.#topics.get(topic) ?? new Listeners<Listener>();
    this.#topics.set(topic, known);
    return known;
  }
}
