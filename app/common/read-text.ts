import { readFileSync, statSync } from "node:fs";

/** What is larger is data, and everybody would wait while it is read. */
const MAX_BYTES = 2 * 1024 * 1024;

/** A small text file's content; empty when it is missing, large or cannot be read. */
export function readText(path: string): string {
  try {
    const about = statSync(path);
    // A pipe or a device in its place may never end.
    return about.isFile() && about.size <= MAX_BYTES ? readFileSync(path, "utf8") : "";
  } catch {
    return "";
  }
}
