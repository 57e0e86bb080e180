type Values = Pick<Storage, "getItem" | "setItem" | "removeItem">;
export type SafeStorage = ReturnType<typeof safeStorage>;

/** Wraps browser storage, which may be full, disabled or missing. Errors are ignored: the value is then not persisted. */
export function safeStorage(open: () => Values) {
  const attempt = <T>(work: (values: Values) => T): T | null => {
    try {
      return work(open());
    } catch {
      return null;
    }
  };
  return {
    get: (key: string) => attempt((values) => values.getItem(key)),
    /** Parses a stored JSON value. Returns null if it is missing or invalid. */
    read: (key: string): unknown => attempt((values) => JSON.parse(values.getItem(key) ?? "null")),
    set: (key: string, value: string) => void attempt((values) => values.setItem(key, value)),
    remove: (key: string) => void attempt((values) => values.removeItem(key)),
    keys: (start: string) => attempt((values) => Object.keys(values).filter((key) => key.startsWith(start))) ?? [],
    /** Returns the value and deletes it. */
    take(key: string): string | null {
      const value = this.get(key);
      if (value !== null) this.remove(key);
      return value;
    },
  };
}

/** Persistent, and shared by all windows of the studio. */
export const localStore = safeStorage(() => window.localStorage);
/** Lasts as long as the window or tab. */
export const tabStore = safeStorage(() => window.sessionStorage);
