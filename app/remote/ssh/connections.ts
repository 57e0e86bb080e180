import { createSignIn, type SignInOptions } from "./sign-in.ts";
import type { SshSession } from "./ssh-session.ts";

const IDLE_MS = 600_000;

type Live = { session: SshSession; holds: number; timer?: NodeJS.Timeout };
type Pending = { session: Promise<SshSession>; stop: AbortController };

/**
 * One signed-in connection for each server, lent to everybody who works on it. It opens with the first use and closes when nobody
 * used it for a while. Only sessions are handed out: no key, no password and no agent.
 */
export class Connections {
  readonly #signIn: ReturnType<typeof createSignIn>;
  readonly #idleMs: number;
  readonly #live = new Map<string, Live>();
  readonly #pending = new Map<string, Pending>();

  constructor({ idleMs = IDLE_MS, ...options }: SignInOptions & { idleMs?: number }) {
    this.#signIn = createSignIn(options);
    this.#idleMs = idleMs;
  }

  /**
   * The server's connection. Whoever comes while it is being made shares it. `user`: the person asked for it, so a question that
   * they turned down a moment ago is put again. It fails with a `ConnectionError`.
   */
  get(id: string, { user = false } = {}): Promise<SshSession> {
    const live = this.#live.get(id);
    if (live && !live.session.closed) {
      this.#rest(id, live);
      return Promise.resolve(live.session);
    }
    const pending = this.#pending.get(id);
    if (pending) return pending.session;
    const stop = new AbortController();
    const session = this.#connect(id, user, stop.signal).finally(() => {
      if (this.#pending.get(id)?.stop === stop) this.#pending.delete(id);
    });
    this.#pending.set(id, { session, stop });
    return session;
  }

  /** Keeps the connection open until the function that it gives is called. */
  hold(id: string): () => void {
    const live = this.#live.get(id);
    if (!live) return () => {};
    live.holds++;
    clearTimeout(live.timer);
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      live.holds--;
      const now = this.#live.get(id);
      if (now) this.#rest(id, now);
    };
  }

  /** Ends the connection, also one that is being made: its callers hear that the server was changed. */
  close(id: string) {
    this.#pending.get(id)?.stop.abort();
    this.#pending.delete(id);
    this.#signIn.forgetSecrets(id);
    const live = this.#live.get(id);
    this.#live.delete(id);
    clearTimeout(live?.timer);
    live?.session.close();
  }

  closeAll() {
    for (const id of [...this.#live.keys(), ...this.#pending.keys()]) this.close(id);
  }

  isConnected = (id: string): boolean => this.#live.get(id)?.session.closed === false;

  /** The passwords and passphrases in use for a server, to be hidden from whatever a model is shown. */
  secretsFor = (id: string): string[] => this.#signIn.secretsFor(id);

  async #connect(id: string, user: boolean, signal: AbortSignal): Promise<SshSession> {
    const session = await this.#signIn.connect({ id, user, signal });
    const live: Live = { session, holds: 0 };
    this.#live.set(id, live);
    session.onClose(() => {
      clearTimeout(live.timer);
      if (this.#live.get(id) === live) this.#live.delete(id);
    });
    this.#rest(id, live);
    return session;
  }

  /** Begins the idle time anew. */
  #rest(id: string, live: Live) {
    clearTimeout(live.timer);
    if (live.holds) return;
    live.timer = setTimeout(() => {
      if (live.session.busy) this.#rest(id, live);
      else this.close(id);
    }, this.#idleMs);
    live.timer.unref();
  }
}
