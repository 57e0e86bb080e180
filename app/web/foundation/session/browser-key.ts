import { localStore } from "../storage.ts";

const KEY = "browserKey";

/**
 * Returns a random key by which the server recognizes a browser where the person has signed in before. It stays after signing out, so that
 * other people's wrong passwords don't delay the next sign-in. Undefined if the browser stores nothing.
 */
export function getBrowserKey(): string | undefined {
  if (!localStore.get(KEY)) {
    const bytes = crypto.getRandomValues(new Uint8Array(32));
    localStore.set(KEY, Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join(""));
  }
  return localStore.get(KEY) ?? undefined;
}
