import { readFileSync } from "node:fs";

/** A small JSON file's value; undefined when it is missing, cannot be read or does not parse. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8").replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}
