/** How a page follows what changes on the server: for as long as it shows, and anew with each new session. */
import { useEffect, useState } from "react";
import { isConnectionError } from "./errors.ts";

type Subscribed = {
  /** What the server calls. */
  listener: Disposable;
  /** The server's answer, which ends the subscription when it is disposed. */
  subscription: unknown;
  stop?: () => void;
};

/** Holds what the server opens until the returned function is called; what comes later is released at once. */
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
      // With a lost connection there is a new session soon.
      if (!over && !isConnectionError(error)) onFailure(error);
    },
  );
  return () => {
    over = true;
    held?.[Symbol.dispose]();
  };
}

/** The same for a subscription, with what the server calls. */
export function holdSubscription({ listener, subscription, stop }: Subscribed, onFailure: (error: unknown) => void): () => void {
  const release = holdOpened(subscription as Promise<Disposable>, () => {}, onFailure);
  return () => {
    stop?.();
    release();
    listener[Symbol.dispose]();
  };
}

/**
 * Subscribes to something of `source`, the server's object of this session; null while there is none. `failed` when the server
 * refuses, until `retry`. What was heard before stays the caller's to show.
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
