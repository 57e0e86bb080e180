import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { serialize } from "node:v8";
import Database from "libsql";

/** What an app has stored: marks of its rows, key-value entries included, and how often each is there. */
export type Rows = ReadonlyMap<string, number>;

const TABLES = `select hex(name) as name from pragma_table_list where schema = 'main' and type in ('table', 'virtual')
  and name not like 'sqlite\\_%' escape '\\' and name <> '_cf_METADATA'`;
const COLUMNS = "select hex(name) as name from pragma_table_xinfo(?) where hidden <> 1";

/** A name that an app gave, ready for a query; null for one that is no text, which no query can hold. */
function nameOf(row: unknown): { name: string; quoted: string } | null {
  const bytes = Buffer.from((row as { name: string }).name, "hex");
  const name = bytes.toString();
  return Buffer.from(name).equals(bytes) ? { name, quoted: `"${name.replaceAll('"', '""')}"` } : null;
}
const isThere = <Value>(value: Value | null): value is Value => value !== null;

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
      for (const { name, quoted } of database.prepare(TABLES).all().map(nameOf).filter(isThere)) {
        const columns = database.prepare(COLUMNS).all(name).map(nameOf).filter(isThere);
        // As bytes: half a character, which an app may store, is no text, and the library ends the server over it.
        const values = columns.map((column) => `typeof(${column.quoted}), cast(${column.quoted} as blob)`);
        const all = database.prepare(`select ${values.join(", ") || "1, null"} from ${quoted}`).raw();
        for (const row of all.iterate() as Iterable<(string | Uint8Array | null)[]>) {
          if (name === "_cf_KV" && NOTHING.some((empty) => row[3] !== null && empty.equals(row[3] as Uint8Array))) continue;
          const hash = createHash("sha256").update(name);
          for (let at = 0; at < row.length; at += 2) {
            const value = row[at + 1] as Uint8Array | null;
            // A new column that is still empty makes no other row.
            if (value !== null) hash.update(`\0${row[at]} ${value.length} `).update(value);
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
