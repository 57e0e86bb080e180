import { deserialize, serialize } from "node:v8";
import type { Store } from "../store.ts";

/**
 * Maximum size in bytes of the cached results of one app or account. Each has its own limit, so that visitors of one site can't remove the
 * results of another one.
 */
const MAX_KEPT = 20_000_000;
/** Overhead in bytes that is added to each result, which limits their number to 1,000. */
const EACH = 20_000;

/** `over` is called when the work has ended, with whether the app may have changed anything. */
type Work = (over: (isDone: boolean) => void) => Promise<unknown>;
/** Runs a call once per idempotency key, and returns the same result for repeated calls. */
export type IdempotencyCache = (key: string, work: Work) => Promise<unknown>;

/** Where results are stored, and the column that names their owner. They are deleted with the owner. */
const TABLES = {
  app: { table: "done_calls", owner: "brimlo_id", type: "integer not null references brimlos(id)" },
  account: { table: "done_requests", owner: "account_id", type: "text not null references accounts(id)" },
};

/**
 * Caches the results of calls that changed something: of an app's calls, or of a person's requests. A page that lost its connection can't
 * know whether its call arrived, so it retries: possibly minutes later, and after a restart of the server. The results are therefore stored
 * in the database.
 */
export function createIdempotencyCache(store: Store, of: keyof typeof TABLES) {
  const { table, owner, type } = TABLES[of];
  store.define(`create table if not exists ${table} (
    id integer primary key autoincrement,
    ${owner} ${type} on delete cascade,
    key text not null,
    answer blob not null,
    unique (${owner}, key)
  )`);
  const open = new Map<string, Promise<unknown>>();
  function keep(ownerId: number | string, key: string, answer: unknown) {
    store.insert(table, { [owner]: ownerId, key, answer: serialize(answer) });
    store.run(
      `delete from ${table} where ${owner} = ?1 and id <= (select max(id) from (
         select id, sum(length(key) + octet_length(answer) + ${EACH}) over (order by id desc) as size from ${table}
         where ${owner} = ?1
       ) where size > ${MAX_KEPT})`,
      ownerId,
    );
  }
  return (ownerId: number | string): IdempotencyCache =>
    async (key, work) => {
      const name = `${ownerId}/${key}`;
      const known = open.get(name);
      if (known) return known;
      const done = store.get<{ answer: Uint8Array }>(`select answer from ${table} where ${owner} = ? and key = ?`, ownerId, key);
      if (done) return deserialize(new Uint8Array(done.answer));
      const answer = work((isDone) => {
        // Don't cache errors, so that a retry runs the call again.
        const kept = answer.then(
          (value) => isDone && keep(ownerId, key, value),
          () => {},
        );
        kept.catch((error) => console.error("a call's result can't be kept:", error)).then(() => open.delete(name));
      });
      open.set(name, answer);
      return answer;
    };
}
