import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

const made: string[] = [];

/** For tests: a folder with the given files, gone when the tests end. A path that ends in a slash is an empty folder; a value that is no text is written as JSON. */
export function folderWith(files: Record<string, unknown>): string {
  const dir = mkdtempSync(join(realpathSync(tmpdir()), "velmo-project-"));
  if (!made.length) process.once("exit", () => made.forEach((folder) => void rmSync(folder, { recursive: true, force: true })));
  made.push(dir);
  for (const [name, content] of Object.entries(files)) {
    const path = join(dir, name);
    mkdirSync(name.endsWith("/") ? path : dirname(path), { recursive: true });
    if (!name.endsWith("/")) writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
  }
  return dir;
}
