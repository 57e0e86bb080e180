import { chmodSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import Database from "libsql";

type Value = string | number | null | Uint8Array;
export type Store = ReturnType<typeof openStore>;

/** The server's one database. Each capability makes its own tables in it; values only ever travel as parameters. */
export function openStore(dataDir: string) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = join(dataDir, "server.db");
  const database = new Database(file);
  chmodSync(file, 0o600);
  database.exec("pragma journal_mode = wal; pragma synchronous = normal; pragma foreign_keys = on;");
  const prepared = new Map<string, Database.Statement>();
  function statement(sql: string) {
    const known = prepared.get(sql) ?? database.prepare(sql);
    prepared.set(sql, known);
    return known;
  }
  const all = <Row>(sql: string, ...values: Value[]) => statement(sql).all(...values) as Row[];
  return {
    define: (sql: string) => void database.exec(sql),
    all,
    get: <Row>(sql: string, ...values: Value[]): Row | undefined => all<Row>(sql, ...values)[0],
    /** How many rows it changed. */
    run: (sql: string, ...values: Value[]): number => statement(sql).run(...values).changes,
    /** All of the work counts, or none of it; the work is synchronous. Inside other such work, it counts with that. */
    together: <Result>(work: () => Result): Result =>
      database.inTransaction ? work() : (database.transaction(work)() as Result),
    close: () => void database.close(),
  };
}
