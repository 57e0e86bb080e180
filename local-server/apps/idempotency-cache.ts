import { deserialize, serialize } from "node:v8";
import type { Store } from "../store.ts";

/** Maximum size of all cached results in bytes. */
const MAX_KEPT = 50_000_000;
/** Overhead in bytes that is added to each result, which limits their number to 2,500. */
const EACH = 20_000;

/** `over` is called when the work has ended, with whether the app may have changed anything. */
type Work = (over: (isDone: boolean) => void) => Promise<unknown>;
/** Runs a call once per idempotency key, and returns the same result for repeated calls. */
export type IdempotencyCache = (key: string, work: Work) => Promise<unknown>;

/**
 * Caches the results of calls that changed an app's data. A page that lost its connection can't know whether its call arrived, so it
 * retries: possibly minutes later, and after a restart of the server. The results are therefore stored in the database.
 */
export function createIdempotencyCache(store: Store) {
  store.define(`create table if not exists done_calls (
    id integer primary key autoincrement,
    brimlo_id integer not null references brimlos(id) on delete cascade,
    key text not null,
    answer blob not null,
    unique (brimlo_id, key)
  )`);
  const open = new Map<string, Promise<unknown>>();
  function keep(brimloId: number, key: string, answer: unknown) {
    store.insert("done_calls", { brimlo_id: brimloId, key, answer: serialize(answer) });
    store.run(
      `delete from done_calls where id <= (select max(id) from (
         select id, sum(length(key) + length(answer) + ${EACH}) over (order by id desc) as size from done_calls
       ) where size > ${MAX_KEPT})`,
    );
  }
  return (brimloId: number): IdempotencyCache =>
    async (key, work) => {
      const name = `${brimloId}/${key}`;
      const known = open.get(name);
      if (known) return known;
      const done = store.get<{ answer: Uint8Array }>(
        "select answer from done_calls where brimlo_id = ? and key = ?",
        brimloId,
        key,
      );
      if (done) return deserialize(new Uint8Array(done.answer));
      const answer = work((isDone) => {
        // Don't cache errors, so that a retry runs the call again.
        const kept = answer.then(
          (value) => isDone && keep(brimloId, key, value),
          () => {},
        );
        kept.catch((error) => console.error("an app's answer can't be kept:", error)).then(() => open.delete(name));
      });
      open.set(name, answer);
      return answer;
    };
}
