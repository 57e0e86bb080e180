type Values = Pick<Storage, "getItem" | "setItem" | "removeItem">;
export type SafeStorage = ReturnType<typeof safeStorage>;

/** Browser storage may be full, forbidden or missing; the studio then simply doesn't remember. */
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
    /** What was kept as JSON; null when there is none, or only a damaged one. */
    read: (key: string): unknown => attempt((values) => JSON.parse(values.getItem(key) ?? "null")),
    set: (key: string, value: string) => void attempt((values) => values.setItem(key, value)),
    remove: (key: string) => void attempt((values) => values.removeItem(key)),
    keys: (start: string) => attempt((values) => Object.keys(values).filter((key) => key.startsWith(start))) ?? [],
    /** The value once: it is gone when this returns. */
    take(key: string): string | null {
      const value = this.get(key);
      if (value !== null) this.remove(key);
      return value;
    },
  };
}

/** Stays on this computer, and is shared by the studio's windows. */
export const localStore = safeStorage(() => window.localStorage);
/** Lives as long as the window or tab. */
export const tabStore = safeStorage(() => window.sessionStorage);
