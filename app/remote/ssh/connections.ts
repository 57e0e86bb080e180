import { runToolCall } from "../../tools/call-context.ts";
import { createSignIn, type SignInOptions } from "./sign-in.ts";
import type { SshSession } from "./ssh-session.ts";

const IDLE_MS = 600_000;

type Live = { id: string; session: SshSession; holds: number; timer?: NodeJS.Timeout };
type Pending = { session: Promise<SshSession>; stop: AbortController };

/**
 * One signed-in connection for each server, lent to everybody who works on it. It opens with the first use and closes when nobody
 * used it for a while. Only sessions are handed out: no key, no password and no agent.
 */
export class Connections {
  readonly #signIn: ReturnType<typeof createSignIn>;
  readonly #idleMs: number;
  /** All that are open. Of several to one server the latest is lent; what runs on the others goes on. */
  #open: Live[] = [];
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
   * Signs in once more where a connection is open, as the server is set up now. The new one serves from then on; where it can't be
   * made, the present one does. No window opens for it.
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
    // Whoever comes meanwhile hears of it.
    renewed.catch(() => {});
  }

  /** Keeps the connection open until the function that it gives is called. */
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

  /** Ends every connection to the server, also one that is being made: its callers hear that the server was changed. */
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

  /** The passwords and passphrases in use for a server, to be hidden from whatever a model is shown. */
  secretsFor = (id: string): string[] => this.#signIn.secretsFor(id);

  #latest = (id: string) => this.#open.findLast((live) => live.id === id && !live.session.closed);

  #begin(id: string, connect: (signal: AbortSignal) => Promise<SshSession>): Promise<SshSession> {
    // Whoever ends the connection ends all that is being made.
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

  /** Begins the idle time anew. */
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
