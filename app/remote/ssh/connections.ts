import { runToolCall } from "../../tools/call-context.ts";
import { createSignIn, type SignInOptions } from "./sign-in.ts";
import type { SshSession } from "./ssh-session.ts";

const IDLE_MS = 600_000;

type Live = { id: string; session: SshSession; holds: number; timer?: NodeJS.Timeout };
type Pending = { session: Promise<SshSession>; stop: AbortController };

/**
 * Shares one SSH connection per server between all callers. It opens on first use and closes after 10 minutes without use. Callers get
 * sessions only, never keys or passwords.
 */
export class Connections {
  readonly #signIn: ReturnType<typeof createSignIn>;
  readonly #idleMs: number;
  /** All open connections. If a server has several, new callers get the latest; the others stay open for what runs on them. */
  #open: Live[] = [];
  readonly #pending = new Map<string, Pending>();

  constructor({ idleMs = IDLE_MS, ...options }: SignInOptions & { idleMs?: number }) {
    this.#signIn = createSignIn(options);
    this.#idleMs = idleMs;
  }

  /**
   * Returns the server's connection. Parallel calls share one connection attempt. `user`: the person requested the connection, so prompts
   * that they declined a moment ago are shown again. Rejects with a `ConnectionError`.
   */
  get(id: string, { user = false } = {}): Promise<SshSession> {
    const pending = this.#pending.get(id);
    if (pending) return pending.session;
    const live = this.#latest(id);
    if (live) {
      this.#rest(live);
      return Promise.resolve(live.session);
    }
    return this.#begin(id, (signal) => this.#connect(id, user, signal));
  }

  /**
   * Opens a new connection with the current sign-in settings, if the server is connected. Later callers get the new one. If it fails, the
   * existing one stays in use. Never opens a prompt.
   */
  renew(id: string) {
    const live = this.#latest(id);
    if (!live) return;
    const connect = (signal: AbortSignal) => runToolCall(AbortSignal.abort(), () => this.#connect(id, false, signal));
    const renewed = this.#begin(id, (signal) =>
      connect(signal).catch((error) => {
        if (signal.aborted || live.session.closed) throw error;
        return live.session;
      }),
    );
    // Prevents an unhandled rejection. Callers of `get` share the promise and receive the error.
    renewed.catch(() => {});
  }

  /** Keeps the connection open until the returned function is called. */
  hold(id: string): () => void {
    const live = this.#latest(id);
    if (!live) return () => {};
    live.holds++;
    clearTimeout(live.timer);
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      live.holds--;
      this.#rest(live);
    };
  }

  /** Closes all connections to the server. Running connection attempts reject with an error that says the server was changed. */
  close(id: string) {
    this.#pending.get(id)?.stop.abort();
    this.#pending.delete(id);
    this.#signIn.forgetSecrets(id);
    for (const live of this.#open.filter((one) => one.id === id)) this.#end(live);
  }

  closeAll() {
    for (const id of [...this.#open.map((live) => live.id), ...this.#pending.keys()]) this.close(id);
  }

  isConnected = (id: string): boolean => this.#latest(id) !== undefined;

  /** Passwords and passphrases in use for a server, which must be masked in all text for a model. */
  secretsFor = (id: string): string[] => this.#signIn.secretsFor(id);

  #latest = (id: string) => this.#open.findLast((live) => live.id === id && !live.session.closed);

  #begin(id: string, connect: (signal: AbortSignal) => Promise<SshSession>): Promise<SshSession> {
    // Attempts for one server share an abort controller, so that `close` stops all of them.
    const stop = this.#pending.get(id)?.stop ?? new AbortController();
    const session = connect(stop.signal).finally(() => {
      if (this.#pending.get(id)?.session === session) this.#pending.delete(id);
    });
    this.#pending.set(id, { session, stop });
    return session;
  }

  async #connect(id: string, user: boolean, signal: AbortSignal): Promise<SshSession> {
    const session = await this.#signIn.connect({ id, user, signal });
    const live: Live = { id, session, holds: 0 };
    this.#open.push(live);
    session.onClose(() => this.#forget(live));
    this.#rest(live);
    return session;
  }

  #forget(live: Live) {
    clearTimeout(live.timer);
    this.#open = this.#open.filter((one) => one !== live);
  }

  #end(live: Live) {
    this.#forget(live);
    live.session.close();
    if (!this.#latest(live.id)) this.#signIn.forgetSecrets(live.id);
  }

  /** Restarts the idle timeout. */
  #rest(live: Live) {
    clearTimeout(live.timer);
    if (live.holds || !this.#open.includes(live)) return;
    live.timer = setTimeout(() => {
      if (live.session.busy) this.#rest(live);
      else this.#end(live);
    }, this.#idleMs);
    live.timer.unref();
  }
}
