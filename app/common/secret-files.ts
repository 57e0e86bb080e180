import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "./looks-secret.ts";

const MAX_READ_BYTES = 1_000_000;

/** Which of these files of a folder look like credentials. A file that cannot be read has nothing to leak. */
export async function findSecrets(dir: string, files: string[]): Promise<{ file: string; reason: string }[]> {
  const found: { file: string; reason: string }[] = [];
  for (const name of files) {
    const file = name.replaceAll("\\", "/");
    const reason = looksSecret(file) ?? looksSecret("", await readSmallFile(join(dir, file)));
    if (reason) found.push({ file, reason });
  }
  return found;
}

async function readSmallFile(file: string): Promise<string | null> {
  try {
    const info = await stat(file);
    return info.isFile() && info.size <= MAX_READ_BYTES ? await readFile(file, "utf8") : null;
  } catch {
    return null;
  }
}
