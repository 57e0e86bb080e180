import { sha256 } from "../../app/common/sha256.ts";
import type { Store } from "../store.ts";

/** Maximum number of browsers that are remembered for an account. */
const MAX_BROWSERS = 50;
/** Length of a browser's key. Shorter ones could be guessed. */
const MIN_KEY_LENGTH = 32;
const digestOf = (key: unknown) => (typeof key === "string" && key.length >= MIN_KEY_LENGTH ? sha256(key) : null);

/** The browsers in which people have signed in, by a random key that stays there after signing out. Only the hashes are stored. */
export function createKnownBrowsers(store: Store) {
  store.define(`create table if not exists known_browsers (
    id integer primary key autoincrement,
    account_id text not null references accounts(id) on delete cascade,
    key text not null,
    unique (account_id, key)
  )`);
  /** The hash of the key, if the account has signed in with it. Otherwise null. */
  function find(accountId: string, key: unknown): string | null {
    const digest = digestOf(key);
    const isKnown = store.get("select 1 from known_browsers where account_id = ? and key = ?", accountId, digest);
    return isKnown ? digest : null;
  }
  return {
    find,
    add(accountId: string, key: unknown) {
      const digest = digestOf(key);
      if (!digest || find(accountId, key)) return;
      store.insert("known_browsers", { account_id: accountId, key: digest });
      const newest = `select id from known_browsers where account_id = ?1 order by id desc limit ${MAX_BROWSERS}`;
      store.run(`delete from known_browsers where account_id = ?1 and id not in (${newest})`, accountId);
    },
  };
}
