import { closeSync, mkdtempSync, openSync, writeFileSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readItems } from "./read-many.ts";

test("the returned times of a file that is written during the read are never older than its content", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-read-"));
  const files = Array.from({ length: 100 }, (_, n) => ({ file: join(dir, `${n}.txt`) }));
  for (const { file } of files) writeFileSync(file, "text\n".repeat(100_000));
  const last = openSync(files.at(-1)!.file, "w");
  const write = () => writeSync(last, String(Date.now()), 0);
  write();
  let isOver = false;
  const looked = readItems(files, 1_000_000).finally(() => (isOver = true));
  while (!isOver) {
    write();
    await new Promise((resolve) => setImmediate(resolve));
  }
  closeSync(last);
  const { bytes, mtimeMs } = (await looked).at(-1) as { bytes: Buffer; mtimeMs: number };
  expect(mtimeMs).toBeGreaterThan(Number(bytes) - 30);
});
