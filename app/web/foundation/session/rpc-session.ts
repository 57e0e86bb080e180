import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import type { AccountApi, PublicApi } from "../../../../server-api/index.ts";
import { createListeners } from "../../../common/listeners.ts";

export type RootStub = RpcStub<PublicApi>;
export type AccountStub = RpcStub<AccountApi>;

const LOOPBACK = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;
/** A file of 50 MB travels as text. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;
const PING_EVERY = 30_000;
/** An answer that takes longer than this is one that people notice. */
const PATIENCE = 5_000;
const SILENCE = 3_000;
const MIN_SPACING = 1_000;
const MAX_SPACING = 10_000;

/** The address of the server's session, from the host this studio was built for. */
export function sessionAddress(host: string, page: { protocol: string; host: string; hostname: string }): string {
  const target = host.trim() || (page.hostname === "localhost" ? "localhost:8787" : page.host);
  const secure = page.protocol === "https:" || !LOOPBACK.test(target);
  return `${secure ? "wss:" : "ws:"}//${target}/api`;
}

export function openRpcSession(onSilence: () => void): { stub: RootStub; isSending: () => boolean } {
  const socket = new WebSocket(sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location));
  callOnSilence(socket, onSilence);
  const stub = newWebSocketRpcSession<PublicApi>(socket, undefined, { limits: { maxMessageSize: MAX_MESSAGE_BYTES } });
  return { stub, isSending: () => socket.bufferedAmount > 0 };
}

/** Tells when something was said and nothing at all came back for a while. */
function callOnSilence(socket: WebSocket, onSilence: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stop = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const send = socket.send.bind(socket);
  socket.send = (message) => {
    timer ??= setTimeout(() => {
      timer = undefined;
      onSilence();
    }, SILENCE);
    send(message);
  };
  socket.addEventListener("message", stop);
  socket.addEventListener("close", stop);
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
 * breaking early. A server that hangs counts as lost within seconds, and its session ends at the second ping it owes.
 */
export function createConnection<Stub extends Session>(
  open: (onSilence: () => void) => { stub: Stub; isSending?: () => boolean },
) {
  const { subscribe, tell } = createListeners();
  let current: Connection<Stub> | null = null;
  let openedAt = 0;
  let spacing = MIN_SPACING;
  let stopPinging = () => {};
  let isSending = () => false;
  let pinging: { stub: Stub; answered: Promise<unknown> } | null = null;
  /** Ends the pause before the next session, while there is one. */
  let hurry: (() => void) | null = null;

  function change(next: Partial<Connection<Stub>>) {
    current = { ...get(), ...next };
    tell();
  }

  function markConnectionRestored() {
    if (current?.connectionLost) change({ connectionLost: false });
  }

  function start(): Stub {
    openedAt = Date.now();
    const opened = open(() => void ping(opened.stub).then(markConnectionRestored, () => {}));
    isSending = opened.isSending ?? isSending;
    opened.stub.onRpcBroken(handleRpcBroken);
    return opened.stub;
  }

  /** Asks the server for a sign of life, once at a time; one that is late counts as lost until it comes. */
  function ping(stub: Stub): Promise<unknown> {
    if (pinging?.stub === stub) return pinging.answered;
    const late = setInterval(() => {
      // While a file is being sent, the ping waits behind it: a late answer means nothing.
      if (isSending()) return;
      clearInterval(late);
      if (current?.stub === stub && !current.connectionLost) change({ connectionLost: true });
    }, PATIENCE);
    const answered = stub.ping().finally(() => {
      clearInterval(late);
      if (pinging?.stub === stub) pinging = null;
    });
    pinging = { stub, answered };
    return answered;
  }

  function startPinging(stub: Stub) {
    stopPinging();
    // Ending the session here makes it break like any other, so that its open calls fail and a new one begins.
    const onStuck = () => {
      if (!isSending()) stub[Symbol.dispose]();
    };
    stopPinging = pollEvery(() => ping(stub), markConnectionRestored, { onStuck });
  }

  async function handleRpcBroken(error: unknown) {
    console.warn("RPC connection lost:", error);
    stopPinging();
    change({ connectionLost: true });
    const wait = spacing - (Date.now() - openedAt);
    if (wait > 0) {
      console.log(`Will try again in ${Math.round(wait / 1000)} seconds...`);
      await new Promise<void>((resolve) => {
        hurry = resolve;
        setTimeout(resolve, wait);
      });
      hurry = null;
      console.log("Retrying connection...");
      spacing = Math.min(spacing * 2, MAX_SPACING);
    } else {
      spacing = MIN_SPACING;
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
    subscribe,
    /** Opens a new session now, for somebody who doesn't want to wait. Settles when the server has answered, or hasn't. */
    async tryAgain() {
      if (hurry) hurry();
      else get().stub[Symbol.dispose]();
      // The new session takes its place in a moment; a button that only flashes would look broken.
      await new Promise((resolve) => setTimeout(resolve, 600));
      hurry?.();
      await Promise.race([ping(get().stub).catch(() => {}), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    },
    /** The server answered on the current session, so it is back. */
    markConnectionRestored,
  };
}
