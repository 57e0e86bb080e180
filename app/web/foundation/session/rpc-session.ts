import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import type { AccountApi, PublicApi } from "../../../../server-api/index.ts";
import { createListeners } from "../../../common/listeners.ts";
import { joinMessages } from "../../../common/message-parts.ts";

export type RootStub = RpcStub<PublicApi>;
export type AccountStub = RpcStub<AccountApi>;

const LOOPBACK = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;
/** Maximum size of a WebSocket message in bytes. A file of 50 MB is larger when encoded as text. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;
const PING_EVERY = 30_000;
/** Delay of a timer in ms that means that the computer slept. Browsers delay timers of hidden pages by up to a minute. */
const SLEEP_MS = 120_000;
/** Timeout for a ping in ms. After it, the connection is shown as lost. */
const PING_TIMEOUT_MS = 5_000;
const SILENCE_TIMEOUT_MS = 3_000;
const MIN_SPACING = 1_000;
const MAX_SPACING = 10_000;

/** Returns the WebSocket URL of the server. `host` comes from the build; if it is empty, the page's own host is used. */
export function sessionAddress(host: string, page: { protocol: string; host: string; hostname: string }): string {
  const target = host.trim() || (page.hostname === "localhost" ? "localhost:8787" : page.host);
  const secure = page.protocol === "https:" || !LOOPBACK.test(target);
  return `${secure ? "wss:" : "ws:"}//${target}/api`;
}

export function openRpcSession(onSilence: () => void): { stub: RootStub; isActive: () => boolean } {
  const socket = new WebSocket(sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location));
  callOnSilence(socket, onSilence);
  const isActive = trackActivity(socket);
  joinMessages(socket);
  const stub = newWebSocketRpcSession<PublicApi>(socket, undefined, { limits: { maxMessageSize: MAX_MESSAGE_BYTES } });
  return { stub, isActive };
}

/** Returns a function that tells whether the socket has sent or received anything in the last seconds. */
function trackActivity(socket: WebSocket): () => boolean {
  let activeAt = 0;
  let buffered = 0;
  const noteActivity = () => {
    activeAt = Date.now();
  };
  socket.addEventListener("message", noteActivity);
  return () => {
    if (socket.bufferedAmount !== buffered) noteActivity();
    buffered = socket.bufferedAmount;
    return Date.now() - activeAt <= PING_TIMEOUT_MS;
  };
}

/** Calls `onSilence` if nothing was received within 3 seconds after a message was sent. */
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
    }, SILENCE_TIMEOUT_MS);
    send(message);
  };
  socket.addEventListener("message", stop);
  socket.addEventListener("close", stop);
}

/**
 * Runs `operation` now and at every `interval` in ms, never twice in parallel. Calls `onStuck` instead if the previous run is still pending
 * when the next is due, or if the computer slept: after sleep or a change of network, a dead connection looks open but never answers.
 */
export function pollEvery(
  operation: () => Promise<unknown>,
  onSuccess: () => void,
  { interval = PING_EVERY, onStuck = () => {} }: { interval?: number; onStuck?: () => void } = {},
): () => void {
  let stopped = false;
  let open = false;
  let dueAt = Date.now();
  const run = async () => {
    const slept = Date.now() - dueAt > SLEEP_MS;
    dueAt = Date.now() + interval;
    if (open || slept) return onStuck();
    open = true;
    try {
      await operation();
      if (!stopped) onSuccess();
    } catch {
      // Connection errors are handled through `onRpcBroken`.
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
  ping(joinsMessages: true): Promise<unknown>;
  onRpcBroken(callback: (error: unknown) => void): void;
  [Symbol.dispose](): void;
};
export type Connection<Stub = RootStub> = { readonly stub: Stub; readonly connectionLost: boolean };

/**
 * Maintains one session with the server, from the first use until the page closes. After a disconnect, the old stub stays until a new
 * session is open. Sessions that break early are reopened with exponential backoff: 1, 2, 4, 8, then 10 seconds. A server that hangs counts
 * as disconnected within seconds, and its session is closed at the second unanswered ping.
 */
export function createConnection<Stub extends Session>(
  open: (onSilence: () => void) => { stub: Stub; isActive?: () => boolean },
) {
  const { subscribe, tell } = createListeners();
  let current: Connection<Stub> | null = null;
  let openedAt = 0;
  let spacing = MIN_SPACING;
  let stopPinging = () => {};
  let isActive = () => false;
  let pinging: { stub: Stub; answered: Promise<unknown> } | null = null;
  /** Ends the current backoff early. Null while there is none. */
  let skipBackoff: (() => void) | null = null;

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
    isActive = opened.isActive ?? isActive;
    opened.stub.onRpcBroken(handleRpcBroken);
    return opened.stub;
  }

  /** Sends a ping, or returns the pending one. If the answer is late, the connection counts as lost until it arrives. */
  function ping(stub: Stub): Promise<unknown> {
    if (pinging?.stub === stub) return pinging.answered;
    const late = setInterval(() => {
      // The ping or its answer may be queued behind other data.
      if (isActive()) return;
      clearInterval(late);
      if (current?.stub === stub && !current.connectionLost) change({ connectionLost: true });
    }, PING_TIMEOUT_MS);
    const answered = stub.ping(true).finally(() => {
      clearInterval(late);
      if (pinging?.stub === stub) pinging = null;
    });
    pinging = { stub, answered };
    return answered;
  }

  function startPinging(stub: Stub) {
    stopPinging();
    // Disposing of the stub triggers `onRpcBroken`: pending calls reject, and a new session opens.
    const onStuck = () => {
      if (!isActive()) stub[Symbol.dispose]();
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
        skipBackoff = resolve;
        setTimeout(resolve, wait);
      });
      skipBackoff = null;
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

  /** Opens a new session immediately, even if the current session is connected. */
  function reconnect() {
    if (skipBackoff) skipBackoff();
    else get().stub[Symbol.dispose]();
  }

  /** Resolves when the server has answered a ping, or after a timeout. */
  const pingWithTimeout = (stub: Stub) =>
    Promise.race([
      ping(stub).then(
        () => true,
        () => false,
      ),
      new Promise<false>((resolve) => setTimeout(resolve, PING_TIMEOUT_MS, false)),
    ]);

  return {
    get,
    subscribe,
    /** Opens a new session if the server doesn't answer on the current one within 5 seconds. */
    async check() {
      if (skipBackoff) return skipBackoff();
      const { stub } = get();
      if (!(await pingWithTimeout(stub)) && get().stub === stub && !isActive()) reconnect();
    },
    /** Reconnects immediately. Resolves when the server has answered, or after a timeout. */
    async tryAgain() {
      reconnect();
      // Wait until the new session has replaced the old one. It also keeps the button's busy state visible long enough.
      await new Promise((resolve) => setTimeout(resolve, 600));
      skipBackoff?.();
      await pingWithTimeout(get().stub);
    },
    /** Call this after the server has answered on the current session. */
    markConnectionRestored,
  };
}
