import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hasMuchFreeSpace } from "./sqlite-free-space.ts";

const MB = 1024 * 1024;

test.each([
  ["half of it is free", 200, 100, true],
  ["little is free", 200, 10, false],
  ["little of a large file is free", 140, 20, false],
  ["compacting would take too long", 400, 200, false],
])("whether a database should be compacted: %s", (_why, size, free, expected) => {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-free-")), "server.db");
  const header = Buffer.alloc(100);
  header.writeUInt16BE(4096, 16);
  header.writeUInt32BE((size * MB) / 4096, 28);
  header.writeUInt32BE((free * MB) / 4096, 36);
  writeFileSync(file, header);
  expect(hasMuchFreeSpace(file, 128 * MB)).toBe(expected);
});
