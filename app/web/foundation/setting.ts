import { useSyncExternalStore } from "react";
import { scopeToAccount } from "./account-storage.ts";
import { localStore } from "./storage.ts";

export type Setting<T> = {
  /** Returns the same object until the value changes. */
  get: () => T;
  /** Changes the value in all windows. If the storage is full, the change lasts only until the page reloads. Null resets the setting. */
  set: (value: T | null) => void;
};

/**
 * The last value that this page wrote, and what the storage held right afterwards. If the storage still holds the same, the written value
 * is valid, even if storing it failed.
 */
const written = new Map<string, { text: string | null; held: string | null }>();
const listeners = new Set<() => void>();

/**
 * Defines a setting that is stored in localStorage. `read` converts the stored text, or null if there is none. If `read` throws, the
 * setting is treated as not set. Strings are stored unchanged, other values as JSON. With `forAccount`, each account has its own value.
 */
export function defineSetting<T>(key: string, read: (stored: string | null) => T, { forAccount = false } = {}): Setting<T> {
  let known: { text: string | null; value: T } | null = null;
  const readSafely = (text: string | null) => {
    try {
      return read(text);
    } catch {
      return read(null);
    }
  };
  return {
    get() {
      if (forAccount) scopeToAccount(key);
      const held = localStore.get(key);
      const own = written.get(key);
      const text = own?.held === held ? own.text : held;
      if (known?.text !== text) known = { text, value: readSafely(text) };
      return known.value;
    },
    set(value) {
      if (forAccount) scopeToAccount(key);
      const text = value === null ? null : typeof value === "string" ? value : JSON.stringify(value);
      if (text === null) localStore.remove(key);
      else localStore.set(key, text);
      written.set(key, { text, held: localStore.get(key) });
      for (const listener of listeners) listener();
    },
  };
}

/** For `defineSetting`: accepts only the listed strings. The first one is the default. */
export const oneOf =
  <const T extends string>(first: T, ...others: T[]) =>
  (stored: string | null): T =>
    [first, ...others].find((choice) => choice === stored) ?? first;

/** For `defineSetting`: parses a number. Returns null if there is none. */
export function numberOrNull(stored: string | null): number | null {
  const value = stored?.trim() ? Number(stored) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}

/** Calls `listener` after each change of any setting, also by another window. Returns the function that unsubscribes. */
export function subscribe(listener: () => void) {
  listeners.add(listener);
  window.addEventListener("storage", listener);
  return () => {
    listeners.delete(listener);
    window.removeEventListener("storage", listener);
  };
}

/**
 * Returns the current value and a setter. Updates when another window changes the value. For state that should differ per window, such as a
 * panel's width, use `get` for the initial value instead.
 */
export const useSetting = <T>({ get, set }: Setting<T>) => [useSyncExternalStore(subscribe, get), set] as const;
