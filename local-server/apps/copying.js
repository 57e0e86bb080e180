// Reads and copies what apps have stored, in a thread of its own: however much that is, the server goes on answering.
const { createHash } = require("node:crypto");
const { copyFileSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync } = require("node:fs");
const { createRequire } = require("node:module");
const { join } = require("node:path");
const { parentPort, workerData } = require("node:worker_threads");
const Database = createRequire(workerData.base)("libsql");

/** Places in a database's head that change with its way through copies, and not with what it holds. */
const UNSTEADY = [
  [18, 20],
  [24, 28],
  [40, 44],
  [92, 100],
];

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
    const database = new Database(source, { readonly: true });
    try {
      database.prepare("vacuum into ?").run(target);
      // What an app plans to do later is nothing that it holds, and an empty database is none.
      if (name === "metadata.sqlite" || !database.prepare("select 1 from sqlite_schema limit 1").get()) continue;
    } finally {
      database.close();
    }
    const content = readFileSync(target);
    for (const [start, end] of UNSTEADY) content.fill(0, start, end);
    hash.update(`${name}\0`).update(content);
  }
  return hash.digest("base64url");
}

parentPort.on("message", ({ id, order }) => {
  try {
    const digest = copy(order);
    if (order.isLook) rmSync(order.to, { recursive: true, force: true });
    parentPort.postMessage({ id, digest });
  } catch (error) {
    parentPort.postMessage({ id, failure: String(error) });
  }
});
