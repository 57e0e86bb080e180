/**
 * How a page loads something: `defineQuery` says once what is asked, `useQuery` reads it wherever it is shown. The answer is
 * held for everybody, asked for again with each new session, and stays on screen meanwhile and when asking fails.
 */
import { useCallback, useEffect, useSyncExternalStore } from "react";
import { isConnectionError } from "./errors.ts";

type Key = string | number | boolean | null;
export type Loaded<Value> = {
  /** Undefined until the first answer. */
  value: Value | undefined;
  loading: boolean;
  /** The newest attempt failed; what was known stays. */
  failed: boolean;
  /** Why it failed. */
  error?: unknown;
};
type Options = {
  /** What the log calls it when it can't be loaded: "workspaces". */
  what: string;
  /** How long an answer is good for a page that opens later, in ms. Without it, for as long as the session. */
  freshFor?: number;
  /** The answer doesn't depend on who is signed in, so it is kept across a sign-out. */
  everybodys?: boolean;
};

/** Answers for other arguments that nobody shows go beyond this number, the oldest first. */
const MAX_HELD = 100;
const NOTHING: Loaded<never> = { value: undefined, loading: true, failed: false };
const everything = new Set<() => void>();

/** Another person signs in, or nobody: nothing of the one before may be shown. */
export function clearQueries() {
  for (const forget of everything) forget();
}
/** For what else is known only of the person who is signed in. */
export const whenForgotten = (forget: () => void) => void everything.add(forget);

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
      // A new session asks again by itself.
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
    /** Asks again, unless an answer is on its way: one that is slow would never come if each look dropped it. */
    look(source: Source, args: Args) {
      const { from, request } = find(args);
      if (from !== source || !request) void load(source, args);
    },
    /** Asks unless a good answer is there or on its way. */
    ensure(source: Source, args: Args) {
      const { from, at } = find(args);
      if (from !== source || !at || Date.now() - at >= freshFor) this.look(source, args);
    },
    get: (args: Args): Loaded<Value> => held.get(keyOf(args))?.loaded ?? NOTHING,
    /** The answer once it is there, for work that can't go on without it. Asks again where asking failed, and fails like it. */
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
    /** Changes what is held, for news that came another way. */
    update(args: Args, change: (value: Value) => Value) {
      const entry = held.get(keyOf(args));
      if (entry?.loaded.value !== undefined) show(entry, { value: change(entry.loaded.value) });
    },
    /** Shows a change at once, and applies `undo` to whatever is held by then when it could not be made. Rejects like `send`. */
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
 * An answer as it is now. Without a source, such as a session that isn't there yet, nothing is asked. `reload` is for after a change,
 * of which an answer on its way may not know; `look` is for looking again and again.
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
