import { deserialize, serialize } from "node:v8";
import type { Store } from "../store.ts";

/** What all answers together take that are kept, in bytes. */
const MAX_KEPT = 50_000_000;
/** Each counts for so much more than its own size: there are at most 2,500. */
const EACH = 20_000;

/** `over` hears that the work is over, and whether the app may have done something by it. */
type Work = (over: (isDone: boolean) => void) => Promise<unknown>;
/** Does what is asked for under a key once, and answers as often as it is asked for. */
export type IdempotencyCache = (key: string, work: Work) => Promise<unknown>;

/**
 * Keeps what apps answered last when something was entered. A page that lost its connection can't know whether its call arrived, and
 * makes it again: minutes later, and also after this server was started anew.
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
        // What the app refuses may be asked again.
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
