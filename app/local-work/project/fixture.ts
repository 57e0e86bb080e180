import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

const made: string[] = [];

/**
 * Test fixture: creates a folder with these files, which is deleted when the tests end. A path with a trailing slash is an empty folder.
 * Values that aren't text are written as JSON.
 */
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
