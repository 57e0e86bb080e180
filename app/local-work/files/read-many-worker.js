// Worker thread that reads many files. `read-many.ts` starts it and defines its messages.
const { isUtf8 } = require("node:buffer");
const { closeSync, constants, fstatSync, lstatSync, openSync, readlinkSync, readSync } = require("node:fs");
const { parentPort, workerData } = require("node:worker_threads");

/** Number of bytes in the first read: enough for most texts, and little waste for an image or an archive. */
const FIRST_BYTES = 64 * 1024;

/** Whether the byte order mark is that of UTF-16, in which many bytes are 0. */
const isWide = ([a, b]) => (a === 0xff && b === 0xfe) || (a === 0xfe && b === 0xff);

function factsOf(file, info) {
  const { size, mtimeMs, ctimeMs, birthtimeMs, ino, mode } = info;
  const link = info.isSymbolicLink();
  const kind = link ? "link" : info.isFile() ? "file" : info.isDirectory() ? "folder" : "other";
  return { kind, size, mtimeMs, ctimeMs, birthtimeMs, ino, mode, ...(link && { target: readlinkSync(file) }) };
}

/** Opens a file that is to be read. Returns null if nothing is there, or if it may not be read. */
function look({ file, unless, sealed }, { limit, facts, holding }) {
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
    // O_NONBLOCK: opening a pipe would otherwise block the thread until another program writes into it.
    handle = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const info = fstatSync(handle);
    if (facts) known = factsOf(file, info);
    if (info.isFile() && info.size <= limit) return { handle, size: info.size, facts: known };
    if (info.isFile() && holding) return { handle, size: workerData.lookedAtForNul, isLarge: true };
  } catch (error) {
    // The file may have been removed since `lstatSync`. An unreadable one keeps its metadata.
    if (error.code === "ENOENT") known = undefined;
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
    const { handle, size, facts, isLarge } = file;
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
      if (isLarge) {
        end += length;
        return { length, isLarge };
      }
      const text = Buffer.from(bytes.buffer, end, length);
      // Few texts have other encodings: the caller searches those.
      if (holding && isUtf8(text) && !text.toString("utf8").normalize().toLowerCase().includes(holding)) return null;
      end += length;
      // The file may have been written since it was opened: its times must not be older than its content.
      return { ...(facts && factsOf("", fstatSync(handle))), length };
    } catch {
      return unread;
    } finally {
      closeSync(handle);
    }
  });
  // Return only the bytes that were read: a caller that stores one of the files keeps the whole buffer in memory.
  const read = end < total ? bytes.slice(0, end).buffer : bytes.buffer;
  parentPort.postMessage({ id, bytes: read, found }, [read]);
});
