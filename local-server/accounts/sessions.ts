import { randomBytes } from "node:crypto";
import { sha256 } from "../../app/common/sha256.ts";
import type { Store } from "../store.ts";

/**
 * A session. `signal` aborts when the token becomes invalid; the reason is the connection that ended it. Work on behalf of the session
 * stops then. `closed` aborts when the page's connection closes: work with a result for only this page, such as an export, stops then.
 */
export type Session = { accountId: string; key: string; signal: AbortSignal; closed?: AbortSignal };

/** Session tokens, `<account id>:<random>`. Only their hashes are stored, so a leaked database can't be used to sign in. */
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
      store.afterwards(() => {
        live.get(key)?.abort(by);
        live.delete(key);
      });
    }
  }

  return {
    start(accountId: string): string {
      const token = `${accountId}:${randomBytes(32).toString("base64url")}`;
      store.run("insert into sessions (key, account_id, created) values (?, ?, ?)", sha256(token), accountId, Date.now());
      return token;
    },
    /** Returns null for an unknown or revoked token. */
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
    /** Ends the session. `by` is the connection that signed out: it isn't disconnected. */
    end: (session: Session, by?: unknown) => forget([session.key], by),
    /** Ends all sessions of the account, except `kept`. */
    endAll(accountId: string, kept?: Session) {
      const rows = store.all<{ key: string }>("select key from sessions where account_id = ?", accountId);
      forget(rows.map(({ key }) => key).filter((key) => key !== kept?.key));
    },
  };
}
