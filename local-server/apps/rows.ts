import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { serialize } from "node:v8";
import Database from "libsql";

/** What an app has stored: marks of its rows, key-value entries included, and how often each is there. */
export type Rows = ReadonlyMap<string, number>;

// In hex: a name that is no text would end the server, too.
const TABLES = `select hex(name) from pragma_table_list where schema = 'main' and type in ('table', 'virtual')
  and name not like 'sqlite\\_%' escape '\\' and name <> '_cf_METADATA'`;
const COLUMNS = "select hex(name), hex(dflt_value) from pragma_table_xinfo(?) where hidden <> 1";
/** What rows may get with a new column, where that isn't null. */
const LITERAL = /^(?:[+-]?[\d.]+(?:e[+-]?\d+)?|'(?:[^']|'')*'|true|false)$/i;

/** Null for what is no text, which no query can hold. */
function textOf(hex: string): string | null {
  const bytes = Buffer.from(hex, "hex");
  const text = bytes.toString();
  return Buffer.from(text).equals(bytes) ? text : null;
}
const quote = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** Each column with what to ask of it: its bytes, and before them their type, or null where nothing was entered. */
function columnsOf(database: Database.Database, table: string) {
  return (database.prepare(COLUMNS).raw().all(table) as string[][]).flatMap((row) => {
    const [name = null, given = null] = row.map(textOf);
    if (name === null) return [];
    const column = quote(name);
    const empty = LITERAL.test(given ?? "") ? given : "null";
    // As bytes: half a character, which an app may store, is no text, and the library ends the server over it.
    return [{ name, values: `iif(${column} is (select ${empty}), null, typeof(${column})), cast(${column} as blob)` }];
  });
}

/** A key whose list was emptied holds as little as none. */
const NOTHING = [[], {}, "", new Map(), new Set()].map((value) => serialize(value));

/** The rows of all databases in the folder, also while an app works on them. */
export function rowsIn(folder: string): Rows {
  const rows = new Map<string, number>();
  // What an app plans to do later is nothing that it holds.
  const isHeld = (name: string) => name.endsWith(".sqlite") && name !== "metadata.sqlite";
  for (const file of existsSync(folder) ? readdirSync(folder).filter(isHeld) : []) {
    const database = new Database(join(folder, file), { readonly: true });
    try {
      for (const [hex] of database.prepare(TABLES).raw().all() as string[][]) {
        const table = textOf(hex!);
        if (table === null) continue;
        const columns = columnsOf(database, table);
        const values = columns.map((column) => column.values).join(", ") || "null, null";
        const all = database.prepare(`select ${values} from ${quote(table)}`).raw();
        for (const row of all.iterate() as Iterable<(string | Uint8Array | null)[]>) {
          if (table === "_cf_KV" && NOTHING.some((empty) => row[3] !== null && empty.equals(row[3] as Uint8Array))) continue;
          const hash = createHash("sha256").update(table);
          for (const [at, { name }] of columns.entries()) {
            const [type, value] = [row[at * 2], (row[at * 2 + 1] ?? "") as Uint8Array | ""];
            // A new column makes no other row.
            if (type !== null) hash.update(`\0${name}\0${type} ${value.length} `).update(value);
          }
          const mark = hash.digest("base64url").slice(0, 16);
          rows.set(mark, (rows.get(mark) ?? 0) + 1);
        }
      }
    } finally {
      database.close();
    }
  }
  return rows;
}

export const readRows = (file: string): Rows => new Map(existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : []);
export const textOfRows = (rows: Rows): string => JSON.stringify([...rows]);

const countIn = (mark: string) => (rows: Rows) => rows.get(mark) ?? 0;
/** The rows that none of the others has, or not as often. */
export const rowsBeyond = (rows: Rows, ...others: Rows[]): Rows =>
  new Map(
    [...rows].flatMap(([mark, count]) => {
      const more = count - Math.max(0, ...others.map(countIn(mark)));
      return more > 0 ? [[mark, more]] : [];
    }),
  );
