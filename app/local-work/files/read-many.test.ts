/*
 * Checks `readItems` against real files that change while its worker thread reads them: one is
 * overwritten in a loop, another is repeatedly removed and created again.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readItems } from "./read-many.ts";

test("the returned times of a file that is written during the read are never older than its content", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-read-"));
  // The worker opens all files before it reads the first, so 99 files of 500,000 bytes leave time
  // for writes to the last one.
  const files = Array.from({ length: 100 }, (_, n) => ({ file: join(dir, `${n}.txt`) }));
  for (const { file } of files) writeFileSync(file, "text\n".repeat(100_000));
  const last = openSync(files.at(-1)!.file, "w");
  // Each timestamp has 13 digits and replaces the previous one at position 0, so the content stays
  // a single number.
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

test("a file that is removed while it is read counts as missing, not as unreadable", async () => {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-read-")), "short-lived.txt");
  writeFileSync(file, "text");
  const found: Awaited<ReturnType<typeof readItems>> = [];
  for (const end = Date.now() + 500; Date.now() < end; ) {
    const reading = readItems(new Array(200).fill({ file }), 1_000);
    // The thread reads during these changes.
    for (let times = 0; times < 50; times++) {
      rmSync(file);
      writeFileSync(file, "text");
    }
    found.push(...(await reading));
  }
  expect(found).toContain(null);
  // An empty buffer is truthy, so a file caught between its creation and its write passes, but
  // null `bytes` fails.
  expect(found.filter((item) => item && item !== "unchanged" && !item.bytes)).toEqual([]);
});
