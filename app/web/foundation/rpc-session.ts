import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import type { AccountApi, PublicApi } from "../../../server-api/index.ts";

export type RootStub = RpcStub<PublicApi>;
export type AccountStub = RpcStub<AccountApi>;

const LOOPBACK = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;
/** A file of 50 MB travels as text. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;
const PING_EVERY = 30_000;
const LEAST_SPACING = 1_000;
const MOST_SPACING = 10_000;

/** The address of the server's session, from the host this studio was built for. */
export function sessionAddress(host: string, page: { protocol: string; host: string; hostname: string }): string {
  const target = host.trim() || (page.hostname === "localhost" ? "localhost:8787" : page.host);
  const secure = page.protocol === "https:" || !LOOPBACK.test(target);
  return `${secure ? "wss:" : "ws:"}//${target}/api`;
}

export function openRpcSession(): RootStub {
  const address = sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location);
  return newWebSocketRpcSession<PublicApi>(address, undefined, { limits: { maxMessageSize: MAX_MESSAGE_BYTES } });
}

/**
 * Runs `operation` now and then every `interval`, one at a time. One that is still open when the next is due calls
 * `onStuck` once: after sleep or a change of network, a dead connection looks alive and answers nothing.
 */
export function pollEvery(
  operation: () => Promise<unknown>,
  onSuccess: () => void,
  { interval = PING_EVERY, onStuck = () => {} }: { interval?: number; onStuck?: () => void } = {},
): () => void {
  let stopped = false;
  let open = false;
  const run = async () => {
    if (open) return onStuck();
    open = true;
    try {
      await operation();
      if (!stopped) onSuccess();
    } catch {
      // Whoever watches the connection deals with its end.
    } finally {
      open = false;
    }
  };
  const timer = setInterval(run, interval);
  void run();
  return () => {
    stopped = true;
    clearInterval(timer);
  };
}

type Session = {
  ping(): Promise<unknown>;
  onRpcBroken(callback: (error: unknown) => void): void;
  [Symbol.dispose](): void;
};
export type Connection<Stub = RootStub> = { readonly stub: Stub; readonly connectionLost: boolean };

/**
 * Holds one session with the server, from its first use on and for as long as the page lives. When it breaks, the old stub
 * stays in place until a new session is open; sessions are opened 1, 2, 4, 8 and then 10 seconds apart while they keep
 * breaking early.
 */
export function createConnection<Stub extends Session>(open: () => Stub) {
  const listeners = new Set<() => void>();
  let current: Connection<Stub> | null = null;
  let openedAt = 0;
  let spacing = LEAST_SPACING;
  let stopPinging = () => {};

  function change(next: Partial<Connection<Stub>>) {
    current = { ...get(), ...next };
    for (const listener of listeners) listener();
  }

  function markConnectionRestored() {
    if (current?.connectionLost) change({ connectionLost: false });
  }

  function start(): Stub {
    openedAt = Date.now();
    const stub = open();
    stub.onRpcBroken(handleRpcBroken);
    return stub;
  }

  function startPinging(stub: Stub) {
    stopPinging();
    // Ending the session here makes it break like any other, so that its open calls fail and a new one begins.
    const onStuck = () => stub[Symbol.dispose]();
    stopPinging = pollEvery(() => stub.ping(), markConnectionRestored, { onStuck });
  }

  async function handleRpcBroken(error: unknown) {
    console.warn("RPC connection lost:", error);
    stopPinging();
    change({ connectionLost: true });
    const wait = spacing - (Date.now() - openedAt);
    if (wait > 0) {
      console.log(`Will try again in ${Math.round(wait / 1000)} seconds...`);
      await new Promise((resolve) => setTimeout(resolve, wait));
      console.log("Retrying connection...");
      spacing = Math.min(spacing * 2, MOST_SPACING);
    } else {
      spacing = LEAST_SPACING;
    }
    const stub = start();
    startPinging(stub);
    change({ stub });
  }

  function get(): Connection<Stub> {
    if (!current) {
      current = { stub: start(), connectionLost: false };
      startPinging(current.stub);
    }
    return current;
  }

  return {
    get,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** The server answered on the current session, so it is back. */
    markConnectionRestored,
  };
}
