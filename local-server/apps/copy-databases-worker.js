// Reads and copies what apps have stored, in a thread of its own: however much that is, the server goes on answering.
const { createHash } = require("node:crypto");
const { copyFileSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync } = require("node:fs");
const { createRequire } = require("node:module");
const { join } = require("node:path");
const { pathToFileURL } = require("node:url");
const { deserialize } = require("node:v8");
const { parentPort, workerData } = require("node:worker_threads");
const Database = createRequire(workerData.base)("libsql");

/** Places in a database's head that change with its way through copies, and not with what it holds. */
const UNSTEADY = [
  [18, 20],
  [24, 28],
  [40, 44],
  [92, 100],
];

/**
 * Lets the work read databases, each under its name here. They are attached because that ends with `detach`. An opened one stays open
 * until its statements are garbage, and its late end can take away what an app has written there since.
 */
function reading(files, work) {
  const database = new Database(":memory:");
  const attached = [];
  try {
    for (const [name, file] of Object.entries(files)) {
      // An app that was ended while it wrote may have left a journal, and reading begins with taking that back.
      const mode = file && existsSync(`${file}-journal`) ? "rw" : "ro";
      database.prepare(`attach ? as ${name}`).run(file ? `${pathToFileURL(file)}?mode=${mode}` : ":memory:");
      attached.push(name);
    }
    return work(database);
  } finally {
    for (const name of attached) database.exec(`detach ${name}`);
  }
}

/** Copies a folder of databases as they are at this moment, also while an app works on them. Answers what stands for the content. */
function copy({ from, to }) {
  rmSync(to, { recursive: true, force: true });
  mkdirSync(to, { recursive: true, mode: 0o700 });
  const hash = createHash("sha256");
  for (const name of existsSync(from) ? readdirSync(from).sort() : []) {
    const [source, target] = [join(from, name), join(to, name)];
    if (!name.endsWith(".sqlite")) {
      // A journal belongs to its database alone, whose copy is whole.
      if (!/\.sqlite-/.test(name)) copyFileSync(source, target);
      continue;
    }
    const isEmpty = reading({ stored: source }, (database) => {
      database.prepare("vacuum stored into ?").run(target);
      return !database.prepare("select 1 from stored.sqlite_schema limit 1").get();
    });
    // What an app plans to do later is nothing that it holds, and an empty database is none.
    if (name === "metadata.sqlite" || isEmpty) continue;
    const content = readFileSync(target);
    for (const [start, end] of UNSTEADY) content.fill(0, start, end);
    hash.update(`${name}\0`).update(content);
  }
  return hash.digest("base64url");
}

/** So many rows of a table are looked at for what was entered. */
const MAX_ROWS = 500;
/** What documents, sheets and decks note, or noted, beside what was written: it changes also where nothing of that goes. */
const NOTED =
  "'about.revision', 'blocks.place', 'records.revision', 'pages.page', 'pages.number', 'writers.name', 'writers.page', 'writers.revision'";
/** The columns, each after its table, that hold what was entered. */
const columnsOf = (side) =>
  `select tables.name, columns.name from ${side}.sqlite_schema tables join pragma_table_info(tables.name, '${side}') columns
   where tables.type = 'table' and tables.name not like 'sqlite\\_%' escape '\\' and tables.name not like 'velmo\\_%' escape '\\'
   and tables.name || '.' || columns.name not in (${NOTED})`;
/** A line in which nobody has written yet. */
const EMPTY_LINE = "<p><br></p>";
const quote = (name) => `"${name.replaceAll('"', '""')}"`;
/** What people may have written, and no number, time, file or name that the app gave. */
const isWritten = (text) => /\p{L}/u.test(text) && !/^[\w-]{20,}$|^\d{4}-\d\d-\d\dT|^data:|^[a-z]+\/[\w/-]+$/.test(text);
/** Parts of a record that say what it is or how it looks. */
const LOOKS = new Set(["id", "type", "kind", "fmt", "color", "fill", "ink", "font", "theme", "background"]);
const SIGNS = { "&nbsp;": " ", "&lt;": "<", "&gt;": ">", "&amp;": "&" };
const wordsOf = (html) =>
  html
    .replace(/<[^<>]*>/g, " ")
    .replace(/&(?:nbsp|lt|gt|amp);/g, (sign) => SIGNS[sign])
    .replace(/\s+/g, " ")
    .trim();
/** The words in what an app keeps, also in a record or a piece of a page that it keeps as one text. */
function* textsIn(value) {
  if (typeof value === "string") {
    const text = value.trim();
    if (/^[[{]/.test(text)) {
      try {
        return yield* textsIn(JSON.parse(text));
      } catch {
        // Somebody wrote it like this.
      }
    }
    yield text.startsWith("<") ? wordsOf(text) : text;
  } else if (value instanceof Uint8Array) {
    try {
      yield* textsIn(deserialize(value));
    } catch {
      // Bytes of the app's own.
    }
  } else if (value && typeof value === "object")
    for (const [name, part] of value instanceof Map || value instanceof Set ? value.entries() : Object.entries(value))
      if (!LOOKS.has(name)) yield* textsIn(part);
}
/** The databases of one folder with what apps keep, each beside that of the same name in another folder, if it is there. */
function pairsIn({ from, than }) {
  const names = existsSync(from) ? readdirSync(from) : [];
  return names
    .filter((name) => name.endsWith(".sqlite") && name !== "metadata.sqlite")
    .map((name) => ({ own: join(from, name), other: existsSync(join(than, name)) ? join(than, name) : null }));
}
/**
 * The texts that stand in one folder of databases and not in another, and whether it holds anything that the other lacks, or also more
 * than came there in its place.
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

/** Whether a program that knows one folder of databases finds all of its tables and columns in the other one, too. */
function fits(folders) {
  return pairsIn(folders).every((pair) =>
    reading(pair, (database) => !database.prepare(`${columnsOf("own")} except ${columnsOf("other")}`).get()),
  );
}

parentPort.on("message", ({ id, order }) => {
  try {
    if (order.than) return parentPort.postMessage({ id, answer: order.isForm ? fits(order) : added(order) });
    const digest = copy(order);
    if (order.isLook) rmSync(order.to, { recursive: true, force: true });
    parentPort.postMessage({ id, answer: digest });
  } catch (error) {
    parentPort.postMessage({ id, failure: String(error) });
  }
});
