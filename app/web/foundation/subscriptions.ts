/** Subscriptions to changes on the server. They last as long as the component is mounted, and start again with each new session. */
import { useEffect, useState } from "react";
import { isConnectionError } from "./errors.ts";

type Subscribed = {
  /** RPC target that the server calls. */
  listener: Disposable;
  /** Promise of the server's subscription object. Disposing of it ends the subscription. */
  subscription: unknown;
  /** Called when the subscription is open, after the calls with which the server sends the current state. */
  onOpened?: () => void;
  stop?: () => void;
};

/**
 * Holds the stub that `opening` resolves with, until the returned function is called. A stub that arrives later is disposed of immediately.
 */
export function holdOpened<Held extends Disposable | null>(
  opening: PromiseLike<Held>,
  onOpened: (held: Held) => void,
  onFailure: (error: unknown) => void,
): () => void {
  let over = false;
  let held: Held | null = null;
  opening.then(
    (result) => {
      if (over) return result?.[Symbol.dispose]();
      held = result;
      onOpened(result);
    },
    (error) => {
      // After a connection error, a new session follows and the component subscribes again.
      if (!over && !isConnectionError(error)) onFailure(error);
    },
  );
  return () => {
    over = true;
    held?.[Symbol.dispose]();
  };
}

/** Like `holdOpened`, for a subscription and its listener. */
export function holdSubscription(
  { listener, subscription, onOpened = () => {}, stop }: Subscribed,
  onFailure: (error: unknown) => void,
): () => void {
  const release = holdOpened(subscription as Promise<Disposable>, onOpened, onFailure);
  return () => {
    stop?.();
    release();
    listener[Symbol.dispose]();
  };
}

/**
 * Subscribes through `source`, a stub of the current session; does nothing while it is null. `failed` is true after the server rejected the
 * subscription, until `retry` is called. The caller stores the received data, which stays on screen during a reconnect.
 */
export function useSubscription<Source extends object>(
  source: Source | null,
  subscribe: (source: Source) => Subscribed,
  what: string,
) {
  const [failed, setFailed] = useState(false);
  const [tries, setTries] = useState(0);
  useEffect(() => {
    setFailed(false);
    if (!source) return;
    return holdSubscription(subscribe(source), (error) => {
      console.error(`Failed to subscribe to ${what}:`, error);
      setFailed(true);
    });
  }, [source, tries]);
  return { failed, retry: () => setTries((count) => count + 1) };
}
