import { signedInAccount } from "./session/token-store.ts";
import { localStore } from "./storage.ts";

/**
 * Makes the values under these keys those of whoever is signed in. What another account left there is laid aside until it
 * is back; what belongs to nobody yet goes to the first who signs in.
 */
export function scopeToAccount(...keys: [string, ...string[]]): void {
  const ownerKey = `${keys[0]}-account`;
  const account = signedInAccount();
  const owner = localStore.get(ownerKey);
  if (account === owner) return;
  for (const key of keys) {
    if (owner) move(key, `${key}:${owner}`);
    if (account) move(`${key}:${account}`, key);
  }
  if (account) localStore.set(ownerKey, account);
  else localStore.remove(ownerKey);
}

function move(from: string, to: string) {
  const value = localStore.take(from);
  if (value !== null) localStore.set(to, value);
}
