import { randomBytes } from "node:crypto";
import { sha256 } from "../../app/common/sha256.ts";
import type { Store } from "../store.ts";

/** A signed-in session. Its signal aborts when the token stops being good, with whoever ended it as the reason; work done in its name ends then. */
export type Session = { accountId: string; key: string; signal: AbortSignal };

/** Session tokens, `<account id>:<random>`. Only their hashes are kept, so the database signs nobody in. */
export function createSessions(store: Store) {
  store.define(`create table if not exists sessions (
    key text primary key,
    account_id text not null references accounts(id) on delete cascade,
    created integer not null
  )`);
  const live = new Map<string, AbortController>();

  function forget(keys: string[], by: unknown = "the server") {
    for (const key of keys) {
      store.run("delete from sessions where key = ?", key);
      live.get(key)?.abort(by);
      live.delete(key);
    }
  }

  return {
    start(accountId: string): string {
      const token = `${accountId}:${randomBytes(32).toString("base64url")}`;
      store.run("insert into sessions (key, account_id, created) values (?, ?, ?)", sha256(token), accountId, Date.now());
      return token;
    },
    /** Null for a token that was never given or was revoked. */
    find(token: unknown): Session | null {
      if (typeof token !== "string" || token.length > 4096) return null;
      const key = sha256(token);
      const row = store.get<{ account_id: string }>("select account_id from sessions where key = ?", key);
      if (!row) {
        forget([key]);
        return null;
      }
      const controller = live.get(key) ?? new AbortController();
      live.set(key, controller);
      return { accountId: row.account_id, key, signal: controller.signal };
    },
    /** `by` is the connection that asks for it: it needs no telling. */
    end: (session: Session, by?: unknown) => forget([session.key], by),
    /** Signs the account out everywhere, except in the given session. */
    endAll(accountId: string, kept?: Session) {
      const rows = store.all<{ key: string }>("select key from sessions where account_id = ?", accountId);
      forget(rows.map(({ key }) => key).filter((key) => key !== kept?.key));
    },
  };
}
