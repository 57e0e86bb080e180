const MOST_PAGES = 1_000;

/**
 * Which call of each open page came last. A page numbers its calls and sends them again until it has an answer: one that this knows is
 * here already, also when the program that took it has ended since.
 */
export function createCalls({ sql }) {
  sql.exec("create table if not exists pages (page text primary key, number integer not null)");
  return {
    /** The number of the page's last call, or 0. */
    last: (page) => sql.exec("select number from pages where page = ?", String(page)).toArray()[0]?.number ?? 0,
    /** Called together with keeping what the call brought. */
    note(page, number) {
      sql.exec("insert or replace into pages values (?, ?)", String(page), number);
      sql.exec("delete from pages where rowid <= last_insert_rowid() - ?", MOST_PAGES);
    },
  };
}
