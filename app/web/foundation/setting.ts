import { useSyncExternalStore } from "react";
import { scopeToAccount } from "./account-storage.ts";
import { localStore } from "./storage.ts";

export type Setting<T> = {
  /** The same value until it changes. */
  get: () => T;
  /** Shown at once in every window; a storage that refuses only forgets it at the next reload. Null takes the choice back. */
  set: (value: T | null) => void;
};

/** What this page wrote, and what the storage held right after that: as long as it still does, what was written stands. */
const written = new Map<string, { text: string | null; held: string | null }>();
const listeners = new Set<() => void>();

/**
 * Something that the person chose and this computer remembers. `read` makes the value of the stored text, or of null while there
 * is none; when it throws, the text is damaged and counts as none. Texts are stored as they are, anything else as JSON.
 * With `forAccount`, each account has its own.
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

/** Reads one of these texts; the first one until the person chose. */
export const oneOf =
  <const T extends string>(first: T, ...others: T[]) =>
  (stored: string | null): T =>
    [first, ...others].find((choice) => choice === stored) ?? first;

/** Reads a number; null until there is one. */
export function numberOrNull(stored: string | null): number | null {
  const value = stored?.trim() ? Number(stored) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  window.addEventListener("storage", listener);
  return () => {
    listeners.delete(listener);
    window.removeEventListener("storage", listener);
  };
}

/**
 * A setting as it is now, also when another window changes it, and how to change it. What each window should have for itself,
 * such as the width of a panel, begins with `get` instead.
 */
export const useSetting = <T>({ get, set }: Setting<T>) => [useSyncExternalStore(subscribe, get), set] as const;
