import { readFileSync } from "node:fs";

/** A small text file's content; empty when it is missing or cannot be read. */
export function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
