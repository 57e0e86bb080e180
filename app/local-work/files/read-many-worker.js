// Reads many files in a thread of its own. `read-many.ts` starts it, and says what it asks and hears.
const { isUtf8 } = require("node:buffer");
const { closeSync, constants, fstatSync, lstatSync, openSync, readlinkSync, readSync } = require("node:fs");
const { parentPort, workerData } = require("node:worker_threads");

/** Enough for most texts in one go, and little to read in vain of a picture or an archive. */
const FIRST_BYTES = 64 * 1024;

/** Whether a mark says that each character takes two bytes, of which one is mostly 0. */
const isWide = ([a, b]) => (a === 0xff && b === 0xfe) || (a === 0xfe && b === 0xff);

function factsOf(file, info) {
  const { size, mtimeMs, ctimeMs, birthtimeMs, ino, mode } = info;
  const link = info.isSymbolicLink();
  const kind = link ? "link" : info.isFile() ? "file" : info.isDirectory() ? "folder" : "other";
  return { kind, size, mtimeMs, ctimeMs, birthtimeMs, ino, mode, ...(link && { target: readlinkSync(file) }) };
}

/** Opens a file that is to be read. Answers null where nothing is there, or nothing for us to read. */
function look({ file, unless, sealed }, { limit, facts }) {
  let handle;
  let known;
  try {
    if (facts) {
      const info = lstatSync(file);
      const same = unless && info.size === unless.size && info.mtimeMs === unless.mtimeMs && info.ctimeMs === unless.ctimeMs;
      if (same) return "unchanged";
      known = factsOf(file, info);
      if (known.kind !== "file" || sealed || info.size > limit) return { size: 0, facts: known };
    }
    // A pipe in a file's place would hold the thread until somebody writes into it.
    handle = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const info = fstatSync(handle);
    if (facts) known = factsOf(file, info);
    if (info.isFile() && info.size <= limit) return { handle, size: info.size, facts: known };
  } catch {
    // Gone, or not for us to read: the same as nothing.
  }
  if (handle !== undefined) closeSync(handle);
  return known ? { size: 0, facts: known } : null;
}

parentPort.on("message", (request) => {
  const { id, files, holding } = request;
  const opened = files.map((wanted) => look(wanted, request));
  const total = opened.reduce((sum, file) => sum + (file && file !== "unchanged" ? file.size : 0), 0);
  const bytes = new Uint8Array(total);
  let end = 0;
  const found = opened.map((file) => {
    if (!file || file === "unchanged") return file;
    const { handle, size, facts } = file;
    const unread = facts ? { ...facts, length: null } : null;
    if (handle === undefined) return unread;
    try {
      let length = 0;
      for (let more = -1; length < size && more !== 0; length += more) {
        const wanted = length === 0 ? Math.min(size, FIRST_BYTES) : size - length;
        more = readSync(handle, bytes, end + length, wanted, null);
        const first = bytes.subarray(end, end + Math.min(more, workerData.lookedAtForNul));
        if (length === 0 && first.includes(0) && !isWide(first)) return unread;
      }
      const text = Buffer.from(bytes.buffer, end, length);
      // Texts in other encodings are few: whoever asked reads them.
      if (holding && isUtf8(text) && !text.toString("utf8").toLowerCase().includes(holding)) return null;
      end += length;
      // It may have been written since it was opened: its times must not be older than its content.
      return { ...(facts && factsOf("", fstatSync(handle))), length };
    } catch {
      return unread;
    } finally {
      closeSync(handle);
    }
  });
  // Whoever keeps one file keeps all these bytes: none are for what was passed over.
  const read = end < total ? bytes.slice(0, end).buffer : bytes.buffer;
  parentPort.postMessage({ id, bytes: read, found }, [read]);
});
