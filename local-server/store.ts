import { chmodSync, existsSync, mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import Database from "libsql";
import { hasMuchFreeSpace } from "../app/common/sqlite-free-space.ts";

type Value = string | number | null | Uint8Array;
export type Store = ReturnType<typeof openStore>;

/** Returns the columns of a `select` statement. `fields` has the SQL expression of each field of the row. */
export const selectColumns = (fields: Record<string, string>): string =>
  Object.entries(fields)
    .map(([name, expression]) => `${expression} as ${name}`)
    .join(", ");

/** Whether the database is corrupt. Throws other errors, such as for a locked or unreadable file. */
function isDamaged(database: Database.Database): boolean {
  try {
    const [row] = database.prepare("pragma quick_check(1)").all() as { quick_check: string }[];
    return row?.quick_check !== "ok";
  } catch (error) {
    if (/^SQLITE_(NOTADB|CORRUPT)/.test((error as { code?: string }).code ?? "")) return true;
    throw error;
  }
}

/** Renames a damaged database and its journal files as a backup. Returns the new path. */
function backUpDamaged(file: string): string {
  const aside = `${file}.damaged-${new Date().toISOString().slice(0, 19).replaceAll(":", "-")}`;
  for (const part of ["", "-wal", "-shm"]) if (existsSync(file + part)) renameSync(file + part, aside + part);
  console.error(`server.db is damaged: moved to ${aside}, creating a new one.`);
  return aside;
}

/**
 * Size in bytes of the remaining data above which the database isn't compacted. The shell ends a server that isn't ready after two minutes,
 * and a slow disk needs up to half a minute for this much.
 */
const MAX_COMPACTED_BYTES = 128 * 1024 * 1024;

/** Returns free space to the disk. If that fails, as on a full disk, the database stays as it is. */
function compact(database: Database.Database) {
  try {
    database.exec("vacuum; pragma wal_checkpoint(truncate);");
  } catch (error) {
    console.error("could not compact server.db:", error);
  }
}

/**
 * Opens the server's SQLite database. Each service creates its own tables. Pass values only as parameters, never in the SQL text (SQL
 * injection).
 */
export function openStore(dataDir: string) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = join(dataDir, "server.db");
  let database = new Database(file);
  let damagedFile: string | null = null;
  if (isDamaged(database)) {
    database.close();
    damagedFile = backUpDamaged(file);
    database = new Database(file);
  }
  chmodSync(file, 0o600);
  database.exec("pragma journal_mode = wal; pragma synchronous = normal; pragma foreign_keys = on;");
  if (hasMuchFreeSpace(file, MAX_COMPACTED_BYTES)) compact(database);
  const prepared = new Map<string, Database.Statement>();
  function statement(sql: string) {
    const known = prepared.get(sql) ?? database.prepare(sql);
    prepared.set(sql, known);
    return known;
  }
  /** Notifications to send after the commit. */
  let commitListeners: (() => void)[] = [];
  const rollbackListeners: (() => void)[] = [];
  const all = <Row>(sql: string, ...values: Value[]) => statement(sql).all(...values) as Row[];
  const run = (sql: string, ...values: Value[]): number => statement(sql).run(...values).changes;
  const adding = (verb: "insert" | "replace") => (table: string, row: Record<string, Value>) => {
    const columns = Object.keys(row);
    run(`${verb} into ${table} (${columns}) values (${columns.map(() => "?")})`, ...Object.values(row));
  };
  return {
    /** Path of the backup, if the database was damaged at this start. */
    damagedFile,
    define: (sql: string) => void database.exec(sql),
    /** Adds a column to a table that an older version created without it. Returns whether it was missing. */
    addColumn(table: string, name: string, type: string): boolean {
      const columns = all<{ name: string }>(`pragma table_info(${table})`);
      const isMissing = !columns.some((column) => column.name === name);
      if (isMissing) database.exec(`alter table ${table} add column ${name} ${type}`);
      return isMissing;
    },
    all,
    get: <Row>(sql: string, ...values: Value[]): Row | undefined => all<Row>(sql, ...values)[0],
    /** Returns the number of changed rows. */
    run,
    /** Inserts a row, given as an object of columns. */
    insert: adding("insert"),
    /** Inserts a row, replacing the one with the same key. */
    replace: adding("replace"),
    /** Runs synchronous `work` in a transaction. A nested call joins the outer transaction. */
    together<Result>(work: () => Result): Result {
      if (database.inTransaction) return work();
      commitListeners = [];
      let result: Result;
      try {
        database.exec("begin");
        result = work();
        database.exec("commit");
      } catch (error) {
        // On a full disk, SQLite has already rolled back. A second rollback would fail and hide the error.
        if (database.inTransaction) database.exec("rollback");
        for (const forget of rollbackListeners) forget();
        throw error;
      }
      // The transaction is committed. An error here must not be reported as its failure.
      for (const tell of commitListeners) {
        try {
          tell();
        } catch (error) {
          console.error("something that follows from a change failed:", error);
        }
      }
      return result;
    },
    /** Calls `forget` after each rollback, to clear caches of rows that were never written. */
    whenUndone: (forget: () => void) => void rollbackListeners.push(forget),
    /** Runs `tell` after the current transaction is committed, or at once if there is none. */
    afterwards: (tell: () => void) => void (database.inTransaction ? commitListeners.push(tell) : tell()),
    close: () => void database.close(),
  };
}
