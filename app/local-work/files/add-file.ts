import { readFile } from "node:fs/promises";
import { parse } from "node:path";
import type { Result } from "../../bridge/records.ts";
import { replaceFile } from "../../common/atomic-write.ts";
import { badFileName } from "./file-operations.ts";
import { failure, refuse, resolveItem } from "./resolve-path.ts";

/** Copies a file of the person into a folder and returns its path there. Adds a number to the name if another file has it. */
export async function addFile(dir: string, name: unknown, base64: unknown): Promise<Result<{ path: string }>> {
  const bad = badFileName(name);
  if (bad !== null) return refuse(bad);
  const { name: stem, ext } = parse(String(name));
  const bytes = Buffer.from(String(base64), "base64");
  for (let count = 1; ; count++) {
    const path = count === 1 ? `${name}` : `${stem} ${count}${ext}`;
    const at = await resolveItem(dir, path);
    if (!at.ok) return at;
    try {
      if (!at.exists) await replaceFile(at.abs, bytes, { mode: 0o644, overwrite: false });
      else if (!bytes.equals(await readFile(at.abs).catch(() => Buffer.of()))) continue;
      return { ok: true, path };
    } catch (error) {
      return refuse(failure("The file could not be saved", error));
    }
  }
}
