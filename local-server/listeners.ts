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

/** Says something to a listener. Nobody waits for its answer, so both sides forget the call at once. */
export function say(call: Disposable) {
  call[Symbol.dispose]();
}

/** The pages that listen to one topic. A listener is released with its subscription, its connection or its sign-in. */
export class Listeners<Listener extends Stub> {
  #kept = new Set<Listener>();

  /** `greet` tells the newcomer how things stand, before anything that changes from now on; `left` hears that it is gone. */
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

/** The pages that listen to topics of one kind, such as the chats of each workspace. */
export class Audiences<Listener extends Stub> {
  #topics = new Map<string, Listeners<Listener>>();

  of(topic: string): Listeners<Listener> {
    const known = this.#topics.get(topic) ?? new Listeners<Listener>();
    this.#topics.set(topic, known);
    return known;
  }
}
