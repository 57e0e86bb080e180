import { readStart } from "./file-stats.ts";

const HEADER_BYTES = 100;
/** Free space in bytes that a database may contain before it is compacted. */
const MAX_FREE_BYTES = 16 * 1024 * 1024;
/** The same as a share of the file: compacting writes the whole database again. */
const MAX_FREE_SHARE = 0.2;

/**
 * Whether a SQLite database should be compacted: a large part of the file is free space, as after large deletions. SQLite keeps this space
 * until `VACUUM`. Reads only the file's header. Returns false if the file is missing or damaged, or if its remaining data is larger than
 * `maxUsedBytes`: compacting it would delay the start for too long on a slow disk.
 */
export function hasMuchFreeSpace(file: string, maxUsedBytes: number): boolean {
  const header = readStart(file, HEADER_BYTES);
  if (!header || header.length < HEADER_BYTES) return false;
  // In the header, 1 stands for a page size of 65,536 bytes.
  const pageSize = header.readUInt16BE(16) === 1 ? 65_536 : header.readUInt16BE(16);
  const [pages, freePages] = [header.readUInt32BE(28), header.readUInt32BE(36)];
  const isLarge = freePages * pageSize > MAX_FREE_BYTES && freePages > pages * MAX_FREE_SHARE;
  return isLarge && (pages - freePages) * pageSize < maxUsedBytes;
}
