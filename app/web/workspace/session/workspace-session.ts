/*
 * Keeps one workspace open over a replaceable server session and publishes the result as an
 * immutable state for React. Each opening is one attempt with its own stubs, timer and cancelled
 * flag, and starting the next attempt first stops the previous one. The server may call back
 * during an attempt to ask for accounts, which puts a request into the state until it is settled.
 * An attempt ends in metadata updates, a timed retry or an error.
 */
import { RpcStub, RpcTarget } from "capnweb";
import type { BrimloMetadata, ObserverConfigurator, ObserverNeed, WorkspaceRole } from "../../../../server-api/index.ts";
import { createListeners } from "../../../common/listeners.ts";
import { openWorkspace, type WorkspaceStub } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { isInvalidShareKey, OBSERVER_CONFIG_CANCELLED, openErrorOf, type WorkspaceOpenError } from "./open-failures.ts";

export type ObserverChoice = Awaited<ReturnType<ObserverConfigurator["configure"]>>;
export type ObserverConfigRequest = { needs: ObserverNeed[]; resolve: (choice: ObserverChoice) => void };
export type WorkspaceSessionState = {
  overseer: WorkspaceStub | null;
  metadata: BrimloMetadata | null;
  error: WorkspaceOpenError | null;
  /** Reopening the workspace after a reconnect failed for an unknown reason. It is being retried. */
  connectionLost: boolean;
  /** Set while the server asks which accounts to use. */
  observerConfig: ObserverConfigRequest | null;
};

const CLOSED: WorkspaceSessionState = {
  overseer: null,
  metadata: null,
  error: null,
  connectionLost: false,
  observerConfig: null,
};
const FIRST_PAUSE = 1_000;
const LONGEST_PAUSE = 30_000;

/**
 * Extending RpcTarget makes capnweb pass this object by reference, so the server's call to
 * `configure` runs here in the browser.
 */
class Configurator extends RpcTarget {
  #configure: (needs: ObserverNeed[]) => Promise<ObserverChoice>;
  constructor(configure: (needs: ObserverNeed[]) => Promise<ObserverChoice>) {
    super();
    this.#configure = configure;
  }
  configure(needs: ObserverNeed[]) {
    return this.#configure(needs);
  }
}

/** Connection to a workspace while its page is open. Reopens the workspace on each new session with the server. */
export class WorkspaceSession {
  readonly id: string;
  readonly #onInvalidShareKey: () => void;
  #state = CLOSED;
  #listeners = createListeners();
  #api: AccountStub | null = null;
  /** Sent until the server has responded once. */
  #shareKey: string | null = null;
  #stop: (() => void) | null = null;
  /**
   * Set only while a choice of accounts is pending. Both settling paths clear it, so a late cancel
   * does nothing.
   */
  #rejectConfig: ((error: Error) => void) | null = null;
  /**
   * Decides how an unknown failure is treated: a workspace that was open is retried quietly, while
   * one that never opened gets an error screen.
   */
  #wasOpen = false;
  #pause = FIRST_PAUSE;

  constructor(id: string, onInvalidShareKey: () => void) {
    this.id = id;
    this.#onInvalidShareKey = onInvalidShareKey;
  }

  /**
   * Must stay below #listeners, because field initializers run in order.
   */
  subscribe = this.#listeners.subscribe;
  get = () => this.#state;
  #show(change: Partial<WorkspaceSessionState>) {
    // Replaces the object instead of changing it: useSyncExternalStore detects changes by identity
    // and needs the same object while nothing changed.
    this.#state = { ...this.#state, ...change };
    this.#listeners.tell();
  }

  /** Opens the workspace on a new session and closes the previous one. */
  open(api: AccountStub) {
    this.#api = api;
    this.#pause = FIRST_PAUSE;
    this.#attempt();
  }

  /** Opens the workspace with the access that a share link grants. */
  openWithShareKey(key: string) {
    this.#shareKey = key;
    this.retry();
  }

  retry = () => {
    this.#show({ error: null });
    this.#attempt();
  };

  #attempt() {
    const api = this.#api;
    this.#stop?.();
    // A share key can arrive before the first `open`. It then stays in #shareKey, and the attempt
    // started by `open` sends it.
    if (!api) return;
    // Belongs to this attempt alone. Callbacks that arrive after it was stopped see true and can't
    // overwrite the state of a newer attempt.
    let cancelled = false;
    let subscription: Disposable | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;

    const configurator = new RpcStub(
      new Configurator((needs) => {
        if (cancelled) return Promise.reject(new Error("Cancelled"));
        const { promise, resolve, reject } = Promise.withResolvers<ObserverChoice>();
        const settled = () => {
          this.#rejectConfig = null;
          this.#show({ observerConfig: null });
        };
        this.#rejectConfig = (error) => {
          settled();
          reject(error);
        };
        const choose = (choice: ObserverChoice) => {
          settled();
          resolve(choice);
        };
        this.#show({ observerConfig: { needs, resolve: choose } });
        return promise;
      }),
    );
    const overseer = openWorkspace(api, this.id, { shareKey: this.#shareKey, configurator });
    // Unset until the first metadata arrives, so that the first role isn't taken for a change.
    let role: WorkspaceRole | undefined;
    const listener = new RpcStub((metadata: BrimloMetadata | null) => {
      if (cancelled) return;
      // The server ends all subscriptions when the role changes, so open the workspace again.
      if (!metadata || (role && metadata.role !== role)) return this.#attempt();
      role = metadata.role;
      this.#show({ metadata });
    });
    this.#stop = () => {
      cancelled = true;
      this.#stop = null;
      clearTimeout(timer);
      // Settles an open request, so the server's call doesn't hang and the dialog disappears.
      this.#rejectConfig?.(new Error("Cancelled"));
      for (const held of [subscription, listener, overseer, configurator]) (held as Disposable | null)?.[Symbol.dispose]();
    };
    this.#show({ overseer });

    const opened = (result: Disposable) => {
      // The subscription arrived after #stop ran, which couldn't dispose it yet, so it is released
      // here.
      if (cancelled) return result[Symbol.dispose]();
      subscription = result;
      this.#shareKey = null;
      this.#wasOpen = true;
      this.#pause = FIRST_PAUSE;
      // The server no longer waits for the choice of accounts.
      this.#rejectConfig = null;
      this.#show({ error: null, connectionLost: false, observerConfig: null });
    };
    const failed = (reason: unknown) => {
      if (cancelled) return;
      console.error("Failed to load brimlo:", reason);
      const error = openErrorOf(reason);
      const invalidKey = isInvalidShareKey(reason);
      const unknown = !invalidKey && error.kind === "open" && error.failure === "unexpected";
      if (this.#wasOpen && unknown) {
        this.#show({ connectionLost: true });
        timer = setTimeout(() => this.#attempt(), this.#pause);
        // The pauses run 1, 2, 4, 8, 16 and then 30 seconds, since 32 is above the limit. A
        // successful opening or a new session starts again at 1.
        this.#pause = Math.min(this.#pause * 2, LONGEST_PAUSE);
        return;
      }
      if (invalidKey) this.#onInvalidShareKey();
      // After an unknown failure the key is kept, so that a retry sends it again. An invalid key
      // is dropped, and a retry opens the workspace without it.
      if (!unknown) this.#shareKey = null;
      this.#stop?.();
      this.#wasOpen = false;
      this.#show({ ...CLOSED, error });
    };
    (overseer.subscribeToMetadata(listener) as unknown as Promise<Disposable>).then(opened, failed);
  }

  /** The person cancelled the choice of accounts. */
  cancelObserverConfig = () => this.#rejectConfig?.(new Error(OBSERVER_CONFIG_CANCELLED));

  /**
   * Changes the local copy only. The next metadata from the server replaces it.
   */
  updateTitle(title: string) {
    const { metadata } = this.#state;
    if (metadata) this.#show({ metadata: { ...metadata, title } });
  }

  close() {
    this.#stop?.();
    this.#show(CLOSED);
  }
}
