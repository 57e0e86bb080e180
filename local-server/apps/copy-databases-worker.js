// Worker thread that reads and copies the databases of apps, so that large ones don't block the server.
const { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync } = require("node:fs");
const { createRequire } = require("node:module");
const { join } = require("node:path");
const { pathToFileURL } = require("node:url");
const { deserialize } = require("node:v8");
const { parentPort, workerData } = require("node:worker_threads");
const Database = createRequire(workerData.base)("libsql");

/**
 * Attaches databases under the given names, and runs the work. Attached databases are closed by `detach`. A database that was opened
 * directly would stay open until its statements are garbage-collected, and closing it that late can destroy data that the app has written
 * since.
 */
function reading(files, work) {
  const database = new Database(":memory:");
  const attached = [];
  try {
    for (const [name, file] of Object.entries(files)) {
      // An interrupted write may have left a rollback journal. SQLite must apply it before reading, which needs write access.
      const mode = file && existsSync(`${file}-journal`) ? "rw" : "ro";
      database.prepare(`attach ? as ${name}`).run(file ? `${pathToFileURL(file)}?mode=${mode}` : ":memory:");
      attached.push(name);
    }
    return work(database);
  } finally {
    for (const name of attached) database.exec(`detach ${name}`);
  }
}

/** Copies a folder of databases in a consistent state, even while an app uses them. */
function copy({ from, to }) {
  rmSync(to, { recursive: true, force: true });
  mkdirSync(to, { recursive: true, mode: 0o700 });
  for (const name of existsSync(from) ? readdirSync(from) : []) {
    const [source, target] = [join(from, name), join(to, name)];
    if (name.endsWith(".sqlite")) reading({ stored: source }, (database) => database.prepare("vacuum stored into ?").run(target));
    // Skip journal files: `vacuum into` copies the complete database.
    else if (!/\.sqlite-/.test(name)) copyFileSync(source, target);
  }
}

/** Maximum rows of a table that are compared. */
const MAX_ROWS = 500;
/** Bookkeeping columns of documents, sheets and decks, of this and older versions. They change even if the content stays the same. */
const NOTED =
  "'about.revision', 'blocks.place', 'records.revision', 'pages.page', 'pages.number', 'writers.name', 'writers.page', 'writers.revision'";
/** SQL for the tables and columns that contain app data. */
const columnsOf = (side) =>
  `select tables.name, columns.name from ${side}.sqlite_schema tables join pragma_table_info(tables.name, '${side}') columns
   where tables.type = 'table' and tables.name not like 'sqlite\\_%' escape '\\' and tables.name not like 'velmo\\_%' escape '\\'
   and tables.name || '.' || columns.name not in (${NOTED})`;
/** The HTML of an empty line. */
const EMPTY_LINE = "<p><br></p>";
const quote = (name) => `"${name.replaceAll('"', '""')}"`;
/** Whether a person may have written the text. Excludes numbers, ids, dates, `data:` URLs and MIME types. */
const isWritten = (text) => /\p{L}/u.test(text) && !/^[\w-]{20,}$|^\d{4}-\d\d-\d\dT|^data:|^[a-z]+\/[\w/-]+$/.test(text);
/** Fields that describe the type or style of a record, not its text. */
const LOOKS = new Set(["id", "type", "kind", "fmt", "color", "fill", "ink", "font", "theme", "background"]);
const SIGNS = { "&nbsp;": " ", "&lt;": "<", "&gt;": ">", "&amp;": "&" };
const wordsOf = (html) =>
  html
    .replace(/<[^<>]*>/g, " ")
    .replace(/&(?:nbsp|lt|gt|amp);/g, (sign) => SIGNS[sign])
    .replace(/\s+/g, " ")
    .trim();
/** Yields all texts in a stored value, also those in JSON, HTML or serialized objects. */
function* textsIn(value) {
  if (typeof value === "string") {
    const text = value.trim();
    if (/^[[{]/.test(text)) {
      try {
        return yield* textsIn(JSON.parse(text));
      } catch {
        // Not JSON, just text that begins like it.
      }
    }
    yield text.startsWith("<") ? wordsOf(text) : text;
  } else if (value instanceof Uint8Array) {
    try {
      yield* textsIn(deserialize(value));
    } catch {
      // Binary data in the app's own format.
    }
  } else if (value && typeof value === "object")
    for (const [name, part] of value instanceof Map || value instanceof Set ? value.entries() : Object.entries(value))
      if (!LOOKS.has(name)) yield* textsIn(part);
}
/** Pairs each database in one folder with the one of the same name in the other folder, or null. */
function pairsIn({ from, than }) {
  const names = existsSync(from) ? readdirSync(from) : [];
  return names
    .filter((name) => name.endsWith(".sqlite") && name !== "metadata.sqlite")
    .map((name) => ({ own: join(from, name), other: existsSync(join(than, name)) ? join(than, name) : null }));
}
/**
 * Compares two folders of databases. Returns the texts that only the first one contains, whether it contains any row that the other lacks,
 * and whether it has more such rows or texts than the other.
 */
function added(folders) {
  const texts = [new Set(), new Set()];
  const counts = [0, 0];
  for (const pair of pairsIn(folders)) {
    reading(pair, (database) => {
      const rows = (query) =>
        database
          .prepare(`${query} limit ${MAX_ROWS}`)
          .raw()
          .all()
          .filter((row) => String(row) !== EMPTY_LINE);
      const tablesOf = (side) => {
        const tables = new Map();
        for (const [table, column] of database.prepare(columnsOf(side)).raw().all())
          tables.set(quote(table), [...(tables.get(quote(table)) ?? []), quote(column)]);
        return tables;
      };
      const tables = { own: tablesOf("own"), other: tablesOf("other") };
      const lacking = (side, besides) =>
        [...tables[side]].flatMap(([table, columns]) => {
          const all = `select ${columns} from ${side}.${table}`;
          const isAlike = String(columns) === String(tables[besides].get(table));
          return rows(isAlike ? `${all} except select ${columns} from ${besides}.${table}` : all);
        });
      const found = [lacking("own", "other"), lacking("other", "own")];
      for (const [index, side] of found.entries()) {
        counts[index] += side.length;
        for (const row of side) for (const value of row) for (const text of textsIn(value)) texts[index].add(text);
      }
    });
  }
  return {
    texts: [...texts[0]].filter((text) => !texts[1].has(text) && isWritten(text)),
    isMore: counts[0] > 0,
    isLarger: counts[0] > counts[1] || texts[0].size > texts[1].size,
  };
}

/** Whether the other folder has all tables and columns of the first one. */
function fits(folders) {
  return pairsIn(folders).every((pair) =>
    reading(pair, (database) => !database.prepare(`${columnsOf("own")} except ${columnsOf("other")}`).get()),
  );
}

parentPort.on("message", ({ id, order }) => {
  try {
    const work = order.to ? copy : order.isForm ? fits : added;
    parentPort.postMessage({ id, answer: work(order) });
  } catch (error) {
    parentPort.postMessage({ id, failure: String(error) });
  }
});
