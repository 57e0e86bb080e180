import { createCalls } from "./calls.js";
import { join } from "./join.js";

const MOST_RECORD = 1_800_000;

/**
 * What people and agents keep in an app, as records with a name each. Whoever changes one leaves all others alone, so that several
 * can work at once. `first` are those that a new app begins with.
 */
export function createRecords(storage, first) {
  const { sql } = storage;
  sql.exec("create table if not exists records (name text primary key, value text not null, revision integer not null)");
  sql.exec("create index if not exists records_by_revision on records (revision)");
  const calls = createCalls(storage);
  const rowsOf = (rows) => Object.fromEntries([...rows].map(({ name, value }) => [name, JSON.parse(value)]));
  const latest = () => sql.exec("select coalesce(max(revision), 0) as latest from records").one().latest;
  // They are the same wherever the app begins, also in their revision.
  if (!latest())
    for (const [name, value] of Object.entries(first))
      sql.exec("insert into records values (?, ?, 1)", name, JSON.stringify(value));
  return {
    latest,
    get(name) {
      const [row] = sql.exec("select value from records where name = ?", name).toArray();
      return row ? JSON.parse(row.value) : null;
    },
    /** All whose names begin so, in no order. What was taken away is null for those who may still have it. */
    all: (start = "") =>
      rowsOf(sql.exec("select * from records where substr(name, 1, ?) = ? and value <> 'null'", start.length, start)),
    /** What was changed after a revision, or null. */
    since(revision) {
      const now = latest();
      if (now === revision) return null;
      // Whoever knows a later one knew other data, which this has replaced.
      const isWhole = !revision || now < revision;
      const records = isWhole ? this.all() : rowsOf(sql.exec("select * from records where revision > ?", revision));
      return { revision: now, isWhole, records };
    },
    /** Whether one whose name begins so was changed after a revision. */
    isChanged: (start, revision) =>
      sql.exec("select 1 from records where substr(name, 1, ?) = ? and revision > ?", start.length, start, revision).toArray()
        .length > 0,
    /**
     * Keeps what a page made of records, each as it was `before`, beside what others did, and answers like `since`. `changes` are all
     * of its calls that it has no answer to, in their order. What arrived of them is where it went on from.
     */
    save({ page, revision, changes }) {
      const last = calls.last(page);
      const news = changes.filter(({ number }) => number > last);
      const before = Object.assign({}, ...news.map((one) => one.before).reverse());
      const next = Object.entries(Object.assign({}, ...news.map(({ records }) => records))).map(([name, mine]) => {
        // A cell without words may have a colour.
        const nothing = name.startsWith("cell/") ? { value: "" } : null;
        const record = join(...[before[name], mine, this.get(name)].map((one) => one ?? nothing));
        return [name, nothing && record.value === "" && !record.fmt ? null : record];
      });
      if (next.length) this.change(Object.fromEntries(next));
      if (page && news.length) calls.note(page, news.at(-1).number);
      return this.since(revision);
    },
    change(records) {
      const texts = Object.entries(records).map(([name, value]) => [name, JSON.stringify(value ?? null)]);
      if (texts.some(([, text]) => text.length > MOST_RECORD))
        throw new Error("A text or picture is too large. Make it smaller.");
      storage.transactionSync(() => {
        // A chat may go on with a copy of all this: revisions that are named by their time don't meet in both.
        const revision = Math.max(latest() + 1, Date.now());
        for (const [name, text] of texts) sql.exec("insert or replace into records values (?, ?, ?)", name, text, revision);
      });
    },
  };
}
