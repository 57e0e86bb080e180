import { chmodSync, existsSync, mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import Database from "libsql";

type Value = string | number | null | Uint8Array;
export type Store = ReturnType<typeof openStore>;

/** Whether SQLite can read all of it; a file that is merely locked or out of reach is not damaged. */
function isDamaged(database: Database.Database): boolean {
  try {
    const [row] = database.prepare("pragma quick_check(1)").all() as { quick_check: string }[];
    return row?.quick_check !== "ok";
  } catch (error) {
    if (/^SQLITE_(NOTADB|CORRUPT)/.test((error as { code?: string }).code ?? "")) return true;
    throw error;
  }
}

/** Puts a damaged database beside its place, whole, for whoever can mend it. Answers where it lies now. */
function moveAside(file: string): string {
  const aside = `${file}.damaged-${new Date().toISOString().slice(0, 19).replaceAll(":", "-")}`;
  for (const part of ["", "-wal", "-shm"]) if (existsSync(file + part)) renameSync(file + part, aside + part);
  console.error(`server.db is damaged: it lies at ${aside} now, and a new one begins.`);
  return aside;
}

/** The server's one database. Each capability makes its own tables in it; values only ever travel as parameters. */
export function openStore(dataDir: string) {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const file = join(dataDir, "server.db");
  let database = new Database(file);
  let damagedFile: string | null = null;
  if (isDamaged(database)) {
    database.close();
    damagedFile = moveAside(file);
    database = new Database(file);
  }
  chmodSync(file, 0o600);
  database.exec("pragma journal_mode = wal; pragma synchronous = normal; pragma foreign_keys = on;");
  const prepared = new Map<string, Database.Statement>();
  function statement(sql: string) {
    const known = prepared.get(sql) ?? database.prepare(sql);
    prepared.set(sql, known);
    return known;
  }
  /** What people will hear of once it is kept. */
  let untold: (() => void)[] = [];
  const forgetful: (() => void)[] = [];
  const all = <Row>(sql: string, ...values: Value[]) => statement(sql).all(...values) as Row[];
  const run = (sql: string, ...values: Value[]): number => statement(sql).run(...values).changes;
  const adding = (verb: "insert" | "replace") => (table: string, row: Record<string, Value>) => {
    const columns = Object.keys(row);
    run(`${verb} into ${table} (${columns}) values (${columns.map(() => "?")})`, ...Object.values(row));
  };
  return {
    /** Where the database lies that was found damaged at this start. */
    damagedFile,
    define: (sql: string) => void database.exec(sql),
    /** For a table that an earlier server made without it. */
    addColumn(table: string, name: string, type: string) {
      const columns = all<{ name: string }>(`pragma table_info(${table})`);
      if (!columns.some((column) => column.name === name)) database.exec(`alter table ${table} add column ${name} ${type}`);
    },
    all,
    get: <Row>(sql: string, ...values: Value[]): Row | undefined => all<Row>(sql, ...values)[0],
    /** How many rows it changed. */
    run,
    /** Adds a row, given by its columns. */
    insert: adding("insert"),
    /** Adds a row in place of the one with the same key. */
    replace: adding("replace"),
    /** All of the work counts, or none of it; the work is synchronous. Inside other such work, it counts with that. */
    together<Result>(work: () => Result): Result {
      if (database.inTransaction) return work();
      untold = [];
      let result: Result;
      try {
        result = database.transaction(work)() as Result;
      } catch (error) {
        for (const forget of forgetful) forget();
        throw error;
      }
      // It is written, whatever goes wrong now: nobody may take it for undone.
      for (const tell of untold) {
        try {
          tell();
        } catch (error) {
          console.error("something that follows from a change failed:", error);
        }
      }
      return result;
    },
    /** Runs `forget` when a transaction is rolled back, so that nobody remembers rows that never came to be. */
    whenUndone: (forget: () => void) => void forgetful.push(forget),
    /** Tells people of what was written: at once, or at the end of the transaction that it belongs to. */
    afterwards: (tell: () => void) => void (database.inTransaction ? untold.push(tell) : tell()),
    close: () => void database.close(),
  };
}
