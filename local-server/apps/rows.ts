import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { serialize } from "node:v8";
import Database from "libsql";

/** What an app has stored: marks of its rows, key-value entries included, and how often each is there. */
export type Rows = ReadonlyMap<string, number>;

const TABLES = `select name from pragma_table_list where schema = 'main' and type in ('table', 'virtual')
  and name not like 'sqlite\\_%' escape '\\' and name <> '_cf_METADATA'`;

/** A key whose list was emptied holds as little as none. */
const NOTHING = [[], {}, "", new Map(), new Set()].map((value) => serialize(value));
const isEmptied = (table: string, [, value]: unknown[]) =>
  table === "_cf_KV" && value instanceof Uint8Array && NOTHING.some((empty) => empty.equals(value));

/** The rows of all databases in the folder, also while an app works on them. */
export function rowsIn(folder: string): Rows {
  const rows = new Map<string, number>();
  // What an app plans to do later is nothing that it holds.
  const isHeld = (name: string) => name.endsWith(".sqlite") && name !== "metadata.sqlite";
  for (const file of existsSync(folder) ? readdirSync(folder).filter(isHeld) : []) {
    const database = new Database(join(folder, file), { readonly: true });
    try {
      for (const { name } of database.prepare(TABLES).all() as { name: string }[]) {
        const all = database.prepare(`select * from "${name.replaceAll('"', '""')}"`).raw();
        for (const row of all.iterate() as Iterable<unknown[]>) {
          if (isEmptied(name, row)) continue;
          // A new column that is still empty makes no other row.
          const values = row.filter((value) => value !== null);
          const blobs = values.filter((value) => value instanceof Uint8Array);
          const texts = values.map((value) => (value instanceof Uint8Array ? value.length : value));
          const hash = createHash("sha256").update(JSON.stringify([name, texts]));
          for (const blob of blobs) hash.update(blob);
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
