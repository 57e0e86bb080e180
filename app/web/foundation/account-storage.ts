import { signedInAccount } from "./session/token-store.ts";
import { localStore } from "./storage.ts";

/**
 * Scopes these localStorage keys to the signed-in account. Values of the previous account are moved to backup keys and restored when that
 * account signs in again. Values stored before the first sign-in go to the first account.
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
