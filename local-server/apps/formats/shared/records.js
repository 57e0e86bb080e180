import { createCalls } from "./calls.js";
import { join } from "./join.js";

const MOST_RECORD = 1_800_000;

/**
 * The app's data as named records. Each record is changed separately, so that several people and agents can work at the same time. `first`
 * contains the records of a new app.
 */
export function createRecords(storage, first) {
  const { sql } = storage;
  sql.exec("create table if not exists records (name text primary key, value text not null, revision integer not null)");
  sql.exec("create index if not exists records_by_revision on records (revision)");
  const calls = createCalls(storage);
  const rowsOf = (rows) => Object.fromEntries([...rows].map(({ name, value }) => [name, JSON.parse(value)]));
  const latest = () => sql.exec("select coalesce(max(revision), 0) as latest from records").one().latest;
  // The initial records must be identical in each copy of the app, including their revision.
  if (!latest())
    for (const [name, value] of Object.entries(first))
      sql.exec("insert into records values (?, ?, 1)", name, JSON.stringify(value));
  return {
    latest,
    get(name) {
      const [row] = sql.exec("select value from records where name = ?", name).toArray();
      return row ? JSON.parse(row.value) : null;
    },
    /** All records whose names begin with `start`, unsorted. Deleted records are stored as null, so that pages learn of the deletion. */
    all: (start = "") =>
      rowsOf(sql.exec("select * from records where substr(name, 1, ?) = ? and value <> 'null'", start.length, start)),
    /** The records changed after a revision, or null. */
    since(revision) {
      const now = latest();
      if (now === revision) return null;
      // A revision from the future belongs to data that was replaced, so return everything.
      const isWhole = !revision || now < revision;
      const records = isWhole ? this.all() : rowsOf(sql.exec("select * from records where revision > ?", revision));
      return { revision: now, isWhole, records };
    },
    /** Whether a record whose name begins with `start` was changed after the revision. */
    isChanged: (start, revision) =>
      sql.exec("select 1 from records where substr(name, 1, ?) = ? and revision > ?", start.length, start, revision).toArray()
        .length > 0,
    /**
     * Stores a page's changes, merged with changes by other people. Each contains the records' state `before` the change. `changes` are all
     * of the page's calls without a response, in order. Calls that are already stored are skipped. Returns the same as `since`.
     */
    save({ page, revision, changes }) {
      const last = calls.last(page);
      const news = changes.filter(({ number }) => number > last);
      const before = Object.assign({}, ...news.map((one) => one.before).reverse());
      const next = Object.entries(Object.assign({}, ...news.map(({ records }) => records))).map(([name, mine]) => {
        // A cell without text may still have a colour.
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
        // Revisions are timestamps, so that they stay unique if a chat continues with a copy of the data.
        const revision = Math.max(latest() + 1, Date.now());
        for (const [name, text] of texts) sql.exec("insert or replace into records values (?, ?, ?)", name, text, revision);
      });
    },
  };
}
