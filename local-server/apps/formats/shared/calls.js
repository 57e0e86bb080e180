const MOST_PAGES = 1_000;

/**
 * Stores the number of each page's last call. A page numbers its calls and repeats them until it gets a response, so calls up to this
 * number are already stored. In the database, so that it works after a restart too.
 */
export function createCalls({ sql }) {
  sql.exec("create table if not exists velmo_calls (page text primary key, number integer not null)");
  return {
    /** The number of the page's last call, or 0. */
    last: (page) => sql.exec("select number from velmo_calls where page = ?", String(page)).toArray()[0]?.number ?? 0,
    /** Records a call. Must run in the same transaction as storing its changes. */
    note(page, number) {
      sql.exec("insert or replace into velmo_calls values (?, ?)", String(page), number);
      // Each call inserts a new row, so this keeps the pages with the most recent calls.
      const old = "select rowid from velmo_calls order by rowid desc limit -1 offset ?";
      sql.exec(`delete from velmo_calls where rowid in (${old})`, MOST_PAGES);
    },
  };
}
