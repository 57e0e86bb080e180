import { readText } from "./read-text.ts";

/** A small JSON file's value; undefined when it is missing, large, cannot be read or does not parse. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readText(file).replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}
