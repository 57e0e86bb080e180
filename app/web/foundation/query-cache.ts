/**
 * Cache for data from the server. `defineQuery` defines a request, and `useQuery` reads its result in a component. All components share one
 * cached value. It is requested again for each new session, and stays on screen while loading and after errors.
 */
import { useCallback, useEffect, useSyncExternalStore } from "react";
import { isConnectionError } from "./errors.ts";

type Key = string | number | boolean | null;
export type Loaded<Value> = {
  /** Undefined until the first response. */
  value: Value | undefined;
  loading: boolean;
  /** The last request failed. `value` still holds the previous response. */
  failed: boolean;
  /** Error of the last request. */
  error?: unknown;
};
type Options = {
  /** Name of the data in error logs: "workspaces". */
  what: string;
  /** Time in ms for which a cached value is fresh for newly mounted components. By default it is fresh for the whole session. */
  freshFor?: number;
  /** The data doesn't depend on the account, so it stays cached after signing out. */
  everybodys?: boolean;
};

/** Maximum number of cached values per query. Above it, the oldest ones that no component uses are removed. */
const MAX_HELD = 100;
const NOTHING: Loaded<never> = { value: undefined, loading: true, failed: false };
const everything = new Set<() => void>();

/** Clears all account data. Called on sign-out and when another account signs in. */
export function clearQueries() {
  for (const forget of everything) forget();
}
/** Registers a function that clears other account data when `clearQueries` runs. */
export const onClearQueries = (forget: () => void) => void everything.add(forget);

export function defineQuery<Source extends object, Args extends readonly Key[], Value>(
  ask: (source: Source, ...args: Args) => PromiseLike<Value>,
  { what, freshFor = Number.POSITIVE_INFINITY, everybodys = false }: Options,
) {
  type Held = { loaded: Loaded<Value>; from: Source | null; at: number; request: unknown; listeners: Set<() => void> };
  const held = new Map<string, Held>();
  const keyOf = (args: Args) => JSON.stringify(args);

  function find(args: Args): Held {
    const key = keyOf(args);
    const known = held.get(key);
    if (known) return known;
    for (const [other, { listeners }] of held) {
      if (held.size < MAX_HELD) break;
      if (!listeners.size) held.delete(other);
    }
    const made: Held = { loaded: NOTHING, from: null, at: 0, request: null, listeners: new Set() };
    held.set(key, made);
    return made;
  }
  function show(entry: Held, next: Partial<Loaded<Value>>) {
    entry.loaded = { ...entry.loaded, ...next };
    for (const listener of entry.listeners) listener();
  }

  async function load(source: Source, args: Args) {
    const entry = find(args);
    const request = {};
    Object.assign(entry, { request, from: source });
    if (!entry.loaded.loading || entry.loaded.failed) show(entry, { loading: true, failed: false, error: undefined });
    try {
      const value = await ask(source, ...args);
      if (entry.request !== request) return;
      Object.assign(entry, { request: null, at: Date.now() });
      show(entry, { value, loading: false, failed: false });
    } catch (error) {
      if (entry.request !== request) return;
      Object.assign(entry, { request: null, at: 0 });
      // After a connection error, the next session requests the data again.
      if (!isConnectionError(error)) console.error(`Failed to load ${what}:`, error);
      show(entry, { loading: false, failed: true, error });
    }
  }

  function forget() {
    const shown = [...held.values()];
    held.clear();
    for (const { listeners } of shown) for (const listener of listeners) listener();
  }
  if (!everybodys) everything.add(forget);

  return {
    load,
    /**
     * Requests the data unless a request is running. For polling: replacing a slow request each time would mean that none ever finishes.
     */
    look(source: Source, args: Args) {
      const { from, request } = find(args);
      if (from !== source || !request) void load(source, args);
    },
    /** Requests the data unless a fresh value is cached or a request is running. */
    ensure(source: Source, args: Args) {
      const { from, at } = find(args);
      if (from !== source || !at || Date.now() - at >= freshFor) this.look(source, args);
    },
    get: (args: Args): Loaded<Value> => held.get(keyOf(args))?.loaded ?? NOTHING,
    /** Resolves with the value when it has loaded. Retries a failed request. Rejects if the retry fails, too, and no value is cached. */
    async wait(source: Source, args: Args): Promise<Value> {
      this.ensure(source, args);
      const entry = find(args);
      await new Promise<void>((resolve) => {
        const look = () => {
          if (entry.loaded.loading && held.get(keyOf(args)) === entry) return;
          entry.listeners.delete(look);
          resolve();
        };
        entry.listeners.add(look);
        look();
      });
      const { value, error } = entry.loaded;
      if (value === undefined) throw error ?? new Error(`Nobody asks for ${what} any more.`);
      return value;
    },
    subscribe(args: Args, listener: () => void) {
      const { listeners } = find(args);
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Changes the cached value, for updates that arrive through other channels. */
    update(args: Args, change: (value: Value) => Value) {
      const entry = held.get(keyOf(args));
      if (entry?.loaded.value !== undefined) show(entry, { value: change(entry.loaded.value) });
    },
    /**
     * Optimistic update: applies `now` immediately, and applies `undo` to the then current value if `send` fails. Rejects with the error of
     * `send`.
     */
    async change<Result>(
      args: Args,
      { now, send, undo }: { now: (value: Value) => Value; send: () => PromiseLike<Result>; undo: (value: Value) => Value },
    ): Promise<Result> {
      this.update(args, now);
      try {
        return await send();
      } catch (error) {
        this.update(args, undo);
        throw error;
      }
    },
  };
}

type DefinedAnswer<Source extends object, Args extends readonly Key[], Value> = ReturnType<
  typeof defineQuery<Source, Args, Value>
>;

/**
 * Returns the cached value and requests it if necessary. Sends no request while `source` is null, for example before the session exists.
 * Use `reload` after a change, because a running request may return old data, and `look` for polling.
 */
export function useQuery<Source extends object, Args extends readonly Key[], Value>(
  answer: DefinedAnswer<Source, Args, Value>,
  source: Source | null | undefined,
  ...args: Args
): Loaded<Value> & { reload: () => void; look: () => void } {
  const key = JSON.stringify(args);
  const subscribe = useCallback((listener: () => void) => answer.subscribe(args, listener), [answer, key]);
  const get = () => answer.get(args);
  const loaded = useSyncExternalStore(subscribe, get, get);
  useEffect(() => {
    if (source) answer.ensure(source, args);
  }, [answer, source, key]);
  const reload = useCallback(() => {
    if (source) void answer.load(source, args);
  }, [answer, source, key]);
  const look = useCallback(() => {
    if (source) answer.look(source, args);
  }, [answer, source, key]);
  return { ...loaded, reload, look };
}
